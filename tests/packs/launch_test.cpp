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

// Adds a third profile, Cleo, to the fixture's Anna and Ben and links it to the same pack, which
// starts out with the mod alpha and is applied before launches. The tests then either go through a
// whole launch with play() or take only the pack step with apply_at_launch(), where the requests
// to Modrinth can be compared exactly.
class PackLaunchTest : public PackTest {
protected:
    // The pack already exists here, made by the PackTest constructor, and prepare() fills in its
    // id. Cleo has to be created before she can be linked.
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

    // Forgetting the events first keeps wait_for() from being satisfied by the "exited" of an
    // earlier play(). The event alone is not enough for a second launch: the profile must also
    // have left the list of running or starting games, so that is waited for as well.
    void play() {
        forget_events();
        run("launch_game", player("cleo"));
        wait_for(R"("status":"exited")");
        ASSERT_TRUE(
            eventually([&] { return !launcher().rooms().profiles.games.is_running_or_starting(cleo); }));
    }

    /// Only the step of the packs. Gives the paths that it asks Modrinth for, sorted; not those for titles.
    Names apply_at_launch() {
        // Requests from the setup or an earlier launch would otherwise be counted with those of
        // this one.
        internet.forget_requests();
        const packs::Context& context = launcher().rooms().packs.context;
        packs::apply_prepared_packs_on_launch(
            context, cleo, packs::ask_before_launch(context, context.profiles.find_profile(cleo)), {});
        Names paths;
        // The query is cut off, so "/v2/project/alpha/version?x=1" counts as
        // "/v2/project/alpha/version". A path without a question mark stays whole, because
        // substr() up to npos takes everything.
        for (const PretendedRequest& request : internet.requests(PretendedModrinth::api))
            paths.push_back(request.path.substr(0, request.path.find('?')));
        std::erase(paths, "/v2/projects");
        // Sorting makes the result independent of the order in which requests arrive. Repeated
        // paths are kept, so a request made twice shows up twice.
        std::ranges::sort(paths);
        return paths;
    }

    PretendedMinecraft minecraft{internet};
    PretendedCatalog catalog{internet};
    std::string cleo;
    fs::path cleo_dir;
};

// Three launches in a row: the first applies the pack, the second finds everything in place and
// must not touch it, and the third has to repair a file that was removed in between.
TEST_F(PackLaunchTest, ThePackGoesToThisProfileAloneAndOnlyOnce) {
    add_template("a.toml", "a");
    add_data("servers.dat", "servers", "replace");
    add_data("saves/Insel/level.dat", "world", "keep");
    add_data("options.txt", "fov:1\n", "replace"); // to which the launch adds lines of its own
    play();
    EXPECT_EQ(files_below(cleo_dir / "mods"), Names{"alpha.jar"});
    // Anna is linked to the same pack, yet a launch of Cleo leaves her folder empty.
    EXPECT_EQ(files_below(anna_dir), Names{});
    EXPECT_EQ(heard("sync-pack-progress").size(), 0u);
    EXPECT_EQ(internet.requests(PretendedModrinth::api).size(), 2u);

    // The pack's own folder and the jar's state are remembered after the first launch, so that a
    // needless second application shows even where the mods look the same.
    const Names stored = files_below(pack_dir);
    const FileState jar = file_state(cleo_dir / "mods/alpha.jar");
    play();
    EXPECT_EQ(files_below(pack_dir), stored) << "no second backup";
    EXPECT_EQ(file_state(cleo_dir / "mods/alpha.jar"), jar);
    // play() does not forget requests, so this single download is the total for both launches.
    EXPECT_EQ(internet.requests(PretendedModrinth::cdn).size(), 1u);

    fs::remove(cleo_dir / "mods/alpha.jar");
    play();
    EXPECT_EQ(files_below(cleo_dir / "mods"), Names{"alpha.jar"});
}

