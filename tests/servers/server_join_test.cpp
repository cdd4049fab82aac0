#include "launch/launch_fixture.h"
#include "stand_ins/pretended_catalog.h"

#include <future>

using json::Array, json::Object, json::Value;

namespace {

Object listed(const std::string& address, Object more = {}) {
    more.insert({{"name", "Skyblock"},
                 {"address", address},
                 {"port", 25565},
                 {"description", "d"},
                 {"category", "c"}});
    return more;
}

class ServerJoinTest : public LaunchTest {
protected:
    ServerJoinTest() {
        catalog.set_mandatory_mods({});
        catalog.set_modpack("a", {}, {}, {{"projectId", "sky"}});
        catalog.set_modpack("b", {}, {}, {{"projectId", "sky"}, {"mcVersion", ""}});
        list({listed("plain"),
              listed("by-project", {{"projectId", "sky"}, {"banner", "sky.png"}, {"votes", 7}}),
              listed("incomplete", {{"projectId", "sky"}, {"modpackId", "b"}}),
              listed("no-pack", {{"projectId", "SKY"}}), listed("gone", {{"modpackId", "gone"}})});
    }
    void list(const Array& servers, int delay = 0) {
        internet.answer(
            catalog.site, "/api/servers",
            {.body = json::write_compact_json(Object{{"servers", servers}}), .delay_milliseconds = delay});
    }
    Value join(const std::string& command, const std::string& address, Value task = nullptr) {
        Object arguments = player("anna");
        arguments.insert({{"address", address}, {"port", 25565}, {"taskId", task}});
        return call(command, arguments);
    }
    Value last_download() { return run("get_downloads")["tasks"].get<Array>()->back(); }

    PretendedCatalog catalog{internet};
};

} // namespace

TEST_F(ServerJoinTest, ListsTheServersWithTheirModpacks) {
    const Array servers = *run("get_server_list").get<Array>();
    ASSERT_EQ(servers.size(), 5u);
    EXPECT_EQ(servers[1].text_at("modpackId") + servers[2].text_at("modpackId") +
                  servers[3].text_at("modpackId"),
              "ab");
    EXPECT_EQ(servers[1].text_at("bannerImageUrl"), "sky.png");
    EXPECT_EQ(internet.requests(catalog.site, "/api/servers").at(0).path, "/api/servers?game=minecraft");

    list({listed("plain")});
    EXPECT_EQ(
        call_text("get_server_list"),
        R"([{"name":"Skyblock","address":"plain","port":25565,"description":"d","category":"c","modpackId":null,)"
        R"("projectId":null,"projectName":null,"bannerImageUrl":null}])");
    list({listed("plain"), listed("wrong", {{"port", 70000}})});
    EXPECT_EQ(call_text("get_server_list"), "[]");
    internet.unplug();
    EXPECT_EQ(call_text("get_server_list"), "[]");
    EXPECT_EQ(join("prepare_server_join", "plain"),
              "Server ist nicht mehr in der Torvane-Serverliste vorhanden");
}

TEST_F(ServerJoinTest, AJoinDuringTheListingFindsItsServer) {
    list({listed("plain")}, 300);
    auto listing = std::async(std::launch::async, [&] { return run("get_server_list"); });
    EXPECT_TRUE(eventually([&] { return !internet.requests(catalog.site, "/api/servers").empty(); }));
    EXPECT_EQ(join("prepare_server_join", "plain"), json::parse(R"({"taskId":null})"));
    EXPECT_EQ(listing.get().get<Array>()->size(), 1u);
}

TEST_F(ServerJoinTest, QueuesTheModpackForTheProfileThatHoldsIt) {
    EXPECT_EQ(join("prepare_server_join", "PLAIN"),
              "Server ist nicht mehr in der Torvane-Serverliste vorhanden");
    EXPECT_EQ(join("prepare_server_join", "no-pack"),
              "Für das Server-Projekt SKY ist derzeit kein installierbares Modpack verfügbar");
    EXPECT_NE(join("prepare_server_join", "incomplete").get<std::string>(), nullptr);
    EXPECT_EQ(run("get_downloads")["tasks"], Value(Array{}));

    put_file(game_dir(create_profile("Andere")) / "torvane_pack.json", R"({"packId":"b","mods":[]})");
    const std::string holder = create_profile("Himmel");
    put_file(game_dir(holder) / "torvane_pack.json", R"({"packId":"a","mods":[]})");
    const Value task = join("prepare_server_join", "by-project")["taskId"];
    EXPECT_EQ(last_download()["id"], task);
    EXPECT_EQ(last_download()["request"], Value(Object{{"kind", "modpack"},
                                                       {"modpackId", "a"},
                                                       {"profileName", "Skyblock Server"},
                                                       {"profileId", holder}}));

    EXPECT_EQ(join("join_server", "gone"),
              "Server-Modpack wurde zum Download-Manager hinzugefügt. Bitte den Launcher "
              "aktualisieren, damit der Fortschritt angezeigt wird.");
    EXPECT_EQ(last_download()["request"]["profileId"], nullptr);
}

