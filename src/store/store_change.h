// What the user buys, gives away or redeems. When no answer comes it may have been done all the same, and he
// is told so before he pays twice.
#pragma once

#include "core/http/unanswered.h"
#include "social/social_api.h"

namespace store {

/// Posts to a path below "/store" and gives the answer's `data`.
template <class T>
T change_store(SocialApi& api, const std::string& path, const json::Object& body, std::stop_token stop) {
    http::Request request = http::Request::json("POST", path, body);
    request.time_limit = std::chrono::minutes(1); // a payment may take that long
    try {
        http::Response response = api.successful(request, std::move(stop));
        return http::decode<Envelope<T>>(response, http::BrokenBody::own_text).data;
    } catch (const http::Unanswered&) {
        throw Error("Keine Antwort vom Shop. Ob der Vorgang ausgeführt wurde, ist offen. Bitte prüfe zuerst "
                    "deine Käufe.");
    }
}

} // namespace store