// The first launch has no earlier choice to go by and asks for each project on its own. Later ones
// ask about all chosen files at once, and a single project is asked for only when something new is
// needed.
TEST_F(PackLaunchTest, WhatThePacksHaveChosenLastTimeIsAskedForTogether) {
    const auto needs = [](const std::string& project, const std::string& version = {}) {
        return PretendedModrinth::dependency(project, version);
    };
    publish({.id = "lib-1", .project = "lib", .filename = "lib.jar"});
    publish({.id = "lib-2", .project = "lib", .filename = "lib-2.jar"});
    publish({.id = "api-1", .project = "api", .filename = "api.jar"});
    // Beta insists on lib-1 although lib-2 is newer, and takes any version of api. So lib has to
    // be fetched by its version and api chosen from its list.
    add_mod("beta", {needs("lib", "lib-1"), needs("api")});
    modrinth.add_project("look", "Look", "resourcepack");
    publish({.id = "look-1", .project = "look", .filename = "look.zip", .loaders = {"minecraft"}});
    // From here on the helpers work on the second pack, because they read this member at each
    // call. Look and gamma go there, alpha and beta stay in the first, and Cleo belongs to both.
    pack = run("create_sync_pack", {{"name", "Noch eins"}, {"profileIds", Array{cleo}}}).text_at("id");
    prepare("set_prepared_auto_apply", {{"enabled", true}});
    add_entry("look", "modrinth", "resourcepack");
    add_mod("gamma");
    // Both packs are covered in one go, with one request for each project. Lib has no list
    // request, only the one for the version that beta names.
    EXPECT_EQ(apply_at_launch(),
              (Names{"/v2/project/alpha/version", "/v2/project/api/version", "/v2/project/beta/version",
                     "/v2/project/gamma/version", "/v2/project/look/version", "/v2/version/lib-1"}));
    const Names mods{"alpha.jar", "api.jar", "beta.jar", "gamma.jar", "lib.jar"};
    EXPECT_EQ(files_below(cleo_dir / "mods"), mods);

    // The versions that are there, on one of which beta insists, and the newest of the mods and the rest.
    const Names together{"/v2/version_files", "/v2/version_files/update", "/v2/version_files/update"};
    // The launcher is quit between the two launches, so the second has to go by what the first
    // left on disk.
    quit();
    EXPECT_EQ(apply_at_launch(), together);
    EXPECT_EQ(files_below(cleo_dir / "mods"), mods);

    // A Modrinth that takes no more requests for now is waited for.
    modrinth.limit_requests(1, 0.5);
    {
        // The thread is joined at the end of this block, before the limit is changed again. The
        // paths are checked only by how they start, since a refused request is made again and the
        // number of them is not fixed.
        const std::jthread time = modrinth.hurry(clock());
        EXPECT_THAT(apply_at_launch(), testing::Each(StartsWith("/v2/version_files")));
    }
    // Without a refusal the block above would have passed without testing any waiting.
    EXPECT_GT(modrinth.refusals(), 0u);
    modrinth.limit_requests(1000, 1000);

    // Three cases in one launch: gamma-2 brings a dependency that was not there before, gamma-3 is
    // newer still but made for another loader and must be passed over, and look-2 is a plain
    // update.
    publish({.id = "gamma-2", .project = "gamma", .filename = "gamma-2.jar", .dependencies = {needs("new")}});
    publish({.id = "gamma-3", .project = "gamma", .filename = "gamma-3.jar", .loaders = {"forge"}});
    publish({.id = "look-2", .project = "look", .filename = "look-2.zip", .loaders = {"minecraft"}});
    publish({.id = "new-1", .project = "new", .filename = "new.jar"});
    Names asked = together;
    // Only "new" has no file yet that could be asked about, so it alone needs its list. It goes to
    // the front because "/v2/project" sorts before "/v2/version_files".
    asked.insert(asked.begin(), "/v2/project/new/version");
    EXPECT_EQ(apply_at_launch(), asked);
    // The file lib.jar stays although lib-2 exists, as beta still insists on lib-1.
    EXPECT_EQ(files_below(cleo_dir / "mods"),
              (Names{"alpha.jar", "api.jar", "beta.jar", "gamma-2.jar", "lib.jar", "new.jar"}));
    EXPECT_EQ(files_below(cleo_dir / "resourcepacks"), Names{"look-2.zip"});

    // For another game the files tell their projects just as well.
    for (const std::string project : {"alpha", "beta", "gamma", "look"})
        publish({.id = project + "-9",
                 .project = project,
                 .filename = project + (project == "look" ? ".zip" : ".jar"),
                 .game_versions = {"1.21"}});
    Value profile = json::to_json_value(launcher().rooms().profiles.store.find_profile(cleo));
    profile["version"] = "1.21";
    run("update_profile", {{"profile", profile}});
    EXPECT_EQ(apply_at_launch(), together);
    // The versions for 1.21 are published without dependencies, so lib, api and new are no longer
    // needed and their files go.
    EXPECT_EQ(files_below(cleo_dir / "mods"), (Names{"alpha.jar", "beta.jar", "gamma.jar"}));
    // The file for 1.21 has the same name as the very first one, look.zip, so only the contents
    // can tell that it is look-9.
    EXPECT_EQ(contents_below(cleo_dir / "resourcepacks"), (Files{{"look.zip", jar_of("look-9")}}));
}

