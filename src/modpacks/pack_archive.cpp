/*
 * Lets several threads read one ZIP archive, each with a reader of its own. The first reader
 * serves to make others: entries and read_text take a new one for each call, while extract and
 * is_unpacked_at borrow one through with_reader, which keeps it for the next call. The lock covers
 * the list of idle readers and not the reading, so threads unpack at the same time.
 */
#include "modpacks/pack_archive.h"

#include "core/error.h"
#include "core/files/file_digests.h"
#include "core/files/folders.h"
#include "core/text/text.h"

#include <fcntl.h>

namespace fs = std::filesystem;

namespace modpacks {
PackArchive::PackArchive(const fs::path& path, std::stop_token stop) : first_(path, std::move(stop)) {}

std::vector<ArchiveEntry> PackArchive::entries() const {
    std::vector<ArchiveEntry> all;
    ArchiveReader reader = first_.another();
    while (std::optional<ArchiveEntry> entry = reader.next()) all.push_back(std::move(*entry));
    return all;
}

std::optional<std::string> PackArchive::read_text(std::string_view name, std::uint64_t longest) const {
    ArchiveReader reader = first_.another();
    const std::optional<ArchiveEntry> entry = reader.find(name);
    if (!entry || entry->kind != ArchiveEntry::Kind::file) return std::nullopt;
    // An entry that states no size gets past this, since an empty optional isn't greater than any
    // number; read_all is then given 0.
    if (entry->size > longest) throw Error("Archiv überschreitet das Größenlimit");
    std::string text = reader.read_all(entry->size.value_or(0));
    if (!is_valid_utf8(text)) throw Error("stream did not contain valid UTF-8");
    return text;
}

void PackArchive::extract(const std::string& name, const fs::path& file, std::stop_token stop,
                          const std::function<void(std::string_view piece)>& seen) const {
    with_reader([&](ArchiveReader& reader) {
        // The name must be one that the archive has, or value() throws.
        const ArchiveEntry entry = reader.find(name).value();
        const std::uint64_t size = entry.size.value_or(0);
        ensure_free_space(file.parent_path(), size);
        if (entry.kind == ArchiveEntry::Kind::link) {
            // O_EXCL makes it an error if something lies there already, so nothing is overwritten
            // and no link followed.
            write_all(open_file(file, O_WRONLY | O_CREAT | O_EXCL).number(), entry.link_target);
            if (seen) seen(entry.link_target);
        } else
            reader.extract_to(file, size, stop, seen);
    });
}

bool PackArchive::is_unpacked_at(const std::string& name, const fs::path& file, std::stop_token stop) const {
    bool is_same = false;
    const auto compare = [&](ArchiveReader& reader) {
        const ArchiveEntry entry = reader.find(name).value();
        // An entry without a stated size is unequal to any file size, so the answer is no without
        // reading.
        if (entry.kind != ArchiveEntry::Kind::file || file_state(file).size != entry.size) return;
        // O_NONBLOCK keeps the opening from waiting should a pipe have taken the file's place
        // since the look above.
        const Descriptor opened = open_file(file, O_RDONLY | O_NONBLOCK);
        std::string archived(64 << 10, '\0'), present = archived;
        while (const std::size_t size = reader.read(archived.data(), archived.size())) {
            if (stop.stop_requested()) throw Stopped();
            // A read may bring less than asked for. A piece of 65,536 bytes may come as 40,000 and
            // 25,536; they are joined here before the comparison.
            for (std::size_t have = 0; have < size;) {
                const std::size_t more = read_some(opened.number(), present.data() + have, size - have);
                // The file has ended before the entry, so they differ.
                if (more == 0) return;
                have += more;
            }
            if (archived.compare(0, size, present, 0, size) != 0) return;
        }
        is_same = true;
    };
    pass_over_errors([&] { with_reader(compare); });
    return is_same;
}

void PackArchive::with_reader(const std::function<void(ArchiveReader& reader)>& use) const {
    std::unique_ptr<ArchiveReader> reader;
    {
        const std::lock_guard lock(mutex_);
        if (!idle_.empty()) {
            reader = std::move(idle_.back());
            idle_.pop_back();
        }
    }
    // Made outside the lock, so others needn't wait for it. There come to be no more readers than
    // calls at one time.
    if (!reader) reader = std::make_unique<ArchiveReader>(first_.another());
    const auto give_back = [&] {
        const std::lock_guard lock(mutex_);
        idle_.push_back(std::move(reader));
    };
    try {
        use(*reader);
    } catch (const Error&) {
        // After an Error the reader is used again. With any other exception it isn't given back
        // and goes with this call.
        give_back();
        throw;
    }
    give_back();
}

} // namespace modpacks
