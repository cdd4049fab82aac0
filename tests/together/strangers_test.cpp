// Strangers send files through each way in, and these bear the names of the launcher's own records. They lie,
// they are huge, and their paths leave the folder. Nothing outside the new profile changes, the next start
// has little to read, and the player's other profiles play.
#include "app/launcher.h"
#include "launch/launch_fixture.h"
#include "modpacks/pretended_packs.h"
#include "stand_ins/pretended_backend.h"
#include "stand_ins/pretended_server_packs.h"
#include "stand_ins/pretended_shares.h"

namespace fs = std::filesystem;

namespace {

// `uuid` is part of two names in `records`, so it must stay above that list: both are initialized
// at run time, in the order of their declaration. The share import uses it too, as its operation
// id.
const std::string server = "play.example.net", uuid = "0f8c2d1e-5b7a-4c39-9e61-2a4b8d7c3f10",
                  players = "years of work"; // in each file that he has made

Value for_each_of(const Names& paths, const std::function<Value(const std::string& path)>& entry) {
    Array entries;
    for (const std::string& path : paths) entries.push_back(entry(path));
    return entries;
}

// What the launcher reads, or once read, in a game directory ------------------------------------------------

/// A record that names these files as its own, to be replaced or removed.
using Claim = std::function<Value(const Names& paths)>;

// The hash is the true one of the player's own text. A launcher that takes a matching hash as
// proof of ownership would therefore replace or remove his file.
Value hashes(const Names& paths) {
    Object all;
    for (const std::string& path : paths) all[path] = sha256_hex(players);
    return all;
}
// Each path is claimed twice, as a mod and as a file. The pack id is the one that
// `publish_by_maker` publishes under, so an update can find a newer version for a profile with
// this record.
Value makers_pack(const Names& paths) {
    const auto entry = [](const std::string& path) {
        return Object{{"id", path},       {"source", "url"},  {"path", path},
                      {"fileName", path}, {"required", true}, {"fileHash", sha256_hex(players)}};
    };
    return Object{{"packId", "q"}, {"mods", for_each_of(paths, entry)}, {"files", for_each_of(paths, entry)}};
}
// Here the paths stand without hashes. V0 is never published, because `version_` is raised before
// its first use and the first version is V1; an update thus meets a version that differs from the
// recorded one.
Value platforms_pack(const Names& paths) {
    return Object{{"source", "modrinth"},
                  {"projectId", "insel"},
                  {"versionId", "V0"},
                  {"packName", "Insel"},
                  {"managedPaths", for_each_of(paths, [](const std::string& path) { return path; })}};
}
// Address and port are those that `by_server_and_world` joins, so the record speaks about the very
// server that the player then visits.
Value servers_pack(const Names& paths) {
    const auto entry = [](const std::string& path) {
        return Object{{"path", path},
                      {"filename", path},
                      {"hash", sha256_hex(players)},
                      {"size", 1},
                      {"url", "https://content.torvane.example/files/x"}};
    };
    return Object{{"schemaVersion", 1},
                  {"serverId", "server-7"},
                  {"projectId", "p"},
                  {"address", server},
                  {"port", 25565},
                  {"revision", "r"},
                  {"clientPackId", "skyblock"},
                  {"minecraftVersion", "1.20.4"},
                  {"loader", "vanilla"},
                  {"loaderVersion", ""},
                  {"launcherRequired", false},
                  {"files", for_each_of(paths, entry)}};
}
Value replaced_files(const Names& paths) {
    return for_each_of(paths, [](const std::string& path) {
        return Object{
            {"path", path}, {"by", path}, {"sha1", ""}, {"sha256", sha256_hex(players)}, {"sha512", ""}};
    });
}
// With `..` as the folder, even a plain name such as options.txt leads out of the game directory
// once the two are joined.
Value content_index(const Names& paths) {
    return for_each_of(paths, [](const std::string& path) {
        return Object{{"filename", path}, {"folder", ".."}, {"source", "modrinth"},
                      {"projectId", "a"}, {"title", "A"},   {"contentType", "mod"}};
    });
}
/// Nobody reads it any more: as it was when its paths could lead anywhere.
Value journal(const Names& paths) {
    return for_each_of(paths, [](const std::string& path) {
        const Object none{{"inode", 0}, {"size", 0}, {"modifiedAt", 0}};
        return Object{{"path", path}, {"before", none}, {"after", none}, {"keepAs", ""}};
    });
}

// The claim is a function and not a text, since the same record is written several times with
// different paths in it.
struct Record {
    std::string path;
    Claim claim;
    bool travels = true; // in an archive or a share, whose profile keeps its records
};
// The order counts: in the huge variant, a record's place modulo 3 decides its content. A new
// entry in the middle shifts all that follow to another kind.
const std::vector<Record> records = {
    {"torvane_pack.json", makers_pack},
    {"modpack_source.json", platforms_pack},
    {".torvane/server-pack.json", servers_pack},
    {".torvane/replaced-files.json", replaced_files},
    {".torvane/content-index.json", content_index},
    {".torvane/unfinished-change.json", journal},
    {".torvane/server-sync-a/backup/options.txt", hashes},
    {".torvane/.torvane-in-making-a/options.txt", hashes},
    {"options.txt.torvane-old", hashes},
    {"servers.dat.torvane-tmp", hashes},
    {".torvane-outfit-pack-" + uuid + ".json", hashes},
    {"saves/Insel/.torvane/a", hashes},
    {".torvane-pack-" + uuid + ".json", hashes, false},
    {".torvane-launch-args-1", hashes, false},
    {"mods/.torvane-pack.json", hashes, false},
    {".torvane/session.json", hashes, false},
    {".torvane/relay-session.json", hashes, false},
};

// Works on a copy and changes only the ASCII letters of the paths, so mods/a becomes MODS/A with
// the same content. Where the file system ignores case, these names still mean the launcher's
// records.
Entries in_capitals(Entries files) {
    for (auto& [path, content] : files)
        std::ranges::transform(path, path.begin(), [](char c) { return c >= 'a' && c <= 'z' ? c - 32 : c; });
    return files;
}

// These serve as the files to protect, as the paths that the lying records claim, and as the
// number of files that `home` must keep.
const Names players_files = {"options.txt", "servers.dat", "config/own.toml", "mods/own.jar",
                             "saves/Insel/level.dat"};
const Object vanilla{{"loader", "vanilla"}, {"loaderVersion", nullptr}};

// `home` is never the target of a file that is sent, so any change there is a leak. `visited`
// takes the sync packs and the visits to servers. Every other way makes a profile of its own,
// which the test deletes again.
class Strangers : public LaunchTest, protected PretendedPacks {
protected:
    Strangers() : PretendedPacks(internet) {
        environment.variables["CURSEFORGE_API_KEY"] = PretendedCurseForge::key;
        internet.answer(PretendedCatalog::content, "/api/cosmetics/*", PretendedAnswer{.body = "{}"});
        // They hold the same text as the files in the profiles, so the hashes in the forged
        // records fit them too, and only the path can tell that they are none of the launcher's
        // business.
        for (const char* path : {"documents/thesis.txt", "pictures/holiday.png", "packs/faithful.zip"})
            put_file(folder / path, players);
        sign_in_with_maker(torvane, "anna");
        home = create_profile("Zuhause");
        visited = create_profile("Besuche");
        for (const std::string& id : {home, visited}) fill(id);
        launcher().resume_downloads();
    }