// Each case plants one answer to a request for all files together. Whatever is wrong with it, the
// launch must end with the same mods, and it may ask singly only for the projects that the answer
// leaves open.
TEST_F(PackLaunchTest, AnAnswerForAllThatIsWrongForAProjectLeavesTheChoiceToItsList) {
    add_mod("beta");
    publish({.id = "alpha-2", .project = "alpha", .filename = "alpha-2.jar"});
    // This first launch records alpha-2 and beta-1 as chosen; only then is there something to ask
    // about together.
    apply_at_launch();
    const Names mods{"alpha-2.jar", "beta.jar"};
    ASSERT_EQ(files_below(cleo_dir / "mods"), mods);
    // Gives the record that Modrinth would send for a version, with single members replaced to
    // make it wrong in one respect.
    const auto version = [&](const std::string& id, const Object& changes = {}) {
        Value record = modrinth.version(id);
        for (const auto& [key, value] : changes) record[key] = value;
        return record;
    };
    // The answer is keyed by the SHA-512 of the files in the mods folder. Beta's part is right in
    // each of these, so a request for beta's list would mean that one bad entry had spoiled the
    // rest.
    const auto about_alpha = [&](const Value& answer) {
        return PretendedAnswer{.body = json::write_compact_json(Object{
                                   {digest_hex(DigestKind::sha512, jar_of("alpha-2")), answer},
                                   {digest_hex(DigestKind::sha512, jar_of("beta-1")), version("beta-1")}})};
    };
    const std::string files = "/v2/version_files", updates = "/v2/version_files/update",
                      alpha = "/v2/project/alpha/version", beta = "/v2/project/beta/version";
    struct Case {
        std::string what, path;
        PretendedAnswer answer;
        Names asked_singly;
    };
    // A wrong entry for alpha costs one request for alpha's list, while an answer that is useless
    // as a whole costs one for each mod. Nothing takes a planted answer back, so "right again"
    // comes before "withdrawn", which plants its answer for the other path.
    const Case cases[] = {
        {"older than the list's", updates, about_alpha(version("alpha-1")), {alpha}},
        {"the same file in another project", updates, about_alpha(version("beta-1")), {alpha}},
        {"another game",
         updates,
         about_alpha(version("alpha-2", {{"game_versions", Array{"1.8"}}})),
         {alpha}},
        {"another loader", updates, about_alpha(version("alpha-2", {{"loaders", Array{"forge"}}})), {alpha}},
        {"no version", updates, about_alpha({}), {alpha}},
        {"no answer", updates, {.status = 500}, {alpha, beta}},
        {"nothing readable", updates, {.body = "<html>"}, {alpha, beta}},
        {"right again", updates, about_alpha(version("alpha-2")), {}},
        {"withdrawn", files, {.body = "{}"}, {alpha, beta}},
    };
    for (const Case& each : cases) {
        internet.answer(PretendedModrinth::api, each.path, each.answer);
        Names asked = each.asked_singly;
        // Both common requests are made in every case, even when one of them fails. They are
        // appended because the single lists sort before them.
        asked.insert(asked.end(), {files, updates});
        EXPECT_EQ(apply_at_launch(), asked) << each.what;
        EXPECT_EQ(files_below(cleo_dir / "mods"), mods) << each.what;
    }
}

