/*
 * Checks how the launcher's profiles are created, migrated, changed and deleted on disk. A test
 * puts text into profiles.json or settings into their file, works through the profiles object or
 * through call(), and then compares the reloaded store, the raw file or the error text. call()
 * gives a command's answer or its error as one string, so the JSON and the German messages are
 * pinned exactly. The later tests deal with what a deletion must refuse, how copies hold back
 * deletions and updates, and what remains after many writers at once.
 */
#include "core/tasks/tasks.h"
#include "profiles/profile_fixture.h"
#include "stand_ins/own_disks.h"

#include <gmock/gmock.h>

namespace fs = std::filesystem;

namespace {

class ProfilesTest : public ProfileTest {
protected:
    // The store's own path, so that a test can put anything there before or between loads, even a
    // directory.
    fs::path file = data / "profiles.json";

    // Replaces the whole store. The profiles object stays the same, so the next load must read the
    // file again for the new text to count.
    void store(std::string_view text) { write_file_atomic(file, text); }
    // The text in more goes right behind the last field, so it is either empty or starts with a
    // comma: ,"gameDir":null gives "icon":"tnt","gameDir":null}. The id is put in unescaped and
    // must hold no quotes.
    static std::string profile_json(const std::string& id, const std::string& more = "") {
        return R"({"id":")" + id +
               R"(","name":"N","version":"1.21","loader":"fabric","minRamMb":512,"maxRamMb":4096,)"
               R"("jvmArgs":"","createdAt":"1","icon":"tnt")" +
               more + "}";
    }
    // Loads the store on each call and keeps the stored order, which the tests rely on when they
    // compare positions.
    std::vector<std::string> ids() {
        std::vector<std::string> ids;
        for (const Profile& profile : profiles.load_profile_store().profiles) ids.push_back(profile.id);
        return ids;
    }
};

} // namespace

TEST_F(ProfilesTest, StartsWithAProfileThatFollowsTheSettings) {
    // The settings must be written before the first load, as the standard profile takes its memory
    // from them when it is made: gameMemoryMb 6000 comes back as maxRamMb 6000.
    LauncherSettings chosen = settings.default_launcher_settings();
    chosen.gameMemoryMb = 6000;
    settings.write_settings_file(chosen);

    const ProfileStore fresh = profiles.load_profile_store();
    ASSERT_EQ(fresh.profiles.size(), 1u);
    const Profile& standard = fresh.profiles[0];
    EXPECT_EQ(standard.name, "Standard");
    EXPECT_EQ(standard.version, "");
    EXPECT_EQ(standard.minRamMb, 512u);
    EXPECT_EQ(standard.maxRamMb, 6000u);
    // A UUID in text form has 32 hex digits and 4 hyphens, so 36 characters.
    EXPECT_EQ(standard.id.size(), 36u);
    EXPECT_EQ(fresh.selected_profile_id, standard.id);
    // The id is made anew for each new profile, so a second load can only be equal if the first
    // one has saved what it made.
    EXPECT_EQ(profiles.load_profile_store(), fresh);
    EXPECT_TRUE(read_file(file).starts_with("{\n  \"schema_version\": 2,\n  \"profiles\": [\n    {\n"));
}

