// ./run demo: the built launcher takes an empty folder to a running game. The services are those of the
// tests, and so is the player.
#include "app/online_program.h"
#include "core/files/files.h"
#include "stand_ins/pretended_game.h"
#include "stand_ins/temporary_folder.h"

#include <chrono>
#include <csignal>
#include <cstdio>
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

/// Tells on the terminal what the page hears.
class Terminal {
public:
    void show_call(const std::string& command, const json::Object& arguments) {
        std::printf("\n> %s %s\n", command.c_str(), json::write_compact_json(json::Value(arguments)).c_str());
    }

    void show_event(const std::string& event, const json::Value& payload) {
        if (event == "download-progress")
            show_progress(payload);
        else if (event == "microsoft-login-status")
            std::printf("         sign-in: %s\n", payload.get<std::string>()->c_str());
        else if (event == "game-status")
            std::printf("         %s\n", payload.text_at("message").c_str());
        else if (event == "game-log-line")
            std::printf("   game | %s\n", payload.text_at("line").c_str());
    }

private:
    void show_progress(const json::Value& progress) {
        const std::string stage = progress.text_at("stage"), file = progress.text_at("file");
        const auto percent = static_cast<int>(*progress.find("percent")->get<std::uint64_t>());
        const bool is_news = stage != stage_ || stage == "init" || percent == 100 || percent >= percent_ + 10;
        if (!is_news) return; // hundreds of them come
        stage_ = stage;
        percent_ = percent;
        std::printf("%5d %%  %-10s %s\n", percent, stage.c_str(), file.c_str());
    }

    std::string stage_;
    int percent_ = 0;
};

void play(OnlineProgram& launcher, const json::Object& player, const std::filesystem::path& game_dir) {
    using namespace std::chrono;
    const auto begin = steady_clock::now();
    launcher.run("launch_game", player);
    std::printf("         started after %d ms\n",
                static_cast<int>(duration_cast<milliseconds>(steady_clock::now() - begin).count()));
    launcher.wait_for("game-log-line", "line", "the game runs");
    std::this_thread::sleep_for(milliseconds(500));
    write_file_atomic(game_dir / "end", "0"); // the player quits
    launcher.wait_for("game-status", "status", "exited");
    std::filesystem::remove(game_dir / "end");
}

} // namespace

int main() {
    std::signal(SIGPIPE, SIG_IGN);
    std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ); // each line as it happens, into a pipe too
    TemporaryFolder folder;
    PretendedInternet internet;
    PretendedMicrosoft microsoft(internet);
    PretendedMinecraft minecraft(internet);
    publish_game(minecraft);
    std::printf(
        "From an empty folder to a running game. The internet, the game and its player are pretended. The\n"
        "launcher is the real one; it keeps everything in %s, which goes at the end.\n",
        folder.path().c_str());
    try {
        Terminal terminal;
        OnlineProgram launcher(folder, internet);
        launcher.caller = [&](auto& command, auto& arguments) { terminal.show_call(command, arguments); };
        launcher.listener = [&](auto& event, auto& payload) { terminal.show_event(event, payload); };

        launcher.run("get_versions");
        const json::Object player = launcher.sign_in();
        const std::filesystem::path game_dir = launcher.create_profile("Insel", minecraft.version);
        for (const char* where : {"nothing", "everything"}) {
            internet.forget_requests();
            std::printf("\nWith %s in place:\n", where);
            play(launcher, player, game_dir);
            std::printf("         %zu requests\n", internet.requests().size());
        }
        return launcher.end();
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
