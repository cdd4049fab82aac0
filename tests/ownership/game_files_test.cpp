/*
 * Plays out who may bring, replace or remove files in a profile's game folder, and checks what is
 * left there afterwards. A typical case lays jars and owners' records on disk, sends arrivals and
 * departures through work(), and compares the fate and the folder's listing. work() plans and
 * carries out a change while it holds a turn for the folder. It builds a new GameFiles for each
 * step, so what one step did reaches the next through the disk and the launcher that the test
 * shares, not through that object. The jars are made from short version texts, so the same text
 * gives the same mod id and the same hashes wherever it is used.
 */
#include "ownership/game_files.h"

#include "app/launcher.h"
#include "app/rooms.h"
#include "core/files/files.h"
#include "core/text/text.h"
#include "ownership/mod_ids.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/pretended_jar.h"

#include <gmock/gmock.h>

namespace fs = std::filesystem;
using namespace ownership;
using Kind = Bringer::Kind;

namespace {

using Names = std::vector<std::string>;

/// A profile whose "mods" folder fills by the cases' own words: "a-1" is version 1 of the mod "a".
class GameFilesTest : public LauncherTest {
protected:
    GameFilesTest() : id(create_profile("Insel")), dir(game_dir(id)) {}

    Foundation& base() { return launcher().rooms().packs.context.base; }
    Profiles& profiles() { return launcher().rooms().packs.context.profiles; }

    // The id is the part before the dash, so "a-1" and "a-own" are both the mod "a" with different
    // bytes. Without a dash find() gives npos and the whole text becomes the id: "his" is a mod of
    // its own.
    static std::string jar(const std::string& version) {
        return zip_of({{"fabric.mod.json", R"({"id":")" + version.substr(0, version.find('-')) + "\"}"},
                       {"version", version}});
    }
    // Computes each kind of hash at once, so that a case can pick the one it needs, such as sha1
    // for a record and sha256 for a departure.
    static Digests digests_of(const std::string& bytes) {
        RunningDigests digests(all_digests);
        digests.add(bytes);
        return digests.finish();
    }
    // index() sets the file's name and folder afterwards; arrival() hands the entry on without
    // them.
    static ContentIndexEntry origin(const std::string& project) {
        return {"", "", "modrinth", project, project, {}, {}, "mod"};
    }

    // Writes neither an owner's record nor an index entry. A file that has none from elsewhere
    // counts as the player's own build.
    void put(const std::string& path, const std::string& version) { put_file(dir / path, jar(version)); }
    /// As the platform's file that it is.
    void index(const std::string& name, const std::string& project) {
        ContentIndexEntry entry = origin(project);
        entry.filename = name;
        entry.folder = "mods";
        ContentIndex(dir, base().clock, base().log).record_content_index_entries({entry});
    }
    // Writes the owner's list anew with this one file in it, so a second call for the same owner
    // drops the name from the first. The modpack and the pack list paths below the game folder,
    // the mandatory mods only file names.
    void record(Owner::Kind owner, const std::string& name) {
        const std::string path = "mods/" + name;
        if (owner == Owner::Kind::modpack)
            put_file(dir / "modpack_source.json", R"({"managedPaths":[")" + path + "\"]}");
        if (owner == Owner::Kind::mandatory)
            put_file(data_dir / "profiles" / id / "torvane_required.json", "[\"" + name + "\"]");
        if (owner == Owner::Kind::pack) {
            // Both packs apply to this profile, but only "first" gets a list of files. A bringer
            // called "second" therefore meets another pack's file, and one called "first" meets
            // its own.
            put_file(data_dir / "sync-packs.json", R"({"packs":[{"id":"first","profileIds":[")" + id +
                                                       R"("]},{"id":"second","profileIds":[")" + id +
                                                       "\"]}]}");
            put_file(dir / ".torvane-pack-first.json", "{\"" + path + "\":\"\"}");
        }
    }

    // The change moves the fetched jar to its place. The holding file has one fixed name, so an
    // arrival has to be carried out before the next is made, or the second jar overwrites the
    // first. Without a description only the id inside the jar can tell which mod it is.
    Arrival arrival(const std::string& path, const std::string& version, bool is_described = true) {
        const fs::path fetched = folder.path() / "fetched";
        put_file(fetched, jar(version));
        Arrival fresh{{path, digests_of(jar(version)), {}}, FileChange::MoveOf{fetched}};
        if (is_described) fresh.origin = origin(version.substr(0, version.find('-')));
        return fresh;
    }
    /// In a turn of its own.
    Change work(const Bringer& bringer, std::vector<Arrival> arrivals,
                std::vector<Departure> departures = {}) {
        // Taken before the folder is looked at and held until carry_out is through, so that nobody
        // else who takes turns changes the folder between plan and deed.
        const OneAtATime::Turn turn = profiles().take_turns({dir}, {});
        GameFiles files(base(), dir, profiles().playing_in(dir), turn);
        Change change = files.plan(bringer, std::move(arrivals), departures, {});
        carry_out({&change}, {});
        // The change outlives files and turn, which end with this function, so it mustn't keep a
        // pointer when it is handed out.
        change.in = nullptr;
        return change;
    }
    Fate bring(const Bringer& bringer, const std::string& path, const std::string& version,
               bool is_described = true) {
        return work(bringer, {arrival(path, version, is_described)}).fates.front();
    }
    // Only asks: no jar is fetched, no turn is taken and nothing is carried out. The version is
    // known by its hashes alone, so a case can ask between two steps.
    Fate fate_of(const Bringer& bringer, const std::string& path, const std::string& version) {
        return GameFiles(base(), dir, profiles().playing_in(dir))
            .fate_of(bringer, {path, digests_of(jar(version)), {}}, {});
    }
    Names mods() const { return files_below(dir / "mods"); }
    // Gives the whole profile with only its version changed, as update_profile is sent a whole
    // profile. The loop works on copies, and the answer stays in a variable because the loop walks
    // through arrays inside it. An unknown id gives an empty value.
    json::Value with_version(const std::string& version) {
        const json::Value stored = run("get_profiles");
        for (json::Value profile : *stored.get<json::Array>()->front().get<json::Array>()) {
            if (profile.text_at("id") != id) continue;
            profile["version"] = version;
            return profile;
        }
        return {};
    }

    // Has to stand before dir: members are initialized in the order of their declaration, and dir
    // is computed from id.
    const std::string id;
    const fs::path dir;
};

