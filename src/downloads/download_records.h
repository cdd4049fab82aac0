// What can be downloaded, and how far it has come: the records of downloads.json and of the page's list.
#pragma once

#include "content/manual_download.h"
#include "core/events.h"

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

/// All that an existing profile's game needs to start.
struct ProfileRequest {
    // The profile itself is not checked here. While such a task runs, ProgressMirror takes its
    // progress from download_progress_event.
    std::string profileId;
};
/// One of the maker's modpacks: into this profile, else into a new one of this name.
struct ModpackRequest {
    std::string modpackId;
    std::optional<std::string> profileName;
    std::optional<std::string> profileId;
};
// A contentType of "modpack" means that the file is a whole modpack: ProgressMirror then words the
// import's events for it. With another type, or none, no wording accepts an event, and progress
// comes through tell() alone.
struct ModrinthModRequest {
    std::string versionId;
    std::optional<std::string> contentType;
    std::optional<std::string> profileId;
};
// Follows the same rule for contentType as ModrinthModRequest, but names its file by number.
struct CurseforgeModRequest {
    std::uint64_t fileId = 0;
    std::optional<std::string> contentType;
    std::optional<std::string> profileId;
};
/// A modpack that lies on the disk, into a new profile.
struct MrpackImportRequest {
    std::string mrpackPath;
    std::optional<std::string> profileName;
};
struct CurseforgeImportRequest {
    std::string zipPath;
    std::optional<std::string> profileName;
};
struct JavaRequest {
    // Goes into the page's text as it is: 21 becomes "Java 21 wird heruntergeladen (40%)".
    std::uint32_t majorVersion = 0;
};
/// The mod loader that a profile names.
struct LoaderRequest {
    std::string profileId;
};

using DownloadRequest =
    std::variant<ProfileRequest, ModpackRequest, ModrinthModRequest, CurseforgeModRequest,
                 MrpackImportRequest, CurseforgeImportRequest, JavaRequest, LoaderRequest>;

/// The error of a task that can't be read.
inline constexpr const char* unreadable_download =
    "Der Download ist beschädigt oder stammt aus einer neueren Version des Launchers";

// Kept in the order of the names in its Describe below. Those carry no values of their own, so the
// position alone links a status to its text.
enum class DownloadTaskStatus { queued, scheduled, active, completed, failed };

/// Times are Unix seconds.
struct DownloadTask {
    std::string id;
    std::string label;
    // Holds either a request that could be read or something unknown in its place, so ask with
    // std::get_if<DownloadRequest> before using it. The task itself stays in the list either way.
    json::OrUnknown<DownloadRequest> request;
    DownloadTaskStatus status = DownloadTaskStatus::queued;
    std::uint32_t progress = 0; // percent
    std::string detail;         // what happens right now
    std::optional<std::string> error;
    std::vector<content::CurseForgeManualDownload> manualDownloads; // left for the user to fetch
    std::vector<std::string> failedFiles;
    std::optional<std::string> targetProfileName; // where a modpack went
    std::optional<std::string> targetProfileId;
    // This time and the two below are optional, since a task need not have come that far.
    // createdAt has a value in every task, 0 when nobody set it.
    std::optional<std::uint64_t> scheduledAt;
    std::uint64_t createdAt = 0;
    std::optional<std::uint64_t> startedAt;
    std::optional<std::uint64_t> finishedAt;
};

/// What the page shows.
struct DownloadQueueSnapshot {
    std::vector<DownloadTask> tasks;
    // A completed or failed task belongs to neither count, so the two need not add up to the size
    // of tasks: one active, two queued, one scheduled and one failed give 1 and 3 for five tasks.
    std::uint64_t activeCount = 0;
    std::uint64_t pendingCount = 0; // queued or scheduled
};
// Ties the event's name to the type of its payload, so that sender and listener share both.
inline constexpr EventOf<DownloadQueueSnapshot> downloads_event{"download-manager-update"};

/// What a queued modpack is missing at its end.
struct ModpackInstallIssues {
    std::string profileId;
    std::vector<std::string> failedFiles;
};
inline constexpr EventOf<ModpackInstallIssues> install_issues_event{"torvane-modpack-install-issues"};

// The descriptions from here on link the records to their JSON form. No key is written out:
// field<> is given nothing but the member, so the key can only stem from that. Renaming a member
// therefore changes what is read from downloads.json and what the page gets.
template <>
struct json::Describe<ProfileRequest> {
    static constexpr Field fields[] = {field<&ProfileRequest::profileId>()};
    static constexpr Info info{"variant DownloadRequest::Profile", fields};
};

