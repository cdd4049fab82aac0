// Packs before a launch, with a game that a real Java runs.
#include "packs/pack_fixture.h"

#include "app/launcher.h"
#include "app/rooms.h"
#include "packs/apply/application.h"
#include "packs/resolve/platforms.h"
#include "packs/room.h"
#include "stand_ins/pretended_catalog.h"
#include "stand_ins/pretended_game.h"
#include "stand_ins/pretended_loaders.h"

#include <future>

namespace fs = std::filesystem;

namespace {

class PackLaunchTest : public PackTest {
protected:
    PackLaunchTest() {
        make_playable(minecraft);
        minecraft.publish();
        publish_loader(minecraft, ModLoader::fabric, "0.15.7");
        sign_in("cleo");
        cleo = create_profile("Cleo", {{"loader", "fabric"}, {"loaderVersion", "0.15.7"}});
        cleo_dir = game_dir(cleo);
        put_file(cleo_dir / "end", "0"); // the game ends as soon as it runs
        prepare("link_profile_to_sync_pack", {{"profileId", cleo}});
        prepare("set_prepared_auto_apply", {{"enabled", true}});
        add_mod("alpha");
    }

    void play() {
        forget_events();
        run("launch_game", player("cleo"));
        wait_for(R"("status":"exited")");
        ASSERT_TRUE(
            eventually([&] { return !launcher().rooms().profiles.games.is_running_or_starting(cleo); }));
    }

