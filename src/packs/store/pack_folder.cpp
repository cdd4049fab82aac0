/*
 * Reads and writes a pack's two records, pack.json and data.json. Loading runs inside reading(),
 * so an Error from there reaches the caller as DamagedPack, while a missing file gives an empty
 * record.
 */
#include "packs/store/pack_folder.h"

#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/text/text.h"
#include "packs/data/capped_file.h"
#include "packs/data/data_paths.h"

namespace packs {

PreparedPack PackFolder::load_prepared_pack() const {
    const std::filesystem::path file = path / "pack.json";
    return reading(file, [&] {
        const std::optional<std::string> text = read_file_if_present(file);
        return text ? json::read_record_text<PreparedPack>(*text) : PreparedPack{};
    });
}

void PackFolder::save_prepared_pack(const PreparedPack& pack) const {
    write_json_atomic(path / "pack.json", pack);
}

DataManifest PackFolder::load_data_manifest() const {
    const std::filesystem::path file = path / "data.json";
    if (!path_exists(file, Links::followed)) return {};
    // Validation belongs inside the body: a manifest that parses but breaks the rules then counts
    // as damaged too.
    return reading(file, [&] {
        auto manifest = json::read_record_text<DataManifest>(read_file_capped(file, largest_list));
        validate_data_manifest(manifest);
        return manifest;
    });
}

void PackFolder::save_data_manifest(const DataManifest& manifest) const {
    validate_data_manifest(manifest);
    const std::string text = json::write_pretty_json(manifest);
    // Measured on the finished text, with the limit that loading uses, and before writing: a list
    // too long to load never replaces the one on disk.
    if (text.size() > largest_list) throw Error("Nicht unterstützte Packversion oder zu viele Dateien");
    write_file_atomic(path / "data.json", text);
}

void PackFolder::fail_damaged(const std::filesystem::path& file, const Error& cause) const {
    throw DamagedPack("Pack " + name + ": " + to_valid_utf8(file.native()) +
                      " kann nicht gelesen werden: " + cause.what());
}

} // namespace packs
