/*
 * Plays the sign-in services from the Xbox device to the Minecraft profile and checks each step's
 * request against what earlier steps gave out. A device token leads to a session, the session to a
 * code, the code to a Microsoft token, and that through user and XSTS tokens to a Minecraft token
 * and the profile. `players_`, `proof_keys_` and `sign_ins_` carry this state between requests,
 * guarded by `mutex_`, which answer() holds while a handler runs. A broken rule throws Refused,
 * which fails the running test and gives status 400.
 */
#include "stand_ins/pretended_microsoft.h"

#include "accounts/microsoft_services.h"
#include "core/crypto/crypto.h"
#include "core/http/address.h"
#include "core/http/form.h"
#include "core/text/text.h"
#include "stand_ins/signature_check.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>
#include <fstream>

namespace {

const MicrosoftServices& at = MicrosoftServices::get();

/// Thrown by a handler: the request is wrong.
struct Refused {
    std::string reason;
};

void require(bool condition, const std::string& reason) {
    if (!condition) throw Refused{reason};
}

PretendedAnswer json_answer(json::Object body) {
    return {.body = json::write_compact_json(json::Value(std::move(body)))};
}

// The fixed date lies far ahead, so these tokens don't run out during a test.
json::Object token_for(const std::string& token) { return {{"Token", token}, {"NotAfter", "2099-01-01"}}; }

constexpr const char* sign_in_page = "/oauth20_authorize.srf";

std::string http_date() {
    const std::time_t now = std::time(nullptr);
    // Room for 29 characters, as in `Thu, 01 Jan 1970 00:00:00 GMT`, and the closing null.
    char text[30];
    std::strftime(text, sizeof text, "%a, %d %b %Y %H:%M:%S GMT", std::gmtime(&now));
    return text;
}

/// Xbox Live refuses signatures of another time, and doesn't say why.
bool is_signed_in_time(const PretendedRequest& request) {
    // A header that isn't base64 counts as missing.
    const std::string header = from_base64(request.header("signature")).value_or("");
    if (header.size() < 12) return true; // unsigned, which the step itself judges
    std::uint64_t ticks = 0;             // of 100 nanoseconds, since 1601
    // Eight bytes after the four of the version, highest first: 01 02 at the end make 258. Without
    // the cast, a byte from 0x80 on could be negative and set all the higher bits.
    for (const char byte : header.substr(4, 8)) ticks = ticks << 8 | static_cast<unsigned char>(byte);
    // Ticks become seconds, and the seconds from 1601 to 1970 are taken off:
    // 116,444,736,000,000,000 ticks give 0, the start of 1970.
    const auto signed_at = static_cast<std::int64_t>(ticks / 10'000'000) - 11'644'473'600;
    // Four minutes either way are accepted.
    return std::abs(signed_at - std::time(nullptr)) <= 240;
}

/// Xbox Live calls a user by another name than by his own.
std::string user_hash(const std::string& player) { return "hash-of-" + player; }

} // namespace

// The handlers keep `this`, so the object must stay where it is as long as they are registered.
PretendedMicrosoft::PretendedMicrosoft(PretendedInternet& internet) : service_(internet) {
    answer(at.xboxDevice, &PretendedMicrosoft::device);
    answer(at.xboxSisu + "/authenticate", &PretendedMicrosoft::authenticate);
    answer(at.token, &PretendedMicrosoft::token);
    answer(at.xboxSisu + "/authorize", &PretendedMicrosoft::authorize);
    answer(at.xboxUser, &PretendedMicrosoft::user);
    answer(at.xboxXsts, &PretendedMicrosoft::xsts);
    answer(at.minecraft + "/authentication/login_with_xbox", &PretendedMicrosoft::minecraft);
    answer(at.minecraft + "/minecraft/profile", &PretendedMicrosoft::profile);
    // Registered past answer(), which would already hold `mutex_` when redirect_after() locks it.
    service_.answer(at.signInHosts.front(), sign_in_page, [this](const PretendedRequest& request) {
        // The path includes the query, in which redirect_after() finds the session and the state.
        const std::string address = "https://" + request.host + request.path;
        return PretendedAnswer{.status = 302, .headers = {{"Location", redirect_after(address)}}};
    });
}