TEST_F(GameFilesTest, WhoBringsAFileDecidesWhatBecomesOfAnotherVersion) {
    struct Case {
        Kind kind;
        std::optional<Owner::Kind> owner; // of the version that is there; none: a platform's, by the index
        bool is_on;
        Names expected;
    };
    const Names replaced = {"a-2.jar"}, stays = {"a-1.jar"}, replaced_off = {"a-2.jar.disabled"},
                stays_off = {"a-1.jar.disabled"};
    using enum Owner::Kind;
    // In each row version 1 is there and version 2 is brought. With a modpack's file that is
    // switched off, the player's version comes switched on, while the modpack's own next version
    // stays off. A pack replaces a modpack's file when it is applied, but gives way to it at
    // launch.
    const Case cases[] = {
        {Kind::player, {}, true, replaced},
        {Kind::player, modpack, false, replaced},
        {Kind::modpack, {}, true, replaced},
        {Kind::modpack, mandatory, true, replaced},
        {Kind::modpack, modpack, false, replaced_off},
        {Kind::server, modpack, false, replaced},
        {Kind::pack, modpack, true, replaced},
        {Kind::pack, {}, false, replaced_off},
        {Kind::pack_at_launch, {}, true, replaced},
        {Kind::pack_at_launch, modpack, true, stays},
        {Kind::pack_at_launch, pack, false, stays_off},
        {Kind::mandatory, mandatory, true, replaced},
        {Kind::mandatory, modpack, true, stays},
        {Kind::mandatory, {}, false, replaced},
        {Kind::recommended, {}, false, stays_off},
        {Kind::recommended, mandatory, true, replaced},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(&c - cases);
        // The modpack's record lies in the game folder, the other two in the data folder. All have
        // to go, or an owner from an earlier row would still hold the file in this one.
        for (const fs::path& path :
             {dir, data_dir / "profiles" / id / "torvane_required.json", data_dir / "sync-packs.json"})
            fs::remove_all(path);
        put(c.is_on ? "mods/a-1.jar" : "mods/a-1.jar.disabled", "a-1");
        // A mod that has nothing to do with the change; it has to be there after every row.
        put("mods/b.jar", "b-1");
        // Index and record name the file without ".disabled" even in rows where it is switched
        // off, so its owner has to be found by the plain name.
        index("a-1.jar", "a");
        if (c.owner) record(*c.owner, "a-1.jar");
        const Fate fate = bring({c.kind, "second"}, "mods/a-2.jar", "a-2");
        Names expected = c.expected;
        expected.push_back("b.jar");
        EXPECT_EQ(mods(), expected);
        // A row that expects version 1 to stay also expects the bringer to be told so; a replaced
        // file means that version 2 came.
        EXPECT_EQ(fate, c.expected.front().starts_with("a-1") ? Fate::place_taken : Fate::comes);
    }
}

TEST_F(GameFilesTest, AMandatoryModIsNotReplacedByThePlayer) {
    put("mods/a-1.jar", "a-1");
    record(Owner::Kind::mandatory, "a-1.jar");
    // In the table above a modpack replaces a mandatory mod. The player gets an error instead of a
    // fate, and the folder stays as it was.
    EXPECT_THROW(bring({Kind::player}, "mods/a-2.jar", "a-2"), Error);
    EXPECT_EQ(mods(), Names{"a-1.jar"});
}