// The player's build.jar and the pack's alpha-2.jar share the mod id "alpha" but not the file
// name, so the two can only be matched by what is inside them.
TEST_F(PackLaunchTest, AtALaunchThePlayersOwnVersionStandsForThePacks) {
    const auto jar = [](const std::string& version) {
        // The extra member makes the bytes of the two jars differ while the mod id stays the same.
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
        // The first round has nothing to compare with and only fills the list.
        if (launch > 0) {
            EXPECT_EQ(files_below(pack_dir), stored) << "the second changes nothing";
        }
        stored = files_below(pack_dir);
    }
}

// The outfits lie below the game folder of the settings, not below a profile, so another profile's
// game can be using them. The launch leaves out that one file and still applies the rest of the
// pack.
TEST_F(PackLaunchTest, OutfitsAreLeftOutWhileAnotherGameRuns) {
    const fs::path outfits =
        fs::path(run("get_settings").text_at("gameDir")) / ".torvane/cosmetic-outfits.json";
    add_data(".torvane/cosmetic-outfits.json", R"({"version":1,"outfits":[]})", "replace");
    {
        // Ben's game counts as starting until this goes out of scope; the launch after the block
        // may then write the outfits.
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
    // The lock is taken before the other thread starts, so that the launch cannot get past it.
    std::optional<packs::PackStoreLock> busy = room.store.lock(pack, {});
    const packs::LaunchAnswers answers = std::make_shared<packs::Platforms>(room.context.content);
    auto launch = std::async(std::launch::async,
                             [&] { packs::apply_prepared_packs_on_launch(room.context, cleo, answers, {}); });
    // These commands give the launch time to arrive at the lock. The pack is then deleted while
    // the lock is still held, and letting go of it lets the launch continue with a pack that is
    // gone.
    for (int i = 0; i < 50; ++i) run("get_sync_packs");
    prepare("delete_sync_pack");
    busy.reset();
    // get() passes on an exception from the other thread, so this covers the whole launch step.
    EXPECT_NO_THROW(launch.get());
    EXPECT_EQ(files_below(cleo_dir / "mods"), Names{});
}

// Cleo has two packs, and only the second is damaged. Its trouble must be reported by name and
// path without keeping the first from being applied.
TEST_F(PackLaunchTest, APackWithADamagedRecordIsPassedOverAndNamed) {
    const std::string other =
        run("create_sync_pack", {{"name", "Kaputt"}, {"profileIds", Array{cleo}}}).text_at("id");
    run("set_prepared_auto_apply", {{"packId", other}, {"enabled", true}});
    const packs::Context& context = launcher().rooms().packs.context;
    const fs::path other_dir = data_dir / "prepared-packs" / other;
    // Earlier damage is not repaired between the rounds, so each message must name the newly
    // damaged file although the ones before it are still unreadable.
    for (const fs::path& record : {cleo_dir / (".torvane-pack-" + other + ".json"), other_dir / "data.json",
                                   other_dir / "pack.json"}) {
        put_file(record, "{ cut o");
        // With the jar gone, its return proves that the sound pack was applied in this very round.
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
    // An empty file is not valid JSON, so there is nothing that the pack's settings could be
    // merged into.
    put_file(cleo_dir / "config/a.json", "");
    // The button reports pack, profile, target, entry and step. Only the start is compared, as the
    // parser's own words follow.
    EXPECT_THAT(
        say("apply_prepared_pack"),
        StartsWith("Pack konnte nicht angewendet werden.\nPack: Unser Pack\nProfil: Cleo\nZiel: Minecraft "
                   "1.20.4 / fabric\nPack-Eintrag: config/a.json\nSchritt: Dateien vorbereiten\n\n"
                   "Ungültiges JSON: "));

    const packs::Context& context = launcher().rooms().packs.context;
    packs::apply_prepared_packs_on_launch(context, cleo, std::make_shared<packs::Platforms>(context.content),
                                          {});
    EXPECT_EQ(files_below(cleo_dir / "mods"), Names{"alpha.jar"});
    // The player's file is still empty, while the mod from the same pack has arrived and the log
    // tells of what was left.
    EXPECT_EQ(read_file(cleo_dir / "config/a.json"), "");
    EXPECT_THAT(read_file(data_dir / "logs/launcher.log"),
                HasSubstr("Pack Unser Pack: config/a.json bleibt, wie es ist"));
}

TEST_F(PackLaunchTest, DataThatCannotComeStaysAsItIsAndOnlyTheButtonRefuses) {
    const fs::path disk = folder / "larger disk",
                   outfits = fs::path(run("get_settings").text_at("gameDir")) / ".torvane";
    add_data("resourcepacks/look.zip", "look", "replace");
    // Applied once while resourcepacks is still a plain folder, so that the later launches meet a
    // link at a place where the pack had already put a file.
    apply_at_launch();
    const Files elsewhere{{"Insel/level.dat", "mine"},
                          {"look/look.zip", "look"},
                          {"options.txt", "fov:0\n"},
                          {"outfits/cosmetic-outfits.json", "mine"},
                          {"region/r.mca", "mine"}};
    for (const auto& [path, content] : elsewhere) put_file(disk / path, content);
    for (const char* world : {"saves/Burg", "saves/Turm"}) put_file(cleo_dir / world / "level.dat", "mine");
    fs::remove_all(cleo_dir / "resourcepacks");
    // Links at different depths: a single file, a whole folder, a folder inside a world, a world
    // itself, a file inside a world, and the folder of the outfits.
    for (const auto& [link, target] : {std::pair(cleo_dir / "options.txt", "options.txt"),
                                       {cleo_dir / "resourcepacks", "look"},
                                       {cleo_dir / "saves/Burg/region", "region"},
                                       {cleo_dir / "saves/Insel", "Insel"},
                                       {cleo_dir / "saves/Turm/level.dat_old", "options.txt"},
                                       {outfits, "outfits"}}) {
        fs::create_directories(link.parent_path());
        fs::create_symlink(disk / target, link);
    }
    // Of these only servers.dat has no link on its way or beside it in a world, so it shows that
    // the rest of the pack still gets through.
    for (const char* path :
         {"options.txt", "saves/Burg/level.dat", "saves/Burg/region/r.mca", "saves/Insel/level.dat",
          "saves/Turm/level.dat", "saves/Turm/level.dat_old", "servers.dat"})
        add_data(path, "fov:1\n", "replace");
    EXPECT_THAT(say("apply_prepared_pack"), HasSubstr("Verknüpfter Pfad wird nicht verändert: "));
    // Two conflicts inside the pack itself: config/A.toml differs from the template's path only in
    // case, and mods/alpha.jar is also the file of the mod alpha.
    add_template("a.toml", "template");
    add_data("config/A.toml", "data", "replace");
    add_data("mods/alpha.jar", jar_of("by hand"), "replace");
    // The links are still there, but the conflict is what the button reports first. A link on the
    // way to the outfits, added next, is in turn reported before the conflict.
    EXPECT_EQ(say("apply_prepared_pack"), "Mehrere Packquellen beanspruchen config/A.toml");
    add_data(".torvane/cosmetic-outfits.json", R"({"version":1,"outfits":[]})", "replace");
    EXPECT_EQ(say("apply_prepared_pack"), "Verknüpfter Pfad wird nicht verändert: " + outfits.string());

    Names stored;
    for (int launch = 0; launch < 2; ++launch) {
        apply_at_launch();
        EXPECT_EQ(contents_below(disk), elsewhere);
        // At a launch a conflict is settled instead of refused: the template and the mod win over
        // the data files.
        EXPECT_EQ(contents_below(cleo_dir / "config"), (Files{{"a.toml", "template"}}));
        EXPECT_EQ(contents_below(cleo_dir / "mods"), (Files{{"alpha.jar", jar_of("alpha-1")}}));
        // This file is no link itself. It stays because the world's region folder is one, and a
        // world is taken over whole or not at all.
        EXPECT_EQ(read_file(cleo_dir / "saves/Burg/level.dat"), "mine");
        EXPECT_EQ(read_file(cleo_dir / "saves/Turm/level.dat"), "mine") << "one file in it is a link";
        EXPECT_EQ(read_file(cleo_dir / "servers.dat"), "fov:1\n") << "what can come does";
        if (launch > 0) {
            EXPECT_EQ(files_below(pack_dir), stored) << "the second changes nothing";
        }
        stored = files_below(pack_dir);
    }
    const std::string log = read_file(data_dir / "logs/launcher.log");
    // Worlds are named by their folder, not file by file.
    for (const char* kept : {".torvane/cosmetic-outfits.json", "config/A.toml", "mods/alpha.jar",
                             "options.txt", "resourcepacks/look.zip", "saves/Burg/", "saves/Insel/"})
        EXPECT_THAT(log, HasSubstr("Pack Unser Pack: " + std::string(kept) + " bleibt, wie es ist: "));
}

TEST_F(PackLaunchTest, SettingsBehindALinkLeaveRoomInTheLog) {
    fs::create_directories(folder / "shared");
    fs::create_directory_symlink(folder / "shared", cleo_dir / "config");
    for (const char* path : {"config/a.toml", "config/b.toml", "config/c/d.toml"})
        add_data(path, "1", "replace");
    apply_at_launch();
    const std::string log = read_file(data_dir / "logs/launcher.log"), kept = " bleibt, wie es ist: ";
    // Without this check the next one would also pass for a log with no such line, since both
    // searches would give npos. Together they demand exactly one line for the three files behind
    // the link.
    EXPECT_NE(log.find(kept), log.npos);
    EXPECT_EQ(log.find(kept), log.rfind(kept)) << log;
}

TEST_F(PackLaunchTest, APlatformThatIsDownIsAskedOnceAndEndsTheLaunch) {
    internet.answer(PretendedModrinth::api, "/v2/*", PretendedAnswer{.status = 500});
    EXPECT_THAT(call_text("launch_game", player("cleo")), StartsWith("Pack konnte nicht angewendet werden."));
    // A failure with status 500 is not tried again, and nothing else is asked for after it.
    EXPECT_EQ(internet.requests(PretendedModrinth::api).size(), 1u);

    // One that takes no more requests for now is waited for, and given up after a minute.
    internet.answer(PretendedModrinth::api, "/v2/*", PretendedAnswer{.status = 429});
    {
        // The clock is hurried on so that the launcher's minute does not take a real one.
        const std::jthread time = modrinth.hurry(clock());
        EXPECT_THAT(call_text("launch_game", player("cleo")), HasSubstr("seit einer Minute"));
    }

    // Modrinth still refuses everything, so the play() below succeeds only if a launch without
    // automatic packs does not depend on it. An unreadable packs.json stops the launch even then.
    prepare("set_prepared_auto_apply", {{"enabled", false}});
    put_file(data_dir / "packs.json", "{}");
    EXPECT_EQ(call("launch_game", player("cleo")), "Modlisten-Speicher ist ungueltig");
    fs::remove(data_dir / "packs.json");
    play();
    EXPECT_EQ(files_below(cleo_dir / "mods"), Names{});
}

} // namespace
