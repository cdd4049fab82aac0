/*
 * Feeds files into a ZIP archive, singly or by walking a folder, and notes their digests on
 * request. Both routes meet in add_unless_gone, which reports a vanished file as false so that its
 * caller can decide: a file added singly must be there, while in a folder a short-lived one may
 * go. What can't be packed ends in cannot_travel, which names the entry to the user.
 */
#include "profiles/folder_archive.h"

#include "core/crypto/crypto.h"
#include "core/files/folders.h"
#include "core/files/names.h"
#include "core/text/text.h"

namespace {

[[noreturn]] void cannot_travel(const std::string& entry, const std::string& cause) {
    throw Error("Datei kann nicht exportiert werden: " + to_valid_utf8(entry) + " (" + cause + ")");
}

constexpr const char* has_gone = "inzwischen gelöscht oder umbenannt";

/// What games and their mods have only while they write another file.
bool is_short_lived(std::string_view name) {
    if (name.ends_with(".tmp") || name.ends_with("-journal")) return true;
    if (!name.ends_with(".dat")) return false;
    // Java's own temporary names hold a random number: "level4862919839293484329.dat".
    constexpr std::size_t fewest_digits = 15;
    name.remove_suffix(4);
    // "level4862919839293484329" has 24 characters and its last non-digit at 4, so 24 - 5 = 19
    // digits are enough; "level.dat" gives 0. For digits alone npos + 1 is 0, and the whole name
    // counts.
    return name.size() - (name.find_last_not_of("0123456789") + 1) >= fewest_digits;
}

} // namespace

void FolderArchive::add_file_to_archive(const std::string& entry, const std::filesystem::path& file) {
    if (!add_unless_gone(entry, file)) cannot_travel(entry, has_gone);
}

bool FolderArchive::add_unless_gone(const std::string& entry, const std::filesystem::path& file) try {
    // True although nothing was added: false would make the callers fail the export over a file
    // that is left out on purpose.
    if (tokens_.contains(file)) return true;
    // Names in an archive are Unicode, and its readers take "\" for a separator.
    if (!is_valid_utf8(entry) || !stays_inside(entry)) cannot_travel(entry, "bitte umbenennen");
    Digest digest(DigestKind::sha256);
    std::function<void(std::string_view piece)> seen;
    // The digest is fed while the file is being packed, which saves reading it a second time.
    if (checksums_ != nullptr) seen = [&](std::string_view piece) { digest.add(piece); };
    archive_.add_file(entry, file, ZipWriter::Method::deflated, stop_, seen);
    if (checksums_ != nullptr) (*checksums_)[entry] = digest.hex();
    return true;
} catch (const SystemError& error) {
    if (error.number() != ENOENT) throw;
    return false;
}

void FolderArchive::add_folder_to_archive(const std::filesystem::path& folder, const std::string& prefix,
                                          const std::function<bool(std::string_view name)>& leaves_out) {
    auto is_left_out = [&](const std::string& name) {
        return name.starts_with(".") || name.find("..") != std::string::npos ||
               (leaves_out && leaves_out(name));
    };
    std::string entered = prefix;
    FolderWalk walk;
    walk.enter = [&](const FolderEntry& inner, const std::string& path) {
        // Noted so that an ENOENT from the walk can be reported with the folder it last came to.
        entered = prefix + "/" + path;
        return !is_left_out(inner.name);
    };
    walk.file = [&](const FolderEntry& file, const std::string& path) {
        if (is_left_out(file.name)) return;
        const std::string entry = prefix + "/" + path;
        if (!add_unless_gone(entry, folder / path) && !is_short_lived(file.name))
            cannot_travel(entry, has_gone);
    };
    walk.broken_link = [&](const FolderEntry& link, const std::string& path) {
        if (!is_left_out(link.name)) cannot_travel(prefix + "/" + path, SystemError(link.link_error).what());
    };
    try {
        walk_folder(folder, walk, stop_);
    } catch (const SystemError& error) {
        if (error.number() == ENOENT) cannot_travel(entered, has_gone);
        throw;
    }
}
