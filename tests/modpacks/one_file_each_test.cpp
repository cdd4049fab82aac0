/*
 * Plays a pack author's releases and a player's own changes against each other, and checks which
 * jar of each mod is left and whether it is switched on. A story publishes a pack version,
 * installs it, then mixes the player's steps (fetching, renaming, dropping in files) with updates
 * and launches, and compares the names in the mods folder after them. The test parameter chooses
 * the kind of pack, so one story covers several sources. State carries on from step to step, so
 * the order matters and the install has to come first.
 */
#include "app/rooms.h"
#include "modpacks/before_launch.h"
#include "modpacks/pretended_packs.h"

#include <gmock/gmock.h>

namespace fs = std::filesystem;
using testing::ElementsAre;

namespace {

/// One story with a modpack of each kind. "a-1.jar" is version 1 of the mod "a", and "a-1.jar.disabled" the
/// same where the author has switched it off.
class OneFileEachTest : public ModpackTest, public testing::WithParamInterface<const char*> {
protected:
    // The first letter of the name becomes the mod id and the whole name goes into a second entry,
    // so "a-1.jar" and "a-2.jar" are the same mod "a" with different bytes.
    static std::string jar(const std::string& name) {
        return zip_of({{"fabric.mod.json", R"({"id":")" + name.substr(0, 1) + "\"}"}, {"is", name}});
    }
    bool is_from(const std::string& source) const { return GetParam() == source; }

    /// The pack's next version has these mods.
    void publish(const Names& names) {
        // Counted up before use, so the first pack published in a test is version 1, which is what
        // install() asks for.
        const std::string version = std::to_string(++version_);
        Array listed_mods;
        for (const std::string& listed_name : names) {
            // The name is on when nothing had to be stripped: "a-1.jar.disabled" gives "a-1.jar"
            // and is_on false. The "torvane" branch below does not use is_on.
            const std::string name(ownership::without_disabled(listed_name));
            const bool is_on = name == listed_name;
            if (is_from("torvane")) listed_mods.push_back(site.modpack_mod(name, name, jar(name)));
            if (is_from("modrinth"))
                listed_mods.push_back(listed("mods/" + name, jar(name), is_on ? "required" : "optional"));
            if (is_from("curseforge")) {
                // The size is read before the insertion, so the first name gets file id 1 and the
                // next 2. A name that was published before keeps its id, and its file is not added
                // a second time.
                const auto [entry_id, is_new] = file_ids_.emplace(name, 1 + file_ids_.size());
                // Versions of one mod must share a project, so the number comes from the first
                // letter: "a-1.jar" and "a-2.jar" both give 1000 + 97 = 1097.
                const std::uint64_t project = 1000 + static_cast<unsigned char>(name[0]);
                if (is_new)
                    curseforge.add_file(
                        {.id = entry_id->second, .project = project, .filename = name, .bytes = jar(name)});
                listed_mods.push_back(
                    Object{{"projectID", project}, {"fileID", entry_id->second}, {"required", is_on}});
            }
        }
        if (is_from("torvane")) site.set_modpack("p", listed_mods, {}, {{"version", version}});
        if (is_from("modrinth")) publish_mrpack("V" + version, mrpack(listed_mods));
        if (is_from("curseforge")) publish_curseforge_zip(90 + version_, curseforge_zip(listed_mods));
    }
    void install(const Names& names) {
        publish(names);
        // "V1" and 91 (90 + 1) name the first version published, so this works just once in a test
        // and before any update_to().
        const Value task = queue(is_from("torvane")    ? Object{{"kind", "modpack"}, {"modpackId", "p"}}
                                 : is_from("modrinth") ? Object{{"kind", "modrinthMod"}, {"versionId", "V1"}}
                                                       : Object{{"kind", "curseforgeMod"}, {"fileId", 91}});
        EXPECT_EQ(task.text_at("error"), "");
    }
    // Publishes the next version, updates the profile to it and returns the mods that are there
    // afterwards. A file that could not be fetched fails the test here, before the names are
    // compared.
    Names update_to(const Names& names) {
        publish(names);
        const Value answer = for_profile("update_profile_modpack");
        EXPECT_EQ(texts(answer, "failedFiles"), Names());
        return mods();
    }
    Names mods() const { return files_below(dir / "mods"); }

