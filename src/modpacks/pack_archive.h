// The ZIP archive of a modpack, from which several threads take files at once.
#pragma once

#include "core/archive/archive.h"

#include <mutex>
#include <vector>

namespace modpacks {

inline constexpr std::uint64_t longest_index = 128 << 20; // one of 100,000 files has some 50 MB

class PackArchive {
public:
    /// Throws when it is no ZIP archive.
    PackArchive(const std::filesystem::path& path, std::stop_token stop);

    /// In the archive's order.
    std::vector<ArchiveEntry> entries() const;
    /// Nothing when there is no such file. Throws when it is no UTF-8, or longer than this.
    std::optional<std::string> read_text(std::string_view name, std::uint64_t longest) const;

    /// Unpacks an entry into a new file: no more than it claims to be, and only when the disk has room for
    /// that. A link becomes a plain file that holds the link's text.
    void extract(const std::string& name, const std::filesystem::path& file, std::stop_token stop,
                 const std::function<void(std::string_view piece)>& seen = {}) const;

    /// Whether this is what the entry would become. Only a file of its size is read.
    bool is_unpacked_at(const std::string& name, const std::filesystem::path& file,
                        std::stop_token stop) const;

private:
    /// Calls this with a reader that nobody else uses meanwhile.
    void with_reader(const std::function<void(ArchiveReader& reader)>& use) const;

    const ArchiveReader first_;
    mutable std::mutex mutex_; // guards idle_; held for moments only
    /// Kept, because a reader has to sort all names before it finds its first.
    mutable std::vector<std::unique_ptr<ArchiveReader>> idle_;
};

} // namespace modpacks