// Wraps a step so that it runs under the lock, gets its JSON body parsed, and has refusals
// reported. Steps that take a form or no body get an empty value and read the request itself.
void PretendedMicrosoft::answer(const std::string& url,
                                PretendedAnswer (PretendedMicrosoft::*handler)(const PretendedRequest&,
                                                                               const json::Value&)) {
    const http::Address address = http::Address::parse(url);
    service_.answer(address.host, address.path, [this, handler](const PretendedRequest& request) {
        std::lock_guard lock(mutex_);
        try {
            const bool is_json = request.header("content-type").starts_with("application/json");
            // Stays as it is when the signature's time is off: no reason in the body, and no test
            // failure, since a client with a wrong clock may try again.
            PretendedAnswer answer = {.status = 403};
            if (is_signed_in_time(request))
                answer = (this->*handler)(request, is_json ? json::parse(request.body) : json::Value());
            // Goes on the 403 too, where a client can read the service's time from it.
            answer.headers.emplace("Date", http_date());
            return answer;
        } catch (const Refused& refused) {
            ADD_FAILURE() << request.host << request.path << " refuses a request: " << refused.reason;
            return PretendedAnswer{.status = 400, .body = R"({"error":"invalid_request"})"};
        }
    });
}

// Counts for sign-ins that start later; one that has passed authenticate() keeps its player.
void PretendedMicrosoft::next_player(const std::string& name) {
    std::lock_guard lock(mutex_);
    next_player_ = name;
}

// The same name gives the same id, 32 hex digits, so a test can tell it in advance.
std::string PretendedMicrosoft::id_of(const std::string& player) { return sha256_hex(player).substr(0, 32); }

// Acts as a user who signs in at once: the sign-in page must be allowed, and the address it leads
// to must be recognized as the last. No page is loaded; redirect_after() is called directly.
SignInWindow PretendedMicrosoft::window() {
    return [this](const std::string& address, const NavigationCheck& check, std::stop_token) {
        EXPECT_EQ(check(address), Navigation::allowed);
        EXPECT_EQ(check(redirect_after(address)), Navigation::last);
    };
}

// The same walk as a separate program: it prints each address, goes there only after the answer
// `yes`, and ends at any other answer or at the end of its input.
void PretendedMicrosoft::install_window(const std::filesystem::path& folder) {
    const std::filesystem::path program = folder / "torvane-sign-in-window";
    // The temporary stream closes the script at the end of this statement, before it is made
    // executable.
    std::ofstream(program) << R"(#!/bin/sh
# Reads the first address, and asks before it goes to each: there, and to where the page leads.
read -r address
while echo "$address" && read -r answer && [ "$answer" = yes ]; do
    address=$(curl --silent --cacert "$SSL_CERT_FILE" --output /dev/null --write-out '%{redirect_url}' "$address")
done
)";
    std::filesystem::permissions(program, std::filesystem::perms::owner_all);
}

std::string PretendedMicrosoft::redirect_after(const std::string& sign_in_address) {
    const http::Form query = http::read_form(http::Address::parse(sign_in_address).query);
    std::lock_guard lock(mutex_);
    const std::string code = "code-" + std::to_string(++issued_);
    // The sign-in is now found under the code and under the session. token() uses up the code,
    // while authorize() still needs the session.
    sign_ins_[code] = sign_ins_.at(http::form_values(query, "session").at(0));
    // The state goes back unchanged, so the client can match the answer to its own request.
    return at.redirect + "?" +
           http::write_form({{"code", code}, {"state", http::form_values(query, "state").at(0)}});
}

// Gives a test a player who has signed in before, without the steps. It locks here because issue()
// doesn't.
std::string PretendedMicrosoft::refresh_token_of(const std::string& player) {
    std::lock_guard lock(mutex_);
    return issue("refresh", player);
}

// The caller holds `mutex_`. The number is shared with codes and sessions, so no token comes
// twice: `refresh-token-7` may be followed by `user-token-8`.
std::string PretendedMicrosoft::issue(const std::string& kind, const std::string& player) {
    const std::string token = kind + "-token-" + std::to_string(++issued_);
    players_[token] = player;
    return token;
}

// Empty for an unknown token and also for one of another kind: `title-token-5` names no player
// when a `user` token is asked for.
std::string PretendedMicrosoft::player_of(const std::string& kind, const std::string& token) const {
    const auto found = players_.find(token);
    return found != players_.end() && token.starts_with(kind + "-") ? found->second : std::string();
}

