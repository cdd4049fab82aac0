// Files that a game needs from the web: fetched when they are missing or damaged, never otherwise.
#pragma once

#include "core/http/web.h"
#include "core/tasks/one_at_a_time.h"
#include "settings/launcher_settings.h"

#include <chrono>
#include <filesystem>
#include <functional>
#include <string>

/// A file, where it comes from, and what is known of it.
struct GameFile {
    std::filesystem::path path;
    std::string url;
    http::Expected expected;

    std::chrono::milliseconds pause{500}; // before the second attempt; the third waits twice as long
    bool persistent = false;              // a wrong answer, too, is worth another attempt
    bool in_repository = false;           // which may tell the digest: "lib-1.0.jar.sha1"
};

/// What a record says of a file by "size" and "sha1"; a size of 0 says nothing.
template <class Entry>
http::Expected expected_file(const Entry& entry) {
    http::Expected expected;
    if (entry.size > 0) expected.size = entry.size;
    expected.sha1 = entry.sha1;
    return expected;
}

/// How closely files that are there are looked at.
enum class FileCheck { size, digest };

/// Whether the file is there and whole.
bool file_matches(const GameFile& file, FileCheck check);

/// Transfers at a time, as the user has set them.
std::size_t parallel_downloads(const LauncherSettings& settings);

class GameDownloads {
public:
    using Received = http::Progress;

    explicit GameDownloads(http::Web& web) : web_(web) {}

    /// Fetches the file unless it is whole, with three attempts.
    /// Whoever wants a file that is under way waits for it.
    void ensure(const GameFile& file, FileCheck check, std::stop_token stop, const Received& received = {});

private:
    void learn_digest(GameFile& file, std::stop_token stop);
    void download_with_retries(GameFile file, std::stop_token stop, const Received& received);

    http::Web& web_;
    OneAtATime files_;
};
