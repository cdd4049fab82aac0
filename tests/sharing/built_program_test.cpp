// The built launcher: a profile from one player to another,
// and a newcomer's instances up to the running game.
#include "core/archive/archive.h"
#include "sharing/sharing_player.h"
#include "stand_ins/error_of.h"
#include "stand_ins/playable_test.h"
#include "stand_ins/pretended_jar.h"
#include "stand_ins/pretended_loaders.h"

namespace {

// Counts direct entries only. With the error code a missing folder doesn't throw but gives an
// iterator equal to the end, and so 0.
std::size_t count_of_entries(const fs::path& folder) {
    std::error_code none;
    return static_cast<std::size_t>(std::distance(fs::directory_iterator(folder, none), {}));
}

// Maps each relative path to its bytes, so two equal maps mean the same files with the same
// content. Folders without files don't show up.
std::map<std::string, std::string> contents_below(const fs::path& folder) {
    std::map<std::string, std::string> contents;
    for (const std::string& path : files_below(folder)) contents[path] = read_file(folder / path);
    return contents;
}

class SharingProgram : public testing::Test {
protected:
    // The order matters: each member is built on those above it, and the game folder comes from a
    // command that anna's program has to be there to run.
    PretendedInternet internet;
    PretendedTorvane torvane{internet};
    PretendedShares shares{internet, torvane};
    SharingPlayer anna{internet, torvane, "anna"};
    const fs::path game = anna.program->create_profile("Insel", "1.20.4");
};

TEST_F(SharingProgram, PreparesWithoutTheLastServerAndWithoutASecret) {
    // Only the lastServer line is to go; the rest of the file must reach the archive unchanged.
    put_file(game / "options.txt", "fov:1\nlastServer:home.example\n");
    put_file(game / "mods/x.jar");
    // The value is a mere number, so it is the field's name that gets the file refused.
    put_file(game / "config/b.json", R"({"apiToken":1})");
    const fs::path drafts = anna.data_dir / "profile-share-drafts";

    // Opens the archive inside the draft's own folder, to see what would be sent and not just what
    // the command answered.
    ArchiveReader archive(drafts / anna.prepare(game, {"options.txt", "mods/x.jar"}).text_at("draftId") /
                          "snapshot.zip");
    // read_all reads the entry that find has stopped at, so find comes first.
    ASSERT_TRUE(archive.find("files/options.txt"));
    EXPECT_EQ(archive.read_all(100), "fov:1\n");
    EXPECT_EQ(error_of([&] {
                  anna.prepare(game, {"options.txt", "mods/x.jar", "config/b.json"});
              }),
              "profile_share_prepare: Nicht übertragbares Feld: apiToken");
    // The one entry is the first draft; the refused one left no folder behind.
    EXPECT_EQ(count_of_entries(drafts), 1u);
}

TEST_F(SharingProgram, AProfileReachesAFriendUnchangedOrNotAtAll) {
    // Random bytes hardly compress, so the archive stays above 20 MiB and can't fit into one
    // upload of 16 MiB.
    put_file(game / "mods/x.jar", random_bytes(20 << 20));
    put_file(game / "config/x.toml", "speed = 3\n");
    const json::Value draft = anna.prepare(game, {"mods/x.jar", "config/x.toml"});
    const std::string code = anna.publish(draft).text_at("code");
    std::vector<std::uint64_t> chunks;
    for (const PretendedRequest& request : internet.requests()) {
        if (request.method == "PUT") chunks.push_back(request.body.size());
    }
    const std::uint64_t size = *draft.find("archiveSizeBytes")->get<std::uint64_t>();
    // The archive goes up in two pieces: 16 MiB, which is 16777216 bytes, and then the rest.
    // Together they make the size the draft announced.
    EXPECT_EQ(chunks, (std::vector<std::uint64_t>{16 << 20, size - (16 << 20)}));

    SharingPlayer ben(internet, torvane, "ben");
    // Compared inside EXPECT_TRUE, so that a difference doesn't print 20 MiB of random bytes.
    EXPECT_TRUE(contents_below(ben.import(code)) == contents_below(game));

    const json::Value profiles = ben.program->run("get_profiles");
    // Flips one bit 17 MiB into the downloaded content. Its length stays the same, so only a check
    // of the bytes can notice.
    shares.meddle([](const PretendedRequest& request, PretendedAnswer& answer) {
        if (asks(request, "GET", "/content")) answer.body[17 << 20] ^= 1;
    });
    EXPECT_EQ(error_of([&] { ben.import(code); }),
              "social_import_profile_share: Archivprüfung fehlgeschlagen");
    // After the failed import both the list and the folder hold just the profile of the first one.
    EXPECT_EQ(ben.program->run("get_profiles"), profiles);
    EXPECT_EQ(count_of_entries(ben.data_dir / "profiles"), 1u);
}

TEST_F(SharingProgram, HoldsNoLargeFileInMemory) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "the sanitizers take memory of their own";
#endif
    // The files are created empty and then stretched to 64 MiB each, which needs no such buffer in
    // the test itself.
    for (const char* name : {"mods/a.jar", "mods/b.jar"}) {
        put_file(game / name);
        fs::resize_file(game / name, 64 << 20);
    }
    const std::string code = anna.publish(anna.prepare(game, {"mods/a.jar", "mods/b.jar"})).text_at("code");
    EXPECT_EQ(fs::file_size(anna.import(code) / "mods/b.jar"), 64u << 20);
    // The two files come to 131072 KiB together, well over the limit. Since anna prepares,
    // publishes and imports, one figure covers all three steps.
    EXPECT_LT(anna.most_memory_in_kilobytes(), 85'000u);
}

TEST_F(SharingProgram, ACancelSentRightBehindItsOperationEndsIt) {
    // Preparing with no files still gives a valid manifest, and that is all the share needs here.
    const json::Value manifest = *anna.prepare(game, {}).find("manifest");
    const json::Value share = shares.add(manifest, "never comes");
    // Each answer is held back for 100 seconds, so the import can't finish by itself before the
    // cancel arrives.
    shares.meddle(
        [](const PretendedRequest&, PretendedAnswer& answer) { answer.delay_milliseconds = 100'000; });
    // Both commands leave in one piece of text with the same operation id, so the cancel may be
    // read before the import has got anywhere. It must take effect all the same.
    anna.program->send(R"({"id":1,"command":"social_import_profile_share","args":{"operationId":")" +
                       operation_id + R"(","code":")" + share.text_at("code") +
                       R"(","expectedSha256":"","name":"N"}})"
                       "\n"
                       R"({"id":2,"command":"profile_share_cancel","args":{"operationId":")" +
                       operation_id + "\"}}\n");
    // The two answers may come in either order, so they are compared as a set.
    EXPECT_EQ((std::set{anna.program->line(), anna.program->line()}),
              (std::set<std::string>{R"({"id":1,"error":"Vorgang abgebrochen"})", R"({"id":2,"ok":null})"}));
}