void PretendedMicrosoft::check_signature(const PretendedRequest& request,
                                         const json::Value& proof_key) const {
    const std::string header = from_base64(request.header("signature")).value_or("");
    // 4 bytes of version, 8 of time, and 64 of signature, two numbers of 32 bytes each for P-256.
    require(header.size() == 76, "no signature");
    require(request.header("x-xbl-contract-version") == "1", "no contract version");
    const std::string version = header.substr(0, 4), time = header.substr(4, 8),
                      signature = header.substr(12);
    // Every field ends with a null, added as a character because a string literal would stop at
    // it. The signer must build exactly these bytes.
    std::string message = version + '\0' + time + '\0' + request.method + '\0' + request.path + '\0';
    // The first null closes an empty field between path and body.
    message += '\0' + request.body + '\0';
    // The length is given because the literal starts with a null and would otherwise be empty.
    require(version == std::string("\0\0\0\1", 4), "another signing policy");
    require(is_signed_by(from_base64url(proof_key.text_at("x")).value_or(""),
                         from_base64url(proof_key.text_at("y")).value_or(""), message, signature),
            "the signature is another key's");
}

PretendedAnswer PretendedMicrosoft::device(const PretendedRequest& request, const json::Value& body) {
    const json::Value* proof_key = body.find({"Properties", "ProofKey"});
    require(proof_key && proof_key->text_at("crv") == "P-256", "no proof key");
    // The key comes from this very request, so the signature proves that the sender holds its
    // private half. Later steps check against the key stored here.
    check_signature(request, *proof_key);
    const std::string id = body.text_at({"Properties", "Id"});
    // 38 characters are a UUID of 36 with braces around it.
    require(id.size() == 38 && is_uuid(id), "no device id");
    require(body.text_at("RelyingParty") == at.xboxSignInParty, "another party");
    const std::string token = issue("device", next_player_);
    proof_keys_[token] = *proof_key;
    return json_answer(token_for(token));
}

PretendedAnswer PretendedMicrosoft::authenticate(const PretendedRequest& request, const json::Value& body) {
    const std::string device_token = body.text_at("DeviceToken");
    // Checked first, because operator[] would add an empty key for an unknown device.
    require(proof_keys_.count(device_token) == 1, "no such device");
    check_signature(request, proof_keys_[device_token]);
    require(body.text_at("AppId") == at.clientId && body.text_at("TitleId") == at.titleId, "another client");
    require(body.text_at("RedirectUri") == at.redirect, "another redirect");
    require(body.text_at({"Query", "code_challenge_method"}) == "S256", "no challenge");

    const std::string session = "xbox-session-" + std::to_string(++issued_);
    // Ties player, challenge and device together now, for token() and authorize() to compare with
    // later.
    sign_ins_[session] = {next_player_, body.text_at({"Query", "code_challenge"}), device_token};
    PretendedAnswer answer = json_answer(
        {{"MsaOauthRedirect",
          "https://" + at.signInHosts.front() + sign_in_page + "?" +
              http::write_form({{"session", session}, {"state", body.text_at({"Query", "state"})}})}});
    // The client needs the session for authorize(), while the address above carries it to the
    // sign-in page.
    answer.headers.emplace("X-SessionId", session);
    return answer;
}

// Takes a refresh token or a code with its verifier. Each works once, and either way a new pair of
// tokens comes back.
PretendedAnswer PretendedMicrosoft::token(const PretendedRequest& request, const json::Value&) {
    require(request.parameter("client_id") == at.clientId, "another client");
    require(request.parameter("scope") == at.xbox_scope() + " offline_access", "another scope");
    std::string player;
    if (request.parameter("grant_type") == "refresh_token") {
        const std::string token = request.parameter("refresh_token");
        player = player_of("refresh", token);
        // Erased after the player is read, so a second use finds nobody. That is an ordinary
        // `invalid_grant` and doesn't fail the test, since a client has to cope with it.
        players_.erase(token);
        if (player.empty()) return {.status = 400, .body = R"({"error":"invalid_grant"})"};
    } else {
        const auto sign_in = sign_ins_.find(request.parameter("code"));
        require(sign_in != sign_ins_.end(), "no such code");
        // The challenge is made from the 32 raw bytes of the digest, so the hex text is turned
        // back before it is encoded.
        const std::string digest = *from_hex(sha256_hex(request.parameter("code_verifier")));
        require(to_base64url(digest) == sign_in->second.challenge, "the verifier doesn't fit the challenge");
        require(request.parameter("redirect_uri") == at.redirect, "another redirect");
        player = sign_in->second.player;
        // Only after the player has been copied, since erasing ends the entry that `sign_in`
        // points to.
        sign_ins_.erase(sign_in);
    }
    return json_answer({{"access_token", issue("microsoft", player)},
                        {"refresh_token", issue("refresh", player)},
                        {"expires_in", 86400},
                        {"token_type", "bearer"}});
}

