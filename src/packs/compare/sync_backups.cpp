/*
 * Saves parts of game directories as snapshots, lists and deletes them, and puts them back.
 * Unlinking scans the enabled categories of one profile, takes a snapshot, and only then removes
 * the link. A restore takes its turn between games, plans the way back of each profile without
 * carrying it out, saves everything the plans would replace as one new snapshot, and then carries
 * the plans out. Snapshots grow in a folder under another name and get their id when complete.
 * Failures of single files, worlds or profiles are gathered in the report that all parts of a
 * restore share.
 */
#include "packs/compare/sync_backups.h"

#include "core/files/json_store.h"
#include "core/text/text.h"
#include "ownership/game_files.h"
#include "packs/apply/plan.h"
#include "packs/apply/transaction.h"
#include "packs/compare/category_scan.h"
#include "packs/compare/sync_preview.h"
#include "packs/data/data_paths.h"
#include "packs/store/pack_store.h"
#include "packs/work_ahead.h"
#include "platform/foundation.h"
#include "profiles/token_files.h"
#include "profiles/whole_copies.h"
#include "profiles/worlds.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <list>

namespace fs = std::filesystem;

namespace packs {
namespace {

// Lies beside the profile folders of a backup. A restore keeps only the folders there and so
// passes it by.
constexpr const char* manifest_name = "torvane-backup.json";

/// Ids come from the page and from files, and name folders that are deleted whole.
fs::path folder_named(const fs::path& parent, const std::string& id, const char* refusal) {
    // The length is given because the fourth character is a null, at which a plain literal would
    // end.
    constexpr std::string_view forbidden("/\\:\0", 4);
    // "" and "." would name the parent itself, so deleting such a backup would delete all of the
    // pack's. ".." is refused anywhere in the id, even in "a..b".
    if (is_one_of(id, "", ".") || id.find_first_of(forbidden) != id.npos || id.find("..") != id.npos)
        throw Error(refusal);
    return parent / id;
}

fs::path sync_backups_dir(const Context& context, const std::string& pack_id) {
    return folder_named(context.base.data_dir / "sync-backups", pack_id, "Ungültige Pack-Kennung.");
}

// Both ids are checked, the pack's first, so each adds exactly one level below sync-backups.
fs::path backup_folder(const Context& context, const std::string& pack_id, const std::string& backup_id) {
    return folder_named(sync_backups_dir(context, pack_id), backup_id, "Ungültige Backup-Kennung.");
}

/// Into a folder that nobody sees yet, and that is flushed as a whole.
void copy_file_keep_mtime(const fs::path& source, const fs::path& target, const std::stop_token& stop) {
    create_folders(target.parent_path());
    // O_EXCL makes an existing target an error, so no copy can overwrite another.
    Descriptor copy = open_file(target, O_WRONLY | O_CREAT | O_EXCL);
    copy_content(source, copy.number(), stop);
    // Comes after the content, because writing would set the time anew.
    copy_modification_time(source, copy.number());
    // Closed by hand because a failed write may show only here, and a destructor couldn't report
    // it.
    if (const int error = copy.close()) throw SystemError(error);
}

// Serves a backup without a readable manifest, and a new one for its size and file count.
// take_snapshot then overwrites id, kind and time, which come from the folder's name and
// modification time.
SyncBackupInfo describe_folder(const fs::path& backup, const std::stop_token& stop) {
    const FolderContents contents = list_files_recursive(backup, Unreadable::passed_over, stop);
    const std::string id = to_valid_utf8(backup.filename().native());
    return {id,
            modification_time(backup),
            id.starts_with("unlink") ? "unlink" : "sync",
            contents.size(),
            contents.files.size(),
            {}};
}

/// All is listed before the first copy is made: a world may be a link to where the snapshot grows.
void copy_entries(const TokenFiles& tokens, const std::vector<ScannedEntry>& entries,
                  const fs::path& game_dir, const fs::path& copy, const std::stop_token& stop) {
    std::vector<fs::path> folders, files;
    for (const ScannedEntry& entry : entries) {
        const fs::path path = entry.path;
        (entry.is_folder ? folders : files).push_back(path);
        if (!entry.is_folder) continue;
        // An entry that is a folder is treated as a world. A game that is writing to it would
        // leave the copy inconsistent.
        ensure_world_not_played(game_dir / path);
        // An unreadable file fails the whole snapshot here, so that no gap goes unnoticed.
        const FolderContents contents = list_files_recursive(game_dir / path, Unreadable::refused, stop);
        // Folders are listed too, so that empty ones are also in the snapshot.
        for (const std::string& inner : contents.folders) folders.push_back(path / inner);
        for (const FolderEntry& file : contents.files) files.push_back(path / file.name);
    }
    // All folders are made before the parallel copying starts.
    for (const fs::path& folder : folders) create_folders(copy / folder);
    for_each_parallel(files, files_at_once, stop, [&](const fs::path& file, std::stop_token inner) {
        // Token files of the launcher are left out of the snapshot.
        if (!tokens.contains(game_dir / file)) copy_file_keep_mtime(game_dir / file, copy / file, inner);
    });
    // A world may have been opened while it was copied. The error then ends the snapshot before it
    // gets its id.
    for (const ScannedEntry& entry : entries) // since the copying began
        if (entry.is_folder) ensure_world_not_played(game_dir / entry.path);
}

/// What a snapshot is to hold of one profile.
struct Saved {
    // Becomes the name of the folder inside the snapshot, by which a restore finds the profile
    // again.
    std::string profile_id;
    fs::path game_dir;
    // Their paths are relative to game_dir.
    std::vector<ScannedEntry> entries;
};

/// `kind` begins its id. Nothing when there is nothing to save.
std::optional<SyncBackupInfo> take_snapshot(const Context& context, const std::string& pack_id,
                                            const std::string& kind, std::vector<Saved> profiles,
                                            const std::stop_token& stop) {
    // Profiles with nothing to save get no folder and aren't named in the manifest.
    std::erase_if(profiles, [](const Saved& profile) { return profile.entries.empty(); });
    if (profiles.empty()) return std::nullopt;
    // Gives for example "unlink-1700000000-1a2b3c4d". The random part keeps two snapshots of one
    // second apart, and the start lets describe_folder tell the kind without a manifest.
    const std::string id =
        kind + "-" + context.profiles.unix_now_secs_text() + "-" + random_uuid().substr(0, 8);
    // Half a snapshot would bring back half a world.
    FolderInMaking backup(sync_backups_dir(context, pack_id));
    for (const Saved& profile : profiles) {
        copy_entries(TokenFiles(context.profiles), profile.entries, profile.game_dir,
                     folder_named(backup.path(), profile.profile_id, "Ungültige Profil-Kennung."), stop);
    }
    // Measured before the manifest is written, so size and count cover the saved files alone.
    SyncBackupInfo info = describe_folder(backup.path(), stop);
    info.id = id;
    info.kind = kind;
    info.createdAt = context.base.clock.unix_seconds();
    for (const Saved& profile : profiles) info.profileIds.push_back(profile.profile_id);
    std::ranges::sort(info.profileIds);
    // Written before the folder gets its id, so a snapshot that appears under its id has its
    // manifest.
    write_json_atomic(backup.path() / manifest_name, info);
    backup.appear_as(id, stop);
    return info;
}

/// A profile's part of a snapshot, on its way back. Its worlds come whole or not at all.
class Restoration {
public:
    // Prepares the whole change and leaves the game files alone until carry_out. In between,
    // replaced tells what has to be saved. The context and the report are kept by reference and
    // must outlive the object.
    Restoration(const Context& context, const std::string& pack_id, const fs::path& copy,
                const Profile& profile, const OneAtATime::Turn& turns, SyncRestoreReport& report,
                const std::stop_token& stop)
        : context_(context), copy_(copy), profile_(profile),
          game_dir_(context.profiles.resolve_profile_game_dir(profile)), report_(report),
          files_(context.base, game_dir_, context.profiles.playing_in(game_dir_), turns),
          index_(
              ownership::ContentIndex(game_dir_, context.base.clock, context.base.log).load_content_index()) {
        std::vector<std::string> paths = list();
        std::vector<ownership::Arrival> arrivals;
        // Fetches several files at once, but the results are taken in the order of the paths, so
        // each error can be matched to its path.
        const WorkAhead<ownership::Arrival> copies(
            paths.size(), files_at_once,
            [&](std::size_t index, std::stop_token inner) { return fetch(paths[index], inner); });
        std::set<std::string> failed_worlds;
        for (std::size_t index = 0; index < paths.size(); ++index) {
            try {
                arrivals.push_back(copies.take(index, stop));
            } catch (const Error& error) {
                note_failure(paths[index], error);
                // One file that fails costs its whole world: if "saves/A/level.dat" can't be
                // fetched, nothing below "saves/A/" comes back.
                failed_worlds.insert(world_of(paths[index]));
            }
        }
        // world_of gives "" for files outside worlds. Left in, it would turn one failed config
        // into the loss of every file outside a world.
        failed_worlds.erase("");
        std::erase_if(arrivals, [&](const ownership::Arrival& file) {
            return failed_worlds.contains(world_of(file.path));
        });
        // Filled before the arrivals are moved into the plan. worlds and the steps below read it.
        for (const ownership::Arrival& file : arrivals) coming_back_.push_back(file.path);
        change_ = files_.plan({ownership::Bringer::Kind::pack, pack_id}, std::move(arrivals), {}, stop);
        // Adds removals to the change, so the change has to exist. Played worlds are taken out
        // afterwards, together with these removals.
        remove_rest_of_worlds(stop);
        leave_out_played_worlds();
        rely_on_present_files(*change_); // which are saved next
    }

