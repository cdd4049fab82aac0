// Mod loaders from a fresh profile to the running game.
#include "core/files/files.h"
#include "launch/launch_fixture.h"
#include "stand_ins/pretended_loaders.h"

TEST_F(LaunchTest, InstallsAMissingLoaderAndStartsTheGameThroughIt) {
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
        const std::string profile = create_profile(name, {{"loader", name},
                                                          {"loaderVersion", c.version},
                                                          {"useCustomEnvironmentVariables", true},
                                                          {"gameEnvironmentVariables", "GAME_EXIT=0"}});
        for (const bool is_installed : {false, true}) {
            internet.forget_requests();
            const json::Value launched = call("launch_game", player("anna"));
            EXPECT_EQ(launched.text_at("version"), c.id) << json::write_compact_json(launched);
            launcher.wait_for_work();
            EXPECT_EQ(internet.requests().empty(), is_installed);

            const std::string log = read_file(game_dir(profile) / "logs/latest.log");
            EXPECT_NE(log.find("loader: " + name + "\n"), std::string::npos) << log;
            EXPECT_NE(log.find(c.game + "\n"), std::string::npos) << "last in the class path: " << log;
            EXPECT_NE(log.find("argument: anna\n"), std::string::npos) << log;
        }
    }
}
