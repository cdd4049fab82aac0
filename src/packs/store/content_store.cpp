/*
 * Stores contents under their SHA-256. New content is first written under an incoming name in the
 * same folder; take_over then renames it to its digest, or drops it if a whole copy is there.
 * Callers that need it to last call flush afterwards.
 */
#include "packs/store/content_store.h"

#include "core/files/folders.h"
#include "core/http/download.h"
#include "packs/data/capped_file.h"
#include "packs/data/data_paths.h"

#include <fcntl.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace packs {

Digests digest_capped(FileDigests& digests, const fs::path& file, std::stop_token stop) {
    check_file_capped(file, largest_file);
    return digests.of(file, {.sha256 = true}, std::move(stop));
}

// The check of the form comes first, so that no other text becomes part of a path. A file that
// can't be read counts as not held.
bool ContentStore::holds(const std::string& hash, std::stop_token stop) const {
    if (!is_sha256_hex(hash)) return false;
    try {
        return digest_capped(digests_, path_of(hash), std::move(stop)).sha256 == hash;
    } catch (const Error&) {
        return false;
    }
}

Digests ContentStore::add_bytes(std::string_view bytes, std::stop_token stop) const {
    const Digests digests{.size = bytes.size(), .sha256 = sha256_hex(bytes)};
    // Known bytes cost no write at all.
    if (holds(digests.sha256, std::move(stop))) return digests;
    return add_stream([&](const Sink& sink) { sink(bytes); });
}

Digests ContentStore::add_file(const fs::path& source, std::stop_token stop) const {
    check_file_capped(source, largest_file); // before a folder is made for it
    // The limit holds while reading too, since the file may grow after the check.
    return add_stream([&](const Sink& sink) { stream_file_capped(source, largest_file, stop, sink); });
}

Digests ContentStore::add_stream(const std::function<void(const Sink&)>& produce) const {
    const fs::path path = incoming();
    TemporaryFile file(path);
    RunningDigests running({.sha256 = true});
    // One pass feeds digest and file, so both see the same bytes.
    produce([&](std::string_view piece) {
        running.add(piece);
        file.write(piece);
    });
    file.replace_target();
    return take_over(path, running.finish());
}

Digests ContentStore::add_download(const std::function<http::ReceivedFile(const fs::path&)>& receive) const {
    const fs::path path = incoming();
    return take_over(path, receive(path).keep());
}

void ContentStore::flush(const std::vector<std::string>& hashes, std::stop_token stop) const {
    if (hashes.empty()) return;
    // The folder is flushed as well, because it holds the names that the renames made.
    std::vector<fs::path> paths = {folder_};
    for (const std::string& hash : hashes) paths.push_back(path_of(hash));
    flush_together(paths, std::move(stop));
}

void ContentStore::share(const std::string& hash, const fs::path& copy, std::stop_token stop) const {
    const fs::path original = path_of(hash);
    const Digests digests = digest_capped(digests_, original, stop);
    // A hard link needs the same file system; if it fails, a full copy follows.
    if (link(original.c_str(), copy.c_str()) == 0) {
        digests_.remember(original, digests); // a second name counts as a change
        return;
    }
    TemporaryFile file(copy);
    copy_content(original, file.descriptor(), stop);
    // On disk before it gets its name, so a crash can't leave that name on half a file.
    file.flush_to_disk();
    file.replace_target();
}

/// Named as a temporary file is, so that remove_left_temporary_files knows it.
fs::path ContentStore::incoming() const { return folder_ / ("incoming." + random_uuid() + ".tmp"); }

Digests ContentStore::take_over(const fs::path& file, const Digests& digests) const {
    const fs::path named = path_of(digests.sha256);
    // One that is there stays: it may be flushed, and backups may share it.
    const bool is_there = holds(digests.sha256, {});
    // errno is taken at once, before unlink can change it. A damaged file of this name isn't held,
    // so the rename replaces it.
    const int error = is_there || rename(file.c_str(), named.c_str()) == 0 ? 0 : errno;
    if (is_there || error != 0) unlink(file.c_str());
    if (error != 0) throw SystemError(error);
    if (!is_there) digests_.remember(named, digests);
    return digests;
}

} // namespace packs
