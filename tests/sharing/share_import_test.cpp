/*
 * Exercises the import of a shared profile against a pretended server. A test gives shares a
 * manifest, which is the preview, and the bytes of an archive, and then imports by code and
 * digest. A good share becomes a new profile, while a refusal must leave both the profile list and
 * the profiles folder as they were. Bad shares are made by letting archive and manifest disagree,
 * by patching the archive's bytes, or by meddling with the server's answer during the download.
 */
#include "sharing/sharing_fixture.h"

#include "app/launcher.h"
#include "core/archive/archive.h"

#include <sys/stat.h>

#include <cstring>

namespace {

using Entries = std::vector<std::pair<std::string, std::string>>;

// Size and digest are taken from the content, so a case goes wrong just where its archive departs
// from the manifest.
json::Value listed(const std::string& path, const std::string& category, const std::string& content) {
    return json::Object{{"path", path},
                        {"category", category},
                        {"sizeBytes", content.size()},
                        {"sha256", sha256_hex(content)}};
}

json::Value manifest_of(const json::Array& files, const std::string& name = "Insel") {
    return json::Object{{"format", "torvane-profile-share"},
                        {"schemaVersion", 1},
                        {"profile", json::Object{{"name", name},
                                                 {"version", "1.20.1"},
                                                 {"loader", "forge"},
                                                 {"loaderVersion", "47.2.0"}}},
                        {"files", files}};
}

/// Sets four bytes in what the archive's directory says of its last entry.
std::string with_last_entry(std::string archive, std::size_t offset, std::uint32_t value) {
    // PK\1\2 opens an entry of the archive's central directory, so the last match belongs to the
    // last entry. The archive is passed by value, which keeps the caller's bytes whole.
    std::memcpy(&archive[archive.rfind("PK\1\2") + offset], &value, sizeof value);
    return archive;
}
// Offsets from that signature to the uncompressed size and the external attributes, whose upper 16
// bits hold the Unix file mode.
constexpr std::size_t unpacked_size = 24, attributes = 38;

class ShareImportTest : public SharingTest {
protected:
    ShareImportTest() { sign_in_anna(); }

    // Each call writes over made.zip. finish must come before the reading, as it completes the
    // archive with its directory.
    std::string zip(const Entries& entries) {
        ZipWriter writer(folder / "made.zip");
        for (const auto& [name, content] : entries) writer.add_bytes(name, content);
        writer.finish();
        return read_file(folder / "made.zip");
    }
    json::Value import(const json::Value& share, const std::string& name = " Geschenk") {
        return call("social_import_profile_share", {{"operationId", operation_id},
                                                    {"code", to_lower_ascii(share.text_at("code"))},
                                                    {"expectedSha256", share.text_at("archiveSha256")},
                                                    {"name", name}});
    }
    // Looks at the folder as well as the list, since a half-made profile could lie on disk without
    // being listed. Given an error code, the iterator is simply empty if the folder is missing,
    // instead of throwing.
    void expect_refusal(const json::Value& share, const std::string& text,
                        const std::string& name = "Geschenk") {
        const json::Value before = run("get_profiles");
        EXPECT_EQ(import(share, name), text);
        EXPECT_EQ(run("get_profiles"), before) << text;
        for (std::error_code none; const auto& entry : fs::directory_iterator(data_dir / "profiles", none)) {
            EXPECT_EQ(entry.path().filename(), profile) << text;
        }
    }

