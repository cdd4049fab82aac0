/*
 * Runs the functions that list, rename, delete, copy, export and import the worlds of a profile
 * against real folders and archives. Tests lay out small worlds below "saves", call a function and
 * compare the files that are left and the error text, where an empty text means that nothing was
 * thrown. A refused or failed call has to leave the folders as they were, so the files are checked
 * after errors too. Worlds in play, a disk that refuses renaming and a profile under deletion are
 * staged with a held lock, an overlay mount and a held turn.
 */
#include "profiles/worlds.h"

#include "core/archive/archive.h"
#include "core/process.h"
#include "profiles/file_browser.h"
#include "profiles/profile_export.h"
#include "profiles/profile_fixture.h"
#include "stand_ins/own_disks.h"
#include "stand_ins/played_world.h"
#include "stand_ins/pretended_game.h"

#include <sys/stat.h>

#include <algorithm>

namespace fs = std::filesystem;

namespace {

// The folder "saves" doesn't exist at first: it comes with the first world or file that a test
// makes, and some tests rely on its absence.
class WorldsTest : public ProfileTest {
protected:
    const std::string id = profiles.selected_profile().id;
    const fs::path saves = game_dir(profiles.selected_profile()) / "saves";
    const fs::path zip = folder / "world.zip";

    // The time of level.dat is what the tests expect as the time of the last play. It is set last,
    // since writing the file would change it again. The two files hold 5 + 6 = 11 bytes.
    void make_world(const std::string& name, int played_at = 1000) {
        make_file(saves / name / "level.dat", "level");
        make_file(saves / name / "region/r.0.0.mca", "region");
        fs::last_write_time(saves / name / "level.dat",
                            fs::file_time_type(std::chrono::file_clock::from_sys(
                                std::chrono::sys_seconds(std::chrono::seconds(played_at)))));
    }
    // Joins the names in the order of the list, each followed by "|", so one comparison covers
    // both names and order.
    std::string names() {
        std::string names;
        for (const WorldEntry& world : list_worlds(profiles, id, false)) names += world.name + "|";
        return names;
    }
    /// What an archive with these entries is imported as; a name that ends with "/" is a folder's.
    std::string import(std::initializer_list<const char*> entries, std::optional<std::string> name = {}) {
        ZipWriter writer(zip);
        for (const std::string_view entry : entries)
            writer.add_bytes(entry, entry.ends_with('/') ? "" : "content");
        // The archive is complete only after this call, so it has to come before the import.
        writer.finish();
        return import_world_zip(profiles, id, zip, name);
    }
    // Empty folders don't show up, as just regular files are listed. The order of a directory is
    // unspecified, hence the sorting, which goes by bytes and puts "X" before "level.dat".
    std::vector<std::string> files(const fs::path& below) {
        std::vector<std::string> files;
        for (const auto& entry : fs::recursive_directory_iterator(below)) {
            if (entry.is_regular_file()) files.push_back(entry.path().lexically_relative(below));
        }
        std::sort(files.begin(), files.end());
        return files;
    }
};

using Files = std::vector<std::string>;

} // namespace

TEST_F(WorldsTest, AreListedByTheirLastPlay) {
    EXPECT_EQ(names(), "");
    // Five seconds before 1970. The time in the list is unsigned, so it has to come out as 0
    // instead of wrapping round to a huge number that would put this world first.
    make_world("old", -5);
    make_world("new", 2000);
    // None of the next three is a world: a folder without level.dat, one whose level.dat is a
    // folder, and a level.dat that lies directly in "saves".
    make_file(saves / "no world/file");
    fs::create_directories(saves / "folder/level.dat");
    make_file(saves / "level.dat");
    const std::vector<WorldEntry> worlds = list_worlds(profiles, id, true);
    ASSERT_EQ(worlds.size(), 2u);
    EXPECT_EQ(worlds[0].name, "new");
    EXPECT_EQ(worlds[0].path, (saves / "new").string());
    EXPECT_EQ(worlds[0].sizeBytes, 11u);
    EXPECT_EQ(worlds[0].modifiedAt, 2000u);
    EXPECT_EQ(worlds[1].modifiedAt, 0u);
}

