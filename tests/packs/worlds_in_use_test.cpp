// A pack and a snapshot want to write where somebody copies, or where another launcher's game plays.
#include "packs/pack_fixture.h"

#include "app/launcher.h"
#include "app/rooms.h"
#include "packs/apply/application.h"
#include "packs/apply/data_plan.h"
#include "packs/apply/directory_change.h"
#include "packs/resolve/platforms.h"
#include "packs/room.h"
#include "profiles/room.h"
#include "stand_ins/error_of.h"
#include "stand_ins/played_world.h"

#include <random>

namespace fs = std::filesystem;

namespace {

// Two things can keep a world busy: a copy that this launcher makes, and a game that holds the
// world's session.lock. A command is refused with a message then, while a launch leaves out what
// is busy, brings the rest and catches up later. Many tests here compare the same situation for
// both.
class WorldsInUseTest : public PackTest {
protected:
    WorldsInUseTest() {
        // Without this a launch would not apply the pack at all.
        prepare("set_prepared_auto_apply", {{"enabled", true}});
        Value record = run("get_sync_packs").get<Array>()->front();
        // The six categories are given as a plain list here and are all switched on, so that the
        // snapshots taken at unlinking include the worlds.
        record["categories"] = Array(6, true);
        run("update_sync_pack", {{"pack", record}});
        // "replace" lets the pack overwrite what the player has. Otherwise a file of the player's
        // would stay for that reason, and not because its world is busy.
        for (const char* path : {"saves/Insel/level.dat", "saves/Burg/level.dat", "servers.dat"})
            add_data(path, "pack", "replace");
    }

    Profiles& profiles() { return launcher().rooms().profiles.store; }
    packs::Room& packs_room() { return launcher().rooms().packs; }
    /// What each launch of Anna's profile does.
    void apply_at_launch() {
        const packs::Context& context = packs_room().context;
        packs::apply_prepared_packs_on_launch(context, anna,
                                              std::make_shared<packs::Platforms>(context.content), {});
    }
    // A refusal of the whole is a text, while a restoration that was carried out in part lists its
    // errors in the report. Both become one text here, so a test can search either.
    std::string restore_snapshot(const std::string& id) {
        const Value report = on_pack("restore_sync_pack_backup", {{"backupId", id}});
        return report.get<std::string>() ? *report.get<std::string>()
                                         : json::write_compact_json(*report.find("errors"));
    }

    /// Whether a launch could begin to apply it at once.
    bool is_free(const std::string& id) {
        // The stop is requested before the lock is asked for. A free lock is still granted, but
        // one that would have to be waited for throws Stopped at once, so the question never
        // blocks. The lock is a temporary and is released at the end of its statement.
        std::stop_source now;
        now.request_stop();
        try {
            static_cast<void>(packs_room().store.lock(id, now.get_token()));
            return true;
        } catch (const Stopped&) {
            return false;
        }
    }