using BuiltLauncher = PlayableTest;

TEST_F(BuiltLauncher, BringsAlongAnInstanceOfEachLauncherAndPlaysIt) {
    // Writes the component list that the prism and multimc instances share: the game and one
    // loader, told apart by uid.
    auto components = [](const std::string& uid, const std::string& version) {
        return R"({"components":[{"uid":"net.minecraft","version":"1.20.4"},{"uid":")" + uid +
               R"(","version":")" + version + "\"}]}";
    };
    // The folder is relative to the test's home and the game to that folder, where "." means the
    // instance folder itself. The files describe the instance and lie beside the game, not in it.
    struct Instance {
        std::string kind, name, folder, game;
        ModLoader loader;
        std::string loader_version;
        std::map<std::string, std::string> files;
    };
    // The names stand in alphabetical order regardless of case, in which the scan is expected to
    // list them. The loop further down pairs instances, scan and results by index, so a new row
    // must keep this order; by bytes, "burg" would come after "Dorf".
    const std::vector<Instance> instances = {
        {"curseforge",
         "Alpen",
         "curseforge/minecraft/Instances/c",
         ".",
         ModLoader::forge,
         "49.0.3",
         {{"minecraftinstance.json",
           R"({"name":"Alpen","gameVersion":"1.20.4","baseModLoader":{"name":"forge-49.0.3"}})"}}},
        {"prism",
         "burg",
         "data/PrismLauncher/instances/p",
         "minecraft",
         ModLoader::neoforge,
         "20.4.237",
         {{"instance.cfg", "[General]\nname=burg\n"},
          {"mmc-pack.json", components("net.neoforged", "20.4.237")}}},
        {"modrinth",
         "Canyon",
         "data/ModrinthApp/profiles/m",
         ".",
         ModLoader::fabric,
         "0.15.7",
         {{"profile.json",
           R"({"metadata":{"name":"Canyon","game_version":"1.20.4","loader":"fabric","loader_version":{"id":"0.15.7"}}})"}}},
        {"multimc",
         "Dorf",
         "data/multimc/instances/a",
         ".minecraft",
         ModLoader::quilt,
         "0.26.0",
         {{"instance.cfg", "name=Dorf\n"},
          {"mmc-pack.json", components("org.quiltmc.quilt-loader", "0.26.0")}}},
    };
    std::vector<std::map<std::string, std::string>> before;
    for (const Instance& instance : instances) {
        const fs::path source = folder / instance.folder;
        for (const auto& [name, content] : instance.files) put_file(source / name, content);
        for (const char* path : {"mods/a.jar", "mods/b.jar", "saves/W/level.dat", "config/x.toml"}) {
            // Name and path go into the content, so a file copied from the wrong instance would be
            // noticed.
            const std::string content = instance.name + path;
            put_file(source / instance.game / path,
                     fs::path(path).extension() == ".jar" ? jar_of(content) : content);
        }
        // Taken once the source is complete, to show at the end that neither import nor play has
        // touched it.
        before.push_back(contents_below(source));
    }

    OnlineProgram launcher(folder, internet);
    const json::Object player = launcher.sign_in();
    const json::Array found = *launcher.run("scan_all_external_launchers").get<json::Array>();
    ASSERT_EQ(found.size(), instances.size());
    // The scan's answer is passed on as it is, with mods and worlds as the only categories.
    const json::Array results =
        *launcher
             .run("import_external_instances",
                  {{"instances", found}, {"categories", json::Object{{"mods", true}, {"worlds", true}}}})
             .get<json::Array>();

    for (std::size_t at = 0; at < instances.size(); ++at) {
        const Instance& instance = instances[at];
        const std::string loader(loader_name(instance.loader)), id = results.at(at).text_at("profileId");
        const json::Object facts = {{"kind", instance.kind},
                                    {"name", instance.name},
                                    {"mcVersion", "1.20.4"},
                                    {"loader", loader},
                                    {"loaderVersion", instance.loader_version},
                                    {"modsCount", 2}};
        for (const auto& [key, value] : facts) EXPECT_EQ(*found[at].find(key), value);

        const fs::path game_dir = folder / "data/torvane-launcher/profiles" / id / ".minecraft";
        // The config file is absent because its category wasn't chosen.
        EXPECT_EQ(files_below(game_dir),
                  (std::vector<std::string>{"mods/a.jar", "mods/b.jar", "saves/W/level.dat"}));
        EXPECT_EQ(read_file(game_dir / "saves/W/level.dat"), instance.name + "saves/W/level.dat");
        // Changes the copied world. If it shared its file with the source, the last comparison of
        // this round would fail.
        put_file(game_dir / "saves/W/level.dat", "played on");

        // The loader has to be on offer before the launch, which fetches it.
        publish_loader(minecraft, instance.loader, instance.loader_version);
        put_file(game_dir / "end", "0"); // the game ends as soon as it runs
        launcher.run("select_profile", {{"profileId", id}});
        launcher.run("launch_game", player);
        launcher.wait_for("game-status", "status", "exited");
        // The game's own log names the loader it ran with, which shows more than the exit status
        // does.
        EXPECT_NE(read_file(game_dir / "logs/latest.log").find("loader: " + loader + "\n"),
                  std::string::npos);
        EXPECT_EQ(contents_below(folder / instance.folder), before[at]);
    }
}

} // namespace
