/*
 * Builds the jobs out of the other rooms' parts, gives the queue DownloadJobs::run to carry out
 * its tasks, and then registers the commands that work on both.
 */
#include "downloads/room.h"

#include "downloads/download_commands.h"

DownloadsRoom::DownloadsRoom(Foundation& base, ProfilesRoom& profiles, VersionsRoom& versions,
                             LoadersRoom& loaders, content::Room& content, modpacks::Room& modpacks)
    : jobs(profiles.store, versions.preparation, versions.java, loaders.installation, content.installation,
           modpacks.context, base.clock),
      queue(base.data_dir, base.clock, base.log, base.events, base.tasks,
            std::bind_front(&DownloadJobs::run, &jobs)) {
    add_download_commands(base.commands, queue, jobs);
}