TEST_F(GameFilesTest, ThePlayersOwnBuildIsSwitchedOffAndNeverDeleted) {
    put("mods/a-own.jar", "a-own");
    put("mods/b.jar", "b-own");
    // At launch a pack gives way to an own build. The modpack in the next step does come, and the
    // build is switched off beside it.
    EXPECT_EQ(bring({Kind::pack_at_launch, "first"}, "mods/a-1.jar", "a-1"), Fate::place_taken);
    EXPECT_EQ(bring({Kind::modpack}, "mods/a-1.jar", "a-1"), Fate::comes);
    // Old and new have the same name here. "b.jar.disabled" would be the switched-off form of the
    // new b.jar, so the old build moves to a numbered name and keeps its bytes.
    EXPECT_EQ(bring({Kind::modpack}, "mods/b.jar", "b-1"), Fate::comes);
    EXPECT_EQ(mods(), (Names{"a-1.jar", "a-own.jar.disabled", "b (2).jar.disabled", "b.jar"}));
    EXPECT_EQ(read_file(dir / "mods/b (2).jar.disabled"), jar("b-own"));
}

TEST_F(GameFilesTest, ABuildThatWasReplacedHoldsUpNoUpdateAndNoUndo) {
    put("mods/a-own.jar", "a-own");
    bring({Kind::pack, "first"}, "mods/a-1.jar", "a-1");
    record(Owner::Kind::pack, "a-1.jar");
    // An own build that is in use would hold this up, as in the case before. This one was already
    // replaced by version 1, so what counts is the pack's own file, and that may be updated.
    EXPECT_EQ(bring({Kind::pack_at_launch, "first"}, "mods/a-2.jar", "a-2"), Fate::comes);
    EXPECT_EQ(mods(), (Names{"a-2.jar", "a-own.jar.disabled"}));
    // An undo is one change with two halves: the former version arrives and the later one departs.
    // The hashes of the departure tie it to the content that the pack had brought.
    work({Kind::undo, "first"}, {arrival("mods/a-1.jar", "a-1")}, {{"mods/a-2.jar", digests_of(jar("a-2"))}});
    EXPECT_EQ(mods(), (Names{"a-1.jar", "a-own.jar.disabled"}));
}

TEST_F(GameFilesTest, WhatWasReplacedDoesNotComeBack) {
    put("mods/a-1.jar", "a-1");
    record(Owner::Kind::modpack, "a-1.jar");
    // Builds a chain: 1 gave way to 2, and 2 to 3. Version 1 has to stay away although its direct
    // successor is gone too, because the last link, version 3, is there.
    bring({Kind::player}, "mods/a-2.jar", "a-2");
    bring({Kind::player}, "mods/a-3.jar", "a-3");
    for (const Bringer& bringer : {Bringer{Kind::modpack}, Bringer{Kind::pack_at_launch, "first"}}) {
        EXPECT_EQ(fate_of(bringer, "mods/a-1.jar", "a-1"), Fate::place_taken);
        EXPECT_EQ(bring(bringer, "mods/a-1.jar", "a-1"), Fate::place_taken);
    }
    // The memory of replaced files doesn't hold back what a server brings.
    EXPECT_EQ(fate_of({Kind::server}, "mods/a-1.jar", "a-1"), Fate::comes);
    // A successor that is switched off still holds the place.
    fs::rename(dir / "mods/a-3.jar", dir / "mods/a-3.jar.disabled");
    EXPECT_EQ(fate_of({Kind::modpack}, "mods/a-1.jar", "a-1"), Fate::place_taken);

    // Version 4 was never replaced, so it may come. It takes over the state of a-3.jar.disabled,
    // whose place it gets, and is therefore switched off as well.
    EXPECT_EQ(bring({Kind::modpack}, "mods/a-4.jar", "a-4"), Fate::comes);
    EXPECT_EQ(mods(), Names{"a-4.jar.disabled"});
    // Without a successor it comes again.
    fs::remove(dir / "mods/a-4.jar.disabled");
    EXPECT_EQ(fate_of({Kind::modpack}, "mods/a-1.jar", "a-1"), Fate::comes);
}

