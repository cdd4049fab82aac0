#include "profiles/folder_archive.h"

#include "core/crypto/crypto.h"
#include "core/files/folders.h"
#include "core/files/names.h"
#include "core/text/text.h"

namespace {

[[noreturn]] void cannot_travel(const std::string& entry, const std::string& cause) {
    throw Error("Datei kann nicht exportiert werden: " + to_valid_utf8(entry) + " (" + cause + ")");
}

} // namespace

void FolderArchive::add_file_to_archive(const std::string& entry, const std::filesystem::path& file) {
    if (tokens_.contains(file)) return;
    // Names in an archive are Unicode, and its readers take "\" for a separator.
    if (!is_valid_utf8(entry) || !stays_inside(entry)) cannot_travel(entry, "bitte umbenennen");
    if (checksums_ == nullptr) return archive_.add_file(entry, file, ZipWriter::Method::deflated, stop_);
    Digest digest(DigestKind::sha256);
    archive_.add_file(entry, file, ZipWriter::Method::deflated, stop_,
                      [&](std::string_view piece) { digest.add(piece); });
    (*checksums_)[entry] = digest.hex();
}

void FolderArchive::add_folder_to_archive(const std::filesystem::path& folder, const std::string& prefix,
                                          const std::function<bool(std::string_view name)>& leaves_out) {
    std::error_code missing;
    if (!std::filesystem::is_directory(folder, missing)) return;
    auto is_left_out = [&](const std::string& name) {
        return name.starts_with(".") || name.find("..") != std::string::npos ||
               (leaves_out && leaves_out(name));
    };
    FolderWalk walk;
    walk.enter = [&](const FolderEntry& inner, const std::string&) { return !is_left_out(inner.name); };
    walk.file = [&](const FolderEntry& file, const std::string& path) {
        if (!is_left_out(file.name)) add_file_to_archive(prefix + "/" + path, folder / path);
    };
    walk.broken_link = [&](const FolderEntry& link, const std::string& path) {
        if (!is_left_out(link.name)) cannot_travel(prefix + "/" + path, SystemError(link.link_error).what());
    };
    walk_folder(folder, walk, stop_);
}
