// The player's list of downloads, and its commands.
#pragma once

#include "downloads/download_jobs.h"
#include "downloads/download_queue.h"
#include "loaders/room.h"

struct DownloadsRoom {
    DownloadsRoom(Foundation& base, ProfilesRoom& profiles, VersionsRoom& versions, LoadersRoom& loaders);

    DownloadJobs jobs;
    DownloadQueue queue;
};