PretendedAnswer PretendedMicrosoft::authorize(const PretendedRequest& request, const json::Value& body) {
    const auto session = sign_ins_.find(body.text_at("SessionId"));
    require(session != sign_ins_.end(), "no such session");
    // The session, the device and the key must all belong to the same sign-in.
    require(body.text_at("DeviceToken") == session->second.device_token, "another device");
    const json::Value& proof_key = proof_keys_[session->second.device_token];
    check_signature(request, proof_key);
    require(body.find("ProofKey") && *body.find("ProofKey") == proof_key, "another proof key");
    const std::string token = body.text_at("AccessToken");
    // The token must come with the prefix `t=`, which isn't part of it: `t=microsoft-token-5` is
    // looked up as `microsoft-token-5`.
    const std::string player = token.starts_with("t=") ? player_of("microsoft", token.substr(2)) : "";
    require(!player.empty(), "no such token");
    return json_answer(
        {{"UserToken", token_for(issue("user", player))}, {"TitleToken", token_for(issue("title", player))}});
}

PretendedAnswer PretendedMicrosoft::user(const PretendedRequest&, const json::Value& body) {
    require(body.text_at({"Properties", "SiteName"}) == at.xboxUserSite, "another site");
    // Here the token comes without a prefix; `t=` before it would find nobody.
    const std::string player = player_of("microsoft", body.text_at({"Properties", "RpsTicket"}));
    require(!player.empty(), "no such token");
    return json_answer(token_for(issue("user", player)));
}

PretendedAnswer PretendedMicrosoft::xsts(const PretendedRequest& request, const json::Value& body) {
    require(body.text_at("RelyingParty") == at.minecraftParty, "another party");
    const json::Value* users = body.find({"Properties", "UserTokens"});
    require(users && users->get<json::Array>() && users->get<json::Array>()->size() == 1, "not one user");
    // Null if the entry isn't a string, which then counts as an unknown user.
    const std::string* token = users->get<json::Array>()->front().get<std::string>();
    const std::string player = token ? player_of("user", *token) : "";
    require(!player.empty(), "no such user");
    const std::string device_token = body.text_at({"Properties", "DeviceToken"});
    if (!device_token.empty()) { // a renewal has none
        check_signature(request, proof_keys_[device_token]);
        // Both tokens must name one player, so a title token from another sign-in doesn't pass.
        require(player_of("title", body.text_at({"Properties", "TitleToken"})) == player, "no such title");
    }
    json::Object answer = token_for(issue("xsts", player));
    // The client has to send this hash back to minecraft() together with the token.
    answer["DisplayClaims"] = json::Object{{"xui", json::Array{json::Object{{"uhs", user_hash(player)}}}}};
    return json_answer(std::move(answer));
}

PretendedAnswer PretendedMicrosoft::minecraft(const PretendedRequest&, const json::Value& body) {
    const std::string identity = body.text_at("identityToken");
    const std::size_t separator = identity.find(';');
    require(separator != std::string::npos, "no identity");
    const std::string player = player_of("xsts", identity.substr(separator + 1));
    // For a player Ann the whole identity is `XBL3.0 x=hash-of-Ann;xsts-token-9`. The hash must
    // belong to the token's player, so mixing two sign-ins is refused.
    require(!player.empty() && identity.starts_with("XBL3.0 x=" + user_hash(player) + ";"), "another player");
    return json_answer({{"access_token", issue("minecraft", player)}, {"expires_in", 86400}});
}

PretendedAnswer PretendedMicrosoft::profile(const PretendedRequest& request, const json::Value&) {
    constexpr std::string_view bearer = "Bearer ";
    const std::string authorization = request.header("authorization");
    require(authorization.starts_with(bearer), "no token");
    const std::string player = player_of("minecraft", authorization.substr(bearer.size()));
    require(!player.empty(), "no such token");
    const json::Object worn = {{"state", "ACTIVE"}, {"url", "https://textures.example.net/" + player}};
    // The inactive skin stands first, so a client that takes the first one without reading its
    // state gets the wrong address.
    return json_answer({{"id", id_of(player)},
                        {"name", player},
                        {"skins", json::Array{json::Object{{"state", "INACTIVE"}, {"url", "x"}}, worn}}});
}
