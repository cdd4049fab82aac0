#include "versions/game_downloads.h"

#include "core/crypto/crypto.h"
#include "core/tasks/tasks.h"
#include "core/text/text.h"

bool file_matches(const GameFile& file, Check check) {
    std::error_code missing;
    const std::uint64_t size = std::filesystem::file_size(file.path, missing);
    if (missing || size != file.expected.size.value_or(size)) return false;
    // Nobody fetches an empty file, unless it is known to be empty.
    if (size == 0 && !file.expected.size) return false;
    if (check == Check::size || file.expected.sha1.empty()) return true;
    try {
        return equal_ignoring_ascii_case(digest_file(DigestKind::sha1, file.path), file.expected.sha1);
    } catch (const SystemError&) {
        return false;
    }
}

void GameDownloads::ensure(const GameFile& file, Check check, std::stop_token stop,
                           const Received& received) {
    if (file_matches(file, check)) return;
    const OneAtATime::Turn turn = files_.wait_for(file.path, stop);
    if (file_matches(file, check)) return; // somebody else has fetched it meanwhile
    download_with_retries(file, stop, received);
}

void GameDownloads::download_with_retries(const GameFile& file, std::stop_token stop,
                                          const Received& received) {
    constexpr int attempts = 3;
    http::Request request;
    request.url = file.url;
    for (int attempt = 1;; ++attempt) {
        const bool is_last = attempt == attempts;
        try {
            return web_.download({}, request, file.path, file.expected, stop, received);
        } catch (const http::WrongFile&) {
            if (is_last || !file.persistent)
                throw Error("Beschädigte Datei empfangen: " + file.path.filename().string());
        } catch (const http::ErrorStatus&) {
            if (is_last || !file.persistent) throw;
        } catch (const http::Failure&) {
            if (is_last) throw;
        } catch (const http::Refused&) {
            if (is_last) throw;
        }
        if (!sleep_for(attempt * file.pause, stop)) throw Stopped();
    }
}