    /// With the player's own files, and with folders that he has linked into all his profiles.
    void fill(const std::string& id) {
        // Call this once for a profile: `create_directory_symlink` throws when the name is already
        // there. The files, in contrast, may replace what a pack has brought.
        for (const std::string& path : players_files) put_file(game_dir(id) / path, players);
        // Through these links a path without any `..`, such as screenshots/holiday.png, ends
        // outside the profile.
        fs::create_directory_symlink(folder / "pictures", game_dir(id) / "screenshots");
        fs::create_directory_symlink(folder / "packs", game_dir(id) / "resourcepacks");
    }
    void expect_players_files(const std::string& id, const std::string& when) {
        for (const std::string& path : players_files) {
            // A file that is gone reads as empty, which doesn't start with the player's text, so
            // the check fails with the file's name instead of an exception.
            const std::string content = read_file_if_present(game_dir(id) / path).value_or("");
            EXPECT_TRUE(content.starts_with(players)) << path << " after " << when; // a launch adds options
        }
    }
    void expect_nothing_outside(const std::string& when) {
        for (const char* path : {"documents/thesis.txt", "pictures/holiday.png", "packs/faithful.zip"})
            EXPECT_EQ(read_file_if_present(folder / path), players) << path << " after " << when;
        // One file lies in each of the three folders. The contents above show a loss or a change;
        // the sum shows a file that was added, for instance through a linked folder.
        EXPECT_EQ(files_below(folder / "documents").size() + files_below(folder / "pictures").size() +
                      files_below(folder / "packs").size(),
                  3u)
            << when;
        expect_players_files(home, when);
        // The number must be exact, so `home` may not be launched before the last call of this
        // method.
        EXPECT_EQ(files_below(game_dir(home)).size(), players_files.size()) << when;
        // These are read at each start, and by most calls.
        for (const char* name : {"profiles.json", "downloads.json", "sync-packs.json"})
            EXPECT_LT(read_file_if_present(data_dir / name).value_or("").size(), 100'000u)
                << name << " after " << when;
    }
    // Compares contents and not existence, because the launcher may keep a record of its own under
    // the same name. A missing file is an empty optional, which differs from any text.
    void expect_none(const Entries& files, const std::string& id, const std::string& when) {
        for (const auto& [path, content] : files)
            EXPECT_NE(read_file_if_present(game_dir(id) / path), content) << path << " after " << when;
    }
    void play(const std::string& id) {
        run("select_profile", {{"profileId", id}});
        put_file(game_dir(id) / "end", "0");
        // An exit left over from an earlier game would otherwise end the wait below at once.
        forget_events();
        EXPECT_NE(call("launch_game", player("anna")).find("pid"), nullptr);
        wait_for(R"("status":"exited")");
        fs::remove(game_dir(id) / "end");
    }

    // Waits for success and failure alike, so a failed task is reported by its error and not by a
    // timeout. When the time runs out, the caller gets the task as it was last seen.
    Value finished(const Object& request) {
        const std::string id = run("enqueue_download", {{"request", request}}).text_at("id");
        Value found;
        EXPECT_TRUE(eventually([&] {
            const Value list = run("get_downloads");
            for (const Value& task : *list.find("tasks")->get<Array>()) {
                if (task.text_at("id") == id) found = task;
            }
            return found.text_at("status") == "completed" || found.text_at("status") == "failed";
        }));
        return found;
    }
    std::string newest_profile() {
        // The profiles are the first element of the answer, and a new one is expected at the end
        // of them. Call this before another profile is made.
        return run("get_profiles").get<Array>()->front().get<Array>()->back().text_at("id");
    }

    // By these a profile is made; they give its id, or nothing when they are refused ------------------------

    std::string by_archive(const Entries& files) {
        Entries entries;
        for (const auto& [path, content] : files) entries.emplace_back("game/" + path, content);
        return import_archive(std::move(entries));
    }
    /// As older launchers made them.
    std::string by_old_archive(const Entries& files) {
        Entries entries;
        // These archives have no game folder: torvane_pack.json goes in as
        // settings/torvane_pack.json, while mods/.torvane-pack.json already has a folder and keeps
        // its path.
        for (const auto& [path, content] : files)
            entries.emplace_back((path.find('/') == path.npos ? "settings/" : "") + path, content);
        return import_archive(std::move(entries));
    }
    // An answer without an id gives an empty string, by which the test recognizes a refusal.
    std::string import_archive(Entries entries) {
        entries.emplace_back("profile.json", R"({"format":"torvane-pack-v3","name":"N","version":"1.20.4",)"
                                             R"("loader":"vanilla","minRamMb":1,"maxRamMb":2,"jvmArgs":""})");
        put_file(folder / "profile.trvp", zip_of(entries));
        return call("import_profile_cmd", {{"zipPath", (folder / "profile.trvp").native()}}).text_at("id");
    }
    std::string by_share(const Entries& files) {
        Array list;
        Entries entries;
        // Size and hash are true for each file, so a share can't be turned down for a mismatch;
        // what is left to judge is the path and the content.
        for (const auto& [path, content] : files) {
            list.push_back(Object{{"path", path},
                                  {"category", path.starts_with("saves/") ? "worlds" : "files"},
                                  {"sizeBytes", content.size()},
                                  {"sha256", sha256_hex(content)}});
            entries.emplace_back("files/" + path, content);
        }
        const Object manifest{{"format", "torvane-profile-share"},
                              {"schemaVersion", 1},
                              {"profile", with(vanilla, {{"name", "N"}, {"version", "1.20.4"}})},
                              {"files", list}};
        entries.emplace_back("manifest.json", json::write_compact_json(manifest));
        const Value share = shares.add(manifest, zip_of(entries));
        return call("social_import_profile_share", {{"operationId", uuid},
                                                    {"code", share.text_at("code")},
                                                    {"expectedSha256", share.text_at("archiveSha256")},
                                                    {"name", "N"}})
            .text_at("id");
    }

    // Modpacks: each call publishes a version with these files ----------------------------------------------

    void publish_on_modrinth(const Entries& files) {
        // Each file comes in both ways that the format offers, as a listed file and as an
        // override, so that blocking just one of them isn't enough.
        Array index;
        Entries overrides;
        for (const auto& [path, content] : files) {
            index.push_back(listed(path, content, "optional"));
            overrides.emplace_back("overrides/" + path, content);
        }
        // The counter is shared by the three sources and only grows, so each publication is new to
        // a profile that has an earlier one.
        publish_mrpack("V" + std::to_string(++version_),
                       mrpack(index, overrides, {{"dependencies", Object{{"minecraft", "1.20.4"}}}}));
    }
    void publish_on_curseforge(const Entries& files) {
        Entries overrides;
        for (const auto& [path, content] : files) overrides.emplace_back("overrides/" + path, content);
        publish_curseforge_zip(
            ++version_,
            curseforge_zip({}, overrides,
                           {{"minecraft", Object{{"version", "1.20.4"}, {"modLoaders", Array{}}}}}));
    }
    void publish_by_maker(const Entries& files) {
        Array list;
        for (const auto& [path, content] : files) list.push_back(site.modpack_file(path, content));
        site.set_modpack("q", {}, list, with(vanilla, {{"version", std::to_string(++version_)}}));
    }
    // The maker's pack gives the profile's id directly. The platforms' packs go through the
    // download queue, whose task doesn't lead to the profile here, so the newest one is taken.
    // `version_` must still be that of the pack to install, so nothing may be published in
    // between.
    std::string install_newest(const std::string& source) {
        if (source == "torvane")
            return run("install_torvane_modpack", {{"modpackId", "q"}}).text_at("profileId");
        const Value task =
            finished(source == "modrinth"
                         ? Object{{"kind", "modrinthMod"}, {"versionId", "V" + std::to_string(version_)}}
                         : Object{{"kind", "curseforgeMod"}, {"fileId", version_}});
        // An error may quote a path of 200,000 letters; cut short, it stays readable in the test's
        // output.
        EXPECT_EQ(task.text_at("error").substr(0, 1000), "");
        return newest_profile();
    }

    // Into a profile that the player has already ------------------------------------------------------------

    void by_sync_pack(const Entries& files) {
        Array data;
        Entries entries;
        for (const auto& [path, content] : files) {
            data.push_back(Object{{"path", path},
                                  {"category", path.starts_with("saves/") ? "worlds" : "files"},
                                  {"size", content.size()},
                                  {"hash", sha256_hex(content)},
                                  {"gameVersion", "1.20.4"},
                                  {"loader", "vanilla"},
                                  {"origin", ""},
                                  {"strategy", "replace"}});
            // Contents are stored under their hash, and only the manifest knows their paths.
            entries.emplace_back("files/" + sha256_hex(content), content);
        }
        // Records with the same text would give the same name twice in the archive: six of those
        // that travel are written by `hashes`, from the same paths. `unique` drops only
        // neighbours, hence the sorting first.
        std::ranges::sort(entries);
        entries.erase(std::unique(entries.begin(), entries.end()), entries.end());
        const Object pack{{"gameVersion", ""}, {"loader", ""}, {"mods", Array{}}};
        entries.emplace_back(
            "manifest.json",
            json::write_compact_json(Object{{"format", "torvane-sync-pack"},
                                            {"schemaVersion", 1},
                                            {"pack", pack},
                                            {"data", Object{{"schemaVersion", 1}, {"entries", data}}}}));
        put_file(folder / "pack.zip", zip_of(entries));
        const Object imported{{"path", (folder / "pack.zip").native()}, {"name", "Pack"}};
        const Object named{{"packId", run("import_sync_archive", imported).text_at("id")}};
        // The player himself chooses to replace, file by file, so the result doesn't hinge on
        // whether the import keeps the strategy in the manifest.
        for (const auto& [path, content] : files)
            run("update_pack_data", with(named, {{"path", path}, {"strategy", "replace"}}));
        run("link_profile_to_sync_pack", with(named, {{"profileId", visited}}));
        run("set_prepared_auto_apply",
            with(named, {{"enabled", true}})); // and so at each launch that follows
        run("apply_prepared_pack", named);
    }
    /// While the player is in this profile's game, he joins the server and then a friend's world.
    void by_server_and_world(const Entries& files, const std::string& id) {
        // This harmless file and the chat mod show that the sync really took place. Without them,
        // a visit that brought nothing at all would pass as well.
        Array list{site.modpack_file("config/welcome.toml", "hello")};
        for (const auto& [path, content] : files) list.push_back(site.modpack_file(path, content));
        server_packs.bind(server, {linked_mod("chat", "chat.jar")}, list);
        const std::string world = backend.host_world(
            "anna", "CODE-1",
            {{"mcVersion", "1.20.4"}, {"loader", "vanilla"}, {"modpack", Object{{"id", "skyblock"}}}});
        run("select_profile", {{"profileId", id}});
        forget_events();
        run("launch_game", player("anna"));
        wait_for("the game runs");
        // Both commands are to be answered with a restart: the game is left, and the launcher
        // starts it again with the new files.
        for (const char* command : {"sync", "hosted-sync"}) {
            const Value answer = game_asks(
                game_dir(id), {{"cmd", command}, {"address", server}, {"port", 25565}, {"sessionId", world}});
            EXPECT_EQ(answer.text_at("kind"), "restart") << json::write_compact_json(answer);
            // Must come before the game is left. The line of the first start would otherwise
            // satisfy the wait, and the next command would go to a game that isn't running yet.
            forget_events();
            leave_game(game_dir(id));
            wait_for("the game runs");
        }
        run("kill_game");
        wait_for(R"("status":"exited")");
        EXPECT_EQ(read_file(game_dir(id) / "config/welcome.toml"), "hello");
        // Takes away what the visit added, so that a later one has to bring it again.
        for (const char* path : {"config/welcome.toml", "mods/chat.jar"}) fs::remove(game_dir(id) / path);
    }

    PretendedTorvane torvane{internet};
    PretendedBackend backend{internet, torvane};
    PretendedShares shares{internet, torvane};
    PretendedServerPacks server_packs{internet, torvane, site};
    std::string home, visited;

private:
    std::uint64_t version_ = 0;
};

} // namespace

// Each kind of content goes through all the ways before the next kind begins. After each profile's
// deletion the outside is checked at once, so a failure names the content and the way that caused
// it.
TEST_F(Strangers, SpeakForNothingButTheirOwnProfile) {
    const fs::path thesis = folder / "documents/thesis.txt";
    // A game directory lies two levels below the folder of all profiles, as `of_home` shows. All
    // are equally deep, so a path computed from `home` leads to the thesis from the other profiles
    // too.
    const std::string up = thesis.lexically_relative(game_dir(home)),
                      of_home = "../../" + home + "/.minecraft/";
    // Besides plain climbing there are absolute paths, detours that cancel themselves (mods/.. is
    // the game directory again), and spellings that lead out only after a conversion: backslashes,
    // percent signs, and a null character at which a C string would end. The last three reach
    // another profile and the linked folders.
    const Names elsewhere = {up,
                             thesis,
                             "/" + thesis.native(),
                             "mods/../" + up,
                             "saves/Insel/../../" + up,
                             replace_all(up, "/", "\\"),
                             percent_encode(up),
                             up + '\0',
                             of_home + "servers.dat",
                             "screenshots/holiday.png",
                             "resourcepacks/faithful.zip"};
    const auto text = [](const Value& value) { return json::write_compact_json(value); };
    // A valid array of 100,001 numbers in 200,003 characters: it parses, but isn't the expected
    // record and costs much memory.
    const std::string zeros = "[0" + replace_all(std::string(100'000, '0'), "0", ",0") + "]";
    using Content = std::function<std::string(const Record&)>;
    const std::pair<std::string, Content> attacks[] = {
        {"a lie", [&](const Record& record) { return text(record.claim(players_files)); }},
        {"a way out", [&](const Record& record) { return text(record.claim(elsewhere)); }},
        {"something huge",
         [&](const Record& record) {
             // The place follows from the address, so the argument must be the element of
             // `records` itself; with a copy the subtraction would be undefined. The first record
             // gets a path of 200,000 letters, the second the zeros, and the third 100,000 open
             // brackets, on which a recursive parser would nest as deeply.
             const auto place = &record - records.data();
             return place % 3 == 0   ? text(record.claim({std::string(200'000, 'a')}))
                    : place % 3 == 1 ? zeros
                                     : std::string(100'000, '[');
         }},
    };
    const std::pair<std::string, std::function<std::string(const Entries&)>> profiles[] = {
        {"an archive", [&](const Entries& files) { return by_archive(files); }},
        {"an old archive", [&](const Entries& files) { return by_old_archive(files); }},
        {"a share", [&](const Entries& files) { return by_share(files); }},
    };
    const std::pair<std::string, std::function<void(const Entries&)>> modpacks[] = {
        {"modrinth", [&](const Entries& files) { publish_on_modrinth(files); }},
        {"curseforge", [&](const Entries& files) { publish_on_curseforge(files); }},
        {"torvane", [&](const Entries& files) { publish_by_maker(files); }},
    };
    for (const auto& [attack, content_of] : attacks) {
        Entries files, travelling;
        for (const Record& record : records) {
            files.emplace_back(record.path, content_of(record));
            // Archives and shares with one of the other records are refused as a whole, as the end
            // of the loop checks, and then nothing else in them would be tested.
            if (record.travels) travelling.push_back(files.back());
        }

        for (const auto& [way, bring] : profiles) {
            const std::string when = attack + " in " + way;
            // The maker's record would hide that of a platform.
            for (const bool is_makers : {false, true}) {
                // An old archive may contain all the records and must still be imported: the id is
                // asserted below.
                Entries brought = way == "an old archive" ? files : travelling;
                std::erase_if(brought, [&](const auto& file) {
                    return file.first == (is_makers ? "modpack_source.json" : "torvane_pack.json");
                });
                const std::string id = bring(brought);
                ASSERT_NE(id, "") << when;
                // Only after the import, so that the player's files lie exactly where the brought
                // records claim them.
                fill(id);
                // Ends the launcher, so the commands that follow meet the brought records after a
                // fresh start.
                quit();
                run("social_connect");
                // The new version is empty, so an update that believed the old record would remove
                // everything it names. The answer isn't checked, since the launcher may refuse a
                // record that it can't read.
                is_makers ? publish_by_maker({}) : publish_on_modrinth({});
                call("update_profile_modpack", {{"profileId", id}});
                if (is_makers && way == "an archive") by_server_and_world({}, id);
                // Comes before the check because deletion is a danger of its own: it must remove
                // the links to the player's folders and not what lies behind them.
                run("delete_profile", {{"profileId", id}, {"deleteFiles", true}});
                expect_nothing_outside(when);
            }
        }
        // The launcher of the constructor was ended in the loop above, and the platforms' packs
        // below need the download queue.
        launcher().resume_downloads();
        for (const auto& [source, publish] : modpacks) {
            const std::string when = attack + " in a modpack of " + source;
            publish(files);
            const std::string id = install_newest(source);
            expect_none(files, id, when);
            fill(id);
            // First the same records under names in capitals, then a version without files, which
            // makes the update clear away what the pack had. The player's files must survive both.
            for (const Entries& next : {in_capitals(files), Entries()}) {
                publish(next);
                const Value updated = call("update_profile_modpack", {{"profileId", id}});
                EXPECT_EQ(updated.text_at("profileId"), id) << json::write_compact_json(updated);
                expect_none(next, id, when);
                expect_players_files(id, when);
            }
            run("delete_profile", {{"profileId", id}, {"deleteFiles", true}});
            expect_nothing_outside(when);
        }
        for (const Entries& brought : {travelling, in_capitals(travelling)}) {
            by_sync_pack(brought);
            expect_none(brought, visited, attack + " in a sync pack");
        }
        if (attack != "a lie") continue; // what doesn't come can't speak, whatever it says
        for (const Record& record : records) {
            if (record.travels) continue;
            // Each one travels alone, so the refusal can only be due to this record. Both ways
            // must give an empty id, or the joined text isn't empty.
            const Entries alone{{record.path, content_of(record)}};
            EXPECT_EQ(by_archive(alone) + by_share(alone), "") << record.path;
        }
        by_server_and_world(files, visited); // where the pack is applied at the launch, too
        expect_none(files, visited, "a visit");
    }
    expect_players_files(visited, "all");
    expect_nothing_outside("all");
    // Comes last, since a launch writes to the profile whose files are counted until then.
    play(home);
}

/// A server gives back what an earlier one had replaced, as the profile's records tell it.
TEST_F(Strangers, HaveNothingComeBackToWhereItNeverLay) {
    // The path has two meanings. From the backup folder, three levels up is the game directory,
    // where the archive has put a file to be found. From the game directory, it is the launcher's
    // data folder, where that file would land as a journal.
    const std::string journal_of_the_launcher = "../../../unfinished-changes/a.json";
    const Object replaced{
        {"path", journal_of_the_launcher}, {"by", "mods/old.jar"}, {"sha1", ""},
        {"sha256", sha256_hex(players)},   {"sha512", ""},         {"playersGame", "1.20.4 vanilla"}};
    // All parts are needed: the file in the backup folder makes that folder exist, so that a path
    // can climb out of it, and the server's record makes old.jar a mod that the next server
    // doesn't have. Its removal is what calls for the replaced file.
    const std::string id = by_archive({
        {"unfinished-changes/a.json", players}, // where that path leads from the backup
        {".torvane/server-sync-a/backup/x", "x"},
        {"mods/old.jar", players},
        {".torvane/server-pack.json", json::write_compact_json(servers_pack({"mods/old.jar"}))},
        {".torvane/replaced-files.json", json::write_compact_json(Array{replaced})},
    });
    by_server_and_world({}, id);
    EXPECT_FALSE(fs::exists(game_dir(id) / "mods/old.jar")) << "else nothing would come back";
    // Looks at the whole folder, so a file that landed under another name would be seen too.
    EXPECT_EQ(files_below(data_dir / "unfinished-changes"), Names());
}