    /// What is there already and will go: whole worlds, and single files.
    Saved replaced() const {
        // Called between planning and carry_out, while the old files are still there.
        Saved saved{profile_.id, game_dir_, {}};
        for (const std::string& world : worlds()) {
            if (is_folder(game_dir_ / world))
                saved.entries.push_back({world.substr(0, world.size() - 1), true, {}});
        }
        for (const FileChange& file : change_->files) {
            const std::string path = file.target.lexically_relative(game_dir_);
            // Content given as bytes is a record the launcher writes itself, and isn't saved.
            const bool is_record = std::holds_alternative<FileChange::Bytes>(file.content);
            // Files in worlds are covered by the whole worlds above, and a target that doesn't
            // exist yet has nothing to save. The error code keeps a missing file from throwing.
            if (std::error_code missing;
                !is_record && world_of(path).empty() && fs::is_regular_file(file.target, missing))
                saved.entries.push_back({path, false, {}});
        }
        return saved;
    }

    void carry_out(const std::stop_token& stop) {
        // Taking the snapshot may have lasted long enough for a world to be opened.
        leave_out_played_worlds(); // since the files that go were saved
        try {
            ownership::carry_out({&*change_}, stop);
        } catch (const Error& error) {
            // When the change fails, the report gets one error for the whole profile and no
            // actions.
            return note_failure(profile_.name, error);
        }
        // Worlds left out were erased from this list, so the report names what was part of the
        // change.
        for (const std::string& path : coming_back_)
            report_.actions.push_back(
                {SyncCategory::configs, to_valid_utf8(path), "restore", std::nullopt, profile_.name});
    }

private:
    std::vector<std::string> list() const {
        std::vector<FolderEntry> files;
        try {
            // A strict listing first, so that something unreadable is noted. The second listing
            // then takes what can be read.
            files = list_files_recursive(copy_, Unreadable::refused, {}).files;
        } catch (const Error& error) {
            note_failure(profile_.name, error);
            files = list_files_recursive(copy_, Unreadable::passed_over, {}).files;
        }
        std::vector<std::string> paths;
        for (const FolderEntry& file : files) {
            if (file.name != manifest_name) paths.push_back(file.name);
        }
        return paths;
    }

