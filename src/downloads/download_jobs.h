// What there is to download: each kind of request with its name in the list and the work that it takes.
#pragma once

#include "content/content_installation.h"
#include "downloads/download_queue.h"
#include "loaders/loader_installation.h"
#include "modpacks/installation.h"
#include "profiles/profiles.h"
#include "versions/game_preparation.h"

class DownloadJobs {
public:
    DownloadJobs(Profiles& profiles, GamePreparation& preparation, JavaRuntimes& java,
                 LoaderInstallation& loaders, content::ContentInstallation& content,
                 const modpacks::Context& modpacks, const Clock& clock);

    /// A task for the list: to be run at once or from `scheduled_at` on, or done already when it asks for a
    /// Java that is there. Throws when there is nothing to do it for.
    DownloadTask new_task(const DownloadRequest& request, std::optional<std::uint64_t> scheduled_at,
                          std::stop_token stop);

    /// The queue's job.
    JobOutcome run(const DownloadTask& task, const DownloadQueue::Tell& tell, std::stop_token stop);

private:
    std::optional<Profile> find_profile(const std::optional<std::string>& id);
    std::string label_of(const DownloadRequest& request);
    void prepare_profile_files(const std::string& profile_id, const std::string& cause, std::stop_token stop);

    Profiles& profiles_;
    GamePreparation& preparation_;
    JavaRuntimes& java_;
    LoaderInstallation& loaders_;
    content::ContentInstallation& content_;
    const modpacks::Context& modpacks_;
    const Clock& clock_;
};
