// What the page learns of linked profiles and their backups.
// These records are only written, but for a backup's manifest.
#pragma once

#include "packs/store/sync_pack.h"

namespace packs {

// One usable profile of the pack. Those left out as deleted, or as sharing a game directory,
// appear in the warnings instead.
struct SyncPreviewProfile {
    std::string id;
    std::string name;
    // Made valid UTF-8 for JSON, so it is for display and may differ from the real path.
    std::string gameDir;
    // False when the game directory is no folder. The profile is compared all the same.
    bool exists = false;
};

// Serves both the preview, where it is a copy still to be made, and the restore report, where it
// is a file brought back. The code that builds it lists values by position, so the order of the
// fields matters.
struct SyncCopyAction {
    // A restore writes configs here for every file, whatever category it came from.
    SyncCategory category = {};
    // The key of the entry in a preview, the path below the game directory in a restore report.
    std::string path;
    std::string kind;                       // "copy", "restore"
    // Absent for a restore. In a preview it is the holder with the newest entry.
    std::optional<std::string> fromProfile; // a name, as is toProfile
    std::string toProfile;
    std::optional<std::string> detail = {};
};

struct SyncConflictCandidate {
    std::string profileId;
    std::string profileName;
    std::uint64_t modifiedAt = 0;
    std::uint64_t sizeBytes = 0;
};

// An entry whose content differs between the profiles that have it. Profiles without it are no
// candidates, and no copy is proposed for it.
struct SyncConflict {
    SyncCategory category = {};
    std::string path;
    std::vector<SyncConflictCandidate> candidates; // the newest first
};

// What one profile has of one mod.
struct ModPresence {
    std::string profileId;
    std::string profileName;
    // Absent when the profile lacks the mod. enabled and modifiedAt then keep their defaults and
    // say nothing.
    std::optional<std::string> filename = {};
    bool enabled = false;
    std::uint64_t modifiedAt = 0;
};

struct ModDrift {
    // "source:projectId" for a mod known to the content index, otherwise the key derived from its
    // file name.
    std::string key;
    // Never empty for a mod with a key, as the key stands in when neither policy nor file gives a
    // name.
    std::string displayName;
    ModPolicyMode policy = ModPolicyMode::latest;
    std::optional<std::string> pinnedFilename;
    // The distinct names found in the profiles, sorted.
    std::vector<std::string> knownFilenames;
    std::vector<ModPresence> presence; // one for each profile
    // True when all profiles have the same filename, or none has the mod.
    bool inSync = false;
};

// With fewer than two usable profiles, only packId, profiles and warnings are filled.
struct SyncPreview {
    std::string packId;
    std::vector<SyncPreviewProfile> profiles;
    // Holds no options, since those are merged and listed by key in optionMerges.
    std::vector<SyncCopyAction> pendingCopies;
    std::vector<SyncConflict> conflicts;
    std::vector<std::string> optionMerges;
    // Stays empty when the pack doesn't manage mods.
    std::vector<ModDrift> modDrift;
    std::vector<std::string> warnings;
};

// Both the manifest inside a backup and an entry of the list of backups. A change to its fields
// therefore also touches how manifests already on disk are read.
struct SyncBackupInfo {
    std::string id;
    std::uint64_t createdAt = 0;
    // restore_sync_backup gives "sync" to the snapshot of what it replaces.
    std::string kind; // "unlink"; older launchers also wrote "sync"
    // In a manifest, size and count leave out the manifest itself, because they are taken before
    // it is written.
    std::uint64_t sizeBytes = 0;
    std::uint64_t fileCount = 0;
    // Sorted in a manifest, and empty when the backup is described by its folder alone.
    std::vector<std::string> profileIds;
};

// Errors and actions can stand side by side, since one failed file, world or profile doesn't end
// the restore.
struct SyncRestoreReport {
    std::string packId;
    // Unix seconds as text, taken after the last profile was dealt with.
    std::string finishedAt;
    std::string backupId;
    std::string backupPath;
    std::vector<SyncCopyAction> actions;
    std::vector<SyncConflict> openConflicts; // always empty
    std::vector<std::string> errors;
};

struct SyncUnlinkResult {
    // The pack as stored after the profile has left it.
    SyncPack pack;
    // Absent, like the path, when no copy was asked for, the profile wasn't usable, or there was
    // nothing to save.
    std::optional<std::string> snapshotId;
    std::optional<std::string> snapshotPath;
    std::uint64_t copiedFiles = 0; // entries: a world counts once
};

} // namespace packs