TEST_F(ProfilesTest, TakesWhatAnOlderFileHadChangedAsTheUsersChoice) {
    // The member pointer lets one loop check a different flag for each case.
    struct Case {
        const char* more;
        bool Profile::*mark;
        bool expected;
    };
    // A store without schema_version has no marks for what the user chose, so they are derived
    // from the values. A null folder marks nothing, a width or fullscreen marks the window
    // settings, and variables made of a space and a newline count as none. The 4096 MB that
    // profile_json writes into every profile don't mark the memory as chosen, and a mark that is
    // already there stays.
    const Case cases[] = {
        {R"(,"gameDir":null)", &Profile::useCustomWindowSettings, false},
        {R"(,"gameWindowWidth":1000)", &Profile::useCustomWindowSettings, true},
        {R"(,"gameFullscreen":true)", &Profile::useCustomWindowSettings, true},
        {R"(,"gameEnvironmentVariables":" \n")", &Profile::useCustomEnvironmentVariables, false},
        {R"(,"gameEnvironmentVariables":"A=1")", &Profile::useCustomEnvironmentVariables, true},
        {R"(,"gamePostExitHook":"beep")", &Profile::useCustomHooks, true},
        {R"(,"useCustomMemorySettings":true)", &Profile::useCustomMemorySettings, true},
        {"", &Profile::useCustomMemorySettings, false},
    };
    for (const Case& one : cases) {
        store(R"({"profiles":[)" + profile_json("a", one.more) + "]}");
        const ProfileStore migrated = profiles.load_profile_store();
        EXPECT_EQ(migrated.profiles[0].*one.mark, one.expected) << one.more;
        EXPECT_EQ(migrated.schema_version, 2u);
        // The migrated store must also be written back, since the file is parsed here without
        // going through profiles.
        EXPECT_EQ(json::read_record_text<ProfileStore>(read_file(file)), migrated);
    }
    // Version 7 is above the 2 that is written here, so nothing may be migrated: gameFullscreen
    // sets no mark, and the file stays as it is to the byte, even with a selection that names no
    // profile.
    const std::string later = R"({"schema_version":7,"profiles":[)" +
                              profile_json("a", R"(,"gameFullscreen":true)") +
                              R"(],"selected_profile_id":"gone"})";
    store(later);
    EXPECT_FALSE(profiles.load_profile_store().profiles[0].useCustomWindowSettings);
    EXPECT_EQ(read_file(file), later);
}

TEST_F(ProfilesTest, SetsADamagedStoreAside) {
    // The closing brace is left out, so the text as a whole is no JSON, although the profile in it
    // is complete.
    const std::string damaged = R"({"schema_version":2,"profiles":[)" + profile_json("a") + "]";
    store(damaged);
    const ProfileStore fresh = profiles.load_profile_store();
    EXPECT_EQ(fresh.profiles.at(0).name, "Standard");
    // Equal again only if the replacement was saved, otherwise a second one with another id would
    // be made.
    EXPECT_EQ(profiles.load_profile_store(), fresh);

    std::vector<std::string> kept;
    for (const auto& entry : fs::directory_iterator(data)) {
        // Folders such as logs are passed over. What remains beside the new store must be one file
        // with the damaged text, unchanged.
        if (entry.path() != file && entry.is_regular_file()) kept.push_back(read_file(entry.path()));
    }
    EXPECT_EQ(kept, std::vector{damaged});
    EXPECT_NE(read_file(data / "logs/launcher.log").find("profiles.damaged-"), std::string::npos);
}

