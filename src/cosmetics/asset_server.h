// What is worn names its image by an address. The built-in images get theirs from this small HTTP server on
// the loopback, which starts when the first is needed and runs until the launcher ends.
#pragma once

#include "core/tasks/tasks.h"

#include <cstdint>
#include <optional>
#include <string>

namespace cosmetics {

class AssetServer {
public:
    explicit AssetServer(Tasks& tasks) : tasks_(tasks) {}

    /// Good for this run of the launcher only: the next has another port. Nothing when the id has no built-in
    /// image, or when the server can't be started; the next call tries again.
    std::optional<std::string> builtin_asset_url(std::string_view id);

private:
    Tasks& tasks_;
    std::mutex mutex_; // guards port_, and is held while the server is started
    std::optional<std::uint16_t> port_;
};

} // namespace cosmetics
