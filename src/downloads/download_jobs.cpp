/*
 * Turns a request into an entry of the download list and later does the work that the entry stands
 * for. new_task fixes the label and the first status; run gets the stored task back and hands it
 * to the code for profiles, Java, loaders, content or modpacks. Both choose their branch with
 * std::visit, so a kind of request that lacks a label or a job doesn't compile. What comes back is
 * either nothing or the modpack's result, which the queue shows in the entry. The members are
 * references, so what they refer to must outlive the object.
 */
#include "downloads/download_jobs.h"

#include "core/crypto/crypto.h"
#include "loaders/loader_commands.h"
#include "modpacks/maker_packs.h"
#include "modpacks/pack_import.h"

namespace {

/// One function for each kind of request.
template <class... Functions>
struct ForEachKind : Functions... {
    using Functions::operator()...;
};

// An absent kind equals none of the texts and ends as "Mod", just like an unknown one.
std::string content_kind_label(const std::optional<std::string>& kind) {
    if (kind == "shader") return "Shader";
    if (kind == "resourcepack") return "Resourcepack";
    if (kind == "modpack") return "Modpack";
    return "Mod";
}

// Serves both the Modrinth and the CurseForge request. A missing content type counts as "mod", in
// step with the fallback of content_kind_label.
content::WantedPlace place_for(const auto& request) {
    return {request.profileId, request.contentType.value_or("mod")};
}

// The fields are filled by position, so the empty braces hold the place of the manual downloads,
// of which this kind of result has none to tell.
JobOutcome outcome_of(const modpacks::ModpackInstallResult& result) {
    return {{result.profileId, result.profileName, {}, result.failedFiles}};
}

JobOutcome outcome_of(const modpacks::ModpackImportResult& result) {
    return {{result.profileId, result.profileName, result.manualDownloads, result.failedFiles}};
}

/// The list says no more of a Modrinth pack than of a single file, unless something of it is missing.
JobOutcome outcome_of_mrpack(const modpacks::ModpackImportResult& result) {
    // With nothing returned the queue leaves the entry at its plain closing words; otherwise it
    // shows the profile and the failed files.
    return result.failedFiles.empty() ? std::nullopt : outcome_of(result);
}

/// What an imported file is called: as its profile will be, else as it is called on the disk.
std::string import_name(const std::optional<std::string>& profile_name, const std::filesystem::path& file) {
    if (profile_name) return *profile_name;
    // A path that ends in a separator has no file name, so its parent is asked: "packs/a/" gives
    // "a". Where that yields nothing usable, as for "/", the whole path serves as the name.
    const std::filesystem::path name = (file.has_filename() ? file : file.parent_path()).filename();
    return name.empty() || name == ".." ? file : name;
}

} // namespace

DownloadJobs::DownloadJobs(Profiles& profiles, GamePreparation& preparation, JavaRuntimes& java,
                           LoaderInstallation& loaders, content::ContentInstallation& content,
                           const modpacks::Context& modpacks, const Clock& clock)
    : profiles_(profiles), preparation_(preparation), java_(java), loaders_(loaders), content_(content),
      modpacks_(modpacks), clock_(clock) {}

// The list --------------------------------------------------------------------------------------------------

DownloadTask DownloadJobs::new_task(const DownloadRequest& request, std::optional<std::uint64_t> scheduled_at,
                                    std::stop_token stop) {
    DownloadTask task;
    task.id = random_uuid();
    // The label is made once and stored, so a profile that is renamed later keeps its old name
    // here. Making it also checks the request, since label_of throws for a profile request without
    // its profile.
    task.label = label_of(request);
    task.request = request;
    task.detail = "Wartet auf Download";
    task.scheduledAt = scheduled_at;
    task.createdAt = clock_.unix_seconds();
    // A time that isn't in the future changes nothing: scheduled for 500 at a clock of 500, the
    // task keeps its default status and need not wait.
    if (scheduled_at && *scheduled_at > task.createdAt) task.status = DownloadTaskStatus::scheduled;

    // Comes after the schedule on purpose: a Java that is installed already completes the task at
    // once, even if it was planned for later. Its three times are then the same.
    const auto* java = std::get_if<JavaRequest>(&request);
    if (java != nullptr && java_.find_installed_java(java->majorVersion, stop).found) {
        task.status = DownloadTaskStatus::completed;
        task.progress = 100;
        task.detail = "Java ist bereits installiert";
        task.startedAt = task.finishedAt = task.createdAt;
    }
    return task;
}

// Makes a missing profile an ordinary answer, so that each label can decide for itself what to do
// without one. Any Error of the lookup counts as missing.
std::optional<Profile> DownloadJobs::find_profile(const std::optional<std::string>& id) {
    if (!id) return {};
    try {
        return profiles_.find_profile(*id);
    } catch (const Error&) {
        return {};
    }
}

