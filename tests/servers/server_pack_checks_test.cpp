#include "servers/pack/server_pack_checks.h"

#include "stand_ins/error_of.h"

#include <gtest/gtest.h>

using namespace servers;

namespace {

PackFile file_at(const std::string& path, std::uint64_t size = 0) {
    return {path, "", std::string(40, 'A'), size, "https://cdn.modrinth.com/data/a"};
}

} // namespace

TEST(ServerPackChecks, APackWritesToFewPlaces) {
    std::string deepest = "config";
    for (int i = 0; i < 31; ++i) deepest += "/a";
    const std::string longest =
        "data/" + std::string(200, 'a') + "/" + std::string(200, 'b') + "/" + std::string(93, 'c');
    for (const std::string& target : std::vector<std::string>{
             "options.txt", "config/a.json", "config/.hidden", "config/a.sh/run", "data/com10",
             "config/ü ö.toml", "mods/my mod (1.2)+fix_2.jar", "mods/console.jar",
             "mods/" + std::string(176, 'a') + ".jar", deepest, longest}) {
        EXPECT_TRUE(is_allowed_pack_path(target)) << target;
    }
    for (const std::string& target : std::vector<std::string>{"",
                                                              "mods",
                                                              "config",
                                                              "config/",
                                                              "/config/a",
                                                              "Mods/a.jar",
                                                              "saves/a",
                                                              ".torvane/session.json",
                                                              "config/../options.txt",
                                                              "config/./a",
                                                              "config//a",
                                                              "config/a.",
                                                              "config/a ",
                                                              "config/c:a",
                                                              "config/a\\b",
                                                              "config/a\u0085",
                                                              std::string("config/a\0b", 10),
                                                              "data/Nul.json",
                                                              "kubejs/run.SH",
                                                              "config/a.so",
                                                              "mods/sub/a.jar",
                                                              "mods/a.JAR",
                                                              "mods/a.txt",
                                                              "mods/.x.jar",
                                                              "mods/a:b.jar",
                                                              "mods/a\\b.jar",
                                                              "mods/a\nb.jar",
                                                              "mods/\xff.jar",
                                                              "mods/nul.extra.jar",
                                                              "mods/" + std::string(177, 'a') + ".jar",
                                                              deepest + "/a",
                                                              longest + "c"}) {
        EXPECT_FALSE(is_allowed_pack_path(target)) << target;
    }
}

TEST(ServerPackChecks, APackFetchesFromFewHosts) {
    const std::string refused = "Nicht freigegebene Downloadadresse im Homepage-Pack";
    for (const std::string url : {"https://cdn.modrinth.com/a?b=c", "HTTPS://CDN.Modrinth.com:443/a",
                                  "https://edge.forgecdn.net/files/1/2/my mod.jar",
                                  "https://mediafilez.forgecdn.net/a", "https://content.torvane.example/a"}) {
        EXPECT_EQ(error_of([&] { EXPECT_EQ(resolve_client_pack_download_url(url), url); }), "") << url;
    }
    EXPECT_EQ(resolve_client_pack_download_url("/uploads/a.jar"), "https://torvane.example/uploads/a.jar");
    for (const std::string url :
         {"http://cdn.modrinth.com/a", "https://cdn.modrinth.com:8443/a", "https://cdn.modrinth.com./a",
          "https://cdn.modrinth.com/a#", "https://me@cdn.modrinth.com/a",
          "https://:secret@cdn.modrinth.com/a", "https://cdn.modrinth.com@evil.example/a",
          "https://cdn.modrinth.com.evil.example/a", "https://www.torvane.example/a", "https://127.0.0.1/a",
          "file:///etc/passwd", "uploads/a.jar", "cdn.modrinth.com/a", ""}) {
        EXPECT_EQ(error_of([&] { resolve_client_pack_download_url(url); }), refused) << url;
    }
}

