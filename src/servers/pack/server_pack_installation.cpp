/*
 * Puts a downloaded pack into the game directory as one transaction.
 * PackSync::apply_prepared_server_pack() feeds an Installation first with the files of the new
 * pack and then with the older ones that it has no place for; both only collect arrivals and
 * departures or throw. install_server_pack_files() then turns these into file changes, adds the
 * binding files, and carries everything out with a backup of what is replaced. What a sync writes
 * into the stored manifest decides which files the next sync takes for the pack's and which for
 * the player's.
 */
#include "servers/pack/server_pack_sync.h"

#include "core/files/file_transaction.h"
#include "core/files/folders.h"
#include "core/files/json_store.h"
#include "core/text/text.h"
#include "modpacks/pack_state.h"
#include "ownership/game_files.h"
#include "servers/pack/older_pack_files.h"
#include "servers/pack/server_pack_checks.h"

#include <ranges>

namespace fs = std::filesystem;

namespace servers {
namespace {

// Tells the player which kind of file failed at which step. Content given as bytes is taken for a
// binding, a removal for an older mod, and the rest for a file of the pack.
std::string text_of(const FileChangeFailed& failure, const FileChange& change) {
    using Step = FileChangeFailed::Step;
    const bool is_binding = std::holds_alternative<FileChange::Bytes>(change.content);
    if (failure.step == Step::make_keep_folder) return "Sicherung kann nicht erstellt werden";
    if (failure.step == Step::move_away) {
        if (is_binding) return "Pack-Zuordnung kann nicht gesichert werden";
        return std::holds_alternative<FileChange::Removal>(change.content)
                   ? "Ältere Pack-Mod kann nicht gesichert werden"
                   : "Bestehende Mod kann nicht gesichert werden";
    }
    if (is_binding) return "Pack-Zuordnung kann nicht gespeichert werden";
    return failure.step == Step::make_folder ? "Pack-Verzeichnis fehlt"
                                             : "Pack-Datei kann nicht installiert werden";
}

Digests digests_in(const std::string& digest_string) {
    Digests digests;
    // A digest string can hold several digests joined by colons. Each part fills only the field of
    // its own algorithm and leaves the others empty, so appending gathers them into one record.
    for (const std::string_view one : split(digest_string, ':')) {
        const Digests told = ownership::published_digest(one);
        digests.sha1 += told.sha1;
        digests.sha256 += told.sha256;
        digests.sha512 += told.sha512;
    }
    return digests;
}

/// Finds out what is to change, and refuses while nothing has.
class Installation {
public:
    Installation(const PackSync& sync, const StagingFolder& staging, ownership::GameFiles& files,
                 std::stop_token stop)
        : sync_(sync), staging_(staging), files_(files), stop_(std::move(stop)) {
        const auto modpack = modpacks::load_torvane_pack_state(sync.game_dir);
        // True when the profile was made from the very modpack that this pack is taken from.
        // add_bindings() then updates the modpack's state too.
        server_.has_made_the_profile = modpack && modpack->packId == sync.manifest.clientPackId;
        std::vector<std::string> targets;
        std::ranges::transform(sync.manifest.files, std::back_inserter(targets), pack_file_target);
        files.belong_together(targets, ownership::Listed::as_it_is);
        const auto stored = read_json_if_whole<Manifest>(sync.game_dir / stored_manifest_file, in_game_dir);
        if (!stored) return;
        // Without a stored manifest the set stays empty, and every file of the pack that already
        // lies there counts as the player's.
        for (const PackFile& file : stored->files) brought_before_.insert(pack_file_target(file));
    }