std::string DownloadJobs::label_of(const DownloadRequest& request) {
    // Shared by the two requests for single files, which differ in the platform's name and the id.
    // A shader for the profile "Test" reads "Shader (Modrinth) · abc → Test".
    auto mod = [this](const auto& wanted, const std::string& platform, const std::string& id) {
        const std::optional<Profile> profile = find_profile(wanted.profileId);
        return content_kind_label(wanted.contentType) + " (" + platform + ") · " + id + " → " +
               (profile ? profile->name : "neues Profil");
    };
    // Every branch has to return a std::string, because std::visit demands the same type from all
    // of them.
    const ForEachKind label{
        [&](const ProfileRequest& wanted) {
            const std::optional<Profile> profile = find_profile(wanted.profileId);
            // Refused before it enters the list, as there would be no files to prepare.
            if (!profile) throw Error("Profil nicht gefunden");
            return "Minecraft " + profile->version + " · " + profile->name;
        },
        [](const ModpackRequest& wanted) {
            return "Modpack · " + wanted.profileName.value_or(wanted.modpackId);
        },
        [&](const ModrinthModRequest& wanted) { return mod(wanted, "Modrinth", wanted.versionId); },
        [&](const CurseforgeModRequest& wanted) {
            return mod(wanted, "CurseForge", std::to_string(wanted.fileId));
        },
        [](const MrpackImportRequest& wanted) {
            return "Modpack-Import · " + import_name(wanted.profileName, wanted.mrpackPath);
        },
        [](const CurseforgeImportRequest& wanted) {
            return "CF-Import · " + import_name(wanted.profileName, wanted.zipPath);
        },
        [](const JavaRequest& wanted) {
            return "Java " + std::to_string(wanted.majorVersion) + " herunterladen";
        },
        [&](const LoaderRequest& wanted) {
            const std::optional<Profile> profile = find_profile(wanted.profileId);
            // Here a missing profile isn't refused; its id stands in for the name.
            if (!profile) return "Mod-Loader · " + wanted.profileId;
            return "Mod-Loader · " + profile->name + " · " +
                   std::string(loader_display_name(profile->loader));
        },
    };
    return std::visit(label, request);
}

// The work --------------------------------------------------------------------------------------------------

JobOutcome DownloadJobs::run(const DownloadTask& task, const DownloadQueue::Tell& tell,
                             std::stop_token stop) {
    // A stored task may hold something else than a DownloadRequest, namely what was kept of an
    // entry that couldn't be read. Such a task fails with the same text however often it is tried.
    const auto* request = std::get_if<DownloadRequest>(&task.request);
    if (request == nullptr) throw Error(unreadable_download);
    // Lets a modpack job go on in the profile that an earlier try began, and report a new one as
    // soon as it exists.
    const modpacks::QueuedJob queued{task.id, task.targetProfileId, tell.new_profile};
    const ForEachKind job{
        [&](const ProfileRequest& wanted) -> JobOutcome {
            prepare_profile_files(wanted.profileId, task.id, stop);
            return {};
        },
        [&](const JavaRequest& wanted) -> JobOutcome {
            java_.download_java_runtime(wanted.majorVersion, stop, task.id);
            tell.progress({100, "Java " + std::to_string(wanted.majorVersion) + " ist installiert"});
            return {};
        },
        [&](const LoaderRequest& wanted) -> JobOutcome {
            // The loader goes into the profile that comes with the turn, not into one looked up
            // before the wait.
            const Profiles::AtWork work = profiles_.take_turn(wanted.profileId, stop);
            install_loader(work.profile, preparation_, java_, loaders_, stop);
            return {};
        },
        [&](const ModrinthModRequest& wanted) -> JobOutcome {
            // The file may turn out to be a whole modpack. Then the import follows within the same
            // task; otherwise the work is done and there is nothing more to tell.
            const auto modpack = content_.run_modrinth_file_job(wanted.versionId, place_for(wanted), stop);
            if (!modpack) return {};
            return outcome_of_mrpack(import_downloaded_modpack(modpacks_, *modpack, stop, queued));
        },
        [&](const CurseforgeModRequest& wanted) -> JobOutcome {
            const auto modpack = content_.run_curseforge_file_job(wanted.fileId, place_for(wanted), stop);
            if (!modpack) return {};
            // Unlike a Modrinth pack, this one always reports its outcome, since files may be left
            // that the player has to download by hand.
            return outcome_of(import_downloaded_modpack(modpacks_, *modpack, stop, queued));
        },
        [&](const ModpackRequest& wanted) {
            // With a profile the pack is refreshed there and the wanted name plays no part;
            // without one it is installed under that name.
            return outcome_of(
                wanted.profileId
                    ? refresh_torvane_modpack(modpacks_, *wanted.profileId, stop, wanted.modpackId, queued)
                    : install_torvane_modpack(modpacks_, wanted.modpackId, wanted.profileName, stop, queued));
        },
        [&](const MrpackImportRequest& wanted) {
            return outcome_of_mrpack(
                import_mrpack_file(modpacks_, {wanted.mrpackPath, wanted.profileName, queued}, stop));
        },
        [&](const CurseforgeImportRequest& wanted) {
            return outcome_of(
                import_curseforge_zip(modpacks_, {wanted.zipPath, wanted.profileName, queued}, stop));
        },
    };
    return std::visit(job, *request);
}

// The task's id goes along as the cause, by which the events of the preparation can be matched to
// the entry in the list.
void DownloadJobs::prepare_profile_files(const std::string& profile_id, const std::string& cause,
                                         std::stop_token stop) {
    const Profiles::AtWork work = profiles_.take_turn_between_games(profile_id, stop);
    GamePreparation::Options options;
    options.prepares_only = true;
    options.cause = cause;
    preparation_.prepare(work.profile, options, stop);
}
