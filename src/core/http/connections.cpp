/*
 * Keeps finished connections so that a later request to the same origin can skip the setup.
 * Whoever takes one owns it alone until giving it back, which stamps it and also thins out the
 * list. The mutex covers only the list, never a transfer or the closing of a connection.
 */
#include "core/http/connections.h"

#include "core/http/web.h"

#include <algorithm>

namespace http {
namespace {

using std::chrono::steady_clock;

constexpr std::ptrdiff_t most_unused = 64;
/// Servers close a connection themselves after a minute or some.
constexpr std::chrono::minutes longest_unused(2);

} // namespace

Connection::Connection(std::string its_origin) : origin(std::move(its_origin)) {
    // A static is set once even when several threads get here together, and before the first
    // handle is made.
    static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
    if (ready != CURLE_OK) throw Failure(curl_easy_strerror(ready));
    handle.reset(curl_easy_init());
    driver.reset(curl_multi_init());
    if (!handle || !driver) throw std::bad_alloc();
    // Each driver serves one origin and one transfer at a time, so it needs to keep no more than
    // one connection open.
    curl_multi_setopt(driver.get(), CURLMOPT_MAXCONNECTS, 1L);
}

std::unique_ptr<Connection> Connections::take(const std::string& origin) {
    {
        std::lock_guard lock(mutex_);
        // Searched from the end, so the one used last, which is likeliest to be still open, is
        // taken first.
        auto found = std::find_if(unused_.rbegin(), unused_.rend(),
                                  [&](const auto& connection) { return connection->origin == origin; });
        if (found != unused_.rend()) {
            std::unique_ptr<Connection> connection = std::move(*found);
            // A reverse iterator's base() lies one element further on; next() makes up for that,
            // so the emptied place itself is erased.
            unused_.erase(std::next(found).base());
            return connection;
        }
    }
    return std::make_unique<Connection>(origin);
}

void Connections::give_back(std::unique_ptr<Connection> connection) {
    curl_easy_reset(connection->handle.get()); // the options go, what it remembers of the server stays
    connection->last_used = steady_clock::now();
    // Declared before the lock and therefore destroyed after it: closing may take time, and other
    // threads needn't wait.
    std::vector<std::unique_ptr<Connection>> closed; // after the lock is free again
    std::lock_guard lock(mutex_);
    unused_.push_back(std::move(connection));
    // The one just added has an age of zero, so the search always ends at an element.
    auto first_kept = std::find_if(unused_.begin(), unused_.end(), [&](const auto& unused) {
        return unused_.back()->last_used - unused->last_used < longest_unused;
    });
    // With 65 fresh ones the first kept is the second, and the oldest is closed.
    if (unused_.end() - first_kept > most_unused) first_kept = unused_.end() - most_unused;
    std::move(unused_.begin(), first_kept, std::back_inserter(closed));
    unused_.erase(unused_.begin(), first_kept);
}

void Connections::close_unused() {
    std::vector<std::unique_ptr<Connection>> closed; // after the lock is free again
    std::lock_guard lock(mutex_);
    closed.swap(unused_);
}

} // namespace http