    const Files packs_files{
        {"saves/Burg/level.dat", "pack"}, {"saves/Insel/level.dat", "pack"}, {"servers.dat", "pack"}};
    /// Without the records.
    Files anna_files() const {
        // The records start with a dot, and session.lock comes from the game that a test plays.
        // Neither says anything about what the pack brought.
        Files files = contents_below(anna_dir);
        std::erase_if(files, [](const auto& file) {
            return file.first.starts_with(".") || file.first.ends_with("session.lock");
        });
        return files;
    }
};

TEST_F(WorldsInUseTest, NobodyWaitsForACopyAndNoneHoldsPartsOfTwoWorlds) {
    // With a world of the player's in place, the application has something to put into its backup.
    put_file(anna_dir / "saves/Insel/level.dat", "mine");
    const std::string backup = apply();
    const std::string snapshot =
        prepare("unlink_profile_from_sync_pack", {{"profileId", anna}}).text_at("snapshotId");
    prepare("link_profile_to_sync_pack", {{"profileId", anna}});
    // Now one world differs from the pack's, the other is missing, and so is servers.dat:
    // something to replace and something to add.
    put_file(anna_dir / "saves/Insel/level.dat", "mine");
    fs::remove_all(anna_dir / "saves/Burg");
    fs::remove(anna_dir / "servers.dat");

    // The same folder under another profile and another spelling. A copy of the twin has to
    // protect Anna's folder too, so the folder is what counts, not the profile or its path as
    // text.
    const std::string twin = create_profile("Zwilling", {{"gameDir", anna_dir.string() + "/."}});
    {
        const Profiles::Kept copy = profiles().keep_while_copying(twin, {});
        const Files before = contents_below(anna_dir);
        // Four ways to write into the folder, all of them refused before the first change, as the
        // comparison with the earlier contents shows.
        for (const std::string& answer :
             {say("apply_prepared_pack"), undo(backup), restore_snapshot(snapshot),
              say("apply_pack_directory", {{"directory", anna_dir.string()},
                                           {"gameVersion", "1.20.4"},
                                           {"loader", "fabric"},
                                           {"preview", false}})})
            EXPECT_THAT(answer, EndsWith(" wird gerade kopiert. Bitte danach erneut versuchen."));
        EXPECT_EQ(contents_below(anna_dir), before);
        apply_at_launch();
        // The launch brings servers.dat and no world at all. Burg is missing too, although adding
        // it would overwrite nothing, as a copy under way could otherwise get one part of it and
        // miss another.
        EXPECT_EQ(anna_files(), (Files{{"saves/Insel/level.dat", "mine"}, {"servers.dat", "pack"}}));
    }
    // What was left out must not have been noted as done, or this launch would not bring it.
    apply_at_launch();
    EXPECT_EQ(anna_files(), packs_files);

    fs::remove(anna_dir / "servers.dat");
    {
        const Profiles::Kept copy = profiles().keep_while_copying(anna, {});
        apply_at_launch();
    }
    // servers.dat was already brought back during the copy. The next launch finds nothing to
    // change and must not leave another backup for it.
    const Value backups = on_pack("list_prepared_backups");
    apply_at_launch();
    EXPECT_EQ(on_pack("list_prepared_backups"), backups) << "all was in place";
}

TEST_F(WorldsInUseTest, AWorldThatAnotherLaunchersGamePlaysStays) {
    // The pack is applied before the profile leaves, so the snapshot holds the pack's worlds and
    // not the player's.
    const std::string snapshot = [&] {
        apply();
        return prepare("unlink_profile_from_sync_pack", {{"profileId", anna}}).text_at("snapshotId");
    }();
    prepare("link_profile_to_sync_pack", {{"profileId", anna}});
    // The world counts as played as long as the returned descriptor lives. The caller has to keep
    // it in a variable until the end of its block.
    const auto begin_anew = [&] {
        fs::remove_all(anna_dir / "saves");
        fs::remove(anna_dir / "servers.dat");
        put_file(anna_dir / "saves/Insel/level.dat", "mine");
        return play(anna_dir / "saves/Insel");
    };
    Files with_mine = packs_files;
    with_mine["saves/Insel/level.dat"] = "mine";
    {
        const Descriptor game = begin_anew();
        EXPECT_THAT(say("apply_prepared_pack"),
                    HasSubstr("Die Welt 'Insel' wird gerade gespielt. Bitte zuerst beenden."));
        // The command does not even bring what is free, Burg and servers.dat, as it is carried out
        // as a whole or not at all. The launch below brings exactly these two.
        EXPECT_EQ(anna_files(), (Files{{"saves/Insel/level.dat", "mine"}}));
        apply_at_launch();
        EXPECT_EQ(anna_files(), with_mine);
    }
    {
        const Descriptor game = begin_anew();
        // A restoration goes on with the other worlds: Burg comes back, and only Insel is
        // reported.
        EXPECT_THAT(restore_snapshot(snapshot), HasSubstr("Die Welt 'Insel' wird gerade gespielt."));
        with_mine.erase("servers.dat"); // no category has it
        EXPECT_EQ(anna_files(), with_mine);
    }
    fs::remove(anna_dir / "saves/Insel/session.lock");
    const std::string backup = apply();
    {
        const Descriptor game = play(anna_dir / "saves/Insel");
        EXPECT_THAT(undo(backup), HasSubstr((anna_dir / "saves/Insel/").string()));
        // The backup would bring back "mine". The pack's content shows that the undoing did not
        // touch the world.
        EXPECT_EQ(read_file(anna_dir / "saves/Insel/level.dat"), "pack");
    }
}

TEST_F(WorldsInUseTest, WhatIsSavedOrPlayedSinceItWasLookedAtIsNotReplaced) {
    const Files mine{{"servers.dat", "mine"}, {"saves/Insel/level.dat", "mine"}};
    for (const auto& [path, content] : mine) put_file(anna_dir / path, content);
    const packs::Context& context = packs_room().context;
    // The pack stays open for all the attempts, while each of them takes its own turn at the
    // profile's folder and makes a new plan.
    const packs::OpenPack open = context.store.open(pack, {});
    // The plan looks at the folder, prepare gets the new files ready, and only carry_out replaces
    // anything. The body runs between the last two, where a game could still save, so carry_out
    // has to look again. The result is the text of the error, or an empty one if all went well.
    const auto apply_and_meanwhile = [&](const std::function<void()>& body) {
        const OneAtATime::Turn turn = profiles().take_turns({anna_dir}, {});
        packs::ProfileApplyPlan plan =
            packs::begin_plan(open.folder, anna_dir, packs::ownership_file(anna_dir, pack));
        packs::plan_pack_data_for_profile(context, open.folder, {"1.20.4", "fabric"}, plan,
                                          packs::Worlds::come, {}, {});
        packs::DirectoryChange change(context, open, plan, turn, ownership::Bringer::Kind::pack);
        change.prepare({});
        body();
        return error_of([&] { ownership::carry_out({&change.change()}, {}); });
    };
    Files expected = mine;
    EXPECT_EQ(apply_and_meanwhile([&] { put_file(anna_dir / "servers.dat", "saved"); }),
              "servers.dat wurde inzwischen geändert. Bitte erneut versuchen.");
    // The later save stays, and the worlds are untouched too, although nothing had happened to
    // them.
    expected["servers.dat"] = "saved";
    EXPECT_EQ(anna_files(), expected);
    // This world did not exist when the plan was made. That something is there now counts as a
    // change as much as other content does.
    EXPECT_EQ(apply_and_meanwhile([&] { put_file(anna_dir / "saves/Burg/level.dat", "mine"); }),
              "level.dat wurde inzwischen geändert. Bitte erneut versuchen.");
    fs::remove_all(anna_dir / "saves/Burg");
    // The descriptor is dropped at once, so the game is over again before anything is carried out.
    // That it was there in between is enough for a refusal.
    EXPECT_EQ(apply_and_meanwhile([&] { play(anna_dir / "saves/Insel"); }),
              "Insel wurde inzwischen geändert. Bitte erneut versuchen.");
    EXPECT_EQ(anna_files(), expected);
    // Nothing happens in between this time. That it succeeds shows that the refusals before came
    // from the changes and not from the setting.
    EXPECT_EQ(apply_and_meanwhile([] {}), "");
    EXPECT_EQ(anna_files(), packs_files);
}

TEST_F(WorldsInUseTest, AWorldEntersThePackAsItWasAtOneTimeOrNotAtAllAndNoLaunchWaitsForIt) {
    // For a resource pack of Modrinth's, the launcher asks on the way whether the player has edited it.
    put_file(anna_dir / "resourcepacks/look.zip", jar_of("L"));
    // This entry makes the launcher ask about the file. Without it the answer below would never be
    // called for, and nothing could happen in the middle of the preparation.
    put_file(anna_dir / ".torvane/content-index.json",
             R"([{"filename":"look.zip","folder":"resourcepacks","source":"modrinth","projectId":"look",
        "title":"Look","contentType":"resourcepack"}])");
    for (const char* file : {"level.dat", "region/r.mca"}) put_file(anna_dir / "saves/Turm" / file, "mine");
    const Value before = on_pack("get_pack_data");
    const auto take_and_meanwhile = [&](const std::function<void()>& body) {
        PretendedService busy(internet);
        busy.answer(PretendedModrinth::api, "/v2/version_files", [&](const PretendedRequest&) {
            // A launch could take the pack right now: its lock is not held while files are being
            // looked at and the network is asked.
            EXPECT_TRUE(is_free(pack));
            body();
            return PretendedAnswer{.body = "{}"};
        });
        return say("add_pack_data", {{"profileId", anna},
                                     {"paths", Array{"resourcepacks/look.zip", "saves/Turm/level.dat",
                                                     "saves/Turm/region/r.mca"}}});
    };
    const std::string other =
        run("create_sync_pack", {{"name", "Anderes"}, {"profileIds", Array{anna}}}).text_at("id");
    // add_data works on the pack that the variable names. It names the other one for a moment, so
    // that this too has the same world, with different content.
    const std::string first = std::exchange(pack, other);
    for (const char* file : {"level.dat", "region/r.mca"})
        add_data("saves/Turm/" + std::string(file), "other", "replace");
    pack = first;

    const std::string changed = "Datei wurde während der Vorbereitung geändert: saves/Turm/";
    EXPECT_EQ(take_and_meanwhile([&] { put_file(anna_dir / "saves/Turm/region/r.mca", "save"); }),
              changed + "region/r.mca");
    // Here it is not a game but the launcher itself that writes: the other pack is applied to the
    // same world. Each attempt starts with a new look, so what this one leaves behind does not
    // disturb the next.
    EXPECT_EQ(take_and_meanwhile([&] {
                  run("apply_prepared_pack", {{"packId", other}});
              }),
              changed + "level.dat");
    EXPECT_EQ(take_and_meanwhile([&] { fs::remove(anna_dir / "saves/Turm/level.dat"); }),
              "No such file or directory (os error 2)");
    put_file(anna_dir / "saves/Turm/level.dat", "mine");
    Descriptor game;
    const std::string played = "Die Welt 'Turm' wird gerade gespielt. Bitte zuerst beenden.";
    // The descriptor is kept outside the call, so the game goes on after it. The next request, by
    // folder instead of by profile, is therefore refused from the start.
    EXPECT_EQ(take_and_meanwhile([&] { game = play(anna_dir / "saves/Turm"); }), played);
    EXPECT_EQ(say("add_pack_data",
                  {{"directory", (anna_dir / "saves").string()}, {"paths", Array{"Turm/level.dat"}}}),
              played);
    // None of the attempts has left even a part of the world in the pack.
    EXPECT_EQ(on_pack("get_pack_data"), before);
    game = Descriptor();
    EXPECT_THAT(take_and_meanwhile([] {}), HasSubstr("saves/Turm/region/r.mca"));
}