    PretendedMinecraft minecraft{internet};
    PretendedCatalog catalog{internet};
    std::string cleo;
    fs::path cleo_dir;
};

TEST_F(PackLaunchTest, ThePackGoesToThisProfileAloneAndOnlyOnce) {
    add_template("a.toml", "a");
    add_data("servers.dat", "servers", "replace");
    add_data("saves/Insel/level.dat", "world", "keep");
    add_data("options.txt", "fov:1\n", "replace"); // to which the launch adds lines of its own
    play();
    EXPECT_EQ(files_below(cleo_dir / "mods"), Names{"alpha.jar"});
    EXPECT_EQ(files_below(anna_dir), Names{});
    EXPECT_EQ(heard("sync-pack-progress").size(), 0u);
    EXPECT_EQ(internet.requests(PretendedModrinth::api).size(), 2u);

    const Names stored = files_below(pack_dir);
    const FileState jar = file_state(cleo_dir / "mods/alpha.jar");
    play();
    EXPECT_EQ(files_below(pack_dir), stored) << "no second backup";
    EXPECT_EQ(file_state(cleo_dir / "mods/alpha.jar"), jar);
    EXPECT_EQ(internet.requests(PretendedModrinth::cdn).size(), 1u);

    fs::remove(cleo_dir / "mods/alpha.jar");
    play();
    EXPECT_EQ(files_below(cleo_dir / "mods"), Names{"alpha.jar"});
}

TEST_F(PackLaunchTest, AtALaunchThePlayersOwnVersionStandsForThePacks) {
    const auto jar = [](const std::string& version) {
        return zip_of({{"fabric.mod.json", R"({"id":"alpha"})"}, {"version", version}});
    };
    publish({.id = "alpha-2", .project = "alpha", .filename = "alpha-2.jar", .bytes = jar("2")});
    put_file(cleo_dir / "mods/build.jar", jar("the player's"));
    const packs::Context& context = launcher().rooms().packs.context;
    Names stored;
    for (int launch = 0; launch < 2; ++launch) {
        packs::apply_prepared_packs_on_launch(context, cleo,
                                              std::make_shared<packs::Platforms>(context.content), {});
        EXPECT_EQ(files_below(cleo_dir / "mods"), Names{"build.jar"});
        if (launch > 0) {
            EXPECT_EQ(files_below(pack_dir), stored) << "the second changes nothing";
        }
        stored = files_below(pack_dir);
    }
}

TEST_F(PackLaunchTest, OutfitsAreLeftOutWhileAnotherGameRuns) {
    const fs::path outfits =
        fs::path(run("get_settings").text_at("gameDir")) / ".torvane/cosmetic-outfits.json";
    add_data(".torvane/cosmetic-outfits.json", R"({"version":1,"outfits":[]})", "replace");
    {
        const auto other = start_game(ben);
        play();
        EXPECT_TRUE(fs::exists(cleo_dir / "mods/alpha.jar"));
        EXPECT_FALSE(fs::exists(outfits));
    }
    play();
    EXPECT_TRUE(fs::exists(outfits));
}

TEST_F(PackLaunchTest, APackThatIsDeletedWhileTheLaunchWaitsForItIsPassedOver) {
    packs::Room& room = launcher().rooms().packs;
    std::optional<packs::PackStoreLock> busy = room.store.lock(pack, {});
    const packs::LaunchAnswers answers = std::make_shared<packs::Platforms>(room.context.content);
    auto launch = std::async(std::launch::async,
                             [&] { packs::apply_prepared_packs_on_launch(room.context, cleo, answers, {}); });
    for (int i = 0; i < 50; ++i) run("get_sync_packs");
    prepare("delete_sync_pack");
    busy.reset();
    EXPECT_NO_THROW(launch.get());
    EXPECT_EQ(files_below(cleo_dir / "mods"), Names{});
}

TEST_F(PackLaunchTest, APackWithADamagedRecordIsPassedOverAndNamed) {
    const std::string other =
        run("create_sync_pack", {{"name", "Kaputt"}, {"profileIds", Array{cleo}}}).text_at("id");
    run("set_prepared_auto_apply", {{"packId", other}, {"enabled", true}});
    const packs::Context& context = launcher().rooms().packs.context;
    const fs::path other_dir = data_dir / "prepared-packs" / other;
    for (const fs::path& record : {cleo_dir / (".torvane-pack-" + other + ".json"), other_dir / "data.json",
                                   other_dir / "pack.json"}) {
        put_file(record, "{ cut o");
        fs::remove(cleo_dir / "mods/alpha.jar");
        testing::internal::CaptureStderr();
        packs::apply_prepared_packs_on_launch(context, cleo,
                                              std::make_shared<packs::Platforms>(context.content), {});
        EXPECT_THAT(testing::internal::GetCapturedStderr(),
                    HasSubstr("Pack Kaputt: " + record.string() + " kann nicht gelesen werden: "));
        EXPECT_EQ(files_below(cleo_dir / "mods"), Names{"alpha.jar"});
    }
}

TEST_F(PackLaunchTest, AConfigurationThatCannotBeMergedStaysAndOnlyTheButtonRefuses) {
    add_data("config/a.json", R"({"a":1})", "merge");
    put_file(cleo_dir / "config/a.json", "");
    EXPECT_THAT(
        say("apply_prepared_pack"),
        StartsWith("Pack konnte nicht angewendet werden.\nPack: Unser Pack\nProfil: Cleo\nZiel: Minecraft "
                   "1.20.4 / fabric\nPack-Eintrag: config/a.json\nSchritt: Dateien vorbereiten\n\n"
                   "Ungültiges JSON: "));

    const packs::Context& context = launcher().rooms().packs.context;
    packs::apply_prepared_packs_on_launch(context, cleo, std::make_shared<packs::Platforms>(context.content),
                                          {});
    EXPECT_EQ(files_below(cleo_dir / "mods"), Names{"alpha.jar"});
    EXPECT_EQ(read_file(cleo_dir / "config/a.json"), "");
    EXPECT_THAT(read_file(data_dir / "logs/launcher.log"),
                HasSubstr("Pack Unser Pack: config/a.json bleibt, wie es ist"));
}

TEST_F(PackLaunchTest, APlatformThatIsDownIsAskedOnceAndEndsTheLaunch) {
    internet.answer(PretendedModrinth::api, "/v2/*", PretendedAnswer{.status = 500});
    EXPECT_THAT(call_text("launch_game", player("cleo")), StartsWith("Pack konnte nicht angewendet werden."));
    EXPECT_EQ(internet.requests(PretendedModrinth::api).size(), 1u);

    // One that takes no more requests for now is waited for, and given up after a minute.
    internet.answer(PretendedModrinth::api, "/v2/*", PretendedAnswer{.status = 429});
    {
        const std::jthread time = modrinth.hurry(clock());
        EXPECT_THAT(call_text("launch_game", player("cleo")), HasSubstr("seit einer Minute"));
    }

    prepare("set_prepared_auto_apply", {{"enabled", false}});
    put_file(data_dir / "packs.json", "{}");
    EXPECT_EQ(call("launch_game", player("cleo")), "Modlisten-Speicher ist ungueltig");
    fs::remove(data_dir / "packs.json");
    play();
    EXPECT_EQ(files_below(cleo_dir / "mods"), Names{});
}

} // namespace