    // Runs on several threads at once, so it may only read the members.
    ownership::Arrival fetch(const std::string& path, const std::stop_token& stop) const {
        // A file can't take the place of a folder. Thrown here, this becomes the error of one file
        // and doesn't fail the plan.
        if (is_folder(game_dir_ / path)) throw SystemError(EISDIR);
        ownership::Arrival file{{path, context_.base.digests.of(copy_ / path, {.sha256 = true}, stop), {}},
                                FileChange::CopyOf{copy_ / path, true}};
        // The index is asked without the disabled ending, so a mod that is switched off is found
        // as well.
        const auto origin = index_.find(std::string(ownership::without_disabled(path)));
        if (origin != index_.end()) file.origin = origin->second;
        return file;
    }

    // Computed anew from coming_back_ on each call. Callers hold a set of their own and may erase
    // from coming_back_ while they loop over it.
    std::set<std::string> worlds() const {
        std::set<std::string> worlds;
        for (const std::string& path : coming_back_) worlds.insert(world_of(path));
        worlds.erase("");
        return worlds;
    }

    /// Regions of two worlds don't fit together.
    void remove_rest_of_worlds(const std::stop_token& stop) {
        const std::set<std::string> coming_back(coming_back_.begin(), coming_back_.end());
        for (const std::string& world : worlds()) {
            if (!is_folder(game_dir_ / world)) continue;
            for (const FolderEntry& file :
                 list_files_recursive(game_dir_ / world, Unreadable::passed_over, stop).files) {
                // If the backup has r.0.0.mca and the present world also has r.1.0.mca, the latter
                // is removed. The files that come back replace theirs through the plan.
                if (!coming_back.contains(world + file.name))
                    change_->files.push_back({game_dir_ / world / file.name, FileChange::Removal{}});
            }
        }
    }

