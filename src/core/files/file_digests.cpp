#include "core/files/file_digests.h"

#include "core/error.h"
#include "core/files/descriptor.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <thread>

namespace fs = std::filesystem;

namespace {

constexpr std::int64_t millisecond = 1'000'000, second = 1000 * millisecond;

std::int64_t nanoseconds(const timespec& time) {
    constexpr std::int64_t farthest = INT64_MAX / second - 1; // archives bring dates of any century
    return std::clamp<std::int64_t>(time.tv_sec, -farthest, farthest) * second + time.tv_nsec;
}

FileState state_of(const struct stat& status) {
    if (!S_ISREG(status.st_mode)) throw SystemError(S_ISDIR(status.st_mode) ? EISDIR : EINVAL);
    return {status.st_dev, status.st_ino, static_cast<std::uint64_t>(status.st_size),
            nanoseconds(status.st_mtim), nanoseconds(status.st_ctim)};
}

FileState state_of(const Descriptor& file) {
    struct stat status {};
    if (fstat(file.number(), &status) != 0) throw SystemError(errno);
    return state_of(status);
}

/// A file's times come from a clock that ticks every few milliseconds, and some disks keep them only to two
/// seconds. Within the tick a second change leaves them as they are.
/// This says how long that can still happen.
std::int64_t rest_of_tick(std::int64_t file_time) {
    timespec now{};
    clock_gettime(CLOCK_REALTIME_COARSE, &now);
    const bool is_rounded = file_time % (10 * millisecond) == 0;
    return file_time - nanoseconds(now) + (is_rounded ? 2 * second : 1);
}

/// True when every further change will show in the file's state.
/// A short rest is cheaper to wait for than a second reading.
bool wait_out_tick(const FileState& state) {
    for (;;) {
        const std::int64_t rest = rest_of_tick(state.changed_at);
        if (rest <= 0) return true;
        if (rest > 100 * millisecond) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}

WantedDigests missing_in(const Digests& known, WantedDigests wanted) {
    return {wanted.sha1 && known.sha1.empty(), wanted.sha256 && known.sha256.empty(),
            wanted.sha512 && known.sha512.empty()};
}

void complete(Digests& digests, const Digests& from) {
    for (std::string Digests::*kind : {&Digests::sha1, &Digests::sha256, &Digests::sha512}) {
        if ((digests.*kind).empty()) digests.*kind = from.*kind;
    }
}

} // namespace

FileState file_state(const fs::path& path) {
    struct stat status {};
    if (stat(path.c_str(), &status) != 0) throw SystemError(errno);
    return state_of(status);
}

DigestedFile read_digests(const fs::path& path, WantedDigests wanted, std::stop_token stop) {
    for (int attempt = 0; attempt < 3; ++attempt) {
        const Descriptor file = open_file(path, O_RDONLY | O_NONBLOCK | O_NOCTTY);
        const FileState state = state_of(file);
        RunningDigests digests(wanted);
        char piece[65536];
        while (const std::size_t count = read_some(file.number(), piece, sizeof piece)) {
            if (stop.stop_requested()) throw Stopped();
            digests.add({piece, count});
            if (digests.size() > state.size) break; // it grows, perhaps without end
        }
        if (digests.size() == state.size && state_of(file) == state) return {digests.finish(), state};
    }
    throw SystemError(EBUSY);
}

DigestedFile FileDigests::of(const fs::path& path, WantedDigests wanted, std::stop_token stop) {
    DigestedFile known = recall(file_state(path));
    if (!missing_in(known, wanted).any()) return known;

    const OneAtATime::Turn turn = being_read_.wait_for(
        std::to_string(known.state.device) + ":" + std::to_string(known.state.inode), stop);
    known = recall(file_state(path));
    const WantedDigests missing = missing_in(known, wanted);
    if (!missing.any()) return known;

    const bool is_settled = wait_out_tick(known.state);
    ++readings_;
    DigestedFile file = read_digests(path, missing, stop);
    if (file.state != known.state) // changed just now: what was known belongs to another content
        return !missing_in(file, wanted).any() ? file : read_digests(path, wanted, stop);
    complete(file, known);
    if (is_settled) keep(file);
    return file;
}

void FileDigests::remember(const fs::path& path, const Digests& digests) {
    pass_over_errors([&] {
        const FileState written = file_state(path);
        if (written.size != digests.size) return;
        // A writer of many files can't wait out a tick for each. Dated back by a nanosecond, the file shows
        // the next change even within the tick.
        if (rest_of_tick(written.modified_at) > 0) {
            const std::int64_t earlier = written.modified_at - 1;
            const timespec times[] = {{0, UTIME_OMIT}, {earlier / second, earlier % second}};
            if (utimensat(AT_FDCWD, path.c_str(), times, 0) != 0) return;
        }
        const FileState state = file_state(path);
        if (state.inode == written.inode && state.size == written.size) keep({digests, state});
    });
}

FileDigests::Names FileDigests::names_in(const fs::path& path, const std::function<Names()>& find) {
    if (std::optional<Names> known = known_names_in(path)) return std::move(*known);
    const FileState state = file_state(path);
    const bool is_settled = rest_of_tick(state.changed_at) <= 0; // else a change may not show
    Names names = find();
    std::size_t length = 0;
    for (const std::string& name : names) length += sizeof name + name.size();
    constexpr std::size_t most_kept = 10'000; // a stranger's file may have any number of them
    if (is_settled && length <= most_kept && file_state(path) == state) {
        std::lock_guard lock(mutex_);
        entry_of(state).names = names;
    }
    return names;
}

std::optional<FileDigests::Names> FileDigests::known_names_in(const fs::path& path) {
    std::optional<Names> names;
    pass_over_errors([&] {
        const FileState state = file_state(path);
        std::lock_guard lock(mutex_);
        names = entry_of(state).names;
    });
    return names;
}

/// Without digests when none are known of the file in this state.
DigestedFile FileDigests::recall(const FileState& state) {
    std::lock_guard lock(mutex_);
    const auto found = by_device_and_inode_.find({state.device, state.inode});
    if (found == by_device_and_inode_.end() || found->second.file.state != state)
        return {{state.size}, state};
    found->second.last_use = ++uses_;
    return found->second.file;
}

void FileDigests::keep(const DigestedFile& file) {
    std::lock_guard lock(mutex_);
    entry_of(file.state).file = file;
}

/// Empty when nothing is known of the file in this state. Hold the mutex.
FileDigests::Entry& FileDigests::entry_of(const FileState& state) {
    Entry& entry = by_device_and_inode_[{state.device, state.inode}];
    if (entry.file.state != state) entry = {{{state.size}, state}};
    entry.last_use = ++uses_;
    if (by_device_and_inode_.size() > most_files_) {
        std::erase_if(by_device_and_inode_,
                      [&](const auto& other) { return uses_ - other.second.last_use > most_files_ / 2; });
    }
    return entry;
}