TEST_F(GameFilesTest, AnUndoGivesThePlaceBack) {
    put("mods/a-1.jar", "a-1");
    record(Owner::Kind::modpack, "a-1.jar");
    bring({Kind::player}, "mods/a-2.jar", "a-2");
    bring({Kind::pack, "first"}, "mods/a-3.jar", "a-3");
    work({Kind::undo, "first"}, {arrival("mods/a-2.jar", "a-2")}, {{"mods/a-3.jar", digests_of(jar("a-3"))}});
    EXPECT_EQ(mods(), Names{"a-2.jar"});
    // The undo takes back only the pack's step. The player's step from 1 to 2 still counts, so
    // version 1 stays away, while version 3 isn't remembered as replaced and may come again.
    EXPECT_EQ(fate_of({Kind::modpack}, "mods/a-1.jar", "a-1"), Fate::place_taken);
    EXPECT_EQ(fate_of({Kind::pack_at_launch, "first"}, "mods/a-3.jar", "a-3"), Fate::comes);

    // While another of its project is there, a replaced version stays away.
    fs::remove(dir / "mods/a-2.jar");
    // Put there by hand, so no step knows it as a successor; the id in its jar is enough to show
    // that the place is taken.
    put("mods/a-9.jar", "a-9");
    EXPECT_EQ(work({Kind::undo, "first"}, {arrival("mods/a-2.jar", "a-2")}).fates,
              std::vector{Fate::place_taken});
    EXPECT_EQ(mods(), Names{"a-9.jar"});
}

TEST_F(GameFilesTest, AnUndoGivesThePlaceBackThoughAModpackNamesWhatTookIt) {
    put("mods/a-2.jar", "a-2");
    record(Owner::Kind::modpack, "a-2.jar");
    bring({Kind::player}, "mods/a-1.jar", "a-1");
    bring({Kind::pack, "first"}, "mods/a-2.jar", "a-2");
    // The modpack's record still names a-2.jar, which would otherwise protect it from being taken
    // away by a pack. The undo removes it nevertheless, since the player had replaced that version
    // before the pack brought it back.
    work({Kind::undo, "first"}, {arrival("mods/a-1.jar", "a-1")}, {{"mods/a-2.jar", digests_of(jar("a-2"))}});
    EXPECT_EQ(mods(), Names{"a-1.jar"});
    EXPECT_EQ(fate_of({Kind::modpack}, "mods/a-2.jar", "a-2"), Fate::place_taken);
}

TEST_F(GameFilesTest, AnUndoGivesAnOwnerHisFileBackUnderItsName) {
    put("mods/a.jar", "a-1");
    record(Owner::Kind::modpack, "a.jar");
    bring({Kind::pack, "first"}, "mods/a.jar", "a-2");
    // Arrival and departure have the same path. The hashes say that version 2 is to go; by the
    // path alone the restored file would be meant too.
    work({Kind::undo, "first"}, {arrival("mods/a.jar", "a-1")}, {{"mods/a.jar", digests_of(jar("a-2"))}});
    EXPECT_EQ(read_file(dir / "mods/a.jar"), jar("a-1"));
}

TEST_F(GameFilesTest, OnlyWhoseItIsTakesAFileAway) {
    for (const char* name : {"his", "shared", "changed", "off"})
        put("mods/" + std::string(name) + ".jar", name);
    fs::rename(dir / "mods/off.jar", dir / "mods/off.jar.disabled");
    record(Owner::Kind::modpack, "shared.jar");
    const Digests other = digests_of("something else");
    // Five departures, five reasons: "his" goes, "shared" is in the modpack's record, "changed"
    // has other bytes than the departure tells, "off" goes although it is switched off, and "gone"
    // isn't there, which is no error. A departure without hashes fits any content.
    work({Kind::pack, "first"}, {},
         {{"mods/his.jar"},
          {"mods/shared.jar"},
          {"mods/changed.jar", other},
          {"mods/off.jar"},
          {"mods/gone.jar"}});
    EXPECT_EQ(mods(), (Names{"changed.jar", "shared.jar"}));
}

TEST_F(GameFilesTest, ARecordThatTellsAnotherContentHoldsNothingBack) {
    put("mods/a.jar", "a-2");
    const auto take_away = [&] {
        // The departure tells a sha256 and the record a sha1, which can't be compared with each
        // other. Both have to be checked against the file that is there.
        work({Kind::undo, "first"}, {}, {{"mods/a.jar", {.sha256 = digests_of(jar("a-2")).sha256}}});
        return mods();
    };
    const auto record_hash = [&](const std::string& hash) {
        put_file(dir / "torvane_pack.json", R"({"mods":[{"fileName":"a.jar","fileHash":")" + hash + "\"}]}");
    };
    record_hash(digests_of(jar("a-2")).sha1);
    EXPECT_EQ(take_away(), Names{"a.jar"});
    record_hash("");
    EXPECT_EQ(take_away(), Names{"a.jar"}) << "it may be this one";
    // Comes last because it is the round in which the file really goes: the record means version
    // 1, but the file is version 2.
    record_hash(digests_of(jar("a-1")).sha1);
    EXPECT_EQ(take_away(), Names());
}

