/*
 * Decides whether a manifest and the files beside it make up a pack. The hash ties them together:
 * each data entry and template names its file by it, that file must be there with the same digest,
 * and no file may be left over. Along the way the hashes, and the sizes of data entries, are
 * replaced by those of the form a pack stores. File contents are fetched through the caller's
 * `read`, and only where a path and size call for a closer look.
 */
#include "packs/archive/portable.h"

#include "core/text/text.h"
#include "packs/data/data_paths.h"
#include "packs/data/data_validation.h"

namespace packs {
namespace {

// The reference points into `files.by_name`, so it holds as long as that map does. `when_missing`
// is the message for the player.
const Digests& file_of(const ArchivedFiles& files, const std::string& hash, const char* when_missing) {
    const auto found = files.by_name.find(archive_name_of(hash));
    if (found == files.by_name.end()) throw Error(when_missing);
    return found->second;
}

// A file that needs no look inside keeps its digests and is never read. For the others the stored
// form is worked out from the bytes, and its digests are returned even when nobody listens to
// `stored_anew`.
Digests stored_form(const ArchivedFiles& files, const std::string& path, const Digests& file) {
    if (!needs_content_validation(path, file.size)) return file;
    const std::string bytes = stored_form_of(path, files.read(file.sha256));
    const Digests stored{.size = bytes.size(), .sha256 = sha256_hex(bytes)};
    if (stored.sha256 != file.sha256 && files.stored_anew) files.stored_anew(bytes);
    return stored;
}

// The hash must be well-formed before it serves as part of an archive name. The digest of the file
// found under that name is then compared with it.
void check_template(const PackMod& entry, const ArchivedFiles& files) {
    if (entry.contentType != "config" || !is_sha256_hex(entry.hash))
        throw Error("Ungültige lokale Konfiguration");
    check_pack_data_path(entry.template_path());
    if (file_of(files, entry.hash, "Konfiguration fehlt").sha256 != entry.hash)
        throw Error("Falsche Prüfsumme");
}

// The key has to repeat the source and the project ID: source "x" and ID "42" need the key "x:42".
// The alternatives are held to the same rule for references as the entry itself.
void check_project(const PackMod& entry) {
    check_content_type(entry.contentType);
    const std::optional<std::string> project_id = project_id_in(entry.key);
    if (!project_id) throw Error("Projekt-ID fehlt");
    const auto is_valid = [](const PackAlternative& other) {
        return is_valid_content_ref(other.source, other.projectId);
    };
    if (entry.key != entry.source + ":" + *project_id || !is_valid_content_ref(entry.source, *project_id) ||
        !std::ranges::all_of(entry.alternatives, is_valid)) {
        throw Error("Ungültige Projektreferenz");
    }
}

// Throws either way; the cases differ only in the message. `entry.legacy` must be set, which
// check_portable makes sure of.
[[noreturn]] void refuse_old_entry(const PackMod& entry) {
    if (entry.source == "legacy" && entry.contentType == "mod" &&
        is_one_of(entry.legacy->source, "url", "local")) {
        throw Error(
            "Dieses Pack enthaelt eine alte direkte Modreferenz. Bitte vor dem Export als eigene Datei oder "
            "Katalogprojekt hinzufuegen.");
    }
    throw Error("Ungueltige migrierte Modreferenz");
}

} // namespace

// The answer follows the current hashes, so it changes once check_portable has put in those of the
// stored forms.
std::set<std::string> Portable::hashes() const {
    std::set<std::string> all;
    for (const DataEntry& entry : data.entries) all.insert(entry.hash);
    for (const PackMod& entry : pack.mods) {
        if (entry.is_template()) all.insert(entry.hash);
    }
    return all;
}

Portable check_portable(Portable portable, const ArchivedFiles& files) {
    if (portable.format != portable_format || portable.schemaVersion != 1)
        throw Error("Nicht unterstütztes Archivformat");
    validate_data_manifest(portable.data);
    // Has to be taken before the loops below change any hash. The archive's names carry the
    // original hashes, so a cleaned file would otherwise look unreferenced.
    const std::set<std::string> referenced = portable.hashes();

    for (DataEntry& entry : portable.data.entries) {
        const Digests& file = file_of(files, entry.hash, "Packdatei fehlt");
        if (file.sha256 != entry.hash || file.size != entry.size) throw Error("Dateiprüfsumme stimmt nicht");
        // The file was compared as it came; from here on the entry describes what is stored. If
        // 120 bytes are cleaned down to 100, the entry leaves with the new hash and size 100.
        const Digests stored = stored_form(files, entry.path, file);
        entry.hash = stored.sha256;
        entry.size = stored.size;
    }
    for (const PackMod& entry : portable.pack.mods) {
        if (entry.is_template()) check_template(entry, files);
        if (entry.legacy) refuse_old_entry(entry);
        if (!entry.is_template()) check_project(entry);
    }
    // The folder part is cut off each name to get the hash: "files/ab12" leaves "ab12". A name
    // outside that folder is refused outright.
    const std::string folder = archive_name_of("");
    for (const auto& [name, file] : files.by_name) {
        if (!name.starts_with(folder)) throw Error("Unbekannter Archiveintrag");
        if (!referenced.contains(name.substr(folder.size()))) throw Error("Nicht referenzierte Archivdatei");
    }
    // at() finds each file, since check_template has seen it under this same hash. Only the hash
    // is updated here.
    for (PackMod& entry : portable.pack.mods) {
        if (entry.is_template())
            entry.hash =
                stored_form(files, entry.template_path(), files.by_name.at(archive_name_of(entry.hash)))
                    .sha256;
    }
    return portable;
}

} // namespace packs
