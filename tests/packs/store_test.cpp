// The list of packs, their entries, and the old mod lists.
#include "packs/pack_fixture.h"

#include <future>

namespace fs = std::filesystem;

namespace {

class PackStoreTest : public PackTest {
protected:
    // Asks for the list anew, so it shows what was saved and not what a change answered. The tests
    // that add packs rely on the fixture's pack staying first.
    Value stored() { return call("get_sync_packs").get<Array>()->front(); }
};

TEST_F(PackStoreTest, APackIsMadeChangedLinkedAndDeleted) {
    // The name loses its outer spaces, and a profile that is given twice is linked once.
    const Value made = call("create_sync_pack", {{"name", " Zwei "}, {"profileIds", Array{ben, ben}}});
    EXPECT_EQ(made.text_at("name"), "Zwei");
    EXPECT_EQ(*made.find("profileIds"), Value(Array{ben}));
    EXPECT_EQ(*made.find("categories"), json::parse(R"({"worlds":false,"configs":true,"waypoints":true,
        "screenshots":false,"packs":false,"options":true})"));
    EXPECT_EQ(call("create_sync_pack", {{"name", " "}, {"profileIds", Array{}}}),
              "Bitte einen Namen für das Sync-Pack angeben.");
    EXPECT_EQ(call("create_sync_pack", {{"name", "a"}, {"profileIds", Array{"x"}}}),
              "Profil 'x' nicht gefunden");

    // Neither the members nor the time of creation can be changed this way: the answer below still
    // has both profiles and the stored time. Categories that are left out become false and do not
    // fall back to the defaults, as "configs" shows, which is true for a new pack.
    const Object changed{{"id", pack},
                         {"name", "Neu"},
                         {"profileIds", Array{}},
                         {"createdAt", "1"},
                         {"categories", Object{{"worlds", true}}},
                         {"conflictStrategy", "manual"}};
    EXPECT_EQ(
        call_text("update_sync_pack", {{"pack", changed}}),
        R"({"id":")" + pack + R"(","name":"Neu","profileIds":[")" + anna + R"(",")" + ben +
            R"("],"categories":{"worlds":true,"configs":false,"waypoints":false,"screenshots":false,"packs":false,)"
            R"("options":false},"conflictStrategy":"manual","backupBeforeSync":true,"manageMods":false,)"
            R"("modPolicies":[],"createdAt":")" +
            stored().text_at("createdAt") + R"(","lastSyncAt":null})");

    run("delete_profile", {{"profileId", anna}, {"deleteFiles", false}});
    // Deleting a profile also takes it out of the packs, so no pack is left with an id that leads
    // nowhere.
    EXPECT_EQ(*stored().find("profileIds"), Value(Array{ben}));
    EXPECT_THAT(say("run_sync_pack"), StartsWith("Profilabgleich wurde ersetzt"));

    EXPECT_EQ(on_pack("delete_sync_pack"), Value());
    EXPECT_EQ(on_pack("delete_sync_pack"), "Sync-Pack '" + pack + "' nicht gefunden");
    EXPECT_EQ(on_pack("get_prepared_pack"), "Pack nicht gefunden");
    // An id that could be a path is refused as such, with another message than for a pack that
    // does not exist.
    EXPECT_EQ(on_pack("get_prepared_pack", {{"packId", ".."}}), "Ungültige Pack-ID");
}

TEST_F(PackStoreTest, PoliciesThatAreSetAtOnceAreAllKeptAndSorted) {
    std::vector<std::future<Value>> calls;
    for (const char* name : {"beta", "Alpha", "", "Delta", "charlie"}) {
        // Each call reads the whole list, changes it and writes it back. If two of them
        // overlapped, the later one would write over the other's policy, and a name would be
        // missing below.
        calls.push_back(std::async(std::launch::async, [this, name] {
            return on_pack("set_sync_pack_mod_policy", {{"key", std::string("k") + name},
                                                        {"displayName", name},
                                                        {"mode", "latest"},
                                                        {"pinnedFilename", "a.jar"}});
        }));
    }
    // The destructor of a future from std::async waits for its call, so all five policies are
    // stored before one is removed.
    calls.clear();
    const Value policies = *on_pack("remove_sync_pack_mod_policy", {{"key", "kDelta"}}).find("modPolicies");
    // The calls end in any order, so only sorting makes this list predictable.
    EXPECT_EQ(each(policies, "displayName"), (Names{"", "Alpha", "beta", "charlie"}));
    // Four empty names: the file that came along is dropped, as the mode "latest" pins nothing.
    EXPECT_EQ(each(policies, "pinnedFilename"), Names(4));
    EXPECT_EQ(
        on_pack("set_sync_pack_mod_policy", {{"key", "k"}, {"mode", "pinned"}, {"pinnedFilename", " "}}),
        "Für 'Pinned' muss eine Dateiversion ausgewählt werden.");
}

