// The player's list of downloads, and its commands.
#pragma once

#include "content/room.h"
#include "downloads/download_jobs.h"
#include "downloads/download_queue.h"
#include "loaders/room.h"
#include "modpacks/room.h"

struct DownloadsRoom {
    DownloadsRoom(Foundation& base, ProfilesRoom& profiles, VersionsRoom& versions, LoadersRoom& loaders,
                  content::Room& content, modpacks::Room& modpacks);

    // Stands before queue, which binds a pointer to it: members are built in this order and
    // destroyed in reverse, so the pointer outlives its use.
    DownloadJobs jobs;
    DownloadQueue queue;
};
