#include "core/archive/archive.h"

#include "core/archive/byte_stream.h"
#include "core/archive/zip_output.h"

#include <fcntl.h>
#include <isa-l/crc.h>
#include <isa-l/igzip_lib.h>
#include <sys/stat.h>

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <exception>
#include <mutex>
#include <thread>
#include <vector>

namespace {

/// Large files are packed in pieces of this size, each on its own. With all pieces that may be under way, the
/// writer holds some 40 MB.
constexpr std::size_t piece_size = 512 * 1024;
constexpr std::size_t most_pieces = 32;
constexpr unsigned most_workers = 16;

struct Piece {
    ZipOutput::Entry entry; // as far as it goes with this piece
    bool first = false, last = false;
    std::size_t size = 0;
    std::unique_ptr<char[]> plain = std::make_unique_for_overwrite<char[]>(piece_size);

    std::unique_ptr<char[]> packed;
    std::string_view content; // what goes into the file
    bool ready = false;
};

/// Packs pieces one by one so that, joined, they are one deflate stream: all but the last end on a whole
/// byte, with no end mark.
class Deflater {
public:
    void pack(Piece& piece) {
        // Bytes that don't shrink are stored, at five bytes more for every block.
        constexpr std::size_t capacity = piece_size + piece_size / 16;
        if (!piece.packed) piece.packed = std::make_unique_for_overwrite<char[]>(capacity);

        isal_zstream stream;
        isal_deflate_init(&stream);
        stream.level = level;
        stream.level_buf = work_space_.get();
        stream.level_buf_size = ISAL_DEF_LVL2_DEFAULT;
        stream.next_in = reinterpret_cast<std::uint8_t*>(piece.plain.get());
        stream.avail_in = static_cast<std::uint32_t>(piece.size);
        stream.next_out = reinterpret_cast<std::uint8_t*>(piece.packed.get());
        stream.avail_out = capacity;
        stream.end_of_stream = piece.last;
        stream.flush = piece.last ? NO_FLUSH : SYNC_FLUSH;
        if (isal_deflate(&stream) != COMP_OK || stream.avail_in > 0 || stream.avail_out == 0) {
            throw Error("i/o error: deflate failed");
        }
        piece.content = {piece.packed.get(), capacity - stream.avail_out};
    }

private:
    static constexpr int level = 2;
    std::unique_ptr<std::uint8_t[]> work_space_ =
        std::make_unique_for_overwrite<std::uint8_t[]>(ISAL_DEF_LVL2_DEFAULT);
};

} // namespace

struct ZipWriter::Target {
    Target(const std::filesystem::path& path, std::optional<std::time_t> time)
        : output(path), modified_at(time) {
        const unsigned workers_here = std::clamp(std::thread::hardware_concurrency(), 1u, most_workers);
        for (unsigned number = 0; number < workers_here; ++number) {
            workers.emplace_back([this](std::stop_token stop) { work(stop); });
        }
    }

    ZipOutput::Entry entry(std::string_view name, Method method, std::time_t time) const {
        ZipOutput::Entry entry;
        entry.name = name;
        entry.method = method == Method::deflated ? zip::deflated : zip::stored;
        entry.mode = S_IFREG | 0644;
        entry.modified_at = modified_at.value_or(time);
        return entry;
    }

    using Read = std::function<std::size_t(char* into, std::size_t size)>;

    /// Cuts the entry into pieces. Its content ends after `size` bytes, or earlier when there are no more.
    void add(ZipOutput::Entry entry, std::uint64_t size, const Read& read) {
        if (entry.name.size() > 0xffff) throw Error("invalid Zip archive: Entry name too long");
        constexpr std::uint64_t room_for_stored_blocks = 0xffffff;
        entry.wide = size >= zip::see_extra - room_for_stored_blocks;
        bool first = true;
        try {
            for (bool last = false; !last; first = false) {
                std::unique_ptr<Piece> piece = take_free();
                const std::uint64_t wanted = std::min<std::uint64_t>(piece_size, size - entry.size);
                while (piece->size < wanted) {
                    const std::size_t count = read(piece->plain.get() + piece->size, wanted - piece->size);
                    if (count == 0) break;
                    piece->size += count;
                }
                const auto bytes = reinterpret_cast<const unsigned char*>(piece->plain.get());
                entry.checksum = crc32_gzip_refl(entry.checksum, bytes, piece->size);
                entry.size += piece->size;
                last = piece->size < wanted || entry.size == size;

                piece->entry = entry;
                piece->first = first;
                piece->last = last;
                submit(std::move(piece));
            }
        } catch (...) {
            // Half an entry can't be taken back.
            if (!first) fail(std::current_exception());
            throw;
        }
    }

