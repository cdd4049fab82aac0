#include "core/archive/archive.h"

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

/// How much content goes to a worker at a time: a part of a large file, or many small ones. With all batches
/// that may be under way, the writer holds some 40 MB.
constexpr std::size_t batch_size = 512 * 1024;
constexpr std::size_t most_entries_in_batch = 1000;
constexpr std::size_t most_batches = 32;
constexpr unsigned most_workers = 16;

/// An entry, or a part of one.
struct Part {
    ZipOutput::Entry entry; // as far as it goes with this part
    bool first = false, last = false;
    std::string_view content; // plain first, then as it goes into the file
};

struct Batch {
    // Bytes that don't shrink take five more for every block.
    static constexpr std::size_t packed_capacity = batch_size + batch_size / 16;

    std::vector<Part> parts;
    std::size_t filled = 0; // of the plain bytes
    std::unique_ptr<char[]> plain = std::make_unique_for_overwrite<char[]>(batch_size);
    std::unique_ptr<char[]> packed = std::make_unique_for_overwrite<char[]>(packed_capacity);
    bool ready = false;
};

/// Packs parts one by one so that, joined, they are one deflate stream: all but the last end on a whole byte
/// and without an end mark.
class Deflater {
public:
    void pack(Batch& batch) {
        std::size_t used = 0;
        for (Part& part : batch.parts) {
            if (part.entry.method != zip::deflated) continue;
            char* const into = batch.packed.get() + used;
            const std::size_t size = pack(part, into, Batch::packed_capacity - used);
            part.content = {into, size};
            used += size;
        }
    }

private:
    std::size_t pack(const Part& part, char* into, std::size_t room) {
        isal_zstream stream;
        isal_deflate_init(&stream);
        stream.level = level;
        stream.level_buf = work_space_.get();
        stream.level_buf_size = ISAL_DEF_LVL2_DEFAULT;
        stream.next_in = reinterpret_cast<std::uint8_t*>(const_cast<char*>(part.content.data()));
        stream.avail_in = static_cast<std::uint32_t>(part.content.size());
        stream.next_out = reinterpret_cast<std::uint8_t*>(into);
        stream.avail_out = static_cast<std::uint32_t>(room);
        stream.end_of_stream = part.last;
        stream.flush = part.last ? NO_FLUSH : SYNC_FLUSH;
        if (isal_deflate(&stream) != COMP_OK || stream.avail_in > 0 || stream.avail_out == 0) {
            throw Error("i/o error: deflate failed");
        }
        return room - stream.avail_out;
    }

    static constexpr int level = 2;
    std::unique_ptr<std::uint8_t[]> work_space_ =
        std::make_unique_for_overwrite<std::uint8_t[]>(ISAL_DEF_LVL2_DEFAULT);
};

} // namespace

struct ZipWriter::Target {
    Target(const std::filesystem::path& path, std::optional<std::time_t> time)
        : modified_at(time), output(path) {
        const unsigned count = std::clamp(std::thread::hardware_concurrency(), 1u, most_workers);
        for (unsigned number = 0; number < count; ++number) {
            workers.emplace_back([this](std::stop_token stop) { work(stop); });
        }
    }

    ZipOutput::Entry entry(std::string_view name, Method method, std::time_t time) const {
        if (name.size() > 0xffff) throw Error("invalid Zip archive: Entry name too long");
        ZipOutput::Entry entry;
        entry.name = name;
        entry.method = method == Method::deflated ? zip::deflated : zip::stored;
        entry.modified_at = modified_at.value_or(time);
        return entry;
    }

    using Read = std::function<std::size_t(char* into, std::size_t size)>;

    /// The entry's content ends after `size` bytes, or earlier when there are no more.
    void add(ZipOutput::Entry entry, std::uint64_t size, const Read& read) {
        constexpr std::uint64_t room_for_stored_blocks = 0xffffff;
        entry.wide = size >= zip::see_extra - room_for_stored_blocks;
        bool first = true;
        try {
            for (bool last = false; !last; first = false) {
                const std::uint64_t left = size - entry.size;
                Batch& to = batch_with_room(std::min<std::uint64_t>(left, batch_size));
                char* const start = to.plain.get() + to.filled;
                const std::size_t wanted = std::min<std::uint64_t>(left, batch_size - to.filled);
                std::size_t done = 0;
                while (done < wanted) {
                    const std::size_t count = read(start + done, wanted - done);
                    if (count == 0) break;
                    done += count;
                }
                entry.checksum =
                    crc32_gzip_refl(entry.checksum, reinterpret_cast<const unsigned char*>(start), done);
                entry.size += done;
                last = done < wanted || entry.size == size;
                to.parts.push_back({entry, first, last, {start, done}});
                to.filled += done;
            }
        } catch (...) {
            // Half an entry can't be taken back.
            if (!first) fail(std::current_exception());
            throw;
        }
    }

    /// The batch that is being filled, or a fresh one when it hasn't that much room.
    /// Throws what went wrong with earlier ones.
    Batch& batch_with_room(std::size_t size) {
        const bool full = filling && (batch_size - filling->filled < size ||
                                      filling->parts.size() == most_entries_in_batch);
        if (full) submit();
        if (filling) return *filling;

        std::unique_lock lock(mutex);
        written.wait(lock, [&] { return batches.size() < most_batches; });
        if (failure) std::rethrow_exception(failure);
        if (spare.empty()) {
            filling = std::make_unique<Batch>();
        } else {
            filling = std::move(spare.back());
            spare.pop_back();
        }
        return *filling;
    }

    void submit() {
        const std::lock_guard lock(mutex);
        unpacked.push_back(filling.get());
        batches.push_back(std::move(filling));
        to_pack.notify_one();
    }

    void finish() {
        if (filling) submit();
        std::unique_lock lock(mutex);
        written.wait(lock, [&] { return batches.empty(); });
        if (failure) std::rethrow_exception(failure);
        output.finish();
    }

    void fail(std::exception_ptr reason) {
        const std::lock_guard lock(mutex);
        if (!failure) failure = std::move(reason);
    }

    void work(std::stop_token stop) {
        Deflater deflater;
        std::unique_lock lock(mutex);
        while (to_pack.wait(lock, stop, [&] { return !unpacked.empty(); }) && !stop.stop_requested()) {
            Batch& batch = *unpacked.front();
            unpacked.pop_front();
            run_unlocked(lock, [&] { deflater.pack(batch); });
            batch.ready = true;
            write_ready_batches(lock);
        }
    }

    /// Whichever worker finds the next batch ready writes it, and all that are ready after it.
    void write_ready_batches(std::unique_lock<std::mutex>& lock) {
        if (writing) return;
        writing = true;
        while (!batches.empty() && batches.front()->ready) {
            Batch& batch = *batches.front();
            run_unlocked(lock, [&] {
                for (const Part& part : batch.parts)
                    output.write(part.entry, part.content, part.first, part.last);
            });
            batch.parts.clear();
            batch.filled = 0;
            batch.ready = false;
            spare.push_back(std::move(batches.front()));
            batches.pop_front();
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

    const std::optional<std::time_t> modified_at;
    std::unique_ptr<Batch> filling; // by the caller
    ZipOutput output;               // used by the worker that has set `writing`

    std::mutex mutex; // guards all below
    std::condition_variable_any to_pack, written;
    std::deque<std::unique_ptr<Batch>> batches; // in the order of the file, until they are written
    std::deque<Batch*> unpacked;                // those that no worker has taken yet
    std::vector<std::unique_ptr<Batch>> spare;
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

void ZipWriter::finish() { target_->finish(); }