    // Runs after planning and again right before the change. A world that is being played is noted
    // as failed and taken out, and the others go on.
    void leave_out_played_worlds() {
        for (const std::string& world : worlds()) {
            try {
                ensure_world_not_played(game_dir_ / world);
            } catch (const Error& error) {
                note_failure(world, error);
                // The slash at the end of the world matters: "saves/A/" doesn't match files of
                // "saves/AB/".
                std::erase_if(coming_back_, [&](const std::string& path) { return path.starts_with(world); });
                const auto is_inside = [&](const fs::path& path) { return lies_in(path, game_dir_ / world); };
                // All three lists of the change must lose the world, or it would still expect
                // files that no longer come.
                std::erase_if(change_->files, [&](const auto& file) { return is_inside(file.target); });
                std::erase_if(change_->placed, [&](const auto& file) { return is_inside(file.first); });
                std::erase_if(change_->seen, [&](const auto& file) { return is_inside(file.first); });
            }
        }
    }

    // Can be const although it adds to the report, because the report is held by reference.
    void note_failure(const std::string& path, const Error& error) const {
        report_.errors.push_back("'" + to_valid_utf8(path) +
                                 "' konnte nicht wiederhergestellt werden: " + error.what());
    }

    // Members are initialised in this order: game_dir_ needs context_ and profile_, and files_ and
    // index_ need game_dir_.
    const Context& context_;
    const fs::path copy_;
    const Profile profile_;
    const fs::path game_dir_;
    SyncRestoreReport& report_;
    ownership::GameFiles files_;
    const ownership::IndexEntries index_;
    // Paths below the game directory that are to come back. It shrinks together with change_ when
    // a world is left out.
    std::vector<std::string> coming_back_;
    // Optional because the plan can be made only in the constructor's body, once the arrivals are
    // known.
    std::optional<ownership::Change> change_;
};

} // namespace

SyncUnlinkResult unlink_profile(const Context& context, const std::string& pack_id,
                                const std::string& profile_id, bool keep_local_copy, std::stop_token stop) {
    // Used twice: before the copying to refuse early, and again under the lock, since the profile
    // may have been unlinked in the meantime.
    const auto find_pack = [&] {
        SyncPack pack = context.store.find(pack_id);
        if (!pack.links(profile_id)) throw Error("Dieses Profil ist nicht mit dem Sync-Pack verknüpft.");
        return pack;
    };
    const SyncPack pack = find_pack();
    SyncUnlinkResult result;
    if (keep_local_copy) {
        std::vector<std::string> warnings;
        // A profile that isn't usable, say because its folder belongs to an earlier one of the
        // pack, is passed over here. It is unlinked without a snapshot.
        for (const UsableProfile& profile : resolve_usable_profiles(context, pack, warnings)) {
            if (profile.id != profile_id) continue;
            // No launch that applies the pack waits for it: to those it is a copy like any other.
            const Profiles::Kept kept = begin_whole_copy(context.profiles, profile_id, stop);
            Saved saved{profile.id, kept.game_dir, {}};
            // Only the enabled categories are saved. A plain listing is enough, as nothing is
            // compared.
            for (const SyncCategory category : pack.categories.enabled()) {
                for (const auto& [key, entry] : list_category(kept.game_dir, category, stop))
                    saved.entries.push_back(entry);
            }
            // An error here leaves the function before the link is touched.
            if (const auto snapshot = take_snapshot(context, pack.id, "unlink", {saved}, stop)) {
                result.snapshotId = snapshot->id;
                result.snapshotPath = to_valid_utf8(backup_folder(context, pack.id, snapshot->id).native());
                result.copiedFiles = saved.entries.size();
            }
        }
    }
    // Taken after the copying, so other changes of links don't wait for a large snapshot.
    const PackLinksLock links = context.store.lock_links(pack_id, stop);
    find_pack();
    // Changes the pack as it is stored now, not the copy read at the start, so edits made during
    // the snapshot survive.
    result.pack =
        context.store.change(pack_id, [&](SyncPack& stored) { std::erase(stored.profileIds, profile_id); });
    return result;
}

std::vector<SyncBackupInfo> list_sync_backups(const Context& context, const std::string& pack_id,
                                              std::stop_token stop) {
    const fs::path folder = sync_backups_dir(context, pack_id);
    std::vector<SyncBackupInfo> backups;
    // A pack that never had a backup has no folder, which is no error.
    if (!is_folder(folder)) return backups;
    for (const FolderEntry& entry : list_folder(folder)) {
        if (entry.kind != FolderEntry::Kind::folder) continue;
        const auto manifest = read_json_if_whole<SyncBackupInfo>(folder / entry.name / manifest_name);
        // An unreadable manifest doesn't hide the backup, which can still be restored or deleted.
        backups.push_back(manifest ? *manifest : describe_folder(folder / entry.name, stop));
    }
    std::ranges::stable_sort(backups, std::greater(), &SyncBackupInfo::createdAt);
    return backups;
}

SyncRestoreReport restore_sync_backup(const Context& context, const std::string& pack_id,
                                      const std::string& backup_id, std::stop_token stop) {
    const fs::path backup = backup_folder(context, pack_id, backup_id);
    if (!is_folder(backup)) throw Error("Backup nicht gefunden.");
    std::vector<FolderEntry> copies = list_folder(backup);
    std::erase_if(copies, [](const FolderEntry& entry) { return entry.kind != FolderEntry::Kind::folder; });

    // Read before the turn is taken, because the game directories to wait for depend on it.
    // Deleted profiles are passed over here and reported further down.
    ProfileStore profiles = context.profiles.load_profile_store();
    std::vector<fs::path> game_dirs;
    for (const FolderEntry& copy : copies) {
        if (const Profile* profile = profiles.find(copy.name))
            game_dirs.push_back(context.profiles.resolve_profile_game_dir(*profile));
    }
    // Both parts must live until the function returns, so that the turn covers planning, saving
    // and changing.
    const auto [turns, no_copies] = take_turns_between_games(context, game_dirs, stop);
    profiles = context.profiles.load_profile_store(); // one may have been deleted meanwhile

    // Declared before the parts, which keep a reference to it.
    SyncRestoreReport report{pack_id, {}, backup_id, to_valid_utf8(backup.native()), {}, {}, {}};
    // A list builds each part in place and doesn't move it when the next is added.
    std::list<Restoration> parts;
    for (const FolderEntry& copy : copies) {
        if (const Profile* profile = profiles.find(copy.name)) {
            parts.emplace_back(context, pack_id, backup / copy.name, *profile, turns, report, stop);
        } else {
            report.errors.push_back("Profil '" + to_valid_utf8(copy.name) +
                                    "' existiert nicht mehr — Teil des Backups übersprungen.");
        }
    }
    // One snapshot covers all profiles and is taken before the first of them is changed. If it
    // fails, no part is carried out, so the replaced files can't be lost.
    std::vector<Saved> replaced;
    for (const Restoration& part : parts) replaced.push_back(part.replaced());
    take_snapshot(context, pack_id, "sync", std::move(replaced), stop);
    for (Restoration& part : parts) part.carry_out(stop);
    report.finishedAt = context.profiles.unix_now_secs_text();
    return report;
}

void delete_sync_backup(const Context& context, const std::string& pack_id, const std::string& backup_id) {
    // An id that could lead elsewhere is refused before anything is removed.
    const fs::path backup = backup_folder(context, pack_id, backup_id);
    // A backup that is already gone counts as deleted.
    if (is_folder(backup)) remove_folder(backup);
}

// Removes the folder with every backup of the pack in one go, including those without a manifest.
void delete_sync_backups(const Context& context, const std::string& pack_id) {
    remove_folder(sync_backups_dir(context, pack_id));
}

} // namespace packs