TEST_F(ServerJoinTest, JoinsOfOneModpackShareADownload) {
    list({listed("eu", {{"modpackId", "a"}}), listed("us", {{"modpackId", "a"}, {"name", "Skyblock US"}})});
    auto other = std::async(std::launch::async, [&] { return join("prepare_server_join", "eu"); });
    const Value task = join("prepare_server_join", "eu");
    EXPECT_EQ(other.get(), task);
    EXPECT_EQ(join("prepare_server_join", "us"), task);
    EXPECT_EQ(run("get_downloads")["tasks"].get<Array>()->size(), 1u);

    const std::string holder = create_profile("Himmel"), gone = "gone";
    const std::tuple<const char*, bool, Value, Value, bool> cases[] = {
        // its status, whether a profile holds the pack, the download's profile, the one that it fills, shared
        {"active", false, nullptr, nullptr, true},    {"active", true, nullptr, holder, true},
        {"active", true, nullptr, nullptr, false},    {"active", false, gone, nullptr, false},
        {"scheduled", false, nullptr, nullptr, true}, {"failed", false, nullptr, nullptr, true},
        {"failed", true, holder, nullptr, true},      {"completed", false, nullptr, nullptr, false},
    };
    for (const auto& [status, is_held, wanted, filled, is_shared] : cases) {
        quit();
        const Object request{{"kind", "modpack"}, {"modpackId", "a"}, {"profileId", wanted}};
        const Object stored{{"id", "old"},        {"status", status},         {"label", ""},
                            {"progress", 0},      {"detail", "error"},        {"createdAt", 1},
                            {"request", request}, {"targetProfileId", filled}};
        put_file(data_dir / "downloads.json", json::write_compact_json(Array{stored}));
        const std::filesystem::path state = game_dir(holder) / "torvane_pack.json";
        std::filesystem::remove(state);
        if (is_held) put_file(state, R"({"packId":"a","mods":[]})");
        EXPECT_EQ(join("prepare_server_join", "eu").text_at("taskId") == "old", is_shared) << status;
        EXPECT_EQ(last_download().text_at("status"), "queued") << status;
    }
}

TEST_F(ServerJoinTest, StartsOnlyWhatADownloadHasMadeReady) {
    Array tasks;
    const auto task = [&](const char* id, const char* status, Object more = {}) {
        more.insert({{"id", id},
                     {"status", status},
                     {"label", ""},
                     {"progress", 0},
                     {"detail", ""},
                     {"createdAt", 1},
                     {"request", Object{{"kind", "modpack"}, {"modpackId", "a"}}}});
        tasks.push_back(more);
    };
    const std::string made = create_profile("Himmel");
    create_profile("Insel");
    quit();
    task("waits", "queued", {{"targetProfileId", made}});
    task("java", "completed", {{"request", Object{{"kind", "java"}, {"majorVersion", 21}}}});
    task("failed", "failed", {{"error", "Kein Platz"}});
    task("silent", "failed");
    task("aimless", "completed");
    task("deleted", "completed", {{"targetProfileId", "gone"}});
    task("ready", "completed", {{"targetProfileId", made}});
    put_file(data_dir / "downloads.json", json::write_compact_json(tasks));

    const std::pair<const char*, const char*> cases[] = {
        {"unknown", "Server-Modpack-Download nicht gefunden"},
        {"waits", "Das Server-Modpack wird noch heruntergeladen"},
        {"java", "Der angegebene Download gehört nicht zu einem Modpack"},
        {"failed", "Kein Platz"},
        {"silent", "Der Modpack-Download ist fehlgeschlagen"},
        {"aimless", "Der Modpack-Download enthält kein Zielprofil"},
        {"deleted", "Profil 'gone' nicht gefunden"},
    };
    for (const auto& [id, error] : cases) EXPECT_EQ(join("launch_prepared_server_join", "sky", id), error);

    EXPECT_EQ(join("join_server", "plain").text_at("profileName"), "Insel");
    wait_for("|plain:25565");
    EXPECT_EQ(join("launch_prepared_server_join", "sky", "ready").text_at("profileName"), "Himmel");
    wait_for("|sky:25565");
    wait_for("Minecraft wird vorbereitet…");
    EXPECT_EQ(run("get_profiles").get<Array>()->at(1), Value(made)) << "it is selected";
}