TEST_F(WorldsTest, AreRenamedAndDeleted) {
    make_world("Alt");
    make_file(saves / "taken");
    // Blank names differ: plain spaces make an invalid file name, while a lone no-break space
    // counts as empty. Between two of them a dot remains, which is invalid again. The name "taken"
    // belongs to a file, yet it blocks a world as well.
    const std::pair<const char*, const char*> refused[] = {
        {"taken", "Es existiert bereits eine Welt namens 'taken'."},
        {"  ", "Ungültiger Dateiname."},
        {"", "Der Weltname darf nicht leer sein."},
        {"\u00a0", "Der Weltname darf nicht leer sein."},
        {"\u00a0.\u00a0", "Ungültiger Dateiname."},
        {"a/b", "Ungültiger Dateiname."},
    };
    for (auto [name, text] : refused) {
        EXPECT_EQ(error_of([&] { rename_world_folder(profiles, id, "Alt", name); }), text) << name;
    }
    // A world may keep its own name, although a world of that name exists.
    rename_world_folder(profiles, id, "Alt", "Alt");
    // Spaces around the new name are cut off, so "  Neu " becomes "Neu".
    rename_world_folder(profiles, id, "Alt", "  Neu ");
    EXPECT_EQ(names(), "Neu|");

    // Each of these would reach "saves" itself or leave it.
    for (const char* name : {"", ".", " ", "..", "x/.."}) {
        EXPECT_NE(error_of([&] { delete_world_folder(profiles, id, name); }), "") << name;
        EXPECT_NE(error_of([&] { rename_world_folder(profiles, id, name, "x"); }), "") << name;
    }
    EXPECT_EQ(error_of([&] { delete_world_folder(profiles, id, "x"); }), "Welt 'x' nicht gefunden.");
    EXPECT_EQ(names(), "Neu|");
    delete_world_folder(profiles, id, "Neu");
    EXPECT_EQ(files(saves), Files{"taken"});
}

TEST_F(WorldsTest, AreRenamedWhereTheDiskRefusesIt) {
    make_world("Alt", 2000);
    in_a_world_of_own_disks([&] {
        // A layer over what was there, as live systems and containers have: only new folders can be renamed.
        fs::create_directories(folder / "layer");
        // The overlay needs its upper and work folders on one file system. The disk is mounted
        // before they are made, because it would hide folders made earlier.
        mount_disk("tmpfs", folder / "layer", "size=1m");
        for (const char* part : {"upper", "work"}) fs::create_directories(folder / "layer" / part);
        mount_disk("overlay", saves,
                   "lowerdir=" + saves.string() + ",upperdir=" + (folder / "layer/upper").string() +
                       ",workdir=" + (folder / "layer/work").string());
        // Proves that a plain rename really fails here with cross_device_link. Without this check
        // the test could pass without ever reaching the case it is about.
        std::error_code refused;
        fs::rename(saves / "Alt", saves / "Neu", refused);
        ASSERT_EQ(refused, std::errc::cross_device_link);

        rename_world_folder(profiles, id, "Alt", "Neu");
        EXPECT_EQ(files(saves), (Files{"Neu/level.dat", "Neu/region/r.0.0.mca"}));
        // The time has to survive as well, or the renamed world would seem to have been played
        // just now.
        EXPECT_EQ(list_worlds(profiles, id, false).at(0).modifiedAt, 2000u);
    });
}