TEST_F(GameFilesTest, AFileIsItsOwnersHoweverHisRecordSpellsThePath) {
    put("mods/a.jar", "a-1");
    // The four backslashes are two in the JSON text and one in the path that is read from it. The
    // file stays in each round, so it is put there only once.
    for (const char* path : {"mods/a.jar", "/mods/a.jar", " mods\\\\a.jar ", "./mods//a.jar"}) {
        put_file(dir / "torvane_pack.json",
                 R"({"mods":[],"files":[{"fileName":"a.jar","path":")" + std::string(path) + "\"}]}");
        work({Kind::pack, "first"}, {}, {{"mods/a.jar"}});
        EXPECT_EQ(mods(), Names{"a.jar"}) << path;
    }
}

TEST_F(GameFilesTest, OneProjectIsToldByTheIndexAndByTheIdInTheJar) {
    put("mods/a-1.jar", "a-1");
    index("a-1.jar", "another platform's id");
    // The index has another project's id for version 1 and the arrival has no description, so only
    // the id "a" in both jars shows that they are one mod.
    EXPECT_EQ(bring({Kind::player}, "mods/a-2.jar", "a-2", false), Fate::comes);
    EXPECT_EQ(mods(), Names{"a-2.jar"});

    // The reverse of the step above: this file is written without a jar's content, so only the
    // index entry can connect it with the arrival.
    put_file(dir / "resourcepacks/old.zip");
    ContentIndexEntry entry = origin("r");
    entry.filename = "old.zip";
    entry.folder = "resourcepacks";
    ContentIndex(dir, base().clock, base().log).record_content_index_entries({entry});
    bring({Kind::player}, "resourcepacks/new.zip", "r-2");
    EXPECT_EQ(files_below(dir / "resourcepacks"), Names{"new.zip"});
    // Read again from disk: the new file has to be listed under its own path with the project it
    // came from.
    const IndexEntries entries = ContentIndex(dir, base().clock, base().log).load_content_index();
    EXPECT_EQ(entries.at("resourcepacks/new.zip").projectId, "r");
}

TEST_F(GameFilesTest, WhatStandsForAModOfThePlayersStaysWhenItIsDropped) {
    const auto drop = [&](const Bringer& bringer, const std::string& version) {
        work(bringer, {}, {{"mods/" + version + ".jar", digests_of(jar(version))}});
        return mods();
    };
    for (const Kind kind : {Kind::pack, Kind::modpack, Kind::pack_at_launch}) {
        put("mods/a-1.jar", "a-1"); // his own, in whose place something comes
        bring({Kind::pack}, "mods/a-2.jar", "a-2");
        bring({Kind::modpack}, "mods/a-3.jar", "a-3");
        // Version 3 stands at the end of a chain that began with the player's own version 1.
        // Without it he would be left with no running version of a mod he had chosen, so it stays
        // whoever drops it.
        EXPECT_EQ(drop({kind}, "a-3"), (Names{"a-1.jar.disabled", "a-3.jar"}));

        run("update_profile", {{"profile", with_version("1.21")}});
        EXPECT_EQ(drop({kind}, "a-3"), Names{"a-1.jar.disabled"}) << "it wouldn't start there";
        // Back to the former version, as the next kind starts with the same profile; the emptied
        // folder takes the records of this round with it.
        run("update_profile", {{"profile", with_version("1.20.4")}});
        fs::remove_all(dir);
    }
    // What was never his goes: one beside his own, which he had switched off, or that only updates a
    // modpack's.
    put("mods/a-1.jar.disabled", "a-1");
    index("a-1.jar", "a");
    bring({Kind::server}, "mods/a-2.jar", "a-2");
    EXPECT_EQ(drop({Kind::modpack}, "a-2"), Names{"a-1.jar.disabled"});
    fs::remove_all(dir / "mods");
    put("mods/b-1.jar", "b-1");
    index("b-1.jar", "b");
    record(Owner::Kind::modpack, "b-1.jar");
    // The player's version 2 only updates the modpack's version 1, so the chain began with the
    // modpack and nothing is kept for him.
    bring({Kind::player}, "mods/b-2.jar", "b-2");
    bring({Kind::modpack}, "mods/b-3.jar", "b-3");
    EXPECT_EQ(drop({Kind::modpack}, "b-3"), Names());
}

