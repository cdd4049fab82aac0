// Asks the social backend, as the signed-in user:
//
//     auto blocked = social_api.get<std::vector<BlockedUser>>("/blocks", stop);
//     social_api.post("/friends/requests/" + percent_encode(id) + "/accept", stop);
//
// What comes back is the `data` of the answer; every failure is the text for the user. Only get renews a
// session that has run out. Paths begin below the backend's API; what they hold from outside is encoded by
// the caller.
#pragma once

#include "core/clock.h"
#include "core/http/web.h"
#include "social/session_renewal.h"
#include "social/social_records.h"
#include "social/social_session.h"

#include <stop_token>
#include <string>

class SocialApi {
public:
    SocialApi(SocialSession& session, SessionRenewal& renewal, http::Web& web, const Clock& clock)
        : session_(session), renewal_(renewal), web_(web), clock_(clock) {}

    /// `admission` is for a step of larger work, which rather waits than fails.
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

private:
    http::Response get_answer(const std::string& path, std::stop_token stop, http::Admission admission);
    http::Response successful(const http::Request& request, std::stop_token stop);
    http::Response send_as(const std::string& access_token, http::Request request, std::stop_token stop,
                           http::Admission admission = http::Admission::refused);

    template <class T>
    static T read_data(http::Response response) {
        try {
            return response.json<Envelope<T>>().data;
        } catch (const Error&) {
            throw Error("error decoding response body");
        }
    }

    SocialSession& session_;
    SessionRenewal& renewal_;
    http::Web& web_;
    const Clock& clock_;
};