TEST_F(PackStoreTest, ADamagedListReadsAsEmptyAndIsKept) {
    put_file(data_dir / "sync-packs.json", "{ my packs");
    EXPECT_EQ(call("get_sync_packs"), Value(Array{}));
    run("create_sync_pack", {{"name", "Neu"}, {"profileIds", Array{}}});
    // The new list takes the old one's place, so the unreadable text must have been moved aside
    // first. The rest of the new name is left open.
    EXPECT_THAT(contents_below(data_dir),
                testing::Contains(testing::Pair(StartsWith("sync-packs.damaged"), "{ my packs")));
}

TEST_F(PackStoreTest, APackThatThisLauncherCannotReadHidesNoOtherAndStays) {
    Value file = json::parse(read_file(data_dir / "sync-packs.json"));
    Value newer = file.find("packs")->get<Array>()->front();
    newer["id"] = "newer";
    // Everything else is copied from a pack that can be read, so this word alone is what the
    // launcher fails on.
    newer["conflictStrategy"] = "a word from a newer launcher";
    Array& packs = *file["packs"].get<Array>();
    // It goes to the front, so that reading meets it before the good pack.
    packs.insert(packs.begin(), newer);
    put_file(data_dir / "sync-packs.json", json::write_pretty_json(file));

    EXPECT_EQ(each(call("get_sync_packs"), "id"), Names{pack});
    prepare("unlink_profile_from_sync_pack", {{"profileId", ben}});
    const Value after = json::parse(read_file(data_dir / "sync-packs.json"));
    // Unlinking a profile from one pack writes the whole file anew. The pack that was not
    // understood has to come through with each field unchanged and in its old place.
    EXPECT_EQ(after.find("packs")->get<Array>()->front(), newer);
    EXPECT_EQ(*after.find("packs")->get<Array>()->back().find("profileIds"), Value(Array{anna}));
}

TEST_F(PackStoreTest, NoIdLeadsADeletionOutOfItsFolder) {
    // The list is written by hand here to get such an id into it. Joined to the folder of the
    // backups, ".." would mean the data folder itself, and deleting the backups would take
    // everything with it. The entry may go, the folders must not.
    put_file(data_dir / "sync-packs.json",
             R"({"packs":[{"id":"..","name":"a","profileIds":[],"createdAt":"1"}]})");
    put_file(data_dir / "sync-backups" / pack / "unlink-1/file");
    EXPECT_EQ(call("delete_sync_pack", {{"packId", ".."}, {"deleteBackups", true}}), Value());
    EXPECT_EQ(call("get_sync_packs"), Value(Array{}));
    // "." and an empty id would mean the folder of all the pack's backups, and "a/b" something
    // deeper. "a..b" is only an odd name but is refused as well, as two dots are not accepted
    // anywhere in an id.
    for (const char* id : {".", "", "a/b", "a..b"})
        EXPECT_EQ(on_pack("delete_sync_pack_backup", {{"backupId", id}}), "Ungültige Backup-Kennung.") << id;
    EXPECT_TRUE(fs::exists(data_dir / "sync-backups" / pack / "unlink-1/file"));
}