TEST(ServerPackChecks, SaysWhatIsWrongWithAManifest) {
    const std::string not_ours = "Ungültige Server-Pack-Zuordnung.";
    const auto about = [](const std::string& file, const std::string& reason) {
        return "Prüfschritt: Homepage-Dateikatalog\nDatei: " + file + "\nGrund: " + reason;
    };
    const auto checksum = [&](const std::string& got) {
        return about("mods/A.jar",
                     "Ungültige Prüfsumme. Benötigt: SHA-1 (40), SHA-256 (64) oder SHA-512 (128 "
                     "Hex-Zeichen). Erhalten: " +
                         got);
    };
    const auto host = [&](const std::string& name) {
        return about("mods/A.jar", "Downloadadresse ist nicht freigegeben. Host: " + name +
                                       ". Benötigt: HTTPS auf einem freigegebenen Pack-/Mod-Host.");
    };
    const auto add_files = [](Manifest& m, int count, std::uint64_t size) {
        for (int i = 0; i < count; ++i)
            m.files.push_back(file_at("data/" + std::to_string(m.files.size()), size));
    };
    std::string umlauts;
    for (int i = 0; i < 200; ++i) umlauts += "ü";
    const std::pair<std::function<void(Manifest&)>, std::string> cases[] = {
        {[](Manifest&) {}, ""},
        {[](Manifest& m) { m.schemaVersion = 2; }, not_ours},
        {[](Manifest& m) { m.revision = "1.2"; }, not_ours},
        {[](Manifest& m) { m.clientPackId = "../a"; }, not_ours},
        {[](Manifest& m) { m.address = "other"; }, not_ours},
        {[](Manifest& m) { m.port = 1; }, not_ours},
        {[](Manifest& m) { m.loader = "Fabric"; }, not_ours},
        {[](Manifest& m) { m.minecraftVersion = ""; }, not_ours},
        {[&](Manifest& m) { add_files(m, 16384, 0); }, "Server-Pack enthält zu viele Dateien."},
        {[&](Manifest& m) { add_files(m, 16, 128 << 20); }, ""},
        {[&](Manifest& m) { add_files(m, 16, 128 << 20), add_files(m, 1, 1); }, "Pack überschreitet 2 GiB."},
        {[](Manifest& m) { m.files.push_back(file_at("mods/a.jar")); },
         about("mods/a.jar", "Derselbe Zielpfad ist mehrfach im Clientpack eingetragen.")},
        {[](Manifest& m) { m.files.push_back(m.files[0]), m.files[1].hash.pop_back(); },
         checksum("39 Zeichen; gültiges Hex: true.")},
        {[](Manifest& m) { m.files[0].hash[7] = 'g'; }, checksum("40 Zeichen; gültiges Hex: false.")},
        {[](Manifest& m) { m.files[0].size = 134217729; },
         about("mods/A.jar", "Dateigröße 134217729 Bytes überschreitet die erlaubten 134217728 Bytes.")},
        {[](Manifest& m) { m.files[0].url = "http://cdn.modrinth.com/a"; }, host("cdn.modrinth.com")},
        {[](Manifest& m) { m.files[0].url = "no address"; }, host("ungültige Adresse")},
        {[&](Manifest& m) { m.files[0].path = "\n" + umlauts; },
         about(umlauts.substr(0, 360), "Zielpfad wird vom Datei-Installer abgelehnt: \n" + umlauts)},
    };
    for (const auto& [change, error] : cases) {
        auto manifest = json::read_record_text<Manifest>(
            R"({"schemaVersion":1,"serverId":"s","projectId":"p","address":"MyServer","port":25565,"revision":"r",
                "clientPackId":"c","minecraftVersion":"1.20.4","loader":"fabric","loaderVersion":"",
                "launcherRequired":false})");
        manifest.files = {file_at("mods/A.jar")};
        change(manifest);
        EXPECT_EQ(error_of([&] { check_server_pack_manifest(manifest, "myserver", 25565); }), error);
    }
}
