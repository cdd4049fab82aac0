// A pack as one file, and archives that are not what they should be.
#include "packs/pack_fixture.h"

namespace fs = std::filesystem;

namespace {

using Entries = std::vector<std::pair<std::string, std::string>>;

// Drives export, preview and import of a pack as one zip file, and checks which archives are
// refused, with what message, and what is left on disk. Most tests build a zip by hand from
// manifest, entry and options_entry, write it to the shared archive path and read it back through
// the commands; the export tests go the other way. Refusals are compared by their exact text.
// Because the path is shared, a test that wants an export to succeed, or to fail for another
// reason, first has to remove what lies there.
class PackArchiveTest : public PackTest {
protected:
    const fs::path archive = folder / "pack.zip";

    // An error comes back as text just as the written path does, so a test can compare the one
    // result with either. The flag is the consent to pass on bundled files.
    std::string export_pack(bool allowed = true) {
        return say("export_sync_archive", {{"path", archive.string()}, {"allowBundledFiles", allowed}});
    }
    Value import(const std::string& name = "Kopie") {
        return call("import_sync_archive", {{"path", archive.string()}, {"name", name}});
    }

    // Without arguments this is the manifest of an empty pack, which a refusal case then spoils in
    // one place. The word sync occurs in it just once, in the format, and the replacement among
    // the cases relies on that.
    static std::string manifest(const Array& mods = {}, const Array& entries = {}) {
        return json::write_compact_json(
            Object{{"format", "torvane-sync-pack"},
                   {"schemaVersion", 1},
                   {"pack", Object{{"gameVersion", ""}, {"loader", ""}, {"mods", mods}}},
                   {"data", Object{{"schemaVersion", 1}, {"entries", entries}}}});
    }
    // Size and hash are computed from the content passed in, so the entry is right for those
    // bytes. A mismatch is made by storing other bytes, or none, under files/.
    static Value options_entry(const std::string& content) {
        return Object{{"path", "options.txt"},
                      {"category", "options"},
                      {"size", content.size()},
                      {"hash", sha256_hex(content)},
                      {"gameVersion", "1.20.4"},
                      {"loader", "fabric"},
                      {"origin", ""},
                      {"strategy", "replace"}};
    }
    // Key and source are separate arguments so that a case can make them disagree, as modrinth:a
    // with curseforge.
    static Value entry(const std::string& key, const std::string& source, Object more = {}) {
        more.insert({{"key", key}, {"source", source}, {"name", "a"}});
        return more;
    }