TEST_F(PackStoreTest, EntriesAreAddedSwitchedAndRemoved) {
    EXPECT_EQ(call_text("get_prepared_pack", {{"packId", pack}}),
              R"({"gameVersion":"","loader":"","mods":[],"applyOnLaunch":false})");
    // Looking at a pack that has no content yet must not create its folder.
    EXPECT_FALSE(fs::exists(pack_dir));

    add_entry("alpha");
    // Adding the same project again makes no second entry, while a template of the same name
    // replaces the former content, as the hash of "new" shows below.
    add_entry("alpha");
    add_template("a.toml", "old");
    add_template("a.toml", "new");
    const Object other{{"source", "curseforge"},
                       {"projectId", "7"},
                       {"name", "Other"},
                       {"contentType", "mod"},
                       {"alternativeFor", "modrinth:alpha"}};
    prepare("add_prepared_mod", other);
    prepare("configure_prepared_pack", {{"gameVersion", "1.20.4"}, {"loader", "fabric"}});
    prepare("set_prepared_mod_options", {{"key", "modrinth:alpha"}, {"enabled", false}, {"required", true}});
    EXPECT_EQ(
        call_text("set_prepared_auto_apply", {{"packId", pack}, {"enabled", true}}),
        R"({"gameVersion":"1.20.4","loader":"fabric","mods":[{"key":"modrinth:alpha","source":"modrinth",)"
        R"("versionId":"","name":"alpha","filename":"","hash":"","contentType":"mod","alternatives":[{"source":)"
        R"("curseforge","projectId":"7","name":"Other"}],"required":true,"enabled":false},{"key":"local:a.toml",)"
        R"("source":"local","versionId":"","name":"a.toml","filename":"a.toml","hash":")" +
            sha256_hex("new") +
            R"(","contentType":"config","alternatives":[],"required":false,"enabled":true}],"applyOnLaunch":true})");

    const std::pair<Object, const char*> refused[] = {
        {{{"contentType", "Mod"}}, "Unbekannter Inhaltstyp"},
        {{{"projectId", "a.b"}}, "Ungültiges Projekt"},
        {{{"source", "torvane"}},
         "Torvane-Mods werden unabhängig vom Sync-Pack beim Spielstart bereitgestellt."},
        {{{"alternativeFor", "modrinth:none"}}, "Originaleintrag fehlt"},
        {{{"contentType", "shader"}}, "Alternative muss denselben Inhaltstyp haben"},
        {{{"source", "modrinth"}, {"projectId", "alpha"}}, "Das ist bereits das Originalprojekt"},
    };
    // Each case is copied, as it is completed below.
    for (auto [arguments, text] : refused) {
        // insert leaves keys alone that are already there, so a case keeps its own values and
        // takes only the rest from the request that worked before.
        arguments.insert(other.begin(), other.end());
        EXPECT_EQ(on_pack("add_prepared_mod", arguments), text);
    }
    // There is no such file, and the complaint is about the name: the name is checked before
    // anything is read.
    EXPECT_EQ(on_pack("add_prepared_config", {{"path", "/a/run.exe"}}), "Ungültiger Inhalts-Dateiname");
    put_file(folder / "huge.json");
    // 512 << 20 is 536,870,912 bytes, exactly 512 MiB, so this is one byte over the limit. Only
    // the length is set, and no such amount has to be written.
    fs::resize_file(folder / "huge.json", (512 << 20) + 1);
    EXPECT_THAT(say("add_prepared_config", {{"path", (folder / "huge.json").string()}}),
                HasSubstr("erlaubt sind 512.00 MiB"));

    prepare("remove_prepared_alternative",
            {{"key", "modrinth:alpha"}, {"source", "curseforge"}, {"projectId", "7"}});
    const Value left = *on_pack("remove_prepared_mod", {{"key", "local:a.toml"}}).find("mods");
    ASSERT_EQ(each(left, "key"), Names{"modrinth:alpha"});
    EXPECT_EQ(*left.get<Array>()->front().find("alternatives"), Value(Array{}));
}

TEST_F(PackStoreTest, AnOldListBringsItsJarsAlongAndABadOneStopsTheRest) {
    const std::string id = random_uuid();
    // The first entry can be turned into one of today's kind and gets the key "modrinth:alpha".
    // The second cannot, so it keeps its key and its old fields under "legacy".
    const std::string good = R"({"id":")" + id + R"(","name":"Alt","profileIds":[")" + anna + R"("],"mods":[
        {"key":"modrinth-project:alpha","name":"Alpha","source":"modrinth-project"},
        {"key":"url:x","name":"X","source":"url","required":true}]})";
    put_file(anna_dir / "mods/a.jar", "jar");
    put_file(anna_dir / "outside.jar");
    // Only a.jar is taken over as the pack's file. gone.jar does not exist, "../outside.jar" leads
    // out of mods, and 7 is no name.
    put_file(anna_dir / "mods/.torvane-pack.json",
             R"({"packId":")" + id + R"(","files":["a.jar","gone.jar","../outside.jar",7]})");

    // In the second case a good list stands before the bad one. It must not be taken over on its
    // own, or it would already be there when the mended file is read below.
    const std::pair<std::string, const char*> broken[] = {
        {"[]", "Modlisten-Speicher ist ungueltig"},
        {R"({"packs":[)" + good + R"(,{"id":"x","name":"b"}]})", "Ungueltige Modlisten-ID"},
    };
    for (const auto& [text, error] : broken) {
        put_file(data_dir / "packs.json", text);
        EXPECT_EQ(call("get_sync_packs"), error);
    }
    put_file(data_dir / "packs.json", R"({"packs":[)" + good + "]}");
    EXPECT_EQ(each(call("get_sync_packs"), "name"), (Names{"Unser Pack", "Alt"}));
    const Value entries = *call("get_prepared_pack", {{"packId", id}}).find("mods");
    EXPECT_EQ(each(entries, "key"), (Names{"modrinth:alpha", "url:x"}));
    EXPECT_EQ(entries.get<Array>()->back().text_at({"legacy", "source"}), "url");
    // The record now belongs to one pack, and has the path from the game folder and the SHA-256 of
    // each file, so a jar that was changed later can be told from the one delivered.
    EXPECT_EQ(json::parse(read_file(anna_dir / (".torvane-pack-" + id + ".json"))),
              Value(Object{{"mods/a.jar", sha256_hex("jar")}}));

    run("delete_sync_pack", {{"packId", id}});
    EXPECT_EQ(each(call("get_sync_packs"), "name"), Names{"Unser Pack"}) << "it is done once";
}

} // namespace
