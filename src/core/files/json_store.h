// A record that is kept in a JSON file: read afresh by whoever needs it, changed under a lock, replaced in
// one step. A damaged file reads as empty, and is set aside before anything is written in its place.
//
// A JsonStore holds nothing but its file's name, and its lock goes by that name. So it can be a member, or be
// made where it is needed:
//
//     JsonStore<Index>(dir / "index.json", clock, log, {.locked_with = dir}).change([&](Index& index) { ...
//     });
#pragma once

#include "core/files/files.h"

#include <filesystem>
#include <optional>
#include <string>

/// A record with more than this counts as damaged.
struct RecordLimits {
    std::uint64_t most_bytes = UINT64_MAX;
    json::TextRules rules = {};
};
/// For all that lies in a game directory: an archive or a share may have brought it.
inline constexpr RecordLimits in_game_dir{32 << 20, json::from_a_stranger};

/// The text of a JSON file; nothing when there is no such file. Throws json::ReadError when it is no UTF-8 or
/// has more than `most_bytes`, SystemError when it can't be read.
std::optional<std::string> read_json_text(const std::filesystem::path& file, std::uint64_t most_bytes);

/// Nothing when there is no such file.
/// Throws json::ReadError when it is damaged, SystemError when it can't be read.
template <class T>
std::optional<T> read_json_file(const std::filesystem::path& file, const RecordLimits& limits = {}) {
    const std::optional<std::string> text = read_json_text(file, limits.most_bytes);
    if (!text) return std::nullopt;
    return json::read_record_text<T>(*text, limits.rules);
}

/// Nothing when the file is missing or damaged or can't be read.
template <class T>
std::optional<T> read_json_if_whole(const std::filesystem::path& file, const RecordLimits& limits = {}) {
    try {
        return read_json_file<T>(file, limits);
    } catch (const Error&) {
        return std::nullopt;
    }
}

/// The lock on a file or folder within this program, however its path is spelt. The thread that holds it may
/// take it again. It is for the moments from a reading to a writing: wait for nothing under it.
class StoreLock {
public:
    explicit StoreLock(const std::filesystem::path& path);
    StoreLock(const StoreLock&) = delete;
    ~StoreLock();

private:
    std::string key_; // empty when this thread had the lock already
};

struct StoreOptions {
    /// The folder whose stores share one lock; empty: the file has a lock of its own.
    std::filesystem::path locked_with = {};
    bool compact = false; // else indented
    Access access = Access::everybody;
    RecordLimits limits = {};
};

template <class T>
class JsonStore {
public:
    JsonStore(std::filesystem::path file, const Clock& clock, DiagnosticLog& log, StoreOptions options = {})
        : file_(std::move(file)), clock_(clock), log_(log), options_(std::move(options)) {}

    const std::filesystem::path& file() const { return file_; }

    /// As read_json_file. No reader waits for a writer.
    std::optional<T> read() const { return read_json_file<T>(file_, options_.limits); }
    /// Empty when the file is missing or damaged or can't be read.
    T load() const { return read_json_if_whole<T>(file_, options_.limits).value_or(T{}); }

    /// Loads, runs `body(T&)` and writes, without another writer in between; answers what is stored now. When
    /// the body throws or changes nothing, the file stays as it is. Throws SystemError when the file is there
    /// but can't be opened: it may well be whole.
    template <class Body>
    T change(Body body) const {
        const StoreLock held = lock();
        T value{};
        bool damaged = false;
        try {
            value = read().value_or(T{});
        } catch (const json::ReadError&) {
            damaged = true;
        }
        const std::string before = text_of(value);
        body(value);
        const std::string after = text_of(value);
        if (after == before) return value;
        if (damaged) set_aside();
        write_file_atomic(file_, after, options_.access);
        return value;
    }

    /// Writes the whole record, whatever was stored.
    void write(const T& value) const {
        const StoreLock held = lock();
        read_or_set_aside();
        overwrite(value);
    }

    // The steps, for a store that has rules of its own between them.

    [[nodiscard]] StoreLock lock() const {
        return StoreLock(options_.locked_with.empty() ? file_ : options_.locked_with);
    }
    /// Nothing when the file is missing, or was damaged and is out of the way now. Hold the lock.
    std::optional<T> read_or_set_aside() const {
        try {
            return read();
        } catch (const json::ReadError&) {
            set_aside();
            return std::nullopt;
        }
    }
    void set_aside() const { set_aside_damaged(file_, clock_, log_); }
    /// Writes without a look at what is there.
    void overwrite(const T& value) const { write_file_atomic(file_, text_of(value), options_.access); }

private:
    std::string text_of(const T& value) const {
        return options_.compact ? json::write_compact_json(value) : json::write_pretty_json(value);
    }

    std::filesystem::path file_;
    const Clock& clock_;
    DiagnosticLog& log_;
    StoreOptions options_;
};