    // head is built from manifest and sound from head, so the three must stay in this order.
    const json::Value manifest = manifest_of({listed("mods/x.jar", "mods", "mod")});
    const std::pair<std::string, std::string> head{"manifest.json", json::write_compact_json(manifest)};
    const std::string sound = zip({head, {"files/mods/x.jar", "mod"}});
};

TEST_F(ShareImportTest, MakesAProfileOfWhatPassesTheChecks) {
    const std::string options = "lastServer:theirs\nfov:1";
    // prepare would refuse config/auth.json and the hs_err log by their names; the import takes
    // them.
    const json::Value foreign = manifest_of(
        {listed("options.txt", "options", options), listed("mods/x.jar", "mods", "mod"),
         listed("config/auth.json", "configs", "{}"),
         listed("config/old.cfg", "configs", "S:rcon.password=x"), listed("hs_err_pid1.log", "files", "")});
    // The files come in another order than in the manifest, which is itself indented and last:
    // neither order nor layout may matter.
    const json::Value share = shares.add(foreign, zip({{"files/mods/x.jar", "mod"},
                                                       {"files/options.txt", options},
                                                       {"files/config/auth.json", "{}"},
                                                       {"files/config/old.cfg", "S:rcon.password=x"},
                                                       {"files/hs_err_pid1.log", ""},
                                                       {"manifest.json", json::write_pretty_json(foreign)}}));
    const json::Value made = import(share);
    EXPECT_EQ(made.text_at("name") + "|" + made.text_at("version") + "|" + made.text_at("loader") + "|" +
                  made.text_at("loaderVersion"),
              " Geschenk|1.20.1|forge|47.2.0");
    // The reply is a pair: the profiles, with the new one last, and the ID of the selected one.
    const json::Array all = *run("get_profiles").get<json::Array>();
    EXPECT_EQ(all[0].get<json::Array>()->back(), made);
    EXPECT_EQ(all[1], profile) << "the selection stays";

    const fs::path imported = game_dir(made.text_at("id"));
    // Starts one folder above the game folder, so anything else left in the profile would show
    // too.
    EXPECT_EQ(files_below(imported.parent_path()),
              (std::vector<std::string>{".minecraft/config/auth.json", ".minecraft/config/old.cfg",
                                        ".minecraft/hs_err_pid1.log", ".minecraft/mods/x.jar",
                                        ".minecraft/options.txt"}));
    EXPECT_EQ(read_file(imported / "mods/x.jar"), "mod");
    // The lastServer line is dropped on import as well, and the missing line end is added.
    EXPECT_EQ(read_file(imported / "options.txt"), "fov:1\n");
    // Unlike in the preparing phase, the numbers here are bytes, and the last event reaches the
    // full archive size.
    const json::Value size = *share.find("archiveSizeBytes");
    EXPECT_EQ(heard("profile-share-progress").back(), json::Value(json::Object{{"operationId", operation_id},
                                                                               {"phase", "Herunterladen"},
                                                                               {"completedBytes", size},
                                                                               {"totalBytes", size}}));
}

TEST_F(ShareImportTest, SharedOutfitsJoinTheUsersOwn) {
    const std::string path = ".torvane/cosmetic-outfits.json";
    const auto outfits = [](const std::vector<std::string>& names, const std::string& hat) {
        json::Array all;
        for (const std::string& name : names)
            all.push_back(json::Object{{"name", name}, {"slots", json::Object{{"HAT", hat}}}});
        return json::write_compact_json(json::Object{{"version", 1}, {"outfits", all}});
    };
    const std::string shared = outfits({"both", "Theirs", "Too many"}, "torvane:theirs");
    const json::Value manifest_with_outfits = manifest_of({listed(path, "outfits", shared)});
    const json::Value share = shares.add(
        manifest_with_outfits,
        zip({{"manifest.json", json::write_compact_json(manifest_with_outfits)}, {"files/" + path, shared}}));
    // Both and own 10 to own 31 make 23 outfits, which leaves one place up to 24. The shared both
    // is skipped, as names are compared without regard to case, Theirs takes the place, and Too
    // many is dropped.
    std::vector<std::string> own = {"Both"};
    for (int number = 10; number < 32; ++number) own.push_back("own " + std::to_string(number));
    const fs::path file = data_dir / "minecraft" / path;
    put_file(file, outfits(own, "torvane:own"));

    const json::Value made = import(share);
    // The outfits went to the common file, so the new profile has no file of its own.
    EXPECT_EQ(files_below(game_dir(made.text_at("id"))), std::vector<std::string>());
    const json::Value kept = json::parse(read_file(file));
    const json::Array& all = *kept.find("outfits")->get<json::Array>();
    ASSERT_EQ(all.size(), 24u);
    EXPECT_EQ(all.front().text_at("name") + all.front().text_at({"slots", "HAT"}), "Bothtorvane:own");
    EXPECT_EQ(all.back().text_at("name") + all.back().text_at({"slots", "HAT"}), "Theirstorvane:theirs");

    // A file of his own that can't be read is no reason to fail, or to put another in its place.
    put_file(file, "damaged");
    EXPECT_NE(import(share).text_at("id"), "");
    EXPECT_EQ(read_file(file), "damaged");
}

TEST_F(ShareImportTest, RefusesAnArchiveThatIsNotItsPreview) {
    const std::string wrong_count = "Archiv enthält fehlende/unerwartete Dateien";
    // The manifest calls for two entries, itself and one jar. The cases after the first two keep
    // that count and so reach the later checks. bad and Falle are as long as mod and Insel, so
    // content must be compared, not size. The last two archives understate what they unpack to, 2
    // for the 3 bytes of mod and 3 for 64 MiB and one byte, so the declared size can't be relied
    // on.
    const std::pair<std::string, std::string> cases[] = {
        {zip({head}), wrong_count},
        {zip({head, {"files/mods/x.jar", "mod"}, {"files/mods/y.jar", "mod"}}), wrong_count},
        {zip({head, {"files/../../../../x.jar", "mod"}}), "Unsicherer relativer Pfad"},
        {zip({head, {"MANIFEST.json", head.second}}), "Ungültiger Archiveintrag"},
        {with_last_entry(sound, attributes, (S_IFLNK | 0777u) << 16), "Ungültiger Archiveintrag"},
        {zip({head, {"mods/x.jar", "mod"}}), "Unerwarteter Archiveintrag"},
        {zip({head, {"files/mods/y.jar", "mod"}}), "Datei fehlt im Manifest"},
        {zip({head, {"files/mods/x.jar", "bad"}}), "Dateiprüfsumme stimmt nicht"},
        {zip({head, {"files/mods/x.jar", "mod and more"}}), "Dateiprüfsumme stimmt nicht"},
        {zip({{head.first, replace_all(head.second, "Insel", "Falle")}, {"files/mods/x.jar", "mod"}}),
         "Archiv stimmt nicht mit der bestätigten Vorschau überein"},
        {with_last_entry(sound, unpacked_size, (64 << 20) + 1), "Entpackte Datei zu groß"},
        {with_last_entry(sound, unpacked_size, 2), "Entpacktes Archiv zu groß"},
        {with_last_entry(zip({head, {"files/mods/x.jar", std::string((64 << 20) + 1, 'm')}}), unpacked_size,
                         3),
         "Entpacktes Archiv zu groß"},
    };
    // Each archive is offered under the same preview, so what differs between the cases is the
    // archive.
    for (const auto& [archive, text] : cases) expect_refusal(shares.add(manifest, archive), text);

    const std::string secret = R"({"cookie":1})";
    const json::Value with_secret = manifest_of({listed("config/a.json", "configs", secret)});
    expect_refusal(shares.add(with_secret, zip({{head.first, json::write_compact_json(with_secret)},
                                                {"files/config/a.json", secret}})),
                   "Nicht übertragbares Feld: cookie");
}

TEST_F(ShareImportTest, RefusesSettingsThatIndentingWouldBlowUp) {
    std::string numbers;
    for (int count = 0; count < 400'000; ++count) numbers += "0,";
    // 800,247 bytes as sent, below 1 MiB. Indented by two blanks a level, each of the 400,001
    // zeros would take a line of 245 bytes, about 98 MB in all, so the limit has to hold for the
    // indented form too.
    const std::string path = "config/torvane_core/preferences.json",
                      deep = R"({"a":)" + std::string(120, '[') + numbers + "0" + std::string(120, ']') + "}";
    const json::Value with_deep = manifest_of({listed(path, "core", deep)});
    expect_refusal(shares.add(with_deep, zip({{head.first, json::write_compact_json(with_deep)},
                                              {"files/" + path, deep}})),
                   "Konfiguration größer als 1 MiB");
}

TEST_F(ShareImportTest, FetchesNothingThatTheUserHasNotAgreedTo) {
    json::Value share = shares.add(manifest, sound);
    expect_refusal(share, "Profilname, Minecraft- oder Loader-Version ist ungültig/unvollständig", "  ");
    // Changes the test's copy alone, so the digest agreed to is no longer the one the server
    // gives.
    share["archiveSha256"] = sha256_hex("the preview");
    expect_refusal(share, "Freigabe hat sich seit der Vorschau geändert; bitte erneut prüfen");
    for (const PretendedRequest& request : share_requests()) EXPECT_FALSE(asks(request, "GET", "/content"));
}

TEST_F(ShareImportTest, LeavesNothingOfADownloadThatGoesWrong) {
    const json::Value share = shares.add(manifest, sound);
    // Sends the body in chunks of one byte without announcing its size, so the import has to count
    // what arrives. A byte too many is caught by that count, a body cut to 20 bytes by the archive
    // check.
    auto without_length = [](PretendedAnswer& answer, const std::string& body) {
        answer.headers.emplace("Transfer-Encoding", "chunked");
        answer.body.clear();
        for (const char byte : body) answer.body += std::string("1\r\n") + byte + "\r\n";
        answer.body += "0\r\n\r\n";
    };
    // The added x changes the size, while the flipped bit in byte 10 keeps it, so there the digest
    // has to tell.
    const std::pair<std::function<void(PretendedAnswer&)>, std::string> cases[] = {
        {[](PretendedAnswer& answer) { answer.body += 'x'; }, "Falsche Archivgröße"},
        {[](PretendedAnswer& answer) { answer.body[10] ^= 1; }, "Archivprüfung fehlgeschlagen"},
        {[&](PretendedAnswer& answer) { without_length(answer, sound + 'x'); },
         "Download überschreitet die bestätigte Größe"},
        {[&](PretendedAnswer& answer) { without_length(answer, sound.substr(0, 20)); },
         "Archivprüfung fehlgeschlagen"},
        {[&](PretendedAnswer& answer) {
             // The answer would take 100 seconds, so the cancel must break off the wait instead of
             // being noticed after it.
             answer.delay_milliseconds = 100'000;
             cancel();
         },
         "Vorgang abgebrochen"},
    };
    for (const auto& one : cases) {
        shares.meddle([change = one.first](const PretendedRequest& request, PretendedAnswer& answer) {
            if (asks(request, "GET", "/content")) change(answer);
        });
        expect_refusal(share, one.second);
    }

    // Plain answers again, so the change of account is what ends the import. It happens inside a
    // progress event, while the transfer is under way.
    shares.meddle({});
    const auto listening = launcher().events().listen(
        "profile-share-progress", [&](const Event&) { sign_in_with_maker(torvane, "ben"); });
    expect_refusal(share, "Anmeldung wurde geändert; Profiltransfer beendet");
}

} // namespace
