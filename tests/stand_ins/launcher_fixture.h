// The one way to test a room: a whole launcher in a temporary folder, on the pretended internet.
//
//     class WorldsTest : public LauncherTest {};
//     TEST_F(WorldsTest, ListsNone) {
//         const std::string id = create_profile("Insel");
//         EXPECT_EQ(call("list_worlds", {{"profileId", id}}), json::parse("[]"));
//     }
#pragma once

#include "core/environment.h"
#include "core/json/records.h"
#include "stand_ins/pretended_internet.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <memory>
#include <ostream>
#include <stop_token>
#include <string>
#include <vector>

class Clock;
class Launcher; // app/launcher.h; app/rooms.h for its parts
class PretendedTorvane;

namespace json {
/// For the messages of failed tests.
void PrintTo(const Value& value, std::ostream* out);
} // namespace json

/// One user's launcher. It starts when it is first needed, so a test may change its environment and files
/// before. All methods but quit() may be called from several threads.
class TestedLauncher {
public:
    explicit TestedLauncher(PretendedInternet& internet);
    ~TestedLauncher();

    TemporaryFolder folder; // the user's home
    Environment environment;
    const std::filesystem::path data_dir; // the launcher's own

    Launcher& launcher();
    Clock& clock();
    /// Ends it as the end of its input does. The next call starts another in the same folder.
    void quit();

    /// The command's result; the text of its error when it fails.
    json::Value call(const std::string& command, const json::Object& arguments = {},
                     std::stop_token stop = {});
    /// The result as the page gets it, keys in their order; the text of its error when it fails.
    std::string call_text(const std::string& command, const json::Object& arguments = {});
    /// For the steps that lead up to what is tested: throws when the command fails.
    json::Value run(const std::string& command, const json::Object& arguments = {});

    /// The payloads of all events of this name so far.
    std::vector<json::Value> heard(std::string_view event);
    /// All events so far, but for the progress of downloads, as lines: game-status {"status":...}
    std::vector<std::string> heard();
    /// Waits until such a line, of whatever event, holds this text, and gives the last that does.
    std::string wait_for(std::string_view text);
    void forget_events();

    /// Makes a profile of 1.20.4 without a loader, changes these members of it and selects it. Gives its id.
    /// Nothing is fetched for it, whichever loader it is given.
    std::string create_profile(const std::string& name, const json::Object& changes = {});
    std::filesystem::path game_dir(const std::string& profile_id) const;

    /// Puts a Microsoft account into the vault, which the pretended Minecraft service accepts: its ids are
    /// the player's name, its token is "token-of-<name>".
    void sign_in(const std::string& name);
    /// The arguments by which launch_game names him.
    static json::Object player(const std::string& name);
    /// Signs in with the maker's service, through the commands and the pretended browser.
    void sign_in_with_maker(PretendedTorvane& torvane, const std::string& user);

private:
    struct State;
    PretendedInternet& internet_;
    const std::unique_ptr<State> state_;
};

/// The internet is made before the launcher that uses it.
struct WithPretendedInternet {
    PretendedInternet internet;
};

class LauncherTest : public testing::Test, public WithPretendedInternet, public TestedLauncher {
protected:
    LauncherTest() : TestedLauncher(internet) {}
    /// The launcher ends before the members of a derived fixture go.
    void TearDown() override { quit(); }
};

/// Writes a file, with its folders.
void put_file(const std::filesystem::path& path, std::string_view content = "x");
/// The paths of all files below the folder, sorted; none when it is missing.
std::vector<std::string> files_below(const std::filesystem::path& folder);
/// Whether the process ("/proc/self") has this file open.
bool has_open(const std::filesystem::path& process, const std::filesystem::path& file);
/// Asks again and again, for a minute at most. False when it never came true.
bool eventually(const std::function<bool()>& is_true);
