/*
 * Checks files on the disk and downloads those that don't match. ensure looks once without
 * waiting, then takes the turn for the path, looks again and downloads. The digest is learned
 * before the first look if the check needs it, otherwise not until a download is due.
 */
#include "versions/game_downloads.h"

#include "core/files/file_digests.h"
#include "core/http/download.h"
#include "core/text/text.h"

#include <algorithm>

// An unknown size is compared with itself and so always fits. Without a known digest the size
// decides, even under FileCheck::digest. A file that can't be read counts as not matching.
bool file_matches(const GameFile& file, FileCheck check) {
    std::error_code missing;
    const std::uint64_t size = std::filesystem::file_size(file.path, missing);
    if (missing || size != file.expected.size.value_or(size)) return false;
    // Nobody fetches an empty file, unless it is known to be empty.
    if (size == 0 && !file.expected.size) return false;
    if (check == FileCheck::size || file.expected.sha1.empty()) return true;
    try {
        return equal_ignoring_ascii_case(read_digests(file.path, {.sha1 = true}).sha1, file.expected.sha1);
    } catch (const SystemError&) {
        return false;
    }
}

std::size_t parallel_downloads(const LauncherSettings& settings) {
    // The smaller setting wins, within 1 to 16: 20 and 8 give 8, 0 and 8 give 1, 40 and 30 give
    // 16.
    return std::clamp(std::min(settings.maxConcurrentDownloads, settings.maxConcurrentWrites), 1u, 16u);
}

void GameDownloads::ensure(const GameFile& wanted, FileCheck check, std::stop_token stop,
                           const Received& received) {
    // A copy, because learn_digest writes the digest into it.
    GameFile file = wanted;
    if (check == FileCheck::digest) learn_digest(file, stop);
    if (file_matches(file, check)) return;
    const OneAtATime::Turn turn = files_.wait_for(file.path, stop);
    if (file_matches(file, check)) return; // somebody else has fetched it meanwhile
    download_with_retries(std::move(file), stop, received);
}

/// Asks the file's repository for the digest when nobody has told it.
void GameDownloads::learn_digest(GameFile& file, std::stop_token stop) {
    if (!file.in_repository || !file.expected.sha1.empty()) return;
    const auto read_digest = [&](http::Response& response) -> std::string {
        if (response.status() == 403 || response.status() == 404) return ""; // it keeps none
        response.fail_unless_ok();
        const std::string text = response.text();
        // Takes the text up to the first blank or line break, as a file name may follow the
        // digest. What remains must be 40 hexadecimal digits.
        const std::string digest(text.substr(0, text.find_first_of(" \r\n")));
        if (digest.size() != 40 || !from_hex(digest))
            throw Error("Beschädigte Datei empfangen: " + file.path.filename().string() + ".sha1");
        return digest;
    };
    file.expected.sha1 =
        web_.ask_together({.time_limit = std::chrono::seconds(30)}, file.url + ".sha1", stop, read_digest);
}

void GameDownloads::download_with_retries(GameFile file, std::stop_token stop, const Received& received) {
    const http::Attempts attempts{
        .pause = file.pause, .after_error_status = file.persistent, .after_wrong_file = file.persistent};
    try {
        http::with_three_attempts(attempts, stop, [&] {
            // Returns at once when the digest is known; otherwise a failed question for it uses up
            // an attempt like a failed download.
            learn_digest(file, stop);
            web_.download({}, {.url = file.url}, file.path, file.expected, stop, received);
        });
    } catch (const http::WrongFile&) {
        throw Error("Beschädigte Datei empfangen: " + file.path.filename().string());
    }
}
