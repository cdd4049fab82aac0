// The folder "files" of a pack: each content once, under its SHA-256. A file comes in by rename and is never
// changed; one that was damaged all the same is noticed by its digest. Several threads may add at once.
#pragma once

#include "core/files/file_digests.h"

#include <functional>

namespace http {
class ReceivedFile;
}

namespace packs {

class ContentStore {
public:
    ContentStore(std::filesystem::path folder, FileDigests& digests)
        : folder_(std::move(folder)), digests_(digests) {}

    /// For files that are to go with that folder.
    ContentStore another(std::filesystem::path folder) const { return {std::move(folder), digests_}; }

    const std::filesystem::path& folder() const { return folder_; }
    std::filesystem::path path_of(const std::string& hash) const { return folder_ / hash; }

    /// Whether the file is there, and whole.
    bool holds(const std::string& hash, std::stop_token stop) const;

    /// Each gives the size and the SHA-256 of what it added. None waits for the disk: see flush.
    Digests add_bytes(std::string_view bytes, std::stop_token stop) const;
    /// Refuses as read_file_capped does.
    Digests add_file(const std::filesystem::path& source, std::stop_token stop) const;
    using Sink = std::function<void(std::string_view piece)>;
    Digests add_stream(const std::function<void(const Sink&)>& produce) const;
    /// `receive` fetches a file to the path that it is given, and makes its SHA-256.
    Digests
    add_download(const std::function<http::ReceivedFile(const std::filesystem::path&)>& receive) const;

    /// Moves a file with these digests here, from the same disk.
    Digests take_over(const std::filesystem::path& file, const Digests& digests) const;

    /// For content that can't be fetched again.
    void flush(const std::vector<std::string>& hashes, std::stop_token stop) const;

    /// Makes a file with this content in a backup, where it takes no room again if the disk can share it.
    void share(const std::string& hash, const std::filesystem::path& copy, std::stop_token stop) const;

private:
    std::filesystem::path incoming() const;

    std::filesystem::path folder_;
    FileDigests& digests_;
};

/// The size and SHA-256 of a file that read_file_capped would take; it is read only when it has changed.
Digests digest_capped(FileDigests& digests, const std::filesystem::path& file, std::stop_token stop);

} // namespace packs