    // Plans one file of the new pack. A mod that is there with the right hash needs no change, and
    // another kind of file is left alone whatever it contains. What remains is a mod that is
    // missing or differs, or another file that is missing.
    void add_pack_file(const PackFile& file) {
        const std::string target = pack_file_target(file);
        const fs::path path = resolve_pack_file_path(sync_.game_dir, target),
                       staged = resolve_pack_file_path(staging_.path(), target);
        const bool is_there = path_exists(path, Links::followed);
        // What the pack wants is no change, whoever has brought it since the launch.
        if (is_there && (!is_mod(target) || has_hash(path, file.hash))) {
            // Files that were there without an earlier sync having brought them are remembered, so
            // that add_bindings() can leave them out of the stored manifest.
            if (!brought_before_.contains(target)) players_.insert(target);
            return;
        }
        // A mod that was changed, added or deleted since the launch stops the whole sync, since
        // replacing it could destroy what the player has just done.
        if (is_mod(target) && !is_as_at_launch(target, path))
            throw Error("Profil wurde während der Vorbereitung verändert; Dateien bleiben erhalten.");
        // The staged copy is hashed again right before it is planned, as it may have changed since
        // its download.
        if (!has_hash(staged, file.hash)) throw Error("Vorbereitete Datei wurde geändert");
        ownership::Arrival arrival{{target, ownership::published_digest(file.hash), {}},
                                   FileChange::MoveOf{staged}};
        if (const auto origin = sync_.origins.find(target); origin != sync_.origins.end())
            arrival.origin = origin->second;
        arrivals_.push_back(std::move(arrival));
    }

    // Plans the removal of one older file, but only of a copy that still has the recorded hash. It
    // may lie under its own name or under the switched-off one; the first that matches is taken.
    void add_removal(const PackFile& older) {
        const std::string target = pack_file_target(older);
        const Digests recorded = ownership::published_digest(older.hash);
        const fs::path path = resolve_pack_file_path(sync_.game_dir, target),
                       off = sync_.game_dir / ownership::switched_off(target);
        for (const fs::path& file : {path, off}) {
            if (!path_exists(file, Links::followed) || !has_hash(file, older.hash)) continue;
            departures_.push_back({target, recorded});
            // Of several versions the last that was there.
            const std::vector<ownership::Replacement> owed = files_.owed_for(target);
            // Goes backwards, so that the version replaced last is the first to enter the
            // arrivals.
            for (const ownership::Replacement& replaced : std::views::reverse(owed))
                bring_back(replaced, file == off);
            return;
        }
        // No copy has the recorded hash. That is fine when the file is gone, when a noted
        // replacement explains it, or when somebody else brought what lies there now. Otherwise
        // the player has edited it, and the sync stops instead of deleting his work.
        if (path_exists(path, Links::followed) && !files_.was_replaced(target, recorded) &&
            !files_.belongs_to_another(server_, target))
            throw Error("Eine ältere Pack-Mod wurde lokal verändert; sie wird nicht entfernt.");
    }

    // To be called once, after all files were added, since it moves the arrivals away.
    void install_server_pack_files() {
        ownership::Change change = files_.plan(server_, std::move(arrivals_), departures_, stop_);
        // Has to come after plan(), whose replacements it reads, and before the loop below, so
        // that the old bindings get a backup too.
        add_bindings(change);
        for (FileChange& file : change.files) {
            // Links aren't followed here, so even a link whose target is missing counts as
            // something to keep.
            if (path_exists(file.target, Links::not_followed)) file.keep_as = staging_.backup_of(file.target);
        }
        staging_.make_backup_folder();
        try {
            ownership::carry_out({&change}, stop_);
        } catch (const FileChangeFailed& failure) {
            // When the rollback failed too, the text points to the backups instead of the cause,
            // as they are then what the player needs.
            throw Error(failure.rollback_error
                            ? "Rücknahme fehlgeschlagen; Sicherung im Server-Sync-Ordner erhalten"
                            : text_of(failure, change.files[failure.index]));
        }
    }

private:
    /// What an earlier sync had replaced; switched off when what stood for it is.
    void bring_back(const ownership::Replacement& owed, bool is_off) {
        const Digests wanted = owed.digests();
        const auto is_it = [&](const fs::path& file) {
            try {
                // The comparison can also end undecided, which is not a match. Nor is a backup
                // that can't be read, so that one bad file doesn't stop the search among the
                // others.
                return ownership::are_equal(sync_.digests.of(file, all_digests, stop_), wanted) == true;
            } catch (const SystemError&) {
                return false;
            }
        };
        // One that was switched off comes back so.
        for (const std::string& path : {owed.path, ownership::switched_off(owed.path)}) {
            const std::vector<fs::path> backups = StagingFolder::backups_of(sync_.game_dir, path);
            const auto backup = std::ranges::find_if(backups, is_it);
            // When neither name has a matching backup, nothing is brought back and the removal
            // still goes ahead.
            if (backup == backups.end()) continue;
            // If the backup was found under the switched-off name, `path` already is that name, so
            // it comes back switched off even when both flags are false.
            const std::string target = owed.wasOff || is_off ? ownership::switched_off(owed.path) : path;
            // Copied rather than moved, so the backup stays where it is.
            arrivals_.push_back({{target, wanted, {}}, FileChange::CopyOf{*backup}, true});
            return;
        }
    }

