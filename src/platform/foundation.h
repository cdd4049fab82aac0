// What every room uses. It is made before the rooms and goes after them.
#pragma once

#include "core/clock.h"
#include "core/commands.h"
#include "core/diagnostic_log.h"
#include "core/environment.h"
#include "core/events.h"
#include "core/files/change_journals.h"
#include "core/files/file_digests.h"
#include "core/http/web.h"
#include "core/tasks/tasks.h"
#include "platform/user_folders.h"

#include <filesystem>

struct Foundation {
    const Environment environment;
    const std::filesystem::path program; // the launcher's own
    const UserFolders folders = UserFolders::of(environment);
    const std::filesystem::path data_dir = folders.launcher_data_dir();
    Clock clock{};
    DiagnosticLog log{data_dir, clock};
    Events events{};
    http::Web web{environment, clock, log, folders.launcher_cache_dir() / "network-backoff.json"};
    FileDigests digests = FileDigests();
    ChangeJournals journals{data_dir};
    Commands commands{};
    Tasks tasks{};
};