    /// As the player does in the search.
    void take(const std::string& name) { take(name, jar(name)); }
    // Taking the bytes apart from the name lets a test bring a file that is called like the pack's
    // but has other contents.
    void take(const std::string& name, const std::string& bytes) {
        const modpacks::Context& context = launcher().rooms().modpacks.context;
        // The game files are made from this turn at the profile, so it has to be taken first.
        const Profiles::AtWork work = context.profiles.take_turn(id, {});
        ownership::GameFiles game = modpacks::game_files_of(context, work);
        put_file(folder / "fetched", bytes);
        // The file is recorded as brought by the player, with the digest of these very bytes and
        // the mod's letter as its project. That record is what sets it apart from a jar that
        // put_file() just drops into the folder.
        game.bring({ownership::Bringer::Kind::player},
                   {{"mods/" + name, ownership::published_digest(sha256_hex(bytes)),
                     content::index_entry_for("mods/", {"modrinth", name.substr(0, 1)}, {})},
                    FileChange::MoveOf{folder / "fetched"}},
                   {});
    }
    void launch() { modpacks::check_before_launch(launcher().rooms().modpacks.context, id, {}, {}); }

private:
    std::uint64_t version_ = 0;
    std::map<std::string, std::uint64_t> file_ids_;
};

TEST_P(OneFileEachTest, WhoeverBringsAnotherVersion) {
    install({"a-1.jar", "b-1.jar"});
    take("a-2.jar");
    launch();
    EXPECT_THAT(mods(), ElementsAre("a-2.jar", "b-1.jar")) << "the player's update holds";
    // The pack still lists a-1.jar, so it has nothing newer to say about "a" and a-2.jar stays,
    // while b moves on.
    EXPECT_THAT(update_to({"a-1.jar", "b-2.jar"}), ElementsAre("a-2.jar", "b-2.jar"));
    // Now the pack itself changes its version of "a", and that replaces the player's.
    EXPECT_THAT(update_to({"a-3.jar", "b-2.jar"}), ElementsAre("a-3.jar", "b-2.jar"));
    EXPECT_THAT(update_to({"a-1.jar", "b-1.jar"}), ElementsAre("a-1.jar", "b-1.jar")) << "a pack goes back";

    // Renaming by hand is how the player switches a mod off here. The choice belongs to the mod
    // and not to the file, so a-4.jar arrives switched off.
    fs::rename(dir / "mods/a-1.jar", dir / "mods/a-1.jar.disabled");
    launch();
    EXPECT_THAT(update_to({"a-4.jar", "b-1.jar"}), ElementsAre("a-4.jar.disabled", "b-1.jar"));

    // This jar has the mod id "c" and no record of who brought it. When the pack brings c-1.jar it
    // is switched off instead of removed. d.jar is no archive, so it has no mod id to clash with.
    put_file(dir / "mods/c-own.jar", jar("c-own.jar"));
    put_file(dir / "mods/d.jar", "the player's, and nobody else's");
    // Keeps b-1.jar in place although the next versions of the pack no longer list it.
    put_file(data_dir / "profiles" / id / "torvane_required.json", R"(["b-1.jar"])");
    EXPECT_THAT(update_to({"a-4.jar", "c-1.jar"}),
                ElementsAre("a-4.jar.disabled", "b-1.jar", "c-1.jar", "c-own.jar.disabled", "d.jar"))
        << "what is mandatory stays, and no build of the player's is deleted";
    EXPECT_THAT(update_to({}), ElementsAre("b-1.jar", "c-1.jar", "c-own.jar.disabled", "d.jar"))
        << "his world has the blocks of c";
}

TEST_P(OneFileEachTest, APlatformsFileOfTheSameNameIsNoBuildOfThePlayers) {
    install({"b-1.jar"});
    modrinth.add_version({.id = "A", .project = "a", .filename = "a-1.jar", .bytes = jar("a-1 for others")});
    // The same bytes are known to the platform under this name, so they can be had again. The
    // pack's file takes the place of this one and no ".disabled" copy is kept, unlike c-own.jar in
    // the story above.
    put_file(dir / "mods/a-1.jar", jar("a-1 for others"));
    EXPECT_THAT(update_to({"a-1.jar", "b-1.jar"}), ElementsAre("a-1.jar", "b-1.jar"));
}

