/*
 * Publishes one loader version on the pretended hosts, in one of two ways. Fabric and Quilt get a
 * version list, a finished record and a library in a repository. Forge and NeoForge get a version
 * list and an installer jar that carries the record and its libraries inside. Both ways start from
 * the same bare record, which inherits from the pretended game's version, and give a record back
 * for the test to compare.
 */
#include "stand_ins/pretended_loaders.h"

#include "core/archive/archive.h"
#include "core/files/files.h"
#include "stand_ins/pretended_game.h"
#include "stand_ins/temporary_folder.h"
#include "versions/libraries.h"

namespace {

/// A loader's record without its libraries.
json::Value record_of(const PretendedMinecraft& minecraft, ModLoader loader, const std::string& id) {
    json::Value record;
    record["id"] = id;
    record["inheritsFrom"] = minecraft.version;
    record["mainClass"] = "PretendedLoader";
    record["arguments"]["jvm"] = json::Array{"-Dloader=" + std::string(loader_name(loader))};
    return record;
}

/// A file in a repository, with its digest beside it.
void serve_in_repository(PretendedMinecraft& minecraft, const std::string& host, const std::string& path,
                         std::string content) {
    // The digest is the one that serve() gives for the file, so the two agree.
    const json::Object file = minecraft.serve(host, path, std::move(content));
    minecraft.serve(host, path + ".sha1", *file.at("sha1").get<std::string>() + "\n");
}

/// The installer with a record, and with a library that lies nowhere on the web. It also makes a changed
/// game, of which the record doesn't tell, out of the game's own jar.
std::string installer(json::Value record, const std::string& library_name) {
    const TemporaryFolder folder;
    ZipWriter jar(folder / "installer.jar");
    // The program's own files come first, and what it is to install is added to the same jar.
    ArchiveReader program(pretended_jar("installer"));
    while (const std::optional<ArchiveEntry> entry = program.next()) {
        if (entry->kind == ArchiveEntry::Kind::file) jar.add_bytes(entry->name, program.read_all(1 << 20));
    }
    const std::string loader = read_file(pretended_jar("loader"));
    const std::string loader_path = maven_path(library_name, "").path;
    const std::string game_path = maven_path("org.example:game:changed", "").path;
    json::Value library;
    library["name"] = library_name;
    json::Value& artifact = library["downloads"]["artifact"];
    artifact["path"] = loader_path;
    // With a path and a size but no address or digest, the library can only come from
    // `files/libraries/` in this jar.
    artifact["url"] = artifact["sha1"] = "";
    artifact["size"] = loader.size();
    // Copies the library, so it has to be complete by now.
    record["libraries"] = json::Array{library};
    // `${library_directory}` goes into the record literally, for whoever starts the game to
    // replace. The changed game's path is relative to the repository's root.
    for (const std::string& argument :
         {std::string("-DlibraryDirectory=${library_directory}"), "-DchangedGame=" + game_path})
        record["arguments"]["jvm"].get<json::Array>()->emplace_back(argument);
    const std::string id = record.text_at("id");
    // What lies under `files/` has the layout of a game folder. The id `neoforge-21.1` gives
    // `files/versions/neoforge-21.1/neoforge-21.1.json`.
    jar.add_bytes("files/versions/" + id + "/" + id + ".json", json::write_compact_json(record));
    jar.add_bytes("files/libraries/" + loader_path, loader);
    // The same bytes go in twice: under `game/` at the version's path, and under
    // `files/libraries/` at the changed game's path.
    const std::string game = read_file(pretended_jar("game")), version = record.text_at("inheritsFrom");
    jar.add_bytes("game/versions/" + version + "/" + version + ".jar", game);
    jar.add_bytes("files/libraries/" + game_path, game);
    // The archive must be finished before its bytes are read back.
    jar.finish();
    return read_file(folder / "installer.jar");
}

json::Value publish_record(PretendedMinecraft& minecraft, ModLoader loader, const std::string& version) {
    const bool is_fabric = loader == ModLoader::fabric;
    const std::string service = is_fabric ? "meta.fabricmc.net" : "meta.quiltmc.org";
    // The second pair of parentheses makes a std::string first, since two literals can't be added.
    // For Fabric and game 1.21 this is `/v2/versions/loader/1.21`, where the list lies; the record
    // of loader 0.5 follows at `/0.5/profile/json`.
    const std::string folder = (is_fabric ? "/v2" : "/v3") + ("/versions/loader/" + minecraft.version);
    const std::string repository = is_fabric ? "maven.fabricmc.net" : "maven.quiltmc.org";
    const std::string name(loader_name(loader));
    json::Value library;
    library["name"] = "org.example:" + name + "-loader:" + version;
    // Only the repository's root: the rest of the address follows from the name through
    // maven_path(), which also decides below where the jar is served.
    library["url"] = "https://" + repository + "/";
    json::Value record = record_of(minecraft, loader, name + "-loader-" + version + "-" + minecraft.version);
    record["libraries"] = json::Array{library};
    minecraft.serve(service, folder, R"([{"loader":{"version":")" + version + R"(","stable":true}}])");
    minecraft.serve(service, folder + "/" + version + "/profile/json", json::write_pretty_json(record));
    serve_in_repository(minecraft, repository, "/" + maven_path(library.text_at("name"), "").path,
                        read_file(pretended_jar("loader")));
    return record;
}

json::Value publish_installer(PretendedMinecraft& minecraft, ModLoader loader, const std::string& version) {
    const bool is_forge = loader == ModLoader::forge;
    const std::string host = is_forge ? "maven.minecraftforge.net" : "maven.neoforged.net";
    const std::string folder = is_forge ? "/net/minecraftforge/forge/" : "/releases/net/neoforged/neoforge/";
    // Forge puts the game's version first: 50.1 for game 1.21 is `1.21-50.1` in the repository,
    // but `1.21-forge-50.1` as the record's id. NeoForge's version stands alone.
    const std::string full = is_forge ? minecraft.version + "-" + version : version;
    const std::string name(loader_name(loader));
    const std::string id = is_forge ? minecraft.version + "-forge-" + version : "neoforge-" + version;
    const json::Value record = record_of(minecraft, loader, id);
    minecraft.serve(host, folder + "maven-metadata.xml", "<version>" + full + "</version>");
    serve_in_repository(minecraft, host, folder + full + "/" + name + "-" + full + "-installer.jar",
                        installer(record, "org.example:" + name + ":" + full));
    // installer() worked on a copy, so this record lacks the library and the two arguments added
    // there.
    return record;
}

} // namespace

json::Value publish_loader(PretendedMinecraft& minecraft, ModLoader loader, const std::string& version) {
    const bool has_installer = loader == ModLoader::forge || loader == ModLoader::neoforge;
    return has_installer ? publish_installer(minecraft, loader, version)
                         : publish_record(minecraft, loader, version);
}
