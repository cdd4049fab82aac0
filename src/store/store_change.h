// What the user buys, gives away or redeems. Without an answer of the shop's that can be read it may have
// been done all the same, and he is told so before he pays twice.
#pragma once

#include "core/http/unanswered.h"
#include "core/with_text.h"
#include "social/social_api.h"

namespace store {

/// A post to a path below "/store" that has a minute: whoever takes the payment may need it.
inline http::Request payment_request(const std::string& path, const json::Object& body) {
    http::Request request = http::Request::json("POST", path, body);
    request.time_limit = std::chrono::minutes(1);
    return request;
}

/// Sends such a request and gives the answer's `data`.
template <class T>
T change_store(SocialApi& api, const std::string& path, const json::Object& body, std::stop_token stop) {
    constexpr std::string_view open = "Keine Antwort vom Shop. Ob der Vorgang ausgeführt wurde, ist offen. "
                                      "Bitte prüfe zuerst deine Käufe.";
    try {
        http::Response response = api.successful(payment_request(path, body), std::move(stop));
        return with_text(open, [&] { return SocialApi::read_body<Envelope<T>>(response).data; });
    } catch (const http::Unanswered&) {
        throw Error(std::string(open));
    }
}

} // namespace store
