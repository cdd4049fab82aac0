/*
 * Builds one version of the game from the bottom up: each file served yields the url, digest and
 * size that the record above it quotes. So files come first, then the asset index, the version's
 * record and the list of versions. What a test adds or changes in the records is served only once
 * publish has run after it. The functions at the end pack and serve a Java runtime and need none
 * of this state.
 */
#include "stand_ins/pretended_minecraft.h"

#include "core/crypto/crypto.h"
#include "core/text/text.h"

#include <archive.h>
#include <archive_entry.h>

PretendedMinecraft::PretendedMinecraft(PretendedInternet& internet, std::string version_id)
    : version(std::move(version_id)), internet_(internet) {
    record["id"] = version;
    record["mainClass"] = "PretendedGame";
    record["assets"] = "12";
    record["libraries"] = json::Array();
    assets_["objects"] = json::Object();
    record["downloads"]["client"] = serve(file_host, "/client.jar", "the game itself");
    publish_java(internet, 17); // which this machine may not have
}

json::Object PretendedMinecraft::serve(std::string_view host, const std::string& path, std::string content) {
    // Digest and size are taken before content is moved into the answer.
    json::Object described;
    described["url"] = "https://" + std::string(host) + path;
    described["sha1"] = digest_hex(DigestKind::sha1, content);
    described["size"] = content.size();
    internet_.answer(std::string(host), path,
                     PretendedAnswer{.body = std::move(content), .type = "application/octet-stream"});
    return described;
}

// Colons become slashes, so "org.example:sound:1.0" is served as "/org.example/sound/1.0.jar". The
// reference points into the record's own array; finish with it before adding another library.
json::Value& PretendedMinecraft::add_library(const std::string& name, std::string content) {
    const std::string path = replace_all(name, ":", "/") + ".jar";
    json::Object artifact = serve(library_host, "/" + path, std::move(content));
    artifact["path"] = path;
    json::Array& libraries = *record["libraries"].get<json::Array>();
    json::Value library;
    library["name"] = name;
    library["downloads"]["artifact"] = std::move(artifact);
    return libraries.emplace_back(std::move(library));
}

// The address follows from the content alone: a hash "ab12..." lies at "/ab/ab12...". Two names
// with equal content share one file.
std::string PretendedMinecraft::add_asset(const std::string& name, std::string content) {
    const std::string hash = digest_hex(DigestKind::sha1, content);
    json::Value& object = assets_["objects"][name];
    object["hash"] = hash;
    object["size"] = content.size();
    serve(asset_host, "/" + hash.substr(0, 2) + "/" + hash, std::move(content));
    return hash;
}

// The order matters: the record quotes the digest of the index, and the list quotes that of the
// record. Each "id" is set after its assignment, which replaces the whole object.
void PretendedMinecraft::publish() {
    record["assetIndex"] = serve(manifest_host, "/assets/12.json", json::write_compact_json(assets_));
    record["assetIndex"]["id"] = "12";

    json::Value entry = serve(manifest_host, "/" + version + ".json", json::write_compact_json(record));
    entry["id"] = version;
    entry["type"] = "release";
    entry["releaseTime"] = "2023-12-07T12:56:20+00:00";
    json::Value manifest;
    manifest["latest"]["release"] = version;
    // Parentheses make one copy of the entry; braces would list the number 1 and the entry.
    manifest["versions"] = json::Array(1, entry);
    internet_.answer(std::string(manifest_host), "/mc/game/version_manifest_v2.json",
                     PretendedAnswer{.body = json::write_compact_json(manifest)});
}

std::string pack_tar_gz(const std::vector<PackedFile>& files) {
    std::string packed;
    archive* writer = archive_write_new();
    archive_write_add_filter_gzip(writer);
    archive_write_set_format_pax_restricted(writer);
    archive_write_open(
        writer, &packed, nullptr,
        [](archive*, void* into, const void* bytes, std::size_t size) -> la_ssize_t {
            static_cast<std::string*>(into)->append(static_cast<const char*>(bytes), size);
            return static_cast<la_ssize_t>(size);
        },
        nullptr);
    for (const PackedFile& file : files) {
        archive_entry* entry = archive_entry_new();
        archive_entry_set_pathname(entry, file.name.c_str());
        archive_entry_set_filetype(entry, file.link_target.empty() ? AE_IFREG : AE_IFLNK);
        if (!file.link_target.empty()) archive_entry_set_symlink(entry, file.link_target.c_str());
        archive_entry_set_perm(entry, file.executable ? 0755 : 0644);
        // The size is part of the header, so it has to be known before the header is written.
        archive_entry_set_size(entry, static_cast<la_int64_t>(file.content.size()));
        archive_write_header(writer, entry);
        archive_write_data(writer, file.content.data(), file.content.size());
        archive_entry_free(entry);
    }
    // This also closes the archive and flushes the last of the gzip stream into packed, so it must
    // come before the return.
    archive_write_free(writer);
    return packed;
}

// With -version the test succeeds, exec is skipped and the version goes to stderr, where java
// prints it too. Otherwise exec replaces the shell, and echo isn't reached. The caller puts the
// "#!" line in front.
std::string java_program(const std::string& version, const std::string& options) {
    return "[ \"$1\" = -version ] || exec java " + options + " \"$@\"\n" + "echo 'openjdk version \"" +
           version + "\"' >&2\n";
}

std::string publish_java(PretendedInternet& internet, std::uint32_t major) {
    const std::string version = std::to_string(major), name = "jre-" + version + ".tar.gz";
    const std::string archive =
        pack_tar_gz({{"jdk/bin/java", "#!/bin/sh\n" + java_program(version + ".0.2"), true}});
    json::Value offer;
    // For major 17 this offers "jre-17.tar.gz", whose program says "17.0.2". The checksum is that
    // of the packed bytes.
    offer["binary"]["package"] = json::Object{
        {"link", "https://files.example.net/" + name}, {"name", name}, {"checksum", sha256_hex(archive)}};
    internet.answer("api.adoptium.net", "/v3/assets/latest/" + version + "/hotspot",
                    PretendedAnswer{.body = json::write_compact_json(json::Value(json::Array{offer}))});
    internet.answer("files.example.net", "/" + name, PretendedAnswer{.body = archive});
    return archive;
}