template <>
struct json::Describe<ModpackRequest> {
    using R = ModpackRequest;
    // The defaulted() mark is set field by field and doesn't follow from std::optional:
    // profileName is optional too and goes without it. Decide it anew for each field that is
    // added.
    static constexpr Field fields[] = {field<&R::modpackId>(), field<&R::profileName>(),
                                       field<&R::profileId>().defaulted()};
    static constexpr Info info{"variant DownloadRequest::Modpack", fields};
};

template <>
struct json::Describe<ModrinthModRequest> {
    using R = ModrinthModRequest;
    // Here contentType has the mark and profileId doesn't, the other way round than a look at
    // ModpackRequest would suggest.
    static constexpr Field fields[] = {field<&R::versionId>(), field<&R::contentType>().defaulted(),
                                       field<&R::profileId>()};
    static constexpr Info info{"variant DownloadRequest::ModrinthMod", fields};
};

template <>
struct json::Describe<CurseforgeModRequest> {
    using R = CurseforgeModRequest;
    static constexpr Field fields[] = {field<&R::fileId>(), field<&R::contentType>().defaulted(),
                                       field<&R::profileId>()};
    static constexpr Info info{"variant DownloadRequest::CurseforgeMod", fields};
};

template <>
struct json::Describe<MrpackImportRequest> {
    using R = MrpackImportRequest;
    static constexpr Field fields[] = {field<&R::mrpackPath>(), field<&R::profileName>()};
    static constexpr Info info{"variant DownloadRequest::MrpackImport", fields};
};

template <>
struct json::Describe<CurseforgeImportRequest> {
    using R = CurseforgeImportRequest;
    static constexpr Field fields[] = {field<&R::zipPath>(), field<&R::profileName>()};
    static constexpr Info info{"variant DownloadRequest::CurseforgeImport", fields};
};

template <>
struct json::Describe<JavaRequest> {
    static constexpr Field fields[] = {field<&JavaRequest::majorVersion>()};
    static constexpr Info info{"variant DownloadRequest::Java", fields};
};

template <>
struct json::Describe<LoaderRequest> {
    static constexpr Field fields[] = {field<&LoaderRequest::profileId>()};
    static constexpr Info info{"variant DownloadRequest::Loader", fields};
};

template <>
struct json::Describe<DownloadRequest> {
    // The name of the alternative stands under "kind", which tells the eight requests apart when a
    // task is read back.
    static constexpr Tagged tagged{"DownloadRequest", "kind"};
    // Runs in step with the alternatives of the variant: index 3 is CurseforgeModRequest there and
    // "curseforgeMod" here. Add a new request at the same place in both, or requests after it are
    // stored under a wrong kind.
    static constexpr std::string_view names[] = {"profile",       "modpack",      "modrinthMod",
                                                 "curseforgeMod", "mrpackImport", "curseforgeImport",
                                                 "java",          "loader"};
};

template <>
struct json::Describe<DownloadTaskStatus> {
    // The n-th name belongs to the n-th enumerator: completed has the value 3 and so takes
    // names[3].
    static constexpr std::string_view names[] = {"queued", "scheduled", "active", "completed", "failed"};
};

template <>
struct json::Describe<DownloadTask> {
    using R = DownloadTask;
    // Names every member of DownloadTask. One that is added to the struct but not here would have
    // no place in the JSON and be lost at the next start. Of the lists, both are defaulted.
    static constexpr Field fields[] = {
        field<&R::id>(),
        field<&R::label>(),
        field<&R::request>(),
        field<&R::status>(),
        field<&R::progress>(),
        field<&R::detail>(),
        field<&R::error>(),
        field<&R::manualDownloads>().defaulted(),
        field<&R::failedFiles>().defaulted(),
        field<&R::targetProfileName>(),
        field<&R::targetProfileId>(),
        field<&R::scheduledAt>(),
        field<&R::createdAt>(),
        field<&R::startedAt>(),
        field<&R::finishedAt>(),
    };
    static constexpr Info info{"DownloadTask", fields};
};

template <>
struct json::Describe<DownloadQueueSnapshot> {
    using R = DownloadQueueSnapshot;
    static constexpr Field fields[] = {field<&R::tasks>(), field<&R::activeCount>(),
                                       field<&R::pendingCount>()};
    static constexpr Info info{"DownloadQueueSnapshot", fields};
};

template <>
struct json::Describe<ModpackInstallIssues> {
    using R = ModpackInstallIssues;
    static constexpr Field fields[] = {field<&R::profileId>(), field<&R::failedFiles>()};
    static constexpr Info info{"ModpackInstallIssues", fields};
};