// The descriptions below tell json which members a record has. A new member needs its line in the
// matching list as well.
template <>
struct json::Describe<packs::SyncPreviewProfile> {
    using R = packs::SyncPreviewProfile;
    static constexpr Field fields[] = {
        field<&R::id>(),
        field<&R::name>(),
        field<&R::gameDir>(),
        field<&R::exists>(),
    };
    static constexpr Info info{"SyncPreviewProfile", fields};
};

template <>
struct json::Describe<packs::SyncCopyAction> {
    using R = packs::SyncCopyAction;
    static constexpr Field fields[] = {
        field<&R::category>(),    field<&R::path>(),      field<&R::kind>(),
        field<&R::fromProfile>(), field<&R::toProfile>(), field<&R::detail>(),
    };
    static constexpr Info info{"SyncCopyAction", fields};
};

template <>
struct json::Describe<packs::SyncConflictCandidate> {
    using R = packs::SyncConflictCandidate;
    static constexpr Field fields[] = {
        field<&R::profileId>(),
        field<&R::profileName>(),
        field<&R::modifiedAt>(),
        field<&R::sizeBytes>(),
    };
    static constexpr Info info{"SyncConflictCandidate", fields};
};

template <>
struct json::Describe<packs::SyncConflict> {
    using R = packs::SyncConflict;
    static constexpr Field fields[] = {
        field<&R::category>(),
        field<&R::path>(),
        field<&R::candidates>(),
    };
    static constexpr Info info{"SyncConflict", fields};
};

template <>
struct json::Describe<packs::ModPresence> {
    using R = packs::ModPresence;
    static constexpr Field fields[] = {
        field<&R::profileId>(), field<&R::profileName>(), field<&R::filename>(),
        field<&R::enabled>(),   field<&R::modifiedAt>(),
    };
    static constexpr Info info{"ModPresence", fields};
};

template <>
struct json::Describe<packs::ModDrift> {
    using R = packs::ModDrift;
    static constexpr Field fields[] = {
        field<&R::key>(),
        field<&R::displayName>(),
        field<&R::policy>(),
        field<&R::pinnedFilename>(),
        field<&R::knownFilenames>(),
        field<&R::presence>(),
        field<&R::inSync>(),
    };
    static constexpr Info info{"ModDrift", fields};
};

template <>
struct json::Describe<packs::SyncPreview> {
    using R = packs::SyncPreview;
    static constexpr Field fields[] = {
        field<&R::packId>(),       field<&R::profiles>(), field<&R::pendingCopies>(), field<&R::conflicts>(),
        field<&R::optionMerges>(), field<&R::modDrift>(), field<&R::warnings>(),
    };
    static constexpr Info info{"SyncPreview", fields};
};

// Also used for reading: list_sync_backups parses manifests through this description.
template <>
struct json::Describe<packs::SyncBackupInfo> {
    using R = packs::SyncBackupInfo;
    static constexpr Field fields[] = {
        field<&R::id>(),        field<&R::createdAt>(), field<&R::kind>(),
        field<&R::sizeBytes>(), field<&R::fileCount>(), field<&R::profileIds>(),
    };
    static constexpr Info info{"SyncBackupInfo", fields};
};

template <>
struct json::Describe<packs::SyncRestoreReport> {
    using R = packs::SyncRestoreReport;
    static constexpr Field fields[] = {
        field<&R::packId>(),  field<&R::finishedAt>(),    field<&R::backupId>(), field<&R::backupPath>(),
        field<&R::actions>(), field<&R::openConflicts>(), field<&R::errors>(),
    };
    static constexpr Info info{"SyncRestoreReport", fields};
};

template <>
struct json::Describe<packs::SyncUnlinkResult> {
    using R = packs::SyncUnlinkResult;
    static constexpr Field fields[] = {
        field<&R::pack>(),
        field<&R::snapshotId>(),
        field<&R::snapshotPath>(),
        field<&R::copiedFiles>(),
    };
    static constexpr Info info{"SyncUnlinkResult", fields};
};
