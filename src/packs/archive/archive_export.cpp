/*
 * Writes a pack as a ZIP archive in two stages. First the pack and its data manifest are loaded
 * and held against the rules for export, the size limits and the rules an import will apply. Only
 * then is the archive begun, and each stored file is streamed into it while its digest is taken
 * once more. A refusal in the first stage therefore comes before the writer exists, and a damaged
 * file found in the second ends the export before finish().
 */
#include "packs/archive/sync_archive.h"

#include "core/archive/archive.h"
#include "core/files/folders.h"
#include "packs/archive/portable.h"
#include "packs/data/capped_file.h"
#include "packs/data/data_paths.h"
#include "packs/store/pack_store.h"
#include "platform/foundation.h"
#include "profiles/file_rules.h"

namespace fs = std::filesystem;

namespace packs {
namespace {

[[noreturn]] void fail_too_large_or_damaged() { throw Error("Pack zu groß oder beschädigt"); }

Portable load_portable(const PackFolder& folder, bool allow_bundled_files) {
    Portable portable;
    portable.pack = folder.load_prepared_pack();
    if (std::ranges::any_of(portable.pack.mods,
                            [](const PackMod& entry) { return entry.legacy.has_value(); })) {
        throw Error(
            "Alte direkte Modreferenzen können nicht portabel exportiert werden. Bitte diese Mods zuerst als "
            "eigene Datei oder Katalogprojekt hinzufügen.");
    }
    portable.data = folder.load_data_manifest();
    // hashes() covers the templates too, so a single configuration file already needs the consent.
    // A pack of catalog projects alone goes without it.
    if (!allow_bundled_files && !portable.hashes().empty())
        throw Error("Weitergabe der eigenen Dateien muss bestätigt werden");
    for (const PackMod& entry : portable.pack.mods) {
        if (entry.is_template()) check_pack_data_path(entry.template_path());
    }
    // The first excluded path ends the export, and the message names it with its reason.
    for (const DataEntry& entry : portable.data.entries) {
        if (const auto reason = export_exclusion_reason(entry.path))
            throw Error(entry.path + ": " + std::string(*reason));
    }
    return portable;
}

// A bare file name such as "pack.zip" has no parent path, so the check for the folder is left out
// for it.
void ensure_free_name(const fs::path& target) {
    if (path_exists(target, Links::followed)) throw SystemError(EEXIST);
    if (target.has_parent_path() && !path_exists(target.parent_path(), Links::followed))
        throw SystemError(ENOENT);
}

/// All that can be known without reading the large files, so that a refusal comes at once.
void check_before_writing(const Portable& portable, std::size_t manifest_size, const ContentStore& store) {
    // check_portable calls this for the few files it looks into. The digest is taken from the
    // bytes just read, so a stored file that no longer matches its name is refused. `stored_anew`
    // stays unset, because an export adds nothing to the store.
    ArchivedFiles files{{}, [&](const std::string& hash) {
                            std::string bytes = read_file_capped(store.path_of(hash), largest_file);
                            if (sha256_hex(bytes) != hash) fail_too_large_or_damaged();
                            return bytes;
                        }};
    // The manifest counts towards the total, as it does when an import unpacks the archive.
    std::uint64_t total = manifest_size;
    for (const std::string& hash : portable.hashes()) {
        // Has to come before path_of, which makes a path from the hash.
        if (!is_sha256_hex(hash)) throw Error("Ungültiger Hash");
        const std::uint64_t size = check_file_capped(store.path_of(hash), largest_file);
        files.by_name[archive_name_of(hash)] = {.size = size, .sha256 = hash};
        total += size;
    }
    // Compares the size on the disk with the one in the manifest: an entry of 500 bytes whose file
    // has 480 is cut. The look-up adds nothing to the map, as hashes() included each data entry.
    const auto is_cut = [&](const DataEntry& entry) {
        return files.by_name[archive_name_of(entry.hash)].size != entry.size;
    };
    // The manifest takes one archive entry itself but is not in `by_name`, hence ">=". If 5
    // entries were allowed, 4 files would pass and 5 would not.
    if (manifest_size > largest_list || total > largest_pack ||
        files.by_name.size() >= most_archive_entries || std::ranges::any_of(portable.data.entries, is_cut)) {
        fail_too_large_or_damaged();
    }
    // Called for its refusals alone. The manifest it gives back is dropped, since the archive
    // carries the files as they are stored.
    check_portable(portable, files);
}

} // namespace

void export_sync_archive(const Context& context, const std::string& pack_id, const fs::path& target,
                         bool allow_bundled_files, std::stop_token stop) {
    const PackFolder folder = context.store.open(pack_id, stop).folder;
    const Portable portable = load_portable(folder, allow_bundled_files);
    const std::string manifest = json::write_pretty_json(portable);
    context.base.folders.ensure_path_not_linked(target, target.parent_path());
    ensure_free_name(target);
    check_before_writing(portable, manifest.size(), folder.files);

    ZipWriter archive(target, static_cast<std::time_t>(context.base.clock.unix_seconds()));
    archive.add_bytes(portable_manifest, manifest);
    // A set, so content that several entries share is written once. An import would refuse a
    // repeated name.
    for (const std::string& hash : portable.hashes()) {
        Digest digest(DigestKind::sha256);
        archive.add_file(archive_name_of(hash), folder.files.path_of(hash), ZipWriter::Method::deflated, stop,
                         [&](std::string_view piece) { digest.add(piece); });
        // The earlier check read just the sizes of most files, so this is where changed content of
        // the same length shows.
        if (digest.hex() != hash) fail_too_large_or_damaged();
    }
    ensure_free_name(target); // writing may have taken minutes
    archive.finish();
}

} // namespace packs
