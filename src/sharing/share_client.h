// The way to the share endpoints of the social backend. A client serves one command and belongs to the
// account that was signed in when it was made: with another one, or none, every step fails. Its requests
// follow no redirect and are never repeated.
#pragma once

#include "core/http/web.h"
#include "sharing/share_records.h"
#include "social/social_records.h"

class SocialApi;
class SocialSession;
class Vault;

namespace sharing {

/// What all clients use.
struct ShareBackend {
    http::Web& web;
    const Vault& vault;
    const SocialSession& session;
    SocialApi& api; // for its tokens alone
};

/// For a request that carries a part of an archive, or fetches one.
constexpr std::chrono::seconds share_idle_limit(30);

class ShareClient {
public:
    /// Throws when nobody is signed in and connected.
    explicit ShareClient(const ShareBackend& backend);

    void ensure_share_account_unchanged() const;

    /// The request's `url` is what follows "/profile-shares", with its query. An answer with an error status
    /// is thrown as the text for the user.
    http::Response send_share_request(http::Request request, std::stop_token stop) const;

    /// Sends the request and reads the `data` of its answer.
    template <class T>
    T ask(http::Request request, std::stop_token stop) const {
        const std::string body = answer_to(std::move(request), std::move(stop));
        return with_prefix("Ungültige Profilfreigabe-Antwort: ",
                           [&] { return json::read_record_text<Envelope<T>>(body).data; });
    }

    // Each of these gives only what has passed its checks.
    Limits limits(std::stop_token stop) const;
    /// The user's own shares, revoked ones too.
    SharePage shares(const std::optional<std::string>& cursor, std::stop_token stop) const;
    Resolved look_up(std::string_view code, std::stop_token stop) const;

private:
    std::string share_account_id() const;
    std::string current_access_token(const std::stop_token& stop) const;
    std::string answer_to(http::Request request, std::stop_token stop) const;

    const ShareBackend backend_;
    const std::string account_id_;
};

/// The size that an answer announces for its body.
std::optional<std::uint64_t> declared_size(const http::Response& response);

} // namespace sharing
