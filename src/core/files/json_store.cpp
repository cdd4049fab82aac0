#include "core/files/json_store.h"

#include "core/text/text.h"

#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>

namespace fs = std::filesystem;

namespace {

/// The locks that are held right now. They belong to the process, as the files do to the machine.
struct HeldLocks {
    std::mutex mutex; // guards the holders
    std::condition_variable released;
    std::map<std::string, std::thread::id> holders;
};

HeldLocks& held_locks() {
    static HeldLocks locks;
    return locks;
}

std::string real_name(const fs::path& path) {
    std::error_code error;
    fs::path real = fs::weakly_canonical(path, error);
    if (error) real = path.lexically_normal();
    return real / ""; // a folder that doesn't exist yet keeps its last slash, or its lack of one
}

} // namespace

std::optional<std::string> read_json_text(const fs::path& file, std::uint64_t most_bytes) {
    std::error_code missing;
    const std::uintmax_t size = fs::file_size(file, missing);
    if (!missing && size > most_bytes) throw json::ReadError("file is too large");
    std::optional<std::string> text = read_file_if_present(file);
    if (text && !is_valid_utf8(*text)) throw json::ReadError("stream did not contain valid UTF-8");
    return text;
}

StoreLock::StoreLock(const fs::path& path) {
    std::string key = real_name(path);
    HeldLocks& locks = held_locks();
    std::unique_lock lock(locks.mutex);
    const auto held = locks.holders.find(key);
    if (held != locks.holders.end() && held->second == std::this_thread::get_id()) return;
    locks.released.wait(lock, [&] { return !locks.holders.contains(key); });
    locks.holders.emplace(key, std::this_thread::get_id());
    key_ = std::move(key);
}

StoreLock::~StoreLock() {
    if (key_.empty()) return;
    HeldLocks& locks = held_locks();
    std::lock_guard lock(locks.mutex);
    locks.holders.erase(key_);
    locks.released.notify_all();
}
