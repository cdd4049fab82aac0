// How long a player waits for his game when all its files are there: from the call to the running Java.
#include "benchmarks/measures.h"

#include "app/online_program.h"
#include "core/files/files.h"
#include "stand_ins/pretended_game.h"
#include "stand_ins/temporary_folder.h"

#include <cstdio>

void measure_game_start() {
    TemporaryFolder folder;
    PretendedInternet internet;
    PretendedMicrosoft microsoft(internet);
    PretendedMinecraft minecraft(internet);
    make_playable(minecraft);
    for (int i = 0; i < 4000; ++i) minecraft.add_asset("asset" + std::to_string(i), std::to_string(i));
    for (int i = 0; i < 60; ++i)
        minecraft.add_library("org.example:library" + std::to_string(i) + ":1", "a library");
    minecraft.publish();

    json::Object player;
    auto start = [&](OnlineProgram& launcher) {
        const double time = milliseconds([&] { launcher.run("launch_game", player); });
        launcher.wait_for("game-status", "status", "exited");
        return time;
    };
    {
        OnlineProgram launcher(folder, internet);
        player = launcher.sign_in();
        const std::filesystem::path game_dir = launcher.create_profile("Insel", minecraft.version);
        std::filesystem::create_directories(game_dir);
        write_file_atomic(game_dir / "end", "0"); // each game ends at once
        start(launcher);
        launcher.end();
    }
    OnlineProgram launcher(folder, internet);
    launcher.run("get_profiles"); // it is there before its user plays
    for (const char* which : {"the first start", "every further start"})
        std::printf("%s of a game whose files are there: %.1f ms\n", which, start(launcher));
    launcher.end();
}