TEST_F(WorldsInUseTest, NoProfileLeavesThePackWhileItsWorldIsPlayed) {
    for (const char* world : {"Burg", "Turm"}) put_file(anna_dir / "saves" / world / "level.dat", "mine");
    const Files before = contents_below(folder / "data");
    const auto leave = [&] { return say("unlink_profile_from_sync_pack", {{"profileId", anna}}); };
    const std::string refusal = "Die Welt 'Turm' wird gerade gespielt. Bitte zuerst beenden.";
    {
        const Descriptor game = play(anna_dir / "saves/Turm");
        EXPECT_EQ(leave(), refusal);
    }
    {
        // The game is to begin only once the world has been copied, so a look before the copying
        // would miss it. The launcher has to look again before it lets the profile go.
        const std::future<Descriptor> game = play_once_copied(anna_dir / "saves/Turm");
        EXPECT_EQ(leave(), refusal) << "it has begun meanwhile";
    }
    fs::remove(anna_dir / "saves/Turm/session.lock");
    EXPECT_EQ(contents_below(folder / "data"), before) << "linked, and without a snapshot";
    // The two files are the level.dat of Burg and of Turm. With the game gone, the same call goes
    // through.
    EXPECT_THAT(leave(), HasSubstr(R"("copiedFiles":2)"));
}

