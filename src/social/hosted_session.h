// A shared world as the backend knows it now, for a game that wants to join it.
#pragma once

#include "core/text/identifier.h"
#include "social/social_api.h"

namespace social {

/// The backend's record as it came. Throws "Ungültige Weltkennung" before anything is asked.
inline json::Value get_hosted_session(SocialApi& api, std::string_view session_id, std::stop_token stop) {
    if (!is_plain_identifier(session_id)) throw Error("Ungültige Weltkennung");
    return api.get<json::Value>(api_path("/sessions/{}", {session_id}), std::move(stop),
                                http::Admission::awaited);
}

} // namespace social
