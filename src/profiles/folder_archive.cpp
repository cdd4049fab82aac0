#include "profiles/folder_archive.h"

#include "core/crypto/crypto.h"
#include "core/files/folders.h"
#include "core/text/text.h"

void add_file_to_archive(ZipWriter& archive, const std::string& entry, const std::filesystem::path& file,
                         Checksums* checksums, std::stop_token stop) {
    if (checksums == nullptr) return archive.add_file(entry, file, ZipWriter::Method::deflated, stop);
    Digest digest(DigestKind::sha256);
    archive.add_file(entry, file, ZipWriter::Method::deflated, stop,
                     [&](std::string_view piece) { digest.add(piece); });
    (*checksums)[entry] = digest.hex();
}

void add_folder_to_archive(ZipWriter& archive, const std::filesystem::path& folder, const std::string& prefix,
                           Checksums* checksums, std::stop_token stop,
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
        if (is_left_out(file.name)) return;
        add_file_to_archive(archive, prefix + "/" + to_valid_utf8(path), folder / path, checksums, stop);
    };
    walk_folder(folder, walk, stop);
}