    bool has_hash(const fs::path& path, std::string_view hash) const {
        return bridge::digest_string_matches(bridge::compute_file_digests(path, sync_.digests, stop_), hash);
    }

    /// Or as the launcher has left it since.
    bool is_as_at_launch(const std::string& target, const fs::path& path) const {
        const auto loaded = sync_.launch_mods.find(target);
        const bool was_there = loaded != sync_.launch_mods.end(),
                   is_there = path_exists(path, Links::followed);
        // Absent then and now is unchanged. Present both times needs equal digests. A mod that
        // appeared since the launch fails, and one that changed or vanished passes only if the
        // launcher has noted its replacement.
        if (!was_there && !is_there) return true;
        if (was_there && is_there &&
            bridge::compute_file_digests(path, sync_.digests, stop_) == loaded->second)
            return true;
        return was_there && files_.was_replaced(target, digests_in(loaded->second));
    }

    void add_bindings(ownership::Change& change) const {
        const Manifest& manifest = sync_.manifest;
        Manifest brought = manifest;
        // What lay there before, or is the profile's own modpack's, stays when the next server has no place
        // for it, unless the player had changed it.
        const bool is_modpacks = manifest.clientPack && server_.has_made_the_profile;
        // Dropped entries are no longer listed as brought by the pack, so the next sync neither
        // removes them as older files nor finds them in brought_before_. Files that are neither
        // mods nor content stay listed in any case.
        std::erase_if(brought.files, [&](const PackFile& file) {
            const std::string target = pack_file_target(file);
            return (is_mod(target) || ownership::is_content(target)) &&
                   (players_.contains(target) ||
                    (is_modpacks && !had_changed(target, file.hash, change.replacements)));
        });
        add_binding(change, stored_manifest_file, json::write_compact_json(brought));
        if (is_modpacks)
            add_binding(change, modpacks::torvane_pack_state_name,
                        modpacks::build_torvane_pack_state_json(*manifest.clientPack, sync_.game_dir));
    }

    /// Updated it, or switched it off, so that his comes back when it goes. Of an earlier release nothing
    /// does.
    static bool had_changed(const std::string& target, const std::string& hash,
                            const ownership::Replacements& notes) {
        return !notes.successor_of(target, ownership::published_digest(hash)).empty() ||
               std::ranges::any_of(notes.replaced_by(target), [](const ownership::Replacement& replaced) {
                   return replaced.wasOff && !replaced.playersGame.empty();
               });
    }

    void add_binding(ownership::Change& change, std::string_view name, const std::string& text) const {
        const fs::path path = path_without_links(sync_.game_dir, name);
        bool is_the_same = false;
        // A binding that is missing or can't be read counts as different and is written. One with
        // the same text is left out of the transaction.
        pass_over_errors([&] { is_the_same = has_hash(path, sha256_hex(text)); });
        if (!is_the_same) change.files.push_back({path, FileChange::Bytes{text}});
    }

    const PackSync& sync_;
    const StagingFolder& staging_;
    ownership::GameFiles& files_;
    const std::stop_token stop_;
    ownership::Bringer server_{ownership::Bringer::Kind::server};
    std::set<std::string> brought_before_, players_;
    std::vector<ownership::Arrival> arrivals_;
    std::vector<ownership::Departure> departures_;
};

} // namespace

void PackSync::apply_prepared_server_pack(const StagingFolder& staging, ownership::GameFiles& files,
                                          std::stop_token stop) const {
    bridge::reject_linked_path(game_dir);
    bridge::reject_linked_path(staging.path());
    // Must be read before the installation, which overwrites the stored manifest that this list is
    // made from.
    const std::vector<PackFile> older_files = collect_older_pack_files(game_dir, manifest);

    Installation installation(*this, staging, files, stop);
    // The pack's own files go first, so their arrivals stand before those that bring_back() adds
    // for the removals.
    for (const PackFile& file : manifest.files) installation.add_pack_file(file);
    for (const PackFile& older : older_files) installation.add_removal(older);
    installation.install_server_pack_files();
}

} // namespace servers
