// The hundreds of lookups and files of a modpack, worked on side by side.
#pragma once

#include "content/platform_access.h"

#include <functional>
#include <map>
#include <mutex>
#include <stop_token>
#include <string>
#include <vector>

namespace modpacks {

/// Calls work(index) for each target, at most `limit` at a time. Entries with the same target run one after
/// the other, and `finished` is called in the order of the list. After an Error no later entry begins; once
/// the running ones have ended, the Error of the earliest entry is thrown.
void place_side_by_side(const std::vector<std::string>& targets, std::size_t limit, std::stop_token stop,
                        const std::function<void(std::size_t index, std::stop_token stop)>& work,
                        const std::function<void(std::size_t index)>& finished = {});

/// Whether a service was silent, couldn't be reached or failed, and may answer another time. A refusal is an
/// answer, and so is a wrong file.
bool is_no_answer(const Error& error);

/// Remembers which services have timed out, so that an installation waits for each once, not once per file.
class SilentServices {
public:
    /// Runs the request. If an earlier one timed out and the service answered nothing else meanwhile, throws
    /// that timeout at once instead.
    void ask(const std::string& service, const std::function<void()>& request);
    /// A download with three attempts; its host is the service.
    http::ReceivedFile download(const content::PlatformAccess& access, const std::string& url,
                                const http::Destination& destination, std::stop_token stop,
                                content::Addresses allowed = content::Addresses::any);

private:
    struct Service {
        std::size_t answers = 0;
        std::string silence; // its text
    };
    std::mutex mutex_; // guards services_; held for moments only
    std::map<std::string, Service> services_;
};

} // namespace modpacks
