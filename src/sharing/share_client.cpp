/*
 * Sends requests to the share endpoints in the name of one account and turns the answers into
 * checked records. A call such as look_up goes through ask and answer_to to send_share_request,
 * which completes the address, adds the token and throws on an error status. The body is then read
 * up to a limit, parsed, and passed to the checks for its type. The account is compared with the
 * first one before sending, after the answer and after reading the body, so a change of user in
 * between ends the command.
 */
#include "sharing/share_client.h"

#include "accounts/vault.h"
#include "core/text/text.h"
#include "core/torvane_services.h"
#include "sharing/share_checks.h"
#include "social/social_api.h"

namespace sharing {
namespace {

constexpr std::chrono::seconds usual_time_limit(60);
// 64 KiB for the body of an error answer, from which nothing but a short code is taken.
constexpr std::uint64_t largest_refusal = 64 << 10;
constexpr std::size_t shares_on_a_page = 50, longest_cursor = 256;

// Puts serviceScope first and the caller's query after it: "?limit=50" becomes
// "/profile-shares?serviceScope=…&limit=50". Without a "?", `mark` is npos and the whole text is
// the path.
std::string share_address(std::string_view path_and_query) {
    const std::size_t mark = path_and_query.find('?');
    const TorvaneServices& services = TorvaneServices::get();
    std::string address = services.social_api() + "/profile-shares" +
                          std::string(path_and_query.substr(0, mark)) + "?serviceScope=" + services.clientId;
    if (mark != path_and_query.npos) address.append("&").append(path_and_query.substr(mark + 1));
    return address;
}

std::string read_share_reply(http::Response& response, std::uint64_t limit) {
    const Error too_large("Serverantwort zu groß");
    // Refuses early when the size is announced. An empty optional compares as less than any
    // number, so an answer without a size goes on to the loop, which counts the real bytes.
    if (declared_size(response) > limit) throw too_large;
    std::string body;
    char piece[16384];
    while (const std::size_t count = response.read(piece, sizeof piece)) {
        if (body.size() + count > limit) throw too_large;
        body.append(piece, count);
    }
    return body;
}

std::string refusal_text(int status, const std::string& body) {
    constexpr std::pair<std::string_view, std::string_view> texts[] = {
        {"share_not_found", "Profilcode nicht gefunden"},
        {"share_revoked", "Diese Freigabe wurde widerrufen"},
        {"share_expired", "Dieser Profilcode ist abgelaufen"},
        {"share_quota_exceeded", "Zu viele aktive Freigaben. Bitte zuerst eine Freigabe widerrufen"},
        {"share_upload_invalid", "Der Upload ist unvollständig oder beschädigt"},
    };
    std::string code;
    // A body that can't be parsed must not hide the refusal itself: `code` stays empty, matches
    // none of the texts, and the status decides.
    pass_over_errors([&] { code = json::parse(body).text_at({"error", "code"}); });
    for (const auto& [known, text] : texts) {
        if (known == code) return std::string(text);
    }
    if (status == 401) return "Anmeldung abgelaufen; bitte erneut verbinden";
    return "Profilfreigabe fehlgeschlagen (HTTP " + std::to_string(status) + ")";
}

Error account_changed() { return Error("Anmeldung wurde geändert; Profiltransfer beendet"); }

} // namespace

std::optional<std::uint64_t> declared_size(const http::Response& response) {
    return parse_number(response.header("Content-Length").value_or(""));
}

// backend_ is declared before account_id_ and so is set first, which share_account_id() needs, as
// it reads the vault through it.
ShareClient::ShareClient(const ShareBackend& backend) : backend_(backend), account_id_(share_account_id()) {
    if (!backend_.session.social_access_token())
        throw Error("Bitte zuerst bei Torvane anmelden und Social verbinden");
}

std::string ShareClient::share_account_id() const {
    // The vault is loaded anew on each call, so a change of account since the last one shows.
    const std::optional<TorvaneAccount> account = backend_.vault.load_vault().torvaneAccount;
    if (!account) throw Error("Bitte zuerst bei Torvane anmelden");
    return account->id;
}

void ShareClient::ensure_share_account_unchanged() const {
    if (!backend_.session.social_access_token() || share_account_id() != account_id_) throw account_changed();
}

/// An upload can take longer than a token lasts.
std::string ShareClient::current_access_token(const std::stop_token& stop) const {
    const std::optional<SocialTokens> tokens = backend_.api.fresh_tokens(stop);
    if (!tokens) throw account_changed();
    // Asked afterwards, so that the token can't be the next user's.
    ensure_share_account_unchanged();
    return tokens->access;
}

http::Response ShareClient::send_share_request(http::Request request, std::stop_token stop) const {
    request.url = share_address(request.url);
    request.headers.emplace_back("Authorization", "Bearer " + current_access_token(stop));
    http::Response response = backend_.web.send_guarded_request(
        {.time_limit = usual_time_limit, .follows_redirects = false}, request, std::move(stop));
    // Comes before the status is looked at, so that a change of account is reported as such and
    // not as a refusal by the backend.
    ensure_share_account_unchanged();
    if (!response.ok())
        throw Error(refusal_text(response.status(), read_share_reply(response, largest_refusal)));
    return response;
}

std::string ShareClient::answer_to(http::Request request, std::stop_token stop) const {
    http::Response response = send_share_request(std::move(request), std::move(stop));
    std::string body = read_share_reply(response, largest_description);
    // Reading the body takes time as well, so the account is compared once more before the answer
    // is used.
    ensure_share_account_unchanged();
    return body;
}

Limits ShareClient::limits(std::stop_token stop) const {
    const auto limits = ask<Limits>({.url = "/capabilities"}, std::move(stop));
    validate_share_limits(limits);
    return limits;
}

SharePage ShareClient::shares(const std::optional<std::string>& cursor, std::stop_token stop) const {
    http::Form query = {{"limit", std::to_string(shares_on_a_page)}};
    if (cursor && cursor->size() > longest_cursor) throw Error("Ungültiger Cursor");
    if (cursor) query.emplace_back("cursor", *cursor);
    auto page = ask<SharePage>({.url = "?" + http::write_form(query)}, std::move(stop));
    // The next cursor is held to the same length as one that is sent, so a page that passes can be
    // followed by the next request.
    if (page.shares.size() > shares_on_a_page || page.nextCursor.value_or("").size() > longest_cursor) {
        throw Error("Ungültige Freigabenliste");
    }
    // One invalid share fails the whole page.
    for (const Share& share : page.shares) validate_share(share);
    return page;
}

Resolved ShareClient::look_up(std::string_view code, std::stop_token stop) const {
    const std::string wanted = normalize_share_code(code);
    // The normal form holds nothing but capitals and digits, so it can stand in the path without
    // escaping.
    auto resolved = ask<Resolved>({.url = "/by-code/" + wanted}, std::move(stop));
    validate_resolved_share(resolved);
    // The backend's code is normalised too, so hyphens or small letters in it don't count as a
    // difference.
    if (normalize_share_code(resolved.share.code) != wanted)
        throw Error("Server antwortete mit einem anderen Profilcode");
    return resolved;
}

} // namespace sharing