TEST_F(WorldsTest, StayWhereTheyAreWhileTheyArePlayed) {
    // The folder of the worlds may be a link.
    fs::create_directories(folder / "larger disk");
    fs::create_directories(saves.parent_path());
    fs::create_directory_symlink(folder / "larger disk", saves);
    for (const char* way : {"GAME_WORLD", "GAME_OLD_WORLD"}) {
        make_world("Insel");
        make_world("Insel 2");
        // The file alone must not count as a sign of play, so "Insel 2" can be renamed and deleted
        // below while "Insel" is refused.
        make_file(saves / "Insel 2/session.lock", "the time"); // left by a game that has ended
        Process::Options options;
        options.arguments = {"java", "-cp", pretended_jar("game"), "PretendedGame"};
        options.folder = saves.parent_path();
        options.variables = {{"PATH", getenv("PATH")}, {way, "Insel"}};
        options.output = Process::Stream::pipe;
        options.errors = Process::Stream::nothing;
        Process game(options);
        std::string said;
        // The output may arrive in pieces, so it is gathered until the sentence is complete. A
        // count of 0 means that the output has ended, which fails the test instead of looping for
        // ever.
        for (char piece[4096]; said.find("the game runs") == said.npos;) {
            const std::size_t count = game.read_output(piece, sizeof piece);
            ASSERT_GT(count, 0u) << said;
            said.append(piece, count);
        }

        const std::string refusal = "Die Welt 'Insel' wird gerade gespielt. Bitte zuerst beenden.";
        EXPECT_EQ(error_of([&] { rename_world_folder(profiles, id, "Insel", "Neu"); }), refusal) << way;
        EXPECT_EQ(error_of([&] { delete_world_folder(profiles, id, "Insel"); }), refusal) << way;
        rename_world_folder(profiles, id, "Insel 2", "Neu");
        delete_world_folder(profiles, id, "Neu");
        // The refused calls have changed nothing; the session.lock in "Insel" was not made by this
        // test but comes from the running game.
        EXPECT_EQ(files(saves), (Files{"Insel/level.dat", "Insel/region/r.0.0.mca", "Insel/session.lock"}));

        leave_game(saves.parent_path());
        // The world is free only when the game has really ended, so the renaming has to wait for
        // that.
        game.wait();
        rename_world_folder(profiles, id, "Insel", "Neu");
        EXPECT_EQ(names(), "Neu|");
        delete_world_folder(profiles, id, "Neu");
    }
}

TEST_F(WorldsTest, AreNotCopiedWhileTheyArePlayed) {
    make_world("Insel");
    const fs::path world = saves / "Insel";
    // The returned descriptor is dropped at once, so this game is over immediately. What it leaves
    // in the world is then already there when the files are first listed.
    play(world);
    // The third way picks a single file inside the world, which must be refused just like the
    // whole world.
    const std::function<void()> ways[] = {
        [&] { export_world_zip(profiles, id, "Insel", zip); },
        [&] { export_profile_archive(profiles, id, zip, {.includeWorlds = true}); },
        [&] {
            export_profile_archive(profiles, id, zip,
                                   {.selectedPaths = std::vector<std::string>{"saves/Insel/level.dat"}});
        },
        [&] { copy_world_between_profiles(profiles, id, "Insel", id, {}); },
    };
    for (const auto& copy : ways) {
        const Files before = files(folder);
        const std::string refusal = "Die Welt 'Insel' wird gerade gespielt. Bitte zuerst beenden.";
        {
            // The descriptor lives to the end of the block; the world counts as played for that
            // long.
            const Descriptor game = play(world);
            EXPECT_EQ(error_of(copy), refusal);
        }
        {
            // Here the world is free when the copying begins, so checking once at the start is not
            // enough: play that begins in the meantime has to be noticed too.
            const std::future<Descriptor> game = play_once_copied(world);
            EXPECT_EQ(error_of(copy), refusal) << "it has begun meanwhile";
        }
        EXPECT_EQ(files(folder), before);
        // The same call succeeds once nobody plays, which shows that the refusals above came from
        // the game and not from a way that fails in any case.
        EXPECT_EQ(error_of(copy), "");
        EXPECT_NE(files(folder), before);
        fs::remove(zip);
    }
}