TEST_F(WorldsInUseTest, NoLaunchWaitsForAnExport) {
    std::string noise(32 << 20, '\0');
    // Random bytes hardly shrink when packed. 32 << 20 of them, 33,554,432 bytes, keep the export
    // busy long enough to be watched. The generator has its standard seed, so they are the same in
    // each run.
    std::ranges::generate(noise, std::minstd_rand());
    add_data("screenshots/noise.png", noise, "keep");
    const fs::path target = folder / "exported";
    fs::create_directory(target);
    auto exporting = std::async(std::launch::async, [&] {
        return say("export_sync_archive",
                   {{"path", (target / "pack.zip").string()}, {"allowBundledFiles", true}});
    });
    const auto is_written = [&] {
        // Linux lists the open files of this very process here. One below the target folder means
        // that the archive is being written.
        for (const fs::directory_entry& open : fs::directory_iterator("/proc/self/fd")) {
            std::error_code closed;
            // A file may be closed between the listing and this look. The error is taken up and
            // ignored, so that this does not end the test.
            if (fs::read_symlink(open, closed).native().starts_with(target.native())) return true;
        }
        return false;
    };
    EXPECT_TRUE(eventually(is_written));
    EXPECT_TRUE(is_free(pack));
    // This comes after the look at the lock. As the export is still running now, the lock was free
    // during it and not merely afterwards.
    EXPECT_EQ(exporting.wait_for(std::chrono::seconds(0)), std::future_status::timeout);
    EXPECT_EQ(exporting.get(), target / "pack.zip");
}

TEST_F(WorldsInUseTest, WhoAppliesThePackDoesNotWaitForTheSnapshotOfAProfileThatLeaves) {
    // As long as the test has the turn at Anna's folder, the snapshot cannot begin. It is an
    // optional so that the turn can be given back in the middle of the test.
    std::optional<OneAtATime::Turn> busy = profiles().take_turns({anna_dir}, {});
    auto leaving = std::async(std::launch::async, [&] {
        return on_pack("unlink_profile_from_sync_pack", {{"profileId", anna}});
    });
    EXPECT_EQ(leaving.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
    std::stop_source now;
    now.request_stop();
    // With a stop already requested, this throws if it would have to wait. The leaving profile may
    // therefore not hold the lock on the links while it waits for its turn.
    EXPECT_NO_THROW(static_cast<void>(packs_room().store.lock_links(pack, now.get_token())));
    // It has to come before get(), which would otherwise wait for a call that itself waits for
    // this turn.
    busy.reset();
    EXPECT_EQ(*leaving.get().find({"pack", "profileIds"}), Value(Array{ben}));
}

} // namespace