TEST_F(GameFilesTest, WhicheverVersionsThePlayerTriesAModStaysWhoseItWas) {
    // Which versions come: by the modpack, also beside what is there, by the player, an application of his
    // pack, and its undo. Then what is there once the modpack has dropped version 1.
    const std::tuple<const char*, const char*, Names> cases[] = {
        {"he has updated the modpack's", "m1 p2", {}},
        {"and gone back", "m1 p2 p1", {}},
        {"and has tried more", "m1 p2 p3 p1 p3", {}},
        {"and a pack of his has brought the old one, and taken it back", "m1 p2 a1 u2", {}},
        {"he had one before", "p4 m1", {"a-1.jar"}},
        {"and has taken it again", "p4 m1 p4", {"a-4.jar"}},
        {"or another", "p4 m1 p2", {"a-2.jar"}},
        {"and a pack of his has been undone", "p4 m1 p4 a1 u4", {"a-4.jar"}},
        {"and has updated it before", "p3 p4 m1 p4", {"a-4.jar"}},
        {"and the modpack lists it beside another", "p4 b1 p4", {"a-4.jar"}},
        {"and he takes it once more", "p4 b1 p4 p4", {"a-4.jar"}},
        {"and the modpack comes to list his very version", "p1 m2 m1", {"a-1.jar"}},
    };
    for (const auto& [name, story, expected] : cases) {
        SCOPED_TRACE(name);
        fs::remove_all(dir);
        for (const std::string_view step : split(story, ' ')) {
            // A step is a letter and a version number: "p4" is the player with mods/a-4.jar.
            const std::string version = "a-" + std::string(step.substr(1)), path = "mods/" + version + ".jar";
            if (step[0] == 'u') {
                // The departure can name version 1 outright, since each "a" step in the table is
                // "a1"; the number after "u" is the version that returns.
                work({Kind::undo, "first"}, {arrival(path, version)}, {{"mods/a-1.jar"}});
                continue;
            }
            if (step[0] == 'b') {
                // Laid down without a plan, so nothing is replaced and the player's version
                // remains beside it.
                put(path, version);
                record(Owner::Kind::modpack, version + ".jar");
                continue;
            }
            bring({step[0] == 'm'   ? Kind::modpack
                   : step[0] == 'a' ? Kind::pack
                                    : Kind::player,
                   "first"},
                  path, version);
            // Written after the file has come, so the plan doesn't yet find the new version in the
            // modpack's record. Each time the list is replaced: after "p1 m2 m1" it names a-1.jar
            // only.
            if (step[0] == 'm') record(Owner::Kind::modpack, version + ".jar");
        }
        // The modpack drops version 1 even where another is there by now. In "m1 p2" the folder
        // holds a-2.jar, and it goes too, as the successor of the modpack's file.
        work({Kind::modpack}, {}, {{"mods/a-1.jar"}});
        EXPECT_EQ(mods(), expected);
    }
}

TEST_F(GameFilesTest, AModpackRecordsAlsoWhatAServerHadBrought) {
    put("mods/a-1.jar", "a-1");
    const auto becomes_the_modpacks = [&] {
        // A new object for each call, so that the second one reads the server's record written in
        // between. The file is there already, so the only question is whether the modpack may list
        // it as its own.
        return GameFiles(base(), dir, {id}).becomes_theirs({Kind::modpack}, "mods/a-1.jar", Fate::is_there);
    };
    EXPECT_FALSE(becomes_the_modpacks()) << "it is the player's";
    put_file(dir / ".torvane/server-pack.json", R"({"files":[{"path":"mods/a-1.jar"}]})");
    EXPECT_TRUE(becomes_the_modpacks());
}

TEST_F(GameFilesTest, TheMakerAndAPackWithTwoFilesOfOneNameDoNotReplaceEachOthers) {
    record(Owner::Kind::mandatory, "a.jar");
    put("mods/a.jar", "a-1");
    EXPECT_EQ(bring({Kind::pack_at_launch, "first"}, "mods/a.jar", "a-2"), Fate::comes);
    record(Owner::Kind::pack, "a.jar");
    // The pack has just replaced this very version. If the maker brought it again, the two would
    // take the one name from each other in turn. Version 3 was never replaced and comes.
    EXPECT_EQ(bring({Kind::mandatory}, "mods/a.jar", "a-1"), Fate::place_taken);
    EXPECT_EQ(bring({Kind::mandatory}, "mods/a.jar", "a-3"), Fate::comes) << "his next version";
}

TEST_F(GameFilesTest, WhatIsSwitchedOffDisplacesNothingThatRuns) {
    for (const Kind kind : {Kind::modpack, Kind::pack, Kind::pack_at_launch}) {
        // Nothing is cleared between the rounds, because each has to end with the same two files
        // it began with. Version 1 was switched off while version 2 runs, so bringing it again
        // must not turn that around.
        put("mods/a-1.jar.disabled", "a-1");
        put("mods/a-2.jar", "a-2");
        bring({kind}, "mods/a-1.jar", "a-1");
        EXPECT_EQ(mods(), (Names{"a-1.jar.disabled", "a-2.jar"}));
    }
}