TEST_F(ProfilesTest, AProfileThatCannotBeReadHidesNoOtherAndKeepsItsFiles) {
    // As a later launcher may write them, or a hand.
    const json::Value unread[] = {
        json::parse(R"({"id":"b","gameDir":")" + (folder / "games/b").string() + R"("})"),
        json::parse(R"({"id":"c","loader":"new"})"), "text"};
    // Only "a" can be read: "b" has no name or version, "c" has a loader that isn't known, and the
    // last entry is no object at all. The readable one stands second, so that entries which are
    // moved to the front or the end would be noticed.
    write_json_atomic(file, json::Object{{"schema_version", 2},
                                         {"profiles", json::Array{unread[0], json::parse(profile_json("a")),
                                                                  unread[1], unread[2]}},
                                         {"selected_profile_id", "b"}});
    EXPECT_EQ(ids(), std::vector<std::string>{"a"});
    // The stored choice "b" exists but can't be read, so the first readable profile takes its
    // place. An id that no entry has is an error instead, as SelectsTheFirstProfileWhenNoneIs
    // shows.
    EXPECT_EQ(profiles.selected_profile().id, "a");

    // Each folder overlaps one of an unreadable profile: the first holds the gameDir of "b", the
    // second holds the folder of "c", which follows from its id as it names none, and the third
    // lies inside that folder.
    for (const fs::path& holds_another :
         {folder / "games", data / "profiles", data / "profiles/c/.minecraft/inner"}) {
        make_file(folder / "games/b/options.txt");
        make_file(data / "profiles/c/.minecraft/inner/options.txt");
        Profile other = profiles.new_profile_record("other", "", ModLoader::vanilla);
        other.gameDir = holds_another;
        profiles.append_profile(other);
        EXPECT_THAT(error_of([&] { profiles.remove_profile(other.id, true); }),
                    testing::StartsWith("Der Spielordner wird nicht gelöscht, weil er "));
        // Without its files the profile can go. It must, or it would be in the way of the next
        // round and in the count of entries below.
        profiles.remove_profile(other.id, false);
    }
    // Three profiles were added and removed since, so the file has been rewritten several times.
    // The unreadable entries must have come through unchanged and in their places, and the
    // selection is still "b", not the "a" that was used instead.
    const json::Value stored = json::parse(read_file(file));
    EXPECT_EQ(stored.text_at("selected_profile_id"), "b");
    // Refers into stored, which has to live as long as entries is used.
    const json::Array& entries = *stored.find("profiles")->get<json::Array>();
    ASSERT_EQ(entries.size(), 4u);
    EXPECT_EQ(entries[0], unread[0]);
    EXPECT_EQ(entries[1].text_at("id"), "a");
    EXPECT_EQ(entries[2], unread[1]);
    EXPECT_EQ(entries[3], unread[2]);
}

TEST_F(ProfilesTest, LeavesAStoreAloneThatCannotBeOpened) {
    // A directory in place of the file can't be read as one, but that says nothing about damage.
    // Setting it aside would be possible by a rename, so its content is looked for afterwards.
    fs::create_directories(file / "inside");
    EXPECT_EQ(call("get_profiles"), "Is a directory (os error 21)");
    EXPECT_TRUE(fs::exists(file / "inside"));
}

TEST_F(ProfilesTest, SelectsTheFirstProfileWhenNoneIs) {
    store(R"({"schema_version":2,"profiles":[)" + profile_json("a") + "," + profile_json("b") + "]}");
    EXPECT_EQ(profiles.selected_profile().id, "a");
    EXPECT_EQ(call("select_profile", json::parse(R"({"profileId":"b"})")), "null");
    EXPECT_EQ(profiles.selected_profile().id, "b");
    // Ids are compared with their case, so "B" is not "b".
    EXPECT_EQ(call("select_profile", json::parse(R"({"profileId":"B"})")), "Profil 'B' nicht gefunden");
    // The answer is a pair, the list of profiles and the selected id.
    EXPECT_TRUE(call("get_profiles").ends_with(R"("accountUuid":null}],"b"])"));

    // Loading hands out the selection as it was stored. Only asking for the selected profile
    // fails, and no other profile is picked silently.
    store(R"({"schema_version":2,"profiles":[)" + profile_json("a") + R"(],"selected_profile_id":"gone"})");
    EXPECT_EQ(profiles.load_profile_store().selected_profile_id, "gone");
    EXPECT_EQ(error_of([&] { profiles.selected_profile(); }), "Das ausgewählte Profil wurde nicht gefunden");
    // An empty list is taken as it is and gets no standard profile, unlike a store that doesn't
    // exist yet.
    store(R"({"schema_version":2,"profiles":[]})");
    EXPECT_EQ(error_of([&] { profiles.selected_profile(); }), "Bitte zuerst ein Profil erstellen");
}

