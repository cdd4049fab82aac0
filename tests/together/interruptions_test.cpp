// The launcher quits or is killed in the middle of each kind of work on a profile, and of all at once.
#include "together/busy_profile.h"

#include "stand_ins/pretended_game.h"

namespace fs = std::filesystem;

namespace {

// Each test brings a profile to a known state, starts a piece of work, ends the launcher while
// that work is held up or still busy, and compares what is left on disk. The order matters: the
// hold on a download has to be set before the work begins, and the interruption has to wait until
// the work has got that far. Every test runs twice, once with quitting and once with killing, so
// both endings have to leave the same result.
class Interrupted : public BusyProfile, public testing::WithParamInterface<bool> {
protected:
    // Hides the base's method of the same name, so the call has to name BusyProfile to reach it.
    void interrupt() { BusyProfile::interrupt(GetParam() ? Ending::kill : Ending::quit); }
    void interrupt_at(const std::string& mod) {
        wait_until_asked_for(mod);
        interrupt();
    }
};

INSTANTIATE_TEST_SUITE_P(By, Interrupted, testing::Bool(),
                         [](const auto& way) { return way.param ? "Kill" : "Quitting"; });

TEST_P(Interrupted, AnUpdateKeepsTheOldMods) {
    publish_news();
    hold_up_mod("new.jar");
    begin_update();
    interrupt_at("new.jar");
    EXPECT_EQ(mods(), (Names{"old.jar", "own.jar"}));
    expect_all_is_well();
}

TEST_P(Interrupted, AnApplicationChangesNothing) {
    publish_news();
    hold_up_mod("alpha.jar");
    begin_application();
    interrupt_at("alpha.jar");
    EXPECT_EQ(mods(), (Names{"old.jar", "own.jar"}));
    expect_all_is_well();
}

TEST_P(Interrupted, ASyncLeavesNothingStaged) {
    play_before_the_news();
    hold_up_mod("chat.jar");
    begin_sync();
    interrupt_at("chat.jar");
    EXPECT_EQ(mods(), (Names{"old.jar", "own.jar"}));
    expect_all_is_well();
    // The prefix is compared with the start of each path, so this counts on paths relative to
    // .torvane.
    for (const std::string& path : files_below(dir / ".torvane"))
        EXPECT_FALSE(path.starts_with("server-sync-")) << path;
}

TEST_P(Interrupted, ALaunchStartsNoGame) {
    publish_news();
    hold_up_mod("new.jar");
    begin_launch();
    interrupt_at("new.jar");
    // Here alpha.jar and core.jar are expected beside the old mods; only the held-up new.jar is
    // missing.
    EXPECT_EQ(mods(), (Names{"alpha.jar", "core.jar", "old.jar", "own.jar"}));
    EXPECT_EQ(files_below(dir / "logs"), Names());
    expect_all_is_well();
}

TEST_P(Interrupted, AnExportLeavesTheEarlierArchive) {
    publish_news();
    put_file(exported, "the earlier one");
    add_huge_world();
    begin_export();
    wait_until_huge_world_is_read();
    interrupt();
    // "the earlier one" has 15 characters, so another size means that the archive was cut short or
    // replaced.
    EXPECT_EQ(fs::file_size(exported), 15u);
    expect_all_is_well();
}

TEST_P(Interrupted, ADeletionIsFinishedByTheNextStart) {
    for (int i = 0; i < 10'000; ++i)
        fs::create_hard_link(dir / "config/own.toml", dir / "saves/Home" / std::to_string(i));
    // A second name outside shows how far the deletion has come.
    fs::create_hard_link(dir / "config/own.toml", folder / "witness");
    begin_deletion();
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    // With own.toml itself, 10,000 links and the witness, the file has 10,002 names. The loop ends
    // once two are gone, with thousands still to delete, or after a minute without that progress.
    while (fs::hard_link_count(folder / "witness") > 10'000 && std::chrono::steady_clock::now() < end) {
    }
    interrupt();
    EXPECT_FALSE(is_listed());
    expect_all_is_well();
    // One name left is the witness itself. The count is polled because the rest may still be
    // going.
    EXPECT_TRUE(eventually([&] { return fs::hard_link_count(folder / "witness") == 1; }));
}

TEST_P(Interrupted, AllThatWaitsForAnUpdateGivesUp) {
    play_before_the_news();
    stage_sync();
    add_huge_world();
    // Otherwise a request made while preparing could end the wait for new.jar before the update
    // has asked for it.
    internet.forget_requests();
    hold_up_mod("new.jar");
    begin_update();
    wait_until_asked_for("new.jar");
    leave_game(dir);
    launcher->wait_for("game-status", "status", "exited");
    begin_application();
    launcher->wait_for("sync-pack-progress", "phase", "Sichern und anwenden");
    begin_export();
    begin_deletion();
    begin_launch();
    // The deletion was begun too, but has to wait behind the held-up update, so the profile is
    // still there.
    EXPECT_TRUE(is_listed());
    interrupt();
    EXPECT_EQ(mods(), (Names{"old.jar", "own.jar"}));
    EXPECT_FALSE(fs::exists(exported));
    expect_all_is_well();
}

} // namespace