TEST_P(OneFileEachTest, WhatThePlayerHasUpdatedGoesWithThePacksMod) {
    install({"b-1.jar"});
    for (const std::string name : {"a-2.jar", "a-1.jar"}) { // called otherwise, and as before
        for (const bool has_release_between : {false, true}) {
            SCOPED_TRACE(name + (has_release_between ? " after a release between" : ""));
            // Each round begins by putting the pack's own a-1.jar back, since the round before has
            // ended without any "a".
            update_to({"a-1.jar", "b-1.jar"});
            // The contents differ from jar(name), so even under the name "a-1.jar" this is not the
            // file that the pack lists.
            take(name, jar("a, a newer one"));
            launch();
            if (has_release_between) {
                EXPECT_THAT(update_to({"a-1.jar", "b-2.jar"}), ElementsAre(name, "b-2.jar"));
            }
            // The pack drops "a", and the player's newer version of it goes too, under either
            // name.
            EXPECT_THAT(update_to({"b-3.jar"}), ElementsAre("b-3.jar"));
        }
    }
    update_to({"a-1.jar", "b-1.jar"});
    take("a-2.jar");
    EXPECT_THAT(update_to({"a-2.jar", "b-1.jar"}), ElementsAre("a-2.jar", "b-1.jar"))
        << "the pack follows him";
    EXPECT_THAT(update_to({"b-1.jar"}), ElementsAre("b-1.jar"));

    // What he had before is his, and so is a build of his own under the name of the update.
    take("c-1.jar");
    EXPECT_THAT(update_to({"b-1.jar", "c-2.jar", "d-1.jar"}), ElementsAre("b-1.jar", "c-2.jar", "d-1.jar"));
    take("c-3.jar");
    take("d-2.jar");
    // Overwrites the update just taken, so the bytes no longer match its record. Both c-3.jar and
    // d-2.jar therefore outlive the pack's own "c" and "d".
    put_file(dir / "mods/d-2.jar", jar("d, built by the player"));
    EXPECT_THAT(update_to({"b-1.jar"}), ElementsAre("b-1.jar", "c-3.jar", "d-2.jar"));
}

/// In the maker's packs an author switches nothing off.
class PlatformPackTest : public OneFileEachTest {};

TEST_P(PlatformPackTest, TheAuthorSwitchesWhatThePlayerHasLeftAsItWas) {
    install({"a-1.jar", "b-1.jar", "c-1.jar.disabled", "d-1.jar.disabled"});
    // The player turns b off and c on, against the author. He leaves a and d alone, so those two
    // follow the author's switches in the updates below.
    fs::rename(dir / "mods/b-1.jar", dir / "mods/b-1.jar.disabled");
    fs::rename(dir / "mods/c-1.jar.disabled", dir / "mods/c-1.jar");
    EXPECT_THAT(update_to({"a-1.jar.disabled", "b-1.jar", "c-1.jar.disabled", "d-1.jar"}),
                ElementsAre("a-1.jar.disabled", "b-1.jar.disabled", "c-1.jar", "d-1.jar"))
        << "the same files";
    EXPECT_THAT(update_to({"a-2.jar", "b-2.jar", "c-2.jar.disabled", "d-2.jar"}),
                ElementsAre("a-2.jar", "b-2.jar.disabled", "c-2.jar", "d-2.jar"))
        << "their next versions";
    // Taking an update leaves the switch with the author: when his a-4.jar comes switched off, so
    // it stays.
    take("a-3.jar");
    EXPECT_THAT(update_to({"a-4.jar.disabled"}), ElementsAre("a-4.jar.disabled"))
        << "the player's update was no wish to have it on";

    update_to({"a-5.jar"});
    take("a-6.jar");
    // The listed version is still a-5, so the player's a-6 is kept and just the author's switch is
    // applied to it. Once the player has switched it off himself, the author's "on" no longer
    // counts.
    EXPECT_THAT(update_to({"a-5.jar.disabled"}), ElementsAre("a-6.jar.disabled"));
    EXPECT_THAT(update_to({"a-5.jar"}), ElementsAre("a-6.jar"));
    fs::rename(dir / "mods/a-6.jar", dir / "mods/a-6.jar.disabled");
    EXPECT_THAT(update_to({"a-5.jar"}), ElementsAre("a-6.jar.disabled"));

    update_to({"a-7.jar.disabled", "a-8.jar"}); // the older one was only left there
    take("a-9.jar");
    // One of the two listed versions is off and the other on. The player's single a-9.jar stands
    // for both and stays on.
    EXPECT_THAT(update_to({"a-7.jar.disabled", "a-8.jar", "b-3.jar"}), ElementsAre("a-9.jar", "b-3.jar"));
}

