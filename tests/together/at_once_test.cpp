// Several rooms work on one profile at the same time.
#include "together/busy_profile.h"

#include "stand_ins/pretended_game.h"
#include "stand_ins/pretended_loaders.h"

#include <gmock/gmock.h>

namespace fs = std::filesystem;
using testing::AnyOf;

namespace {

/// A profile that is deleted is taken off the pack's list, too.
constexpr const char* pack_has_changed = "Pack Pack wurde inzwischen geändert. Bitte erneut versuchen.";

// A gate stops one call at a known point, in a download, while the next ones are begun without
// waiting for their answers. After the gate is opened, failure_of waits for each outcome.
class AtOnce : public BusyProfile {
protected:
    /// Gives the game directory of a profile that is made from the export.
    fs::path import_exported() {
        // Needs an export that has been answered, since it reads the finished archive.
        const Value made = launcher->run("import_profile_cmd", {{"zipPath", exported.string()}});
        return data_dir / "profiles" / made.text_at("id") / ".minecraft";
    }

    /// The modpack's next version is for another version of the game.
    void move_modpack_to(PretendedMinecraft& next) {
        // The game and its loader have to be there before the modpack names that version.
        make_playable(next);
        next.publish();
        publish_loader(next, ModLoader::fabric, "0.15.7");
        catalog.set_modpack("p", {catalog.modpack_mod("new", "new.jar", jar_of("new.jar"))}, {},
                            {{"version", "2"}, {"mcVersion", next.version}});
    }
};

TEST_F(AtOnce, BehindAnUpdateEachHasItsTurn) {
    publish_news();
    hold_up_mod("new.jar");
    const Call update = begin_update();
    wait_until_asked_for("new.jar");
    const Call application = begin_application();
    // The application has got as far as changing files, but the update still has the profile. So
    // neither alpha.jar nor new.jar may be there yet.
    launcher->wait_for("sync-pack-progress", "phase", "Sichern und anwenden");
    EXPECT_EQ(mods(), (Names{"old.jar", "own.jar"}));
    const Call deletion = begin_deletion();

    release();
    EXPECT_EQ(failure_of(update), "");
    // Which of the two comes first behind the update is open. The application succeeds before the
    // deletion, finds the profile missing after it, or sees that the pack's list has changed in
    // between.
    EXPECT_THAT(failure_of(application), AnyOf("", "Verknüpftes Profil fehlt", pack_has_changed));
    EXPECT_EQ(failure_of(deletion), "");
    EXPECT_FALSE(fs::exists(dir));
    expect_all_is_well();
}

TEST_F(AtOnce, AnExportWaitsForAnUpdate) {
    publish_news();
    hold_up_mod("new.jar");
    const Call update = begin_update();
    wait_until_asked_for("new.jar");
    const Call exporting = begin_export();
    // Gives the export time to run ahead if it didn't wait, and shows that the list of profiles is
    // answered meanwhile.
    for (int i = 0; i < 20; ++i) ASSERT_TRUE(is_listed());

    release();
    EXPECT_EQ(failure_of(update), "");
    EXPECT_EQ(failure_of(exporting), "");
    const fs::path imported = import_exported();
    // The new mod without the old one: the export has seen the finished update and no state in
    // between.
    EXPECT_TRUE(fs::exists(imported / "mods/new.jar"));
    EXPECT_FALSE(fs::exists(imported / "mods/old.jar"));
    expect_players_files(imported);
}

TEST_F(AtOnce, AnUpdateWaitsForAnExportButALaunchDoesNot) {
    add_huge_world();
    // The answer isn't kept, for this export is broken off at the end.
    begin_export();
    wait_until_huge_world_is_read();
    play_before_the_news();
    // The launch has asked for the same address. Without this, its request would be taken for that
    // of the update.
    internet.forget_requests();
    const Call update = begin_update();
    ASSERT_TRUE(eventually([&] { return !internet.requests(catalog.site, "/api/modpacks/p").empty(); }));
    for (int i = 0; i < 200; ++i) ASSERT_TRUE(is_listed());
    EXPECT_FALSE(launcher->is_answered(update));
    EXPECT_EQ(mods(), (Names{"old.jar", "own.jar"}));
    interrupt(Ending::quit);
}

TEST_F(AtOnce, ADeletionWaitsForAnExport) {
    add_huge_world();
    const Call exporting = begin_export();
    wait_until_huge_world_is_read();
    const Call deletion = begin_deletion();
    for (int i = 0; i < 20; ++i) ASSERT_TRUE(is_listed());
    // Neither has an answer: the export is still at the huge world, and the deletion stands behind
    // it.
    EXPECT_FALSE(launcher->is_answered(deletion) || launcher->is_answered(exporting));
    interrupt(Ending::quit);
    // The deletion that was still waiting when the launcher quit must not have begun.
    expect_players_files(dir);
}

TEST_F(AtOnce, APackThatWasPlannedForTheOldGameVersionIsNotApplied) {
    publish_news();
    hold_up_mod("alpha.jar");
    const Call application = begin_application();
    // The pack's mod has been chosen for the old game version by now. The update isn't kept
    // waiting by this download and changes the version underneath it.
    wait_until_asked_for("alpha.jar");
    PretendedMinecraft next(internet, "1.20.3");
    move_modpack_to(next);
    EXPECT_EQ(failure_of(begin_update()), "");

    release();
    EXPECT_EQ(failure_of(application), "Profil Pack p wurde inzwischen geändert. Bitte erneut versuchen.");
    // No alpha.jar: the outdated plan was dropped as a whole.
    EXPECT_EQ(mods(), (Names{"new.jar", "own.jar"}));
}

TEST_F(AtOnce, ALaunchDoesNotTakeBackAnUpdateThatOvertookIt) {
    // The launch has heard of the first version, and waits for the mandatory mods.
    hold_up(catalog.content, "/api/mandatory-mods", {.status = 503});
    internet.forget_requests();
    const Call launch = begin_launch();
    ASSERT_TRUE(eventually([&] { return !internet.requests(catalog.site, "/api/modpacks/p").empty(); }));
    launcher->wait_for("download-progress", "file", "Pflicht-Mods werden synchronisiert…");
    // Published only after the launch has read version 1, so that the launch holds outdated
    // details when the update overtakes it.
    catalog.set_modpack("p", {catalog.modpack_mod("new", "new.jar", jar_of("new.jar"))}, {},
                        {{"version", "2"}});
    EXPECT_EQ(failure_of(begin_update()), "");

    release();
    EXPECT_EQ(failure_of(launch), "");
    // The launch has not brought old.jar back. core.jar is missing because the mandatory mods were
    // answered with 503, which doesn't stop a launch.
    EXPECT_EQ(mods(), (Names{"new.jar", "own.jar"}));
}

TEST_F(AtOnce, ALaunchThatWaitedForAnUpdateStartsTheNewGameVersion) {
    Gate& social = hold_up(backend.host(), "/api/*", {.status = 503});
    const Call launch = begin_launch();
    launcher->wait_for("download-progress", "file", "Minecraft wird vorbereitet…");
    PretendedMinecraft next(internet, "1.20.3");
    move_modpack_to(next);
    // Taken before the address is held up, to serve as the body of the held answer.
    const Value detail = catalog.detail_of("p");
    hold_up(catalog.site, "/api/modpacks/p", {.body = json::write_compact_json(detail)});
    internet.forget_requests();
    const Call update = begin_update();
    ASSERT_TRUE(eventually([&] { return !internet.requests(catalog.site).empty(); }));
    // Frees the launch alone. The update's gate stays shut, so the launch goes on until it has to
    // wait for the update.
    social.open();
    launcher->wait_for("download-progress", "file", "Launcher wird gestartet…");

    release();
    EXPECT_EQ(failure_of(update), "");
    EXPECT_THAT(launcher->answer_to(launch).text_at({"ok", "version"}), testing::HasSubstr("1.20.3"));
}

TEST_F(AtOnce, WhatAnUpdateHasBroughtMeanwhileStopsNoSync) {
    play_before_the_news();
    stage_sync();
    EXPECT_EQ(failure_of(begin_update()), "");
    // The end of the game lets the staged sync install its mods. The game then starts again, which
    // is what the next line waits for.
    leave_game(dir);
    launcher->wait_for("game-log-line", "line", "the game runs");
    EXPECT_EQ(mods(), (Names{"chat.jar", "new.jar", "own.jar"}));
    expect_all_is_well();
}

/// Nothing is held up here: each order gives other meetings, and so does each run.
class Race : public AtOnce, public testing::WithParamInterface<std::string> {
protected:
    // Lets the game end first, so that the sync works in the background, then begins the calls in
    // the order of the letters without waiting for any. A letter may stand only once in an order,
    // as a second call would replace the first in the map.
    std::map<char, Call> begin_all() {
        play_before_the_news();
        stage_sync();
        leave_game(dir);
        launcher->wait_for("game-status", "status", "exited");
        std::map<char, Call> calls;
        for (const char work : GetParam()) {
            switch (work) {
            case 's': EXPECT_TRUE(eventually([&] { return fs::exists(dir / "mods/chat.jar"); })); break;
            case 'u': calls[work] = begin_update(); break;
            case 'a': calls[work] = begin_application(); break;
            case 'l': calls[work] = begin_launch(); break;
            case 'e': calls[work] = begin_export(); break;
            case 'd': calls[work] = begin_deletion(); break;
            }
        }
        return calls;
    }
};

// Update, application, launch, export, deletion. The sync goes on by itself; "s" lets it come first.
INSTANTIATE_TEST_SUITE_P(InOrder, Race, testing::Values("uaeld", "edual", "laude", "suaeld", "aue"),
                         [](const auto& order) { return order.param; });

TEST_P(Race, EveryCallIsAnsweredAndNothingIsLost) {
    std::map<char, std::string> failures;
    // Waits for each answer in turn, so nothing is under way when the checks begin.
    for (const auto& [work, call] : begin_all()) failures[work] = failure_of(call);
    SCOPED_TRACE(testing::PrintToString(failures));
    // The profile may be missing only if a deletion was asked for and succeeded.
    EXPECT_EQ(is_listed(), !failures.contains('d') || !failures['d'].empty());
    // Relies on an "e" in each order: without one, the lookup would add an empty text, which
    // counts as success.
    if (failures['e'].empty()) expect_players_files(import_exported());
    interrupt(Ending::quit);
    expect_all_is_well();
}

TEST_P(Race, KilledAtTheFirstAnswerNothingIsLost) {
    // Only the moment of the export's answer matters, not what it says. The other calls may be
    // anywhere when the launcher is killed.
    failure_of(begin_all().at('e'));
    interrupt(Ending::kill);
    expect_all_is_well();
}

} // namespace