    std::unique_ptr<Piece> take_free() {
        std::unique_lock lock(mutex);
        written.wait(lock, [&] { return pieces.size() < most_pieces; });
        if (failure) std::rethrow_exception(failure);
        if (spare.empty()) return std::make_unique<Piece>();
        std::unique_ptr<Piece> piece = std::move(spare.back());
        spare.pop_back();
        piece->size = 0;
        piece->ready = false;
        return piece;
    }

    void submit(std::unique_ptr<Piece> piece) {
        const std::lock_guard lock(mutex);
        unpacked.push_back(piece.get());
        pieces.push_back(std::move(piece));
        to_pack.notify_one();
    }

    void fail(std::exception_ptr reason) {
        const std::lock_guard lock(mutex);
        if (!failure) failure = std::move(reason);
    }

    void work(std::stop_token stop) {
        Deflater deflater;
        std::unique_lock lock(mutex);
        while (to_pack.wait(lock, stop, [&] { return !unpacked.empty(); }) && !stop.stop_requested()) {
            Piece& piece = *unpacked.front();
            unpacked.pop_front();
            run_unlocked(lock, [&] {
                piece.content = {piece.plain.get(), piece.size};
                if (piece.entry.method == zip::deflated) deflater.pack(piece);
            });
            piece.ready = true;
            write_ready_pieces(lock);
        }
    }

    /// Whichever worker finds the next piece ready writes it, and all that are ready after it.
    void write_ready_pieces(std::unique_lock<std::mutex>& lock) {
        if (writing) return;
        writing = true;
        while (!pieces.empty() && pieces.front()->ready) {
            const Piece& piece = *pieces.front();
            run_unlocked(lock, [&] { output.write(piece.entry, piece.content, piece.first, piece.last); });
            spare.push_back(std::move(pieces.front()));
            pieces.pop_front();
            written.notify_all();
        }
        writing = false;
    }

    /// Does nothing any more once something has failed.
    template <class Body>
    void run_unlocked(std::unique_lock<std::mutex>& lock, Body body) {
        if (failure) return;
        lock.unlock();
        std::exception_ptr thrown;
        try {
            body();
        } catch (...) {
            thrown = std::current_exception();
        }
        lock.lock();
        if (thrown && !failure) failure = thrown;
    }

    void finish() {
        std::unique_lock lock(mutex);
        written.wait(lock, [&] { return pieces.empty(); });
        if (failure) std::rethrow_exception(failure);
        output.finish();
    }

    ZipOutput output; // used by the worker that has set `writing`
    const std::optional<std::time_t> modified_at;

    std::mutex mutex; // guards all below
    std::condition_variable_any to_pack, written;
    std::deque<std::unique_ptr<Piece>> pieces; // in the order of the file, until they are written
    std::deque<Piece*> unpacked;               // those that no worker has taken yet
    std::vector<std::unique_ptr<Piece>> spare;
    std::exception_ptr failure;
    bool writing = false;
    std::vector<std::jthread> workers; // last, so that they end first
};

ZipWriter::ZipWriter(const std::filesystem::path& target, std::optional<std::time_t> modified_at)
    : target_(std::make_unique<Target>(target, modified_at)) {}
ZipWriter::~ZipWriter() = default;

void ZipWriter::add_bytes(std::string_view name, std::string_view bytes, Method method) {
    ZipOutput::Entry entry = target_->entry(name, method, std::time(nullptr));
    target_->add(std::move(entry), bytes.size(), [&](char* into, std::size_t size) {
        const std::size_t count = bytes.copy(into, size);
        bytes.remove_prefix(count);
        return count;
    });
}

void ZipWriter::add_file(std::string_view name, const std::filesystem::path& path, Method method,
                         std::stop_token stop, const std::function<void(std::string_view piece)>& seen) {
    const Descriptor file = open_file(path, O_RDONLY);
    struct stat status {};
    if (fstat(file.number(), &status) != 0) throw SystemError(errno);
    // A file that grows meanwhile, like a log, is taken as long as it is now.
    target_->add(target_->entry(name, method, status.st_mtime), static_cast<std::uint64_t>(status.st_size),
                 [&](char* into, std::size_t size) {
                     if (stop.stop_requested()) throw Stopped();
                     const std::size_t count = read_some(file.number(), into, size);
                     if (seen && count > 0) seen({into, count});
                     return count;
                 });
}

void ZipWriter::add_folder(std::string_view name) {
    ZipOutput::Entry entry = target_->entry(name, Method::stored, std::time(nullptr));
    if (!entry.name.ends_with('/')) entry.name += '/';
    entry.mode = S_IFDIR | 0755;
    target_->add(std::move(entry), 0, {});
}

void ZipWriter::finish() { target_->finish(); }