TEST_P(OneFileEachTest, TwoVersionsInOnePackComeAsListed) {
    install({"a-1.jar", "a-2.jar", "b-1.jar"});
    EXPECT_THAT(mods(), ElementsAre("a-1.jar", "a-2.jar", "b-1.jar"));
    // A launch must not take the two versions for a leftover and thin them out, because the pack
    // lists both.
    launch();
    EXPECT_THAT(mods(), ElementsAre("a-1.jar", "a-2.jar", "b-1.jar"));
    EXPECT_THAT(update_to({"a-2.jar", "a-3.jar", "b-2.jar"}), ElementsAre("a-2.jar", "a-3.jar", "b-2.jar"));
    // One update by the player replaces both of the pack's versions.
    take("a-4.jar");
    launch();
    EXPECT_THAT(mods(), ElementsAre("a-4.jar", "b-2.jar")) << "the player's update holds";
    EXPECT_THAT(update_to({"a-5.jar", "a-6.jar", "b-2.jar"}), ElementsAre("a-5.jar", "a-6.jar", "b-2.jar"));
    EXPECT_THAT(update_to({"a-7.jar", "b-2.jar"}), ElementsAre("a-7.jar", "b-2.jar"));

    // The player has updated both: his goes with the last of them.
    for (const std::string first_to_go : {"a-8.jar", "a-9.jar"}) {
        // The version that stays is the other one, so the pack's two files are dropped in both
        // orders.
        const std::string left = first_to_go == "a-8.jar" ? "a-9.jar" : "a-8.jar";
        update_to({"a-8.jar", "a-9.jar", "b-2.jar"});
        take("a-10.jar");
        // One listed version of "a" is left, which is enough to keep a-10.jar. The next update
        // drops that one too, and a-10.jar goes with it.
        EXPECT_THAT(update_to({left, "b-2.jar"}), ElementsAre("a-10.jar", "b-2.jar"));
        EXPECT_THAT(update_to({"b-2.jar"}), ElementsAre("b-2.jar"));
    }
}

/// The launcher fetches a damaged mod again before the game starts.
TEST_P(OneFileEachTest, ADamagedOneOfTwoVersionsComesAgain) {
    modrinth.add_version({.id = "A1", .project = "a", .filename = "a-1.jar", .bytes = jar("a-1.jar")});
    modrinth.add_version({.id = "A2", .project = "a", .filename = "a-2.jar", .bytes = jar("a-2.jar")});
    install({"a-1.jar", "a-2.jar"});
    for_profile("get_installed_mods"); // from where they can be had
    for (const std::string name : {"a-1.jar", "a-2.jar"}) {
        // The mod id can no longer be read from these bytes, and the other version of the same mod
        // is whole. The launch has to restore this very file and leave its neighbour alone.
        put_file(dir / "mods" / name, "cut off");
        launch();
        EXPECT_EQ(read_file(dir / "mods" / name), jar(name));
        EXPECT_THAT(mods(), ElementsAre("a-1.jar", "a-2.jar"));
    }
}

TEST_F(ModpackTest, ALibraryThatThePackHostsIsNotFetchedOnceMoreForWhatNeedsIt) {
    const auto jar = [](const std::string& mod_id, const std::string& version) {
        return zip_of({{"fabric.mod.json", R"({"id":")" + mod_id + "\"}"}, {"version", version}});
    };
    // A newer "lib" is on offer and map.jar depends on that project. If the hosted lib-1.jar were
    // not recognised as the same mod, lib-2.jar would turn up beside it.
    modrinth.add_version({.id = "L2", .project = "lib", .filename = "lib-2.jar", .bytes = jar("lib", "2")});
    modrinth.add_version({.id = "M1",
                          .project = "map",
                          .filename = "map.jar",
                          .bytes = jar("map", "1"),
                          .dependencies = {PretendedModrinth::dependency("lib")}});
    site.set_modpack("p",
                     {site.modpack_mod("lib", "lib-1.jar", jar("lib", "1")), platform_mod("modrinth", "M1")});
    go_on_with(run("install_torvane_modpack", {{"modpackId", "p"}}));
    for (int launches = 0; launches < 3; ++launches) {
        EXPECT_THAT(files_below(dir / "mods"), ElementsAre("lib-1.jar", "map.jar"));
        // Clears the requests of the installation or the launch before, so that the count below
        // belongs to this launch alone.
        internet.forget_requests();
        modpacks::check_before_launch(launcher().rooms().modpacks.context, id, {}, {});
        EXPECT_EQ(internet.requests().size(), 1u) << "whether there is a newer version of the pack";
    }
}

// Puts the parameter's text into the test's name, so a failure shows the kind of pack instead of a
// number.
const auto name_of_kind = [](const auto& kind) { return std::string(kind.param); };
INSTANTIATE_TEST_SUITE_P(EachKind, OneFileEachTest, testing::Values("torvane", "modrinth", "curseforge"),
                         name_of_kind);
// Tests written for the base fixture are not run again here: googletest ties each TEST_P to the
// fixture it names.
INSTANTIATE_TEST_SUITE_P(EachPlatform, PlatformPackTest, testing::Values("modrinth", "curseforge"),
                         name_of_kind);

} // namespace
