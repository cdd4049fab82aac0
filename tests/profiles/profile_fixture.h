// A launcher's data folder with its profiles, for tests that work with them.
#pragma once

#include "core/files/change_journals.h"
#include "core/files/files.h"
#include "profiles/profile_commands.h"
#include "profiles/running_games.h"
#include "stand_ins/error_of.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

#include <fstream>

class ProfileTest : public testing::Test {
protected:
    TemporaryFolder folder;
    Environment environment{{{"HOME", folder.path()}, {"XDG_DATA_HOME", folder / "data"}}};
    UserFolders folders = UserFolders::of(environment);
    std::filesystem::path data = folders.launcher_data_dir();
    Clock clock;
    DiagnosticLog log{data, clock};
    Settings settings{data, environment, clock, log};

    // What the rooms that are built on profiles answer.
    std::string signed_in;
    std::vector<std::string> prepared, forgotten;
    RunningGames games;
    ChangeJournals journals{data};
    Profiles profiles{folders, settings, clock, log, journals, games};
    Commands commands;

    ProfileTest() {
        ProfileNeighbours neighbours;
        neighbours.is_signed_in = [this](const std::string& uuid) { return uuid == signed_in; };
        neighbours.sync_mandatory_mods = [this](const Profile& created, std::stop_token) {
            prepared.push_back(created.name);
            throw Error("no network");
        };
        neighbours.remove_profile_from_sync_packs = [this](const std::string& id) {
            forgotten.push_back(id);
            throw Error("no packs");
        };
        add_profile_commands(commands, profiles, neighbours);
    }

    /// The answer, or the error's text.
    std::string call(std::string_view command, const json::Value& arguments = json::Object()) {
        try {
            return commands.run(command, arguments);
        } catch (const Error& error) {
            return error.what();
        }
    }

    /// A file of so many bytes, with its folders.
    static void make_file(const std::filesystem::path& path, std::string_view content = "x") {
        std::filesystem::create_directories(path.parent_path());
        std::ofstream(path, std::ios::binary) << content;
    }
    /// Of a task that waits for nothing: it throws Stopped where it would.
    static std::stop_token stopped() {
        std::stop_source source;
        source.request_stop();
        return source.get_token();
    }
    std::filesystem::path game_dir(const Profile& profile) const {
        return profiles.resolve_profile_game_dir(profile);
    }
};
