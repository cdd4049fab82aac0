#include "packs/compare/sync_backups.h"

#include "core/files/json_store.h"
#include "core/text/text.h"
#include "packs/apply/plan.h"
#include "packs/compare/category_scan.h"
#include "packs/compare/sync_preview.h"
#include "packs/store/pack_store.h"
#include "packs/work_ahead.h"
#include "platform/foundation.h"
#include "profiles/token_files.h"

#include <sys/stat.h>

namespace fs = std::filesystem;

namespace packs {
namespace {

constexpr const char* manifest_name = "torvane-backup.json";

/// Ids come from the page and from files, and name folders that are deleted whole.
fs::path folder_named(const fs::path& parent, const std::string& id, const char* refusal) {
    constexpr std::string_view forbidden("/\\:\0", 4);
    if (is_one_of(id, "", ".") || id.find_first_of(forbidden) != id.npos || id.find("..") != id.npos)
        throw Error(refusal);
    return parent / id;
}

fs::path sync_backups_dir(const Context& context, const std::string& pack_id) {
    return folder_named(context.base.data_dir / "sync-backups", pack_id, "Ungültige Pack-Kennung.");
}

fs::path backup_folder(const Context& context, const std::string& pack_id, const std::string& backup_id) {
    return folder_named(sync_backups_dir(context, pack_id), backup_id, "Ungültige Backup-Kennung.");
}

/// By rename, so that a full disk cuts nothing off.
void copy_file_keep_mtime(const fs::path& source, const fs::path& target, const std::stop_token& stop) {
    TemporaryFile copy(target);
    copy_content(source, copy.descriptor(), stop);
    copy_modification_time(source, copy.descriptor());
    copy.flush_to_disk();
    copy.replace_target();
}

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
        const FolderContents contents = list_files_recursive(game_dir / path, Unreadable::refused, stop);
        for (const std::string& inner : contents.folders) folders.push_back(path / inner);
        for (const FolderEntry& file : contents.files) files.push_back(path / file.name);
    }
    for (const fs::path& folder : folders) create_folders(copy / folder);
    for_each_parallel(files, files_at_once, stop, [&](const fs::path& file, std::stop_token inner) {
        if (!tokens.contains(game_dir / file)) copy_file_keep_mtime(game_dir / file, copy / file, inner);
    });
}

void take_snapshot(const Context& context, const SyncPack& pack, const UsableProfile& profile,
                   SyncUnlinkResult& result, const std::stop_token& stop) {
    std::vector<ScannedEntry> entries;
    for (const SyncCategory category : pack.categories.enabled()) {
        for (const auto& [key, entry] : list_category(profile.game_dir, category, stop))
            entries.push_back(entry);
    }
    if (entries.empty()) return;

    const std::string id =
        "unlink-" + context.profiles.unix_now_secs_text() + "-" + random_uuid().substr(0, 8);
    const fs::path backup = backup_folder(context, pack.id, id);
    copy_entries(TokenFiles(context.profiles), entries, profile.game_dir,
                 folder_named(backup, profile.id, "Ungültige Profil-Kennung."), stop);

    SyncBackupInfo info = describe_folder(backup, stop);
    info.createdAt = context.base.clock.unix_seconds();
    info.profileIds = {profile.id};
    write_json_atomic(backup / manifest_name, info);
    result.snapshotId = id;
    result.snapshotPath = to_valid_utf8(backup.native());
    result.copiedFiles = entries.size();
}

void restore_profile(const fs::path& copy, const std::string& profile_name, const fs::path& game_dir,
                     SyncRestoreReport& report, const std::stop_token& stop) {
    std::vector<FolderEntry> files;
    const auto note_failure = [&](const std::string& path, const Error& error) {
        report.errors.push_back("'" + path + "' konnte nicht wiederhergestellt werden: " + error.what());
    };
    try {
        files = list_files_recursive(copy, Unreadable::refused, stop).files;
    } catch (const Error& error) {
        note_failure(profile_name, error);
        files = list_files_recursive(copy, Unreadable::passed_over, stop).files;
    }
    std::erase_if(files, [](const FolderEntry& file) { return file.name == manifest_name; });

    const WorkAhead<bool> copies(files.size(), files_at_once, [&](std::size_t index, std::stop_token inner) {
        copy_file_keep_mtime(copy / files[index].name, game_dir / files[index].name, inner);
        return true;
    });
    for (std::size_t index = 0; index < files.size(); ++index) {
        const std::string path = to_valid_utf8(files[index].name);
        try {
            copies.take(index, stop);
            report.actions.push_back({SyncCategory::configs, path, "restore", std::nullopt, profile_name});
        } catch (const Error& error) {
            note_failure(path, error);
        }
    }
}

} // namespace

SyncUnlinkResult unlink_profile(const Context& context, const std::string& pack_id,
                                const std::string& profile_id, bool keep_local_copy, std::stop_token stop) {
    const SyncPack pack = context.store.find(pack_id);
    if (!pack.links(profile_id)) throw Error("Dieses Profil ist nicht mit dem Sync-Pack verknüpft.");
    SyncUnlinkResult result;
    if (keep_local_copy) {
        std::vector<std::string> warnings;
        for (const UsableProfile& profile : resolve_usable_profiles(context, pack, warnings)) {
            if (profile.id == profile_id) take_snapshot(context, pack, profile, result, stop);
        }
    }
    result.pack =
        context.store.change(pack_id, [&](SyncPack& stored) { std::erase(stored.profileIds, profile_id); });
    return result;
}

std::vector<SyncBackupInfo> list_sync_backups(const Context& context, const std::string& pack_id,
                                              std::stop_token stop) {
    const fs::path folder = sync_backups_dir(context, pack_id);
    std::vector<SyncBackupInfo> backups;
    if (!is_folder(folder)) return backups;
    for (const FolderEntry& entry : list_folder(folder)) {
        if (entry.kind != FolderEntry::Kind::folder) continue;
        const auto manifest = read_json_if_whole<SyncBackupInfo>(folder / entry.name / manifest_name);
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

    ProfileStore profiles = context.profiles.load_profile_store();
    std::vector<fs::path> game_dirs;
    for (const FolderEntry& copy : copies) {
        if (const Profile* profile = profiles.find(copy.name))
            game_dirs.push_back(context.profiles.resolve_profile_game_dir(*profile));
    }
    const OneAtATime::Turn turns = take_turns_between_games(context, game_dirs, stop);
    profiles = context.profiles.load_profile_store(); // one may have been deleted meanwhile

    SyncRestoreReport report{pack_id, {}, backup_id, to_valid_utf8(backup.native()), {}, {}, {}};
    for (const FolderEntry& copy : copies) {
        if (const Profile* profile = profiles.find(copy.name)) {
            restore_profile(backup / copy.name, profile->name,
                            context.profiles.resolve_profile_game_dir(*profile), report, stop);
        } else {
            report.errors.push_back("Profil '" + to_valid_utf8(copy.name) +
                                    "' existiert nicht mehr — Teil des Backups übersprungen.");
        }
    }
    report.finishedAt = context.profiles.unix_now_secs_text();
    return report;
}

void delete_sync_backup(const Context& context, const std::string& pack_id, const std::string& backup_id) {
    const fs::path backup = backup_folder(context, pack_id, backup_id);
    if (is_folder(backup)) remove_folder(backup);
}

void delete_sync_backups(const Context& context, const std::string& pack_id) {
    remove_folder(sync_backups_dir(context, pack_id));
}

} // namespace packs
