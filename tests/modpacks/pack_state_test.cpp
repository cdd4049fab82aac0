/*
 * Pins down the texts, hashes and decisions that a game folder's pack files lead to: the catalogue
 * hash, the saved state, the message about an incomplete pack and whether a Fabric API jar counts.
 * Tests that need files write them into a temporary folder of their own, so none depends on
 * another.
 */
#include "core/archive/archive.h"
#include "core/crypto/crypto.h"
#include "modpacks/forgified_api.h"
#include "modpacks/pack_state.h"
#include "stand_ins/error_of.h"
#include "stand_ins/launcher_fixture.h"

using namespace modpacks;
namespace fs = std::filesystem;

namespace {

TEST(PackState, TheCatalogHashIsThatOfTheSortedLines) {
    content::TorvaneModpackDetail detail;
    EXPECT_EQ(compute_pack_catalog_hash(detail), sha256_hex(""));
    // Given in reverse to show the sorting, which is done for mods and files separately, as mods
    // come first. Neither ids nor addresses enter a line, a missing value leaves its field empty,
    // and the file whose path is blank goes by its name.
    detail.mods = {{"2", "url", {}, "b.jar", "https://x", {}, true},
                   {"1", "modrinth", "V", "a.jar", {}, "ff", false}};
    detail.files = {{{}, "z", "n", {}, "ee", true}, {{}, " ", "options.txt", {}, {}, false}};
    EXPECT_EQ(compute_pack_catalog_hash(detail), sha256_hex("mod\tmodrinth\tV\ta.jar\tff\n"
                                                            "mod\turl\t\tb.jar\t\n"
                                                            "file\toptions.txt\toptions.txt\t\tfalse\n"
                                                            "file\tz\tn\tee\ttrue\n"));
}

TEST(PackState, ReadsAnOldFileAndWritesAllKeys) {
    const TemporaryFolder game_dir;
    const Clock clock;
    DiagnosticLog log(game_dir, clock);
    put_file(game_dir / "torvane_pack.json", R"({"packId":"p"})");
    EXPECT_FALSE(load_torvane_pack_state(game_dir));

    // With "mods" present the file is read, even as an empty list. Saving drops the unknown
    // "other" and writes what was missing as null or an empty list.
    put_file(game_dir / "torvane_pack.json", R"({"packId":"p","mods":[],"other":1})");
    const TorvanePackState state = load_torvane_pack_state(game_dir).value();
    EXPECT_TRUE(pack_has_changed(state, {}));
    save_torvane_pack_state(game_dir, state, clock, log);
    EXPECT_EQ(read_file(game_dir / "torvane_pack.json"), R"({
  "packId": "p",
  "packVersion": null,
  "packCatalogHash": null,
  "mods": [],
  "files": []
})");
}

TEST(PackState, AServersPackLeavesWhatTheModsAreFor) {
    const TemporaryFolder game_dir;
    put_file(game_dir / "torvane_pack.json", R"({"packId":"p","mods":[],"game":"1.21.1 fabric"})");
    // The state passed in is empty, so "game" can only come from the file already in the folder.
    EXPECT_EQ(json::parse(build_torvane_pack_state_json({}, game_dir)).text_at("game"), "1.21.1 fabric");
}

TEST(PackState, NamesWhatAnIncompletePackLacks) {
    content::TorvaneModpack pack;
    pack.name = "Insel";
    pack.mcVersion = " ";
    EXPECT_EQ(
        error_of([&] { check_modpack_has_version_and_loader(pack); }),
        "Das Torvane-Modpack „Insel“ ist unvollständig angelegt: Minecraft-Version und Modloader fehlt. "
        "Bitte im Admin-Bereich ergänzen (zum Beispiel Minecraft 1.20.1 mit Forge).");
}

TEST(ForgifiedApi, CountsWhenItIsGenuineAndNotThePacksOwn) {
    const char* genuine = "[[mods]]\nmodId = \"other\"\n[[mods]]\nmodId = \"fabric_api\"";
    // "placed" is the record of what the pack itself put there. An unreadable one ("{") rules
    // nothing out, while one that lists another version of the jar does.
    const struct {
        const char *name, *entry, *metadata, *placed;
        bool counts;
    } cases[] = {
        {"Forgified-Fabric-API-1.jar", "META-INF/mods.toml", genuine, "{", true},
        {"forgified-fabric-api-1.jar", "META-INF/neoforge.mods.toml", genuine, R"({"mods/a.jar":"0"})", true},
        {"forgified-fabric-api-1.jar", "META-INF/mods.toml", genuine,
         R"({"mods/forgified-fabric-api-2.jar":"0"})", false},
        {"forgified-fabric-api-1.jar.disabled", "META-INF/mods.toml", genuine, "{}", false},
        {"forgified-fabric-api-1.jar", "META-INF/mods.toml", "mods = [1, {modId = \"x\"}]", "{}", false},
        {"forgified-fabric-api-1.jar", "META-INF/mods.toml", "[[mods", "{}", false},
    };
    for (const auto& each : cases) {
        const TemporaryFolder game_dir;
        const fs::path file = game_dir / "mods" / each.name;
        ZipWriter jar(file);
        jar.add_bytes(each.entry, each.metadata);
        jar.finish();
        put_file(game_dir / ".torvane-pack-p.json", each.placed);
        EXPECT_EQ(forgified_fabric_api_installed(game_dir, "p"), each.counts) << each.name << each.metadata;

        // The same jar behind a symbolic link isn't counted, even in the cases where it was as a
        // plain file.
        fs::rename(file, game_dir / "elsewhere");
        fs::create_symlink(game_dir / "elsewhere", file);
        EXPECT_FALSE(forgified_fabric_api_installed(game_dir, "p"));
    }
}

} // namespace