TEST_F(GameFilesTest, TheIndexKnowsAFileByItsContent) {
    bring({Kind::player}, "mods/a.jar", "a-1");
    // The index still has an entry for this name, but for other bytes. The file therefore counts
    // as the player's build and is switched off, not deleted.
    put("mods/a.jar", "a-patched"); // by the player
    bring({Kind::modpack}, "mods/a-2.jar", "a-2");
    EXPECT_EQ(mods(), (Names{"a-2.jar", "a.jar.disabled"}));
    fs::remove_all(dir);

    bring({Kind::player}, "mods/a.jar", "a-1");
    // The entry for "a" no longer fits what is there, so version 2 of "a" comes beside this file
    // and leaves it running.
    put("mods/a.jar", "b-1"); // another mod under the old name
    bring({Kind::modpack}, "mods/a-2.jar", "a-2");
    EXPECT_EQ(mods(), (Names{"a-2.jar", "a.jar"}));
    fs::remove_all(dir);

    bring({Kind::player}, "mods/a.jar", "a-1");
    // Neither the index nor an id in a jar speaks for these bytes. They are replaced without
    // keeping a copy.
    put_file(dir / "mods/a.jar", "cut off"); // damaged, and no build of his
    bring({Kind::modpack}, "mods/a-2.jar", "a-2");
    EXPECT_EQ(mods(), Names{"a-2.jar"});
}

TEST_F(GameFilesTest, OnlyAJarOrZipIsSwitchedOffByItsName) {
    // The folder is given only for a jar or zip directly in it, in either case of letters. For the
    // others it is empty, and ".disabled" remains a part of the name.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"mods/a.jar.disabled", "mods", "mods/a.jar"},
        {"shaderpacks/s.ZIP", "shaderpacks", "shaderpacks/s.ZIP"},
        {"shaderpacks/s.zip.txt", "", "shaderpacks/s.zip.txt"},
        {"resourcepacks/LICENSE", "", "resourcepacks/LICENSE"},
        {"kubejs/c.js.disabled", "", "kubejs/c.js.disabled"},
        {"mods/1.20/a.jar.disabled", "", "mods/1.20/a.jar.disabled"},
    };
    for (const auto& [path, its_folder, name] : cases) {
        EXPECT_EQ(project_folder(path), its_folder) << path;
        EXPECT_EQ(name_of(path), name) << path;
    }
    put_file(dir / "kubejs/c.js.disabled", "the player's");
    // For a script "c.js.disabled" is another file than "c.js", so dropping the one must not take
    // the other.
    work({Kind::modpack}, {}, {{"kubejs/c.js", {}}});
    EXPECT_TRUE(fs::exists(dir / "kubejs/c.js.disabled"));
}

