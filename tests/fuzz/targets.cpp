/*
 * Feeds arbitrary bytes to the program's readers and checks what they make of them. An Error is a
 * proper refusal and may leave a target, while a broken promise is thrown as std::logic_error, so
 * callers can tell the two apart. Targets whose input may be of several formats go through
 * read_as_any. Readers that want a file get the input written to a temporary folder first. The
 * table at the end ties each function to the name by which the callers find it.
 */
#include "fuzz/targets.h"

#include "bridge/requests.h"
#include "core/archive/archive.h"
#include "core/archive/zip_format.h"
#include "core/files/names.h"
#include "core/text/text.h"
#include "fuzz/every_kind.h"
#include "modpacks/platform_pack.h"
#include "packs/archive/portable.h"
#include "packs/data/data_validation.h"
#include "packs/data/merge.h"
#include "servers/pack/server_pack_checks.h"
#include "servers/server_status.h"
#include "sharing/share_checks.h"
#include "stand_ins/temporary_folder.h"

#include <isa-l/crc.h>

#include <fstream>

namespace fuzz {
namespace {

// Throws no Error on purpose: read_as_any and the callers would take that for a refusal and pass
// over it.
void require(bool holds, const char* what) {
    if (!holds) throw std::logic_error(what);
}

// For text that the program has written itself. A refusal there is a fault, so the Error becomes a
// std::logic_error.
template <class Body>
auto must_not_refuse(Body body) {
    try {
        return body();
    } catch (const Error& error) {
        throw std::logic_error(std::string("refused: ") + error.what());
    }
}

/// For an input that may be of several formats: throws Error unless one of the readers takes it.
void read_as_any(std::initializer_list<std::function<void()>> readers) {
    bool taken = false;
    // The comma sets taken only after read() has returned without throwing. The loop goes on after
    // a success, so each reader gets to see each input.
    for (const auto& read : readers) pass_over_errors([&] { read(), taken = true; });
    if (!taken) throw Error("of none of the formats");
}

/// What is written, in either layout, reads back as the same.
template <class T>
void require_round_trip(const T& value) {
    // The compact text is the measure for both layouts. Comparing texts spares the types a
    // comparison of their own.
    const std::string compact = json::write_compact_json(value);
    require(is_valid_utf8(compact), "what is written is UTF-8");
    for (const std::string& text : {compact, json::write_pretty_json(value)}) {
        const T again = must_not_refuse([&] { return json::read_record_text<T>(text); });
        require(json::write_compact_json(again) == compact, "what is written reads back as the same");
    }
}

void record(std::string_view input) {
    // Any JSON at all passes the first reader. The other two build the record straight from the
    // text and from a parsed value.
    read_as_any({
        [&] { require_round_trip(json::parse(input)); },
        [&] { require_round_trip(json::read_record_text<EveryKind>(input)); },
        [&] { require_round_trip(json::read_record_value<EveryKind>(json::parse(input))); },
    });
}

void archive(std::string_view input) {
    // Every caller has limits too: a few bytes may unpack to gigabytes.
    constexpr std::size_t most_entries = 32, longest_entry = 256 << 10;
    const TemporaryFolder folder;
    // The unnamed stream closes at the end of this statement, so the bytes are in the file before
    // the reader opens it.
    std::ofstream(folder / "archive", std::ios::binary) << input;

    ArchiveReader reader = ArchiveReader::zip_or_tar(folder / "archive");
    std::optional<ArchiveEntry> entry;
    std::optional<std::string> last_name;
    // The count is tested first, so no 33rd entry is asked for.
    for (std::size_t count = 0; count < most_entries && (entry = reader.next()); ++count) {
        last_name = entry->name;
        require(is_valid_utf8(entry->name), "a name is UTF-8");
        if (const auto path = path_inside("/game", entry->name))
            require(path->lexically_normal().string().starts_with("/game/"), "a path stays in its folder");
        if (entry->kind == ArchiveEntry::Kind::file) reader.read_all(longest_entry);
    }
    // Looks the name up through a second reader, which must agree with the listing. An Error in
    // the loop above skips this check.
    if (last_name) require(reader.another().find(*last_name).has_value(), "a listed entry is found");
}

// The result is dropped: the only demand is that nothing but Error comes out.
void bridge_line(std::string_view input) { bridge::read_bridge_request(input); }

void server_status(std::string_view input) {
    // The function plays the server: each call hands out the next count bytes and cuts them off
    // the input.
    require_round_trip(servers::read_status_response([&](std::size_t count) {
        // Must come before the test for the end of the input. Otherwise a demand for 3 MiB would
        // pass as a lost connection and go unnoticed.
        require(count <= 2 << 20, "no more than 2 MiB are waited for");
        if (count > input.size()) throw Error("the server has hung up");
        const std::string bytes(input.substr(0, count));
        input.remove_prefix(count);
        return bytes;
    }));
}

/// A ZIP in which all these names share one stored content. ZipWriter would start threads for each input.
std::string zip_of(std::initializer_list<std::string_view> names, std::string_view content) {
    using zip::put;
    const auto size = static_cast<std::uint32_t>(content.size());
    const auto checksum = crc32_gzip_refl(0, reinterpret_cast<const unsigned char*>(content.data()), size);
    // A local header has 30 bytes: the 4 of its mark and 26 zeros, which also say "stored" and "no
    // name". With 10 bytes of content the directory therefore begins at 40.
    std::string bytes = std::string("PK\3\4").append(26, '\0').append(content);
    const auto directory = static_cast<std::uint32_t>(bytes.size());
    for (const std::string_view name : names) {
        // Mark and zeros make 16 bytes, where the checksum belongs. Stored content has the same
        // size packed and unpacked, hence size twice.
        bytes.append("PK\1\2").append(12, '\0');
        for (const std::uint32_t number : {checksum, size, size}) put<std::uint32_t>(bytes, number);
        put<std::uint16_t>(bytes, name.size());
        // These zeros fill the entry up to its 46 fixed bytes. The last four are the offset of the
        // local header, so all names lead to the one at 0.
        bytes.append(16, '\0').append(name);
    }
    // Taken before the end record is appended, which does not belong to the directory.
    const auto directory_size = static_cast<std::uint32_t>(bytes.size()) - directory;
    bytes.append("PK\5\6").append(4, '\0');
    put<std::uint16_t>(bytes, names.size()); // on this disk
    put<std::uint16_t>(bytes, names.size()); // in all
    put<std::uint32_t>(bytes, directory_size);
    put<std::uint32_t>(bytes, directory);
    return bytes.append(2, '\0');
}

void modpack_index(std::string_view input) {
    const TemporaryFolder folder;
    // The input stands under the index names of both platforms, so one archive serves both
    // readers. The last name climbs two folders up from x and so tries to leave.
    std::ofstream(folder / "pack.zip", std::ios::binary)
        << zip_of({"modrinth.index.json", "manifest.json", "overrides/a.txt", "x/../../b.txt"}, input);

    const auto read_as = [&](modpacks::Platform platform) {
        const modpacks::PlatformPack pack(platform, folder / "pack.zip", {});
        for (const modpacks::Override& file : pack.overrides())
            require(!file.target || stays_inside(*file.target), "an override stays in the game directory");
    };
    read_as_any(
        {[&] { read_as(modpacks::Platform::modrinth); }, [&] { read_as(modpacks::Platform::curseforge); }});
}

void pack_manifest(std::string_view input) {
    const auto portable = json::read_record_text<packs::Portable>(input);
    // The archive has all that its manifest names.
    packs::ArchivedFiles files{.by_name = {}, .read = [](const std::string&) { return std::string("{}"); }};
    // The entries come from the manifest's own hashes, so no input fails just because a file is
    // missing. The size 2 is that of "{}".
    for (const std::string& hash : portable.hashes())
        files.by_name[packs::archive_name_of(hash)] = {.size = 2, .sha256 = hash};

    const packs::Portable checked = packs::check_portable(portable, files);
    for (const packs::DataEntry& entry : checked.data.entries)
        require(stays_inside(entry.path), "a pack's file stays in the game directory");
    for (const packs::PackMod& entry : checked.pack.mods)
        require(!entry.is_template() || stays_inside(entry.template_path()), "so does a template");
}

void server_pack_manifest(std::string_view input) {
    const auto manifest = json::read_record_text<servers::Manifest>(input);
    // The manifest is compared with its own address and port, so that these two cannot be what
    // ends the check.
    servers::check_server_pack_manifest(manifest, manifest.address, manifest.port);
    for (const servers::PackFile& file : manifest.files)
        require(stays_inside(servers::pack_file_target(file)), "a server's file stays in the game directory");
}

void share_manifest(std::string_view input) {
    const auto resolved = json::read_record_text<sharing::Resolved>(input);
    // Comes first, since the promise about paths holds only for a share that passed.
    sharing::validate_resolved_share(resolved);
    for (const sharing::SharedFile& file : resolved.manifest.files)
        require(stays_inside(file.path), "a shared file stays in the game directory");
}

void manifest(std::string_view input) {
    read_as_any({[&] { pack_manifest(input); }, [&] { server_pack_manifest(input); },
                 [&] { share_manifest(input); }});
}

/// A settings file of a pack or a share. The first line is its path.
void pack_file(std::string_view input) {
    // Without a line break find gives npos, so the whole input is the path and the content is
    // empty. Otherwise the content keeps the break: "options.txt\na:1" gives "\na:1".
    const std::string_view path = input.substr(0, input.find('\n'));
    const std::string stored = packs::stored_form_of(path, std::string(input.substr(path.size())));
    if (path == "options.txt") packs::merge_options(stored, stored, false);
    if (path.ends_with(".json")) packs::merge_json(path, stored, stored);
}

// The names are also those of the corpus folders and the values of FUZZ_TARGET, so a new name here
// means renaming the folder.
constexpr Target all[] = {
    {"archive", archive},
    {"bridge_line", bridge_line},
    {"manifest", manifest},
    {"modpack_index", modpack_index},
    {"pack_file", pack_file},
    {"record", record},
    {"server_status", server_status},
};

} // namespace

std::span<const Target> targets() { return all; }

} // namespace fuzz