    // Preview and import have to refuse with the same text, and neither may alter a byte below
    // data_dir. The snapshot is taken after the caller has written its archive, so it judges these
    // two commands alone.
    void expect_refused(const std::string& text) {
        const Files before = contents_below(data_dir);
        EXPECT_EQ(call("preview_sync_archive", {{"path", archive.string()}}), text);
        EXPECT_EQ(import(), text);
        EXPECT_TRUE(contents_below(data_dir) == before) << text;
    }
};

TEST_F(PackArchiveTest, AnImportKeepsOnlyTheCleanForm) {
    const std::string given = "lastServer:home\nfov:1\n", clean = "fov:1\n";
    put_file(archive, zip_of({{"files/" + sha256_hex(given), given},
                              {"manifest.json",
                               manifest({entry("modrinth:a", "modrinth")}, {options_entry(given)})}}));
    // The size shown is 6 and not the 22 of the manifest, so the preview already counts the
    // cleaned form.
    EXPECT_EQ(
        call("preview_sync_archive", {{"path", archive.string()}}),
        "1 Projekteinträge, 1 eigene Dateien. Neues unabhängiges Pack; keine Profile werden verändert.\n"
        "options.txt · options · 6 Bytes · 1.20.4 / fabric");
    // A name of one space counts as no name, and the refusal must leave no file below
    // prepared-packs.
    EXPECT_EQ(import(" "), "Bitte einen Namen für das Sync-Pack angeben.");
    EXPECT_EQ(files_below(data_dir / "prepared-packs"), Names{});

    const std::string id = import().text_at("id");
    // The file is stored under the hash of its cleaned bytes, not under the name it had in the
    // archive. The entry checked next must carry that same new hash, or it would point to nothing.
    EXPECT_EQ(contents_below(data_dir / "prepared-packs" / id / "files"),
              (Files{{sha256_hex(clean), clean}}));
    EXPECT_EQ(each(*run("get_pack_data", {{"packId", id}}).find("entries"), "hash"),
              Names{sha256_hex(clean)});
}

TEST_F(PackArchiveTest, WhatDoesNotBelongTogetherIsRefused) {
    const std::string name = "manifest.json", hash = sha256_hex("a"), file = "files/" + hash;
    const Value local =
        entry("local:a.toml", "local", {{"contentType", "config"}, {"filename", "a.toml"}, {"hash", hash}});
    const Value old = entry("url:a", "legacy", {{"legacy", entry("url:a", "url")}});
    Entries many;
    // None of these is a manifest, yet the expected message is about their number, so the count is
    // judged first.
    for (int number = 0; number < 8194; ++number) many.emplace_back(std::to_string(number), "");
    // The letters a and b are both one byte long, so a wrong file can be told only by its
    // checksum, not by its size. The oversized manifest has 8388609 bytes, one more than 8 MiB.
    const std::pair<Entries, std::string> cases[] = {
        {many, "Zu viele Archiveinträge"},
        {{{name, manifest()}, {"../a", ""}}, "Unsicherer relativer Pfad"},
        {{{name, manifest()}, {"files/", ""}}, "Unsicherer relativer Pfad"},
        {{{name, manifest()}, {name, manifest()}}, "Verknüpfung oder doppelter Archiveintrag"},
        {{{name, std::string((8 << 20) + 1, ' ')}}, "Archiveintrag zu groß"},
        {{{file, "a"}}, "manifest.json fehlt"},
        {{{name, manifest().replace(manifest().find("sync"), 4, "mods")}},
         "Nicht unterstütztes Archivformat"},
        {{{name, manifest({}, {options_entry("a")})}}, "Packdatei fehlt"},
        {{{name, manifest({}, {options_entry("a")})}, {file, "b"}}, "Dateiprüfsumme stimmt nicht"},
        {{{name, manifest({local})}}, "Konfiguration fehlt"},
        {{{name, manifest({local})}, {file, "b"}}, "Falsche Prüfsumme"},
        {{{name, manifest({entry("a", "modrinth")})}}, "Projekt-ID fehlt"},
        {{{name, manifest({entry("modrinth:a", "curseforge")})}}, "Ungültige Projektreferenz"},
        {{{name, manifest({old})}},
         "Dieses Pack enthaelt eine alte direkte Modreferenz. Bitte vor dem Export als eigene Datei oder "
         "Katalogprojekt hinzufuegen."},
        {{{name, manifest()}, {file, "a"}}, "Nicht referenzierte Archivdatei"},
    };
    for (const auto& [entries, text] : cases) {
        put_file(archive, zip_of(entries));
        expect_refused(text);
    }
}

TEST_F(PackArchiveTest, ACrashLogFromAnOlderVersionIsReadButNotExportedAgain) {
    // Size and hash still fit the content; only path and category change, so the entry is
    // otherwise in order.
    Object crash_log = *options_entry("a").get<Object>();
    crash_log["path"] = "hs_err_pid1.log";
    crash_log["category"] = "files";
    put_file(archive,
             zip_of({{"files/" + sha256_hex("a"), "a"}, {"manifest.json", manifest({}, {crash_log})}}));
    const std::string id = import().text_at("id");
    EXPECT_EQ(each(*run("get_pack_data", {{"packId", id}}).find("entries"), "path"),
              Names{"hs_err_pid1.log"});
    // An export refuses a path that is already taken, and that error could hide the one expected
    // below.
    fs::remove(archive);
    // export_pack names no pack, so the imported one is passed by its id. Its content is a single
    // letter, so it is the name that gets it refused.
    EXPECT_EQ(call("export_sync_archive",
                   {{"packId", id}, {"path", archive.string()}, {"allowBundledFiles", true}}),
              "hs_err_pid1.log: Sitzungs- oder Zugangsdaten werden nicht übertragen");
}

TEST_F(PackArchiveTest, TheDirectoryOfAnArchiveIsNotBelieved) {
    // In an entry of the directory: the system that made it at 5, its size at 24, its mode at 40.
    const auto patched = [&](const std::string& content, const std::map<std::size_t, std::string>& patches) {
        std::string bytes = zip_of({{"manifest.json", content}});
        // The zip has one entry and its directory comes after the data, so the last signature
        // starts the record to patch. The offsets count from there.
        const std::size_t entry = bytes.rfind("PK\x01\x02");
        for (const auto& [offset, patch] : patches) bytes.replace(entry + offset, patch.size(), patch);
        put_file(archive, bytes);
    };
    // System 3 is Unix, and the bytes ff a1 read as little-endian 0xa1ff, octal 120777: the mode
    // of a symbolic link. The manifest itself is valid.
    patched(manifest(), {{5, "\x03"}, {40, "\xff\xa1"}});
    expect_refused("Verknüpfung oder doppelter Archiveintrag");
    // The directory claims 100 bytes (0x64) for 9 MiB of spaces, so the limit has to hold while
    // the data is read. The explicit length 4 keeps the zero bytes, which would otherwise end the
    // string.
    patched(std::string(9 << 20, ' '), {{24, std::string("\x64\0\0\0", 4)}});
    expect_refused("Archiv überschreitet das Größenlimit");
}

TEST_F(PackArchiveTest, AnExportReplacesNothingAndLeavesNothingThatCouldNotBeImported) {
    add_data("servers.dat", "servers", "keep");
    EXPECT_EQ(export_pack(false), "Weitergabe der eigenen Dateien muss bestätigt werden");
    put_file(archive, "mine");
    // Error 17 is the system's answer when a file to be newly created already exists; the next
    // line shows that the old content was not truncated.
    EXPECT_EQ(export_pack(), "File exists (os error 17)");
    EXPECT_EQ(read_file(archive), "mine");
    fs::remove(archive);

    add_template("torvane_tools-client.toml", "api_key = 1");
    EXPECT_EQ(export_pack(), "Nicht übertragbares Feld: api_key");
    // With the template still in the pack, its field would be reported again instead of the damage
    // made next.
    prepare("remove_prepared_mod", {{"key", "local:torvane_tools-client.toml"}});
    // SERVERS is as long as servers, so the size still fits and just the hash gives the change
    // away.
    put_file(pack_dir / "files" / sha256_hex("servers"), "SERVERS");
    EXPECT_EQ(export_pack(), "Pack zu groß oder beschädigt");

    prepare("update_pack_data", {{"path", "servers.dat"}});
    // The version alone fills 8 MiB, so a manifest that holds it is larger than an import accepts.
    prepare("configure_prepared_pack", {{"gameVersion", std::string(8 << 20, '1')}, {"loader", ""}});
    EXPECT_EQ(export_pack(), "Pack zu groß oder beschädigt");
    EXPECT_FALSE(fs::exists(archive));
}

TEST_F(PackArchiveTest, TheFoldersOfAFileAndOfAnExportMayBeLinks) {
    put_file(folder / "larger disk/a.toml", "a");
    fs::create_directory_symlink(folder / "larger disk", folder / "Downloads");
    // new.zip does not exist, so an export that followed this link would create it.
    fs::create_symlink("new.zip", folder / "larger disk/link.zip");
    prepare("add_pack_file", {{"file", (folder / "Downloads/a.toml").string()},
                              {"target", "config/a.toml"},
                              {"gameVersion", ""},
                              {"loader", ""}});
    const auto export_to = [&](const fs::path& file) {
        return say("export_sync_archive", {{"path", file.string()}, {"allowBundledFiles", true}});
    };
    EXPECT_EQ(export_to(folder / "Downloads/link.zip"),
              "Verknüpfter Pfad wird nicht verändert: " + (folder / "Downloads/link.zip").string());
    // A linked folder on the way is accepted, and the answer is the path as given, not the
    // resolved one.
    EXPECT_EQ(export_to(folder / "Downloads/pack.zip"), (folder / "Downloads/pack.zip").string());
    EXPECT_EQ(files_below(folder / "larger disk"), (Names{"a.toml", "link.zip", "pack.zip"}));
}

} // namespace
