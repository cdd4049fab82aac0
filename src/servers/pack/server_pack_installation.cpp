#include "servers/pack/server_pack_sync.h"

#include "content/torvane_records.h"
#include "core/files/file_transaction.h"
#include "core/files/folders.h"
#include "modpacks/pack_state.h"
#include "servers/pack/older_pack_files.h"
#include "servers/pack/server_pack_checks.h"

namespace fs = std::filesystem;

namespace servers {
namespace {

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

/// Finds out what is to change, and refuses while nothing has.
class Installation {
public:
    Installation(const PackSync& sync, const StagingFolder& staging, std::stop_token stop)
        : sync_(sync), staging_(staging), stop_(std::move(stop)) {}

    void add_pack_file(const PackFile& file) {
        const std::string target = pack_file_target(file);
        const fs::path path = resolve_pack_file_path(sync_.game_dir, target),
                       staged = resolve_pack_file_path(staging_.path(), target);
        const bool is_there = path_exists(path, Links::followed);
        // What the pack wants is no change, whoever has brought it since the launch.
        if (is_there && (!is_mod(target) || has_hash(path, file.hash))) return;
        if (is_mod(target) && !is_as_at_launch(target, path))
            throw Error("Profil wurde während der Vorbereitung verändert; Dateien bleiben erhalten.");
        if (!has_hash(staged, file.hash)) throw Error("Vorbereitete Datei wurde geändert");
        add(target, path, FileChange::CopyOf{staged}, file.hash);
    }

    void add_removal(const PackFile& older) {
        const std::string target = pack_file_target(older);
        const fs::path path = resolve_pack_file_path(sync_.game_dir, target);
        if (!path_exists(path, Links::followed)) return;
        if (!has_hash(path, older.hash) && !is_of_modpack(path))
            throw Error("Eine ältere Pack-Mod wurde lokal verändert; sie wird nicht entfernt.");
        // A modpack's state may name a mod twice.
        if (removed_.insert(target).second) add(target, path, FileChange::Removal{}, std::nullopt);
    }

    void add_binding(std::string_view name, const std::string& text) {
        const fs::path path = path_without_links(sync_.game_dir, name);
        const std::string hash = sha256_hex(text);
        bool is_the_same = false;
        pass_over_errors([&] { is_the_same = has_hash(path, hash); });
        if (!is_the_same) add(std::string(name), path, FileChange::Bytes{text}, hash);
    }

    void install_server_pack_files() const {
        staging_.begin_installation(journal_);
        try {
            change_files(changes_, stop_);
            staging_.finish_installation();
        } catch (const FileChangeFailed& failure) {
            staging_.undo_installation(sync_.digests);
            throw Error(text_of(failure, changes_[failure.index]));
        } catch (...) {
            staging_.undo_installation(sync_.digests);
            throw;
        }
    }

private:
    bool has_hash(const fs::path& path, std::string_view hash) const {
        return bridge::digest_string_matches(bridge::compute_file_digests(path, sync_.digests, stop_), hash);
    }

    bool is_as_at_launch(const std::string& target, const fs::path& path) const {
        const auto loaded = sync_.launch_mods.find(target);
        if (loaded == sync_.launch_mods.end()) return !path_exists(path, Links::followed);
        return path_exists(path, Links::followed) &&
               bridge::compute_file_digests(path, sync_.digests, stop_) == loaded->second;
    }

    /// A launch may have updated a mod that keeps its name: the modpack's state has its present content then.
    bool is_of_modpack(const fs::path& path) {
        if (!modpack_)
            modpack_ =
                modpacks::load_torvane_pack_state(sync_.game_dir).value_or(modpacks::TorvanePackState());
        return std::ranges::any_of(modpack_->mods, [&](const content::TorvaneModpackMod& mod) {
            return mod.fileName == path.filename() && mod.fileHash && has_hash(path, *mod.fileHash);
        });
    }

    void add(const std::string& target, const fs::path& path, decltype(FileChange::content) content,
             const std::optional<std::string>& hash) {
        changes_.push_back({path, std::move(content), staging_.backup_of(target)});
        journal_.push_back({target, path_exists(path, Links::followed), hash});
    }

    const PackSync& sync_;
    const StagingFolder& staging_;
    const std::stop_token stop_;
    std::optional<modpacks::TorvanePackState> modpack_;
    std::set<std::string> removed_;
    std::vector<FileChange> changes_;
    std::vector<InstallJournalEntry> journal_; // an entry for each change
};

} // namespace

void PackSync::apply_prepared_server_pack(const StagingFolder& staging, std::stop_token stop) const {
    bridge::reject_linked_path(game_dir);
    bridge::reject_linked_path(staging.path());
    const std::vector<PackFile> older_files = collect_older_pack_files(game_dir, manifest);

    Installation installation(*this, staging, stop);
    for (const PackFile& file : manifest.files) installation.add_pack_file(file);
    for (const PackFile& older : older_files) installation.add_removal(older);
    installation.add_binding(stored_manifest_file, json::write_compact_json(manifest));
    if (manifest.clientPack)
        installation.add_binding(modpacks::torvane_pack_state_name,
                                 modpacks::build_torvane_pack_state_json(*manifest.clientPack, game_dir));
    installation.install_server_pack_files();
}

} // namespace servers