TEST_F(ProfilesTest, CreatesAndReplacesWholeProfiles) {
    // This first load makes the standard profile. It is therefore entry 0 and selected, the
    // created one becomes entry 1, and creating must not change the selection.
    const std::string selected = *profiles.load_profile_store().selected_profile_id;
    const std::string created = call(
        "create_profile", json::parse(R"({"name":"","version":"1.21","loader":"quilt","javaVersion":21})"));
    Profile profile = json::read_record_text<Profile>(created);
    EXPECT_EQ(profile.javaVersion, 21u);
    EXPECT_EQ(profile.icon, ProfileIcon());
    EXPECT_EQ(prepared, std::vector<std::string>{""}); // and its failure is no failure of the command
    call("create_profile", json::parse(R"({"name":"V","version":"1.21","loader":"vanilla"})"));
    // The vanilla profile asked for no preparation, so the count is still the one from quilt.
    EXPECT_EQ(prepared.size(), 1u);
    EXPECT_EQ(profiles.load_profile_store().selected_profile_id, selected);

    profile.accountUuid = "uuid";
    // Sent twice unchanged. Only signed_in differs between the refusal and the success.
    const json::Value update = json::Object{{"profile", json::to_json_value(profile)}};
    EXPECT_EQ(call("update_profile", update), "Dieses Microsoft-Konto ist nicht angemeldet.");
    signed_in = "uuid";
    EXPECT_EQ(call("update_profile", update), json::write_compact_json(profile));
    EXPECT_EQ(ids().at(1), profile.id);
    // The link to "uuid" is cleared by "UU-ID", so account ids are compared without regard to
    // hyphens and case.
    profiles.clear_profile_account_links("UU-ID");
    EXPECT_EQ(profiles.find_profile_with_game_dir(profile.id).profile.accountUuid, std::nullopt);

    // One that is linked to an account which is gone, or plays in a folder that wouldn't be taken any more,
    // can be changed all the same. What a game has noted since the page read the profile stays.
    signed_in = "";
    profile.accountUuid = "uuid";
    profile.gameDir = "old:folder";
    // replace_profile takes the account and the folder without the checks that update_profile
    // makes, which is how such a stored state can be set up here.
    profiles.replace_profile(profile);
    clock.set(std::chrono::system_clock::time_point(std::chrono::seconds(1'800'000'000)));
    profiles.touch_profile_last_played(profile.id);
    profiles.add_profile_playtime(profile.id, 60);
    profile.name = "edited";
    // The copy that is sent knows nothing of the game that was played: it has neither the time nor
    // the 60 seconds. Both must come from the store, while the name comes from the command.
    const Profile edited = json::read_record_text<Profile>(
        call("update_profile", json::Object{{"profile", json::to_json_value(profile)}}));
    EXPECT_EQ(edited.name, "edited");
    EXPECT_EQ(edited.lastPlayed, "1800000000");
    EXPECT_EQ(edited.totalPlaytimeSecs, 60u);
    EXPECT_EQ(profiles.find_profile(profile.id), edited);

    // Named, because game_dirs keeps only a pointer into it.
    const std::string inside = folder / "!a/games";
    // "~" isn't expanded and so makes no full path. A ":" is refused anywhere, a "!" only at the
    // end of the path, so "!a/games" passes. A folder of blanks is accepted, too.
    const std::pair<const char*, const char*> game_dirs[] = {
        {"~/Spiele", "Der Spielordner muss ein vollständiger Pfad sein."},
        {"/games/a:b",
         "Java kann aus einem Ordner mit \":\" im Pfad oder \"!\" am Ende nicht lesen: /games/a:b"},
        {" ", ""},
        {inside.c_str(), ""}};
    for (const auto& [game_dir, refusal] : game_dirs) {
        profile.gameDir = game_dir;
        const std::string answer =
            call("update_profile", json::Object{{"profile", json::to_json_value(profile)}});
        // A success answers with the profile as a JSON object, so a leading brace stands for no
        // refusal.
        EXPECT_EQ(answer.starts_with('{') ? "" : answer, refusal);
    }

    // Signed in again, so that the account can't be what is refused and the unknown id is.
    signed_in = "uuid";
    profile.id = "other";
    EXPECT_EQ(call("update_profile", json::Object{{"profile", json::to_json_value(profile)}}),
              "Profil 'other' nicht gefunden");
    // No profile "a" exists either, but the arguments are read first, so the answer is about the
    // field that was left out.
    EXPECT_EQ(
        call("update_profile", json::parse(R"({"profile":{"id":"a","name":"","version":"","loader":"forge",)"
                                           R"("minRamMb":1,"maxRamMb":1,"jvmArgs":"","createdAt":""}})")),
        "invalid args `profile` for command `update_profile`: missing field `icon`");
}

TEST_F(ProfilesTest, AppliesSettingsWhereAProfileDoesNotOverrideThem) {
    Profile own = profiles.add_new_profile("own", "", ModLoader::vanilla);
    // Overrides the window and the hooks, but neither memory nor Java arguments, so that both
    // outcomes show in one profile.
    own.useCustomWindowSettings = own.useCustomHooks = true;
    own.gameWindowWidth = 1;
    profiles.replace_profile(own);
    LauncherSettings changed = settings.default_launcher_settings();
    changed.gameMemoryMb = 100;
    changed.gameWindowWidth = 200;
    changed.gameJavaArgs = "-Xmn1g";
    changed.gamePreLaunchHook = "hook";
    profiles.apply_settings_to_profiles(changed);

    const ProfileStore store = profiles.load_profile_store();
    EXPECT_EQ(store.profiles[0].gameWindowWidth, 200u);
    EXPECT_EQ(store.profiles[0].gamePreLaunchHook, "hook");
    const Profile& kept = *store.find(own.id);
    EXPECT_EQ(kept.gameWindowWidth, 1u);
    // The override covers the whole group: an empty hook is a choice as well and isn't filled from
    // the settings.
    EXPECT_EQ(kept.gamePreLaunchHook, "");
    EXPECT_EQ(kept.jvmArgs, "-Xmn1g");
    // gameMemoryMb goes into maxRamMb alone, so minRamMb keeps its 512.
    EXPECT_EQ(kept.maxRamMb, 100u);
    EXPECT_EQ(kept.minRamMb, 512u);
}

TEST_F(ProfilesTest, RemembersWhenAndHowLongItWasPlayed) {
    const std::string id = profiles.selected_profile().id;
    clock.set(std::chrono::system_clock::time_point(std::chrono::seconds(1'800'000'000)));
    profiles.touch_profile_last_played(id);
    profiles.add_profile_playtime(id, 5);
    // 5 + UINT64_MAX would wrap around to 4. The sum has to stop at the largest value instead.
    profiles.add_profile_playtime(id, UINT64_MAX);
    // A profile that is gone is passed over without an error, as a throw would end the test here.
    profiles.add_profile_playtime("gone", 5);
    EXPECT_EQ(profiles.selected_profile().lastPlayed, "1800000000");
    EXPECT_EQ(profiles.selected_profile().totalPlaytimeSecs, UINT64_MAX);
}

TEST_F(ProfilesTest, DeletesAProfileAndItsFilesWhenAsked) {
    const Profile standard = profiles.selected_profile();
    const Profile second = profiles.add_new_profile("second", "", ModLoader::vanilla);
    make_file(game_dir(standard) / "options.txt");
    make_file(game_dir(second) / "options.txt");

    call("delete_profile", json::Object{{"profileId", standard.id}, {"deleteFiles", false}});
    EXPECT_TRUE(fs::exists(game_dir(standard) / "options.txt"));
    // The deleted profile was the selected one, so the selection moves on to the one that is left.
    EXPECT_EQ(profiles.selected_profile().id, second.id);
    EXPECT_EQ(forgotten, std::vector{standard.id});
    EXPECT_EQ(error_of([&] { profiles.remove_profile(standard.id, true); }),
              "Profil '" + standard.id + "' nicht gefunden");

    EXPECT_EQ(call("delete_profile", json::Object{{"profileId", second.id}, {"deleteFiles", true}}), "null");
    EXPECT_FALSE(fs::exists(game_dir(second)));
    const Profile last = profiles.selected_profile(); // there is always one
    EXPECT_EQ(last.name, "Standard");
    // A folder that doesn't exist is no reason to fail, even when its files are to be deleted.
    profiles.remove_profile(last.id, true); // whose folder was never made
}

TEST_F(ProfilesTest, CopiesGoOnSideBySideAndOnlyADeletionOrUpdateWaitsForThem) {
    const Profile profile = profiles.selected_profile();
    const std::string id = profile.id;
    const fs::path dir = game_dir(profile);
    Profile twin = profiles.add_new_profile("twin", "", ModLoader::vanilla);
    // The same folder written differently, so the two profiles must be held to one folder by where
    // it lies, not by its text.
    twin.gameDir = dir.string() + "/.";
    profiles.replace_profile(twin);
    // Both are held at the same time, so copies don't exclude each other. The token has been
    // stopped already: what is free is still given, and what would have to wait throws Stopped
    // instead of blocking the test.
    std::optional<Profiles::Kept> first = profiles.keep_while_copying(id, stopped()),
                                  second = profiles.keep_while_copying(twin.id, stopped());
    // Ends one copy per round. In the second round only the twin's copy is left, and it must hold
    // the folder as firmly as both did.
    for (std::optional<Profiles::Kept>* ended : {&first, &second}) {
        EXPECT_THROW(std::ignore = profiles.keep_from_copying(dir, stopped()), Stopped);
        EXPECT_FALSE(profiles.keep_from_copying_if_nobody_does({data, dir}));
        ended->reset();
    }
    // Held until the end of the test, so that the loop below finds new copies kept out, whichever
    // of the two profiles asks.
    const std::optional<OneAtATime::Turn> update = profiles.keep_from_copying_if_nobody_does({data, dir});
    ASSERT_TRUE(update);
    for (const std::string& each : {id, twin.id})
        EXPECT_THROW(std::ignore = profiles.keep_while_copying(each, stopped()), Stopped);
}

TEST_F(ProfilesTest, DeletingAProfileMakesRoomOnAFullDisk) {
    in_a_world_of_own_disks([&] {
        fs::create_directories(data);
        // The store and the game folders share these 256 KiB, so a game that fills the disk leaves
        // no room to write the store.
        mount_disk("tmpfs", data, "size=256k");
        const Profile large = profiles.add_new_profile("large", "", ModLoader::vanilla);
        const Profile kept = profiles.add_new_profile("kept", "", ModLoader::vanilla);
        make_file(game_dir(kept) / "options.txt");
        // 1 << 20 bytes are 1 MiB, four times what the disk holds.
        make_file(game_dir(large) / "saves/Insel/level.dat", std::string(1 << 20, 'x')); // all that there is
        // Shows that the disk is really full: even a removal that only rewrites the store fails.
        // Without this the success below would prove nothing.
        ASSERT_EQ(error_of([&] { profiles.remove_profile(kept.id, false); }),
                  "No space left on device (os error 28)");

        // Removing with the files must free their space before the shorter store is written, or it
        // would fail like the one above.
        EXPECT_EQ(error_of([&] { profiles.remove_profile(large.id, true); }), "");
        EXPECT_EQ(profiles.load_profile_store().find(large.id), nullptr);
        EXPECT_FALSE(fs::exists(game_dir(large)));
        EXPECT_TRUE(fs::exists(game_dir(kept) / "options.txt"));
    });
}

TEST_F(ProfilesTest, NamesTheGameDirectoryOfAReadOnlyDisk) {
    in_a_world_of_own_disks([&] {
        Profile profile = profiles.new_profile_record("p", "", ModLoader::vanilla);
        profile.gameDir = folder / "disk";
        // Makes the folder while it can be written, as a disk can only be mounted on a folder that
        // exists.
        profiles.make_game_dir(profile);
        mount_disk("tmpfs", *profile.gameDir, "size=64k");
        // A remount changes only the flags, so it needs neither a source nor a type.
        if (mount(nullptr, profile.gameDir->c_str(), nullptr, MS_REMOUNT | MS_RDONLY, nullptr) != 0)
            throw NoDisk("read-only");
        // The folder is there already, so finding it isn't enough: what can't be written must be
        // reported, with the folder in front of the system's text.
        EXPECT_EQ(error_of([&] { profiles.make_game_dir(profile); }),
                  *profile.gameDir + ": Read-only file system (os error 30)");
    });
}

TEST_F(ProfilesTest, DeletesNoFolderThatHoldsSomethingElse) {
    // Puts a file into the folder, so that a deletion that went ahead in spite of the refusal
    // would be seen.
    auto add = [&](const fs::path& game_dir) {
        Profile profile = profiles.new_profile_record("p", "", ModLoader::vanilla);
        profile.gameDir = game_dir;
        profiles.append_profile(profile);
        make_file(game_dir / "options.txt");
        return profile;
    };
    LauncherSettings chosen = settings.default_launcher_settings();
    // The game folder of the settings needs no profile to count as in use, which is why its parent
    // "shared" is refused below.
    chosen.gameDir = folder / "shared/game";
    settings.write_settings_file(chosen);
    fs::create_directories(folder / "games");
    fs::create_directory_symlink(folder / "games", folder / "link");

    add(folder / "games/a/inner");
    // games/a holds another profile's folder, and link/a/inner/ is that very folder, reached
    // through a link and with a slash at the end. The others hold the settings' game folder or are
    // the launcher's data folder and the folder around it, once written with "..".
    const fs::path refused[] = {folder / "games/a", folder / "link/a/inner/",
                                folder / "shared",  data,
                                folder / "data/..", folder.path()};
    for (const fs::path& path : refused) {
        const Profile profile = add(path);
        EXPECT_NE(error_of([&] { profiles.remove_profile(profile.id, true); }), "") << path;
        EXPECT_NE(profiles.load_profile_store().find(profile.id), nullptr);
        EXPECT_TRUE(fs::exists(path / "options.txt"));
        // Otherwise this profile would itself be a reason to refuse the next one: link/a/inner/
        // lies in games/a.
        profiles.remove_profile(profile.id, false);
    }
    const Profile alone = add(folder / "games/ab");
    // The profile counts as running for as long as this handle lives, without any process. reset()
    // below ends that, and the same deletion goes through.
    std::shared_ptr<void> starting = games.begin_profile_launch(alone.id);
    EXPECT_EQ(error_of([&] { profiles.remove_profile(alone.id, true); }),
              "Das Spiel läuft noch. Bitte zuerst beenden.");
    starting.reset();
    profiles.remove_profile(alone.id, true);
    EXPECT_FALSE(fs::exists(folder / "games/ab"));

    // Another profile uses what lies there.
    const Profile host = add(folder / "games/host"), guest = add(folder / "games/guest");
    make_file(folder / "games/host/saves/Insel/level.dat");
    fs::create_directories(folder / "larger disk");
    // Leads out of the host's folder. A guest's link to saves/Berg ends on the larger disk but
    // still passes through the host, so comparing only where links end would miss it.
    fs::create_directory_symlink(folder / "larger disk", folder / "games/host/saves/Berg");
    // "saves" has to come last, as it replaces the folder that the two links before it lie in.
    for (const char* shared : {"options.txt", "saves/Berg", "saves/Insel", "saves"}) {
        const fs::path link = folder / "games/guest" / shared;
        // Removes the file that add() made or, for "saves", the folder. A link would be removed
        // itself, not what it leads to.
        fs::remove_all(link);
        fs::create_directories(link.parent_path());
        fs::create_symlink(folder / "games/host" / shared, link);
        EXPECT_EQ(error_of([&] { profiles.remove_profile(host.id, true); }),
                  "Der Spielordner wird nicht gelöscht, weil er noch anderes enthält: " + link.string());
        EXPECT_TRUE(fs::exists(link));
        // The last link stays for the deletion of the guest, which must remove the link and not
        // the host's worlds behind it.
        if (shared != std::string("saves")) fs::remove(link);
    }
    profiles.remove_profile(guest.id, true);
    EXPECT_TRUE(fs::exists(folder / "games/host/saves/Insel/level.dat"));
    EXPECT_EQ(error_of([&] { profiles.remove_profile(host.id, true); }), "");
}

TEST_F(ProfilesTest, KeepsEveryChangeOfManyWriters) {
    Profile updated[5];
    for (Profile& profile : updated) profile = profiles.add_new_profile("old", "", ModLoader::vanilla);
    Tasks tasks;
    // Tasks 0 to 4 each change one profile and the other 20 each add one. All of them rewrite the
    // same file, so a change based on an outdated read would wipe out another and lower a count.
    for (int i = 0; i < 25; ++i) {
        tasks.start([&, i](std::stop_token) {
            if (i < 5) {
                // Each task has its own element, so the array needs no lock.
                updated[i].name = "new";
                profiles.replace_profile(updated[i]);
            } else {
                profiles.add_new_profile("created", "", ModLoader::vanilla);
            }
        });
    }
    // All tasks must have ended before the store is counted, and they use updated, which lives in
    // this function.
    tasks.stop();
    int created = 0, changed = 0;
    for (const Profile& profile : profiles.load_profile_store().profiles) {
        created += profile.name == "created";
        changed += profile.name == "new";
    }
    EXPECT_EQ(created, 20);
    EXPECT_EQ(changed, 5);
}

TEST_F(ProfilesTest, RefusesLinkedPathsBelowTheUsersFolders) {
    fs::create_directories(folder / "real/home/games/inner");
    fs::create_directory_symlink(folder / "real", folder / "mounted");
    // Made through "mounted", so it really lies in real/home and leads to its neighbour games.
    fs::create_directory_symlink(folder / "real/home/games", folder / "mounted/home/link");
    environment.variables["HOME"] = folder / "mounted/home";
    const UserFolders below_link = UserFolders::of(environment);
    // "mounted" is a link as well, but it lies above the home folder, where links are accepted.
    EXPECT_EQ(error_of([&] { below_link.ensure_path_not_linked(folder / "mounted/home/games/inner"); }), "");
    // "new" doesn't exist, so the check must work for paths yet to be made. The message names the
    // link, not the whole path.
    EXPECT_EQ(error_of([&] { below_link.ensure_path_not_linked(folder / "mounted/home/link/inner/new"); }),
              "Verknüpfter Pfad wird nicht verändert: " + (folder / "mounted/home/link").string());
    // given is the folder that was named by the user: links up to it are accepted, links below it
    // are not.
    const auto from = [&](const fs::path& given, const fs::path& path) {
        return error_of([&] { below_link.ensure_path_not_linked(path, given); });
    };
    const fs::path link = folder / "mounted/home/link";
    EXPECT_EQ(from(link, link / "inner/new"), "");
    EXPECT_EQ(from(link / "", link), "");
    // The named folder is a different one here, so it doesn't excuse the link, even though both
    // lead to the same place.
    EXPECT_EQ(from(folder / "mounted/home/games", link / "inner"),
              "Verknüpfter Pfad wird nicht verändert: " + link.string());
    // The profiles may lie on a larger disk, as no setting moves them.
    fs::create_directories(data);
    fs::create_directory_symlink(folder / "real", data / "profiles");
    EXPECT_EQ(error_of([&] { folders.ensure_path_not_linked(data / "profiles/home/new"); }), "");
    // Only data/profiles itself may be a link. One further down is refused as elsewhere.
    EXPECT_EQ(error_of([&] { folders.ensure_path_not_linked(data / "profiles/home/link/new"); }),
              "Verknüpfter Pfad wird nicht verändert: " + (data / "profiles/home/link").string());
    // These folders have another base than below_link, which let "mounted" pass. Here it is itself
    // the link that is refused.
    EXPECT_EQ(
        error_of([&] { profiles.user_folders().ensure_path_not_linked(folder / "mounted/home/games"); }),
        "Verknüpfter Pfad wird nicht verändert: " + (folder / "mounted").string());
}
