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

/// Calls work(index) for each target, at most `limit` at a time, with the outcome of one after the other:
/// those of the same target come in their order, and so does `finished`. After an Error no later one begins;
/// the earliest is thrown when all before it have ended.
void place_side_by_side(const std::vector<std::string>& targets, std::size_t limit, std::stop_token stop,
                        const std::function<void(std::size_t index, std::stop_token stop)>& work,
                        const std::function<void(std::size_t index)>& finished = {});

/// Lets a service that has fallen silent cost one piece of work its time limit once, and not for each file.
class SilentServices {
public:
    /// Runs the request, or throws at once what an earlier one threw: one that had its time limit run out
    /// while the service answered no other.
    void ask(const std::string& service, const std::function<void()>& request);
    /// A download with three attempts; its host is the service.
    http::ReceivedFile download(const content::PlatformAccess& access, const std::string& url,
                                const http::Destination& destination, std::stop_token stop);

private:
    struct Service {
        std::size_t answers = 0;
        std::string silence; // its text
    };
    std::mutex mutex_; // guards services_; held for moments only
    std::map<std::string, Service> services_;
};

} // namespace modpacks
