// Asks the social backend, as the signed-in user:
//
//     auto blocked = social_api.get<std::vector<BlockedUser>>("/blocks", stop);
//     social_api.post(api_path("/friends/requests/{}/accept", {id}), stop);
//
// What comes back is the `data` of the answer; every failure is the text for the user. A session that is
// about to run out is renewed first. After a 401 it is renewed, too, but only a get is sent again. Paths
// begin below the backend's API; what they hold from outside comes in by api_path. Each request has ten
// seconds.
#pragma once

#include "core/clock.h"
#include "core/http/decode.h"
#include "core/tasks/one_at_a_time.h"
#include "social/session_renewal.h"
#include "social/social_records.h"
#include "social/social_session.h"

#include <chrono>
#include <initializer_list>
#include <map>
#include <mutex>
#include <stop_token>
#include <string>

/// The pattern with each "{}" replaced by the next piece, encoded as one segment or one value of the query.
std::string api_path(std::string_view pattern, std::initializer_list<std::string_view> pieces);

/// There is no session to ask with.
class NotConnected : public Error {
public:
    explicit NotConnected(const std::string& advice = {})
        : Error("Nicht mit Social-Backend verbunden." + advice) {}
};

class SocialApi {
public:
    SocialApi(SocialSession& session, SessionRenewal& renewal, http::Web& web, const Clock& clock)
        : session_(session), renewal_(renewal), web_(web), clock_(clock) {}

    /// With `awaited`, for a step of larger work, it waits for an equal request instead of being refused.
    template <class T>
    T get(const std::string& path, std::stop_token stop,
          http::Admission admission = http::Admission::refused) {
        return read_data<T>(get_answer(path, stop, admission));
    }

    template <class T = json::Value, class Body>
    T post(const std::string& path, const Body& body, std::stop_token stop) {
        return read_data<T>(successful(http::Request::json("POST", path, body), stop));
    }
    template <class T = json::Value, class Body>
    T patch(const std::string& path, const Body& body, std::stop_token stop) {
        return read_data<T>(successful(http::Request::json("PATCH", path, body), stop));
    }
    /// Without a body.
    template <class T>
    T post(const std::string& path, std::stop_token stop) {
        return read_data<T>(successful({.method = "POST", .url = path}, stop));
    }
    /// Without a body, and whatever the answer holds.
    void post(const std::string& path, std::stop_token stop) {
        successful({.method = "POST", .url = path}, stop);
    }
    void remove(const std::string& path, std::stop_token stop) {
        successful({.method = "DELETE", .url = path}, stop);
    }

    /// For requests with rules of their own: sends one whose `url` is a path. Any status comes back.
    http::Response send(const http::Request& request, std::stop_token stop);
    /// The same; another status than 200 to 299 is thrown as the text for the user. A change that may have
    /// been made all the same throws http::Unanswered, also when a gateway has answered in the backend's
    /// place.
    http::Response successful(const http::Request& request, std::stop_token stop);
    /// The same as `send` with the session as it is, for who must not wait for a renewal.
    http::Response send_at_once(const http::Request& request, std::stop_token stop);
    /// The body of such a response as a record.
    template <class T>
    static T read_body(http::Response& response) {
        return http::decode<T>(response, http::BrokenBody::undecodable);
    }

    /// What the backend allows the user. Nothing without a session or when it refuses to tell.
    std::vector<std::string> capabilities(std::stop_token stop,
                                          http::Admission admission = http::Admission::refused);

    /// The session's tokens, renewed first when they are about to run out; none without a session.
    std::optional<SocialTokens> fresh_tokens(std::stop_token stop);

private:
    struct TimeOut {
        std::chrono::steady_clock::time_point when;
        std::string text;
    };

    http::Response get_answer(const std::string& path, std::stop_token stop, http::Admission admission);
    std::optional<http::Response> get_again(const std::string& path, const SocialTokens& refused,
                                            std::stop_token stop, http::Admission admission);
    http::Response send_as(const std::string& access_token, http::Request request, std::stop_token stop,
                           http::Admission admission = http::Admission::refused);
    http::Response send_in_turn(const http::Request& request, std::stop_token stop,
                                http::Admission admission);

    template <class T>
    static T read_data(http::Response response) {
        return read_body<Envelope<T>>(response).data;
    }

    SocialSession& session_;
    SessionRenewal& renewal_;
    http::Web& web_;
    const Clock& clock_;

    OneAtATime awaited_;                       // by address: the requests that wait for an equal one
    std::mutex time_outs_mutex_;               // guards what follows
    std::map<std::string, TimeOut> time_outs_; // the latest of each such address
};