TEST_F(GameFilesTest, AJarTellsItsModsInEveryForm) {
    // The first text has a real line break inside a JSON string, which strict JSON forbids, and
    // its id has to be found all the same. Ids left over from a template give nothing, or
    // unrelated mods that kept them would count as one and replace each other.
    const std::tuple<std::string, std::string, std::set<std::string>> cases[] = {
        {"fabric.mod.json", "{\"id\":\"a\",\"description\":\"two\nlines\"}", {"a"}},
        {"META-INF/mods.toml", "[[mods]]\nmodId=\"a\"\n[[mods]]\nmodId=\"b\"", {"a", "b"}},
        {"META-INF/mods.toml", "[[mods]]\nmodId=\"examplemod\"", {}},
        {"mcmod.info", R"([{"modid":"copied with the author's first mod"}])", {}},
        {"META-INF/mods.toml", "[[mods]]\nmodId=\"${mod_id}\"", {}},
    };
    for (const auto& [entry, text, ids] : cases) {
        put_file(folder / "x.jar", zip_of({{entry, text}}));
        EXPECT_EQ(mod_ids_of(folder / "x.jar"), ids) << text;
    }
}

TEST_F(GameFilesTest, AJarIsOpenedForItsModsOnceAndAgainWhenItHasChanged) {
    put("mods/x.jar", "a-1");
    base().digests.of(dir / "mods/x.jar", all_digests); // waits until each further change will show
    bring({Kind::player}, "mods/b.jar", "b-1", false);
    // Stands in for the opening of the jar and throws if it is called. The bring before has
    // already looked into x.jar, so the names have to come from what was kept.
    const auto is_kept = [&]() -> FileDigests::Names { throw Error("opened again"); };
    EXPECT_EQ(base().digests.names_in(dir / "mods/x.jar", is_kept), FileDigests::Names{"a"});

    // The same path now holds the mod "c". With the kept name "a" the next step would switch it
    // off; it has to stay until version 2 of "c" comes.
    put("mods/x.jar", "c-1");
    bring({Kind::player}, "mods/a.jar", "a-2", false);
    EXPECT_EQ(mods(), (Names{"a.jar", "b.jar", "x.jar"}));
    bring({Kind::player}, "mods/c.jar", "c-2", false);
    EXPECT_EQ(mods(), (Names{"a.jar", "b.jar", "c.jar", "x.jar.disabled"}));
}

TEST_F(GameFilesTest, TheLaunchersOwnRecordsAreNobodysToBringOrTake) {
    // Names count as records in any case of letters, with dots and spaces at their end, and for
    // paths below them. The same name inside "config" is an ordinary file.
    const std::pair<const char*, bool> paths[] = {
        {"modpack_source.json", true},
        {"Torvane_Pack.JSON", true},
        {"torvane_pack.json/x", true},
        {"modpack_\xc5\xbfource.json. ", true}, // with a long s: some disks take it for "s"
        {".torvane-pack-first.json", true},
        {".torvane/replaced-files.json", true},
        {".TORVANE/x", true},
        {"mods/a.jar.torvane-tmp", true},
        {"config/b.torvane-old/x", true},
        {".torvane/cosmetic-outfits.json", false},
        {"config/modpack_source.json", false},
        {"config/torvane.json", false},
    };
    for (const auto& [path, is_record] : paths) {
        EXPECT_EQ(is_a_record(path), is_record) << path;
        for (const Kind kind : {Kind::modpack, Kind::server, Kind::pack, Kind::pack_at_launch}) {
            EXPECT_EQ(work({kind}, {arrival(path, "x-1", false)}).fates.front(),
                      is_record ? Fate::place_taken : Fate::comes);
            EXPECT_EQ(fs::exists(dir / path), !is_record) << path;
            // Clears the place for the next kind, which would otherwise find the file there
            // already.
            fs::remove(dir / path);
        }
    }
    put("modpack_source.json", "x-1");
    work({Kind::modpack}, {}, {{"modpack_source.json", {}}});
    EXPECT_TRUE(fs::exists(dir / "modpack_source.json"));
    // Only an undo may take a record away; the modpack's departure just before left it.
    work({Kind::undo}, {}, {{"modpack_source.json", digests_of(jar("x-1"))}});
    EXPECT_FALSE(fs::exists(dir / "modpack_source.json"));
}

/// The records may have come with a stranger's profile.
TEST_F(GameFilesTest, AnEndlessListOfReplacedFilesHoldsNobodyUp) {
    put("mods/b.jar", "b-1");
    put("mods/c.jar", "c-1");
    put_file(dir / ".torvane/server-pack.json", R"({"files":[{"filename":"b.jar"},{"filename":"c.jar"}]})");
    const std::string wanted = digests_of(jar("a-1")).sha256;
    json::Array replaced;
    // Path and sha256 are the same in all 4000 entries, so each one fits the file asked about,
    // while the number in sha1 keeps them distinct. They name two successors in turn.
    for (int number = 0; number < 4000; ++number)
        replaced.push_back(json::Object{{"path", "mods/a.jar"},
                                        {"by", number % 2 == 0 ? "mods/b.jar" : "mods/c.jar"},
                                        {"sha1", std::to_string(number)},
                                        {"sha256", wanted},
                                        {"sha512", ""},
                                        {"playersGame", number % 2 == 0 ? "another" : ""}});
    put_file(dir / ".torvane/replaced-files.json", json::write_compact_json(replaced));
    const OneAtATime::Turn turn = profiles().take_turns({dir}, {});
    GameFiles files(base(), dir, profiles().playing_in(dir), turn);
    // Started after the list is written and the turn is taken, so the limit covers only the
    // question and the plan.
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(files.fate_of({Kind::modpack}, {"mods/a.jar", {.sha256 = wanted}, {}}, {}), Fate::comes);
    EXPECT_EQ(files.plan({Kind::modpack}, {{{"mods/c.jar", {}, {}}, {}}}, {}, {}).fates,
              std::vector{Fate::is_there});
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(3));
}

TEST_F(GameFilesTest, WhatAnotherLauncherIsWritingInTheSameFolderIsLeftAlone) {
    // Has the id "a" inside, but its ending marks it as unfinished. It must be neither cleaned up
    // nor switched off.
    put("mods/a-1.jar.torvane-tmp", "a-1");
    work({Kind::player}, {arrival("mods/b.jar", "b-1")});
    EXPECT_EQ(mods(), (Names{"a-1.jar.torvane-tmp", "b.jar"}));
}

TEST_F(GameFilesTest, APlanThatThePlayerHasOvertakenChangesNothing) {
    put("mods/a-1.jar", "a-1");
    index("a-1.jar", "a");
    const OneAtATime::Turn turn = profiles().take_turns({dir}, {});
    GameFiles files(base(), dir, {id}, turn);
    std::vector<Arrival> arrivals = {arrival("mods/a-2.jar", "a-2")};
    Change change = files.plan({Kind::modpack}, arrivals, {}, {});
    // A turn holds back only those who ask for one, and a rename by hand doesn't. carry_out has to
    // notice that the folder no longer fits the plan, and stop before a-2.jar is put there.
    fs::rename(dir / "mods/a-1.jar", dir / "mods/a-1.jar.disabled");
    EXPECT_THROW(carry_out({&change}, {}), Error);
    EXPECT_EQ(mods(), Names{"a-1.jar.disabled"});
}

} // namespace
