// The commands by which the page shows and changes the list of downloads.
#pragma once

#include "core/commands.h"
#include "downloads/download_jobs.h"

void add_download_commands(Commands& commands, DownloadQueue& queue, DownloadJobs& jobs);
