/*
 * Puts a request under the content service's base address, sends it, and reads a reply's body up
 * to a size limit. The two steps are apart so that the caller can judge the status before it
 * reads.
 */
#include "servers/bridge_service.h"

#include "core/text/text.h"
#include "core/torvane_services.h"
#include "core/with_text.h"

namespace servers {

http::Response ask_bridge_service(http::Web& web, http::Request request, std::stop_token stop) {
    request.url = TorvaneServices::get().content_api() + "/server-bridge/v1/client/" + request.url;
    return web.send_guarded_request({.time_limit = std::chrono::seconds(15), .follows_redirects = false},
                                    request, stop, http::Admission::awaited);
}

std::string read_limited_body(http::Response& response, std::size_t limit) {
    const std::uint64_t announced = parse_number(response.header("Content-Length").value_or("")).value_or(0);
    std::string body;
    char piece[16384];
    // A missing or unreadable length counts as 0, so the bytes really read decide. A body of
    // exactly `limit` bytes passes, since the next read gives 0; one byte more ends the loop and
    // throws.
    while (announced <= limit && body.size() <= limit) {
        const std::size_t count =
            with_text("Download fehlgeschlagen", [&] { return response.read(piece, sizeof piece); });
        if (count == 0) return body;
        body.append(piece, count);
    }
    throw Error("Antwort zu groß");
}

} // namespace servers
