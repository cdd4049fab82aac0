// A launcher's data folder, the pretended internet, and the parts that fetch games and Java.
#pragma once

#include "core/files/change_journals.h"
#include "core/files/files.h"
#include "profiles/running_games.h"
#include "stand_ins/error_of.h"
#include "stand_ins/pretended_minecraft.h"
#include "stand_ins/temporary_folder.h"
#include "versions/version_commands.h"

#include <gtest/gtest.h>

class VersionsTest : public testing::Test {
protected:
    PretendedInternet internet;
    TemporaryFolder folder;
    Environment environment = internet.environment({{{"HOME", folder.path()}, {"PATH", "/usr/bin:/bin"}}});
    UserFolders folders = UserFolders::of(environment);
    std::filesystem::path data = folders.launcher_data_dir();
    std::filesystem::path shared = data / "minecraft";
    Clock clock;
    DiagnosticLog log{data, clock};
    Events events;
    http::Web web{environment, clock, log, folder / "pauses.json"};
    Settings settings{data, environment, clock, log};
    RunningGames games;
    ChangeJournals journals{data};
    Profiles profiles{folders, settings, clock, log, journals, games};
    GameDownloads downloads{web};
    VersionList versions{data, clock, web, downloads};
    JavaRuntimes java{data, environment, web, events};
    LoaderInstaller loaders; // a test sets them before its first preparation

    /// What the page would hear, one text for each event.
    std::vector<std::string> heard;
    Events::Subscription subscription = events.listen("", [this](const Event& event) {
        heard.push_back(std::string(event.name) + " " + std::string(event.payload));
    });

    /// See java_program.
    void install_java(const std::filesystem::path& runtime, const std::string& version,
                      const std::string& options = "") {
        install_program(runtime, java_program(version, options));
    }
    void install_program(const std::filesystem::path& runtime, const std::string& script) {
        const std::filesystem::path program = runtime / "bin/java";
        write_file_atomic(program, "#!/bin/sh\n" + script + "\n");
        std::filesystem::permissions(program, std::filesystem::perms(0755));
    }

    /// The addresses that were asked for since the last call.
    std::string requests() {
        std::string asked;
        for (const PretendedRequest& request : internet.requests())
            asked += request.host + request.path + " ";
        internet.forget_requests();
        return asked;
    }
};