TEST_F(WorldsTest, CanBeDeletedWhateverTheirLockIs) {
    // Opening a pipe normally blocks until somebody opens its other end, so a deletion that simply
    // opens the lock would hang on the first of these.
    const std::pair<const char*, std::function<void(const fs::path&)>> locks[] = {
        {"a pipe", [](const fs::path& lock) { mkfifo(lock.c_str(), 0600); }},
        {"a folder", [](const fs::path& lock) { fs::create_directory(lock); }},
        {"a link to nowhere", [](const fs::path& lock) { fs::create_symlink("nowhere", lock); }},
    };
    for (const auto& [kind, make] : locks) {
        make_world("Insel");
        make(saves / "Insel/session.lock");
        EXPECT_EQ(error_of([&] { delete_world_folder(profiles, id, "Insel"); }), "") << kind;
        EXPECT_TRUE(fs::is_empty(saves)) << kind;
    }
}

TEST_F(WorldsTest, AreCopiedBetweenProfiles) {
    make_world("Alt");
    // Copying takes hidden files along, whereas a world that travels as an archive arrives without
    // them in the test below.
    make_file(saves / "Alt/.hidden");
    const Profile other = profiles.add_new_profile("other", "", ModLoader::vanilla);
    auto copy = [&](const std::string& target, std::optional<std::string> name = {}) {
        return copy_world_between_profiles(profiles, id, "Alt", target, name);
    };
    // Without a name the copy keeps that of the world, and a number is added as "Alt" is taken. An
    // empty name counts as none and gets the next number, 3.
    EXPECT_EQ(copy(id), "Alt (2)");
    EXPECT_EQ(copy(id, ""), "Alt (3)");
    EXPECT_EQ(copy(other.id, "Neu"), "Neu");
    EXPECT_EQ(list_worlds(profiles, other.id, false).at(0).modifiedAt, 1000u);
    EXPECT_EQ(files(game_dir(other) / "saves"),
              (Files{"Neu/.hidden", "Neu/level.dat", "Neu/region/r.0.0.mca"}));
    EXPECT_EQ(error_of([&] { copy("p1"); }), "Profil 'p1' nicht gefunden");
}

TEST_F(WorldsTest, TravelAsArchives) {
    make_world("Insel");
    make_file(saves / "Insel/.hidden");
    EXPECT_EQ(error_of([&] { export_world_zip(profiles, id, "x", zip); }), "Welt 'x' nicht gefunden.");
    EXPECT_FALSE(fs::exists(zip));
    // The archive would lie inside the world that it is to contain.
    EXPECT_NE(error_of([&] { export_world_zip(profiles, id, "Insel", saves / "Insel/x.zip"); }), "");
    export_world_zip(profiles, id, "Insel", zip);
    // The name comes from the folder in the archive and is already taken by the original.
    EXPECT_EQ(import_world_zip(profiles, id, zip, {}), "Insel (2)");
    EXPECT_EQ(import_world_zip(profiles, id, zip, " Neu "), "Neu");
    EXPECT_EQ(files(saves / "Neu"), (Files{"level.dat", "region/r.0.0.mca"}));
    EXPECT_EQ(read_file(saves / "Neu/region/r.0.0.mca"), "region");
}

