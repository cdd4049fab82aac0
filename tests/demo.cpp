// ./run demo: the built launcher takes an empty folder to a running game. The services are those of the
// tests, and so is the player.
#include "app/online_program.h"
#include "core/files/files.h"
#include "core/text/text.h"
#include "stand_ins/pretended_game.h"
#include "stand_ins/temporary_folder.h"

#include <chrono>
#include <csignal>
#include <iostream>
#include <thread>

namespace {

/// A version of the game with so many files that their way here can be watched.
void publish_game(PretendedMinecraft& minecraft) {
    make_playable(minecraft);
    for (int i = 1; i <= 40; ++i)
        minecraft.add_library("org.example:library" + std::to_string(i) + ":1",
                              std::string(200'000, char(i)));
    for (int i = 1; i <= 1000; ++i)
        minecraft.add_asset("sound" + std::to_string(i), std::string(20'000, 's') + std::to_string(i));
    minecraft.publish();
}

/// Tells on the terminal what the launcher tells its page.
class Page {
public:
    explicit Page(OnlineProgram& launcher) : launcher_(launcher) {
        launcher.listener = [this](const std::string& event, const json::Value& payload) {
            show(event, payload);
        };
    }

    json::Value call(const std::string& command, json::Object arguments = {}) {
        std::cout << "\n> " << command << " " << json::write_compact_json(json::Value(arguments))
                  << std::endl;
        return launcher_.call(command, std::move(arguments));
    }

private:
    void show(const std::string& event, const json::Value& payload) {
        if (event == "download-progress") {
            const std::string stage = payload.text_at("stage"), file = payload.text_at("file");
            const auto percent = static_cast<int>(*payload.find("percent")->get<std::uint64_t>());
            if (stage == stage_ && stage != "init" && percent < percent_ + 10)
                return; // hundreds of them come
            stage_ = stage;
            percent_ = percent;
            std::printf("%5d %%  %-10s %s\n", percent, stage.c_str(), file.c_str());
        } else if (event == "game-log-line") {
            std::printf("   game | %s\n", payload.text_at("line").c_str());
        } else if (event == "game-status") {
            std::printf("         %s\n", payload.text_at("message").c_str());
        } else if (event == "microsoft-login-status") {
            std::printf("         sign-in: %s\n", payload.get<std::string>()->c_str());
        }
        std::fflush(stdout);
    }

    OnlineProgram& launcher_;
    std::string stage_;
    int percent_ = 0;
};

void play(Page& page, OnlineProgram& launcher, const json::Object& player,
          const std::filesystem::path& game_dir) {
    using namespace std::chrono;
    const auto begin = steady_clock::now();
    page.call("launch_game", player);
    std::cout << "         started after " << duration_cast<milliseconds>(steady_clock::now() - begin).count()
              << " ms" << std::endl;
    launcher.wait_for("game-log-line", "line", "the game runs");
    std::this_thread::sleep_for(milliseconds(500));
    write_file_atomic(game_dir / "end", "0"); // the player quits
    launcher.wait_for("game-status", "status", "exited");
    std::filesystem::remove(game_dir / "end");
}

} // namespace

int main() {
    std::signal(SIGPIPE, SIG_IGN);
    TemporaryFolder folder;
    PretendedInternet internet;
    PretendedMicrosoft microsoft(internet);
    PretendedMinecraft minecraft(internet);
    std::cout << "From an empty folder to a running game. The internet, the game and its player are "
                 "pretended, the\n"
                 "launcher is the real one and keeps everything in "
              << folder.path().string() << std::endl;
    publish_game(minecraft);

    OnlineProgram launcher(folder, internet);
    Page page(launcher);
    try {
        const json::Value versions = page.call("get_versions");
        for (const json::Value& version : *versions.get<json::Array>())
            std::cout << "         " << version.text_at("id") << std::endl;
        const json::Value account = page.call("login_microsoft_sisu");
        std::cout << "         signed in as " << account.text_at("username") << std::endl;
        const json::Value profile = page.call(
            "create_profile", {{"name", "Insel"}, {"version", minecraft.version}, {"loader", "vanilla"}});
        page.call("select_profile", {{"profileId", profile.text_at("id")}});

        const json::Object player = {{"accessToken", account.text_at("accessToken")},
                                     {"username", account.text_at("username")},
                                     {"uuid", account.text_at("uuid")}};
        const std::filesystem::path game_dir =
            folder / "data/torvane-launcher/profiles" / profile.text_at("id") / ".minecraft";
        play(page, launcher, player, game_dir);
        std::cout << "\nFetched " << internet.requests().size()
                  << " files. Once more, with everything in place:\n";
        internet.forget_requests();
        play(page, launcher, player, game_dir);
        std::cout << "\nFetched " << internet.requests().size() << " files." << std::endl;
        return launcher.end();
    } catch (const std::exception& error) {
        std::cerr << error.what() << std::endl;
        return 1;
    }
}
