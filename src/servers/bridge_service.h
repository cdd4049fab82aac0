// The part of the maker's content service that knows the packs of the partner servers, and which of their
// players came through this launcher.
#pragma once

#include "core/http/web.h"

namespace servers {

/// Sends a request whose `url` is a path below the service's interface. It waits for its turn, takes 15
/// seconds at most, and follows no redirect. Any status comes back.
http::Response ask_bridge_service(http::Web& web, http::Request request, std::stop_token stop);

/// Throws "Antwort zu groß" or "Download fehlgeschlagen".
std::string read_limited_body(http::Response& response, std::size_t limit);

} // namespace servers