TEST_F(WorldsTest, AreFoundInArchivesOfAllShapes) {
    struct Case {
        std::initializer_list<const char*> entries;
        const char* name;
        Files files;
    };
    const Case cases[] = {
        {{"level.dat"}, "Welt", {"level.dat"}},
        {{"level.dat", "region/r"}, "Welt", {"level.dat", "region/r"}},
        {{"Insel/", "Insel/level.dat", "Insel/../x", "Insel/a..b"}, "Insel", {"level.dat"}},
        {{"I\\level.dat", "I\\region\\r"}, "I", {"level.dat", "region/r"}},
        {{"./level.dat", "./region/r"}, "Welt", {"level.dat", "region/r"}},
        // As map sites offer them: the world, and what lies beside it.
        {{"__MACOSX/A/._level.dat", "A/level.dat", "A/r", "readme.txt", "/abs", "C:/x"},
         "A",
         {"level.dat", "r"}},
        {{"Pack/old level.dat", "Pack/I/r", "Pack/I/level.dat", "Pack/I/copy/level.dat", "Pack/J/level.dat"},
         "I",
         {"copy/level.dat", "level.dat", "r"}},
        {{"D/level.dat", "D/x", "D/X"}, "D", {"X", "level.dat", "x"}},
    };
    for (const Case& one : cases) {
        EXPECT_EQ(import(one.entries), one.name);
        // The whole of "saves" is compared, so an entry that lands beside the world is noticed as
        // well.
        EXPECT_EQ(files(saves), [&] {
            Files expected;
            for (const std::string& file : one.files) expected.push_back(one.name + ("/" + file));
            return expected;
        }());
        // Otherwise the next world named "Welt" would be imported as "Welt (2)".
        fs::remove_all(saves);
    }
}

TEST_F(WorldsTest, AreLeftAloneInAProfileThatIsBeingDeleted) {
    const Profile target = profiles.add_new_profile("target", "", ModLoader::vanilla);
    // Whoever doesn't wait for the deletion tells what is wrong with these instead.
    const std::function<void()> ways[] = {
        [&] { import_world_zip(profiles, target.id, "no archive", {}, stopped()); },
        [&] { copy_world_between_profiles(profiles, id, "no world", target.id, {}, stopped()); },
        [&] { rename_world_folder(profiles, target.id, "no world", "x", stopped()); },
        [&] { delete_world_folder(profiles, target.id, "no world", stopped()); },
        [&] { copy_files_into_profile_folder(profiles, target.id, "no folder", {}, stopped()); },
    };
    // Held until the test ends, so each way meets a profile whose turn is taken. It has to ask for
    // the turn before it looks at its other arguments, or it would throw something other than
    // Stopped.
    const OneAtATime::Turn deletion = profiles.keep_from_copying(game_dir(target), {});
    for (const auto& way : ways) EXPECT_THROW(way(), Stopped);
}

TEST_F(WorldsTest, LeaveNothingBehindWhenTheirImportFails) {
    EXPECT_EQ(error_of([&] { import({"a.txt"}); }), "Keine gültige Welt-ZIP-Datei (level.dat fehlt).");
    EXPECT_EQ(error_of([&] { import({"level.dat"}, "a/b"); }), "Ungültiger Dateiname.");
    // As the name of the world "a..b" is refused, while an entry of that kind inside a world is
    // merely skipped.
    EXPECT_EQ(error_of([&] { import({"a..b/level.dat"}); }), "Ungültiger Dateiname.");
    // These errors are found before anything is written, so not even "saves" has been created.
    EXPECT_FALSE(fs::exists(saves));
    // "file" is first a file and then a folder, so the import fails while unpacking. What was
    // already unpacked has to go again.
    EXPECT_NE(error_of([&] { import({"level.dat", "file", "file/inside"}); }), "");
    EXPECT_TRUE(fs::is_empty(saves));

    ZipWriter writer(zip);
    writer.add_bytes("level.dat", "whole");
    // Stored without compression, the word can be found in the archive's bytes below.
    writer.add_bytes("region/r", "content", ZipWriter::Method::stored);
    writer.finish();
    std::string damaged = read_file(zip);
    // One byte is replaced by another, so the lengths still fit and "Xontent" is betrayed only by
    // its checksum. The intact level.dat comes before it and must not remain either.
    damaged.replace(damaged.find("content"), 1, "X");
    make_file(zip, damaged);
    EXPECT_NE(error_of([&] { import_world_zip(profiles, id, zip, {}); }), "");
    EXPECT_TRUE(fs::is_empty(saves));
    make_file(zip, "no archive");
    EXPECT_NE(error_of([&] { import_world_zip(profiles, id, zip, {}); }), "");
}
