// The built launcher: mod loaders from a fresh profile to the running game.
#include "app/online_program.h"
#include "core/files/files.h"
#include "stand_ins/playable_test.h"
#include "stand_ins/pretended_loaders.h"

#include <gtest/gtest.h>

using BuiltLauncher = PlayableTest;

// Each loader is launched twice from one profile. The first launch has to install it, and the
// second must manage with what is on disk.
TEST_F(BuiltLauncher, InstallsAMissingLoaderAndStartsTheGameThroughIt) {
    OnlineProgram launcher(folder, internet);
    const json::Object player = launcher.sign_in();

    // id is the version that the launch reports, and game is the end of the path of the jar
    // expected last in the class path: the plain game for Fabric and Quilt, the installer's
    // changed one for the others.
    struct Case {
        ModLoader loader;
        std::string version, id, game;
    };
    for (const Case& c : std::vector<Case>{
             {ModLoader::fabric, "0.15.7", "fabric-loader-0.15.7-1.20.4", "/1.20.4.jar"},
             {ModLoader::quilt, "0.26.0", "quilt-loader-0.26.0-1.20.4", "/1.20.4.jar"},
             {ModLoader::forge, "49.0.3", "1.20.4-forge-49.0.3", "/game-changed.jar"},
             {ModLoader::neoforge, "20.4.237", "neoforge-20.4.237", "/game-changed.jar"},
         }) {
        const std::string name(loader_name(c.loader));
        publish_loader(minecraft, c.loader, c.version);
        const std::filesystem::path game_dir = launcher.create_profile(
            name, minecraft.version, {{"loader", name}, {"loaderVersion", c.version}});
        write_file_atomic(game_dir / "end", "0"); // the game ends as soon as it runs
        for (const bool is_installed : {false, true}) {
            internet.forget_requests();
            EXPECT_EQ(launcher.run("launch_game", player).text_at("version"), c.id);
            launcher.wait_for("game-status", "status", "exited");
            const std::size_t for_mods =
                internet.requests("content.torvane.example", "/api/mandatory-mods").size();
            // One comparison serves both rounds. The mandatory mods are asked for even when all is
            // installed, so they are counted apart: the totals agree on the second launch and must
            // differ on the first.
            EXPECT_EQ(internet.requests().size() == for_mods, is_installed);

            const std::string log = read_file(game_dir / "logs/latest.log");
            EXPECT_NE(log.find("loader: " + name + "\n"), std::string::npos) << log;
            EXPECT_NE(log.find(c.game + "\n"), std::string::npos) << "last in the class path: " << log;
        }
    }
    EXPECT_EQ(launcher.end(), 0);
}

// The changed jar is made by the installer on this machine, so a repair must bring it back in
// whole.
TEST_F(BuiltLauncher, RepairsTheGameThatAnInstallerHasChanged) {
    OnlineProgram launcher(folder, internet);
    for (const auto& [loader, version] :
         {std::pair(ModLoader::forge, "49"), {ModLoader::neoforge, "20.4.1"}}) {
        const std::string name(loader_name(loader));
        publish_loader(minecraft, loader, version);
        const std::filesystem::path game_dir =
            launcher.create_profile(name, minecraft.version, {{"loader", name}, {"loaderVersion", version}});
        // The folder above the game folder bears the id of the profile.
        const json::Object profile{{"profileId", game_dir.parent_path().filename().string()}};
        const std::filesystem::path game =
            launcher.data_dir() / "minecraft/libraries/org/example/game/changed/game-changed.jar";
        // The first repair finds nothing installed and so creates the jar, which then serves as
        // the measure for the next one.
        launcher.run("repair_profile_files", profile);
        const std::string whole = read_file(game);
        // Cut to 100 bytes, the file still exists, so a repair that looked only for missing files
        // would pass it over.
        std::filesystem::resize_file(game, 100);
        launcher.run("repair_profile_files", profile);
        EXPECT_TRUE(read_file(game) == whole) << name;
        std::filesystem::remove(game);
        launcher.run("repair_profile_files", profile);
        EXPECT_TRUE(std::filesystem::exists(game)) << name;
    }
}
