#include "accounts/microsoft_sign_in_flow.h"

#include "accounts/microsoft_services.h"
#include "accounts/oauth_pair.h"
#include "accounts/request_signature.h"
#include "accounts/sign_in_answers.h"
#include "accounts/sign_in_redirect.h"
#include "core/http/address.h"

#include <algorithm>

namespace {

using json::Object;
using namespace std::chrono_literals;

const http::Client client = {.time_limit = 30s, .follows_redirects = false};

std::string failed_step_text(std::string_view step, const http::Response& response,
                             const json::Value& answer) {
    const int status = response.status();
    if (status == 429) {
        return "Der Anmeldedienst begrenzt Anfragen (429). Die Wartezeit wird eingehalten; kein "
               "automatischer "
               "Versuch.";
    }
    if (const std::optional<std::string> refusal = xbox_refusal(response, answer)) return *refusal;
    if (step == "Profile" && status == 404) return no_minecraft_profile;
    std::string detail;
    if (const std::string* error = answer.find<std::string>("error")) {
        detail = ", " + *error;
        if (const std::string* id = answer.find<std::string>("correlation_id"))
            detail += ", correlation " + *id;
    }
    return "Anmeldeschritt " + std::string(step) + " abgelehnt (HTTP " + std::to_string(status) + detail +
           "). Kein automatischer neuer Versuch.";
}

bool is_header_text(const std::string& value) {
    return std::all_of(value.begin(), value.end(),
                       [](char c) { return c == '\t' || (c >= 0x20 && c <= 0x7e); });
}

/// The requests of one sign-in, which share a key.
class Requests {
public:
    Requests(http::Web& web, const Clock& clock, std::stop_token stop)
        : web_(web), clock_(clock), stop_(std::move(stop)) {}

    Object proof_key() const { return proof_key_jwk(key_); }
    /// What the last answer called this sign-in; empty when it gave it no name.
    const std::string& session_id() const { return session_id_; }

    json::Value post_signed(std::string_view step, const std::string& url, Object body) {
        const http::Request request = json_request(url, std::move(body));
        // A signature of another time is refused without a word. The refusal tells the right one.
        const bool may_have_wrong_time = !ahead_;
        http::Response response = send_signed(request, may_have_wrong_time);
        if (response.status() == 403 && may_have_wrong_time) response = send_signed(request, false);
        return read(step, std::move(response));
    }
    json::Value post(std::string_view step, const std::string& url, Object body) {
        return read(step, send(json_request(url, std::move(body))));
    }
    json::Value post_form(std::string_view step, const std::string& url, const http::Form& form) {
        return read(step, send(http::Request::form(url, form)));
    }
    json::Value get(std::string_view step, const std::string& url, const std::string& bearer_token) {
        http::Request request;
        request.url = url;
        request.headers = {{"Authorization", "Bearer " + bearer_token}};
        return read(step, send(std::move(request)));
    }

private:
    static http::Request json_request(const std::string& url, Object body) {
        http::Request request = http::Request::json("POST", url, json::Value(std::move(body)));
        request.headers = {{"Content-Type", "application/json; charset=utf-8"}};
        return request;
    }

    http::Response send_signed(http::Request request, bool may_be_forbidden) {
        const std::uint64_t time = signature_timestamp(clock_.now() + ahead_.value_or(0s));
        request.headers.emplace_back("x-xbl-contract-version", "1");
        request.headers.emplace_back(
            "Signature", build_signature_header(key_, request.method, http::Address::parse(request.url).path,
                                                *request.body, time));
        request.may_be_forbidden = may_be_forbidden;
        return send(std::move(request));
    }

    http::Response send(http::Request request) {
        request.headers.emplace_back("Accept", "application/json");
        http::Response response = web_.send_guarded_request(client, request, stop_);
        if (const auto date = response.date()) ahead_ = *date - clock_.now();
        return response;
    }

    json::Value read(std::string_view step, http::Response response) {
        json::Value answer = read_sign_in_answer(response);
        if (!response.ok()) throw Error(failed_step_text(step, response, answer));
        if (answer.is_null()) throw Error("Anmeldeschritt " + std::string(step) + ": ungültige Antwort.");
        session_id_ = response.header("X-SessionId").value_or("");
        if (!is_header_text(session_id_)) session_id_.clear();
        return answer;
    }

    http::Web& web_;
    const Clock& clock_;
    const std::stop_token stop_;
    const SigningKey key_ = SigningKey::generate();
    /// How far the services' clock is ahead of ours. Unknown until the first answer.
    std::optional<std::chrono::system_clock::duration> ahead_;
    std::string session_id_;
};

std::string required(std::string text) {
    if (text.empty()) throw Error("Anmeldeantwort enthält nicht alle erforderlichen Felder.");
    return text;
}

/// Lets the user sign in, and gives the code that Microsoft sends back with the window.
std::string ask_user(const SignInWindow& window, const std::string& address, const std::string& state,
                     std::stop_token stop) {
    std::optional<SignInRedirect> end;
    window(
        address,
        [&](const std::string& next) {
            if (!end) end = check_sign_in_redirect(next, state);
            if (end) return Navigation::last;
            return is_secure_page(next) ? Navigation::allowed : Navigation::blocked;
        },
        std::move(stop));
    if (!end) throw Error("Microsoft-Anmeldefenster wurde beendet.");
    if (!end->failure.empty()) throw Error(end->failure);
    return end->code;
}

std::string upper_case_uuid() {
    std::string id = random_uuid();
    for (char& c : id) c = static_cast<char>(std::toupper(static_cast<unsigned char>(c)));
    return id;
}

} // namespace

Account microsoft_sign_in_flow(http::Web& web, const SignInWindow& window, Events& events, const Clock& clock,
                               std::stop_token stop) {
    const MicrosoftServices& at = MicrosoftServices::get();
    Requests requests(web, clock, stop);
    const auto [state, code_verifier] = random_oauth_pair();

    const json::Value device =
        requests.post_signed("Device", at.xboxDevice,
                             {{"Properties", Object{{"AuthMethod", "ProofOfPossession"},
                                                    {"DeviceType", "Win32"},
                                                    {"Id", "{" + upper_case_uuid() + "}"},
                                                    {"ProofKey", requests.proof_key()},
                                                    {"Version", "10.16.0"}}},
                              {"RelyingParty", at.xboxSignInParty},
                              {"TokenType", "JWT"}});
    const std::string device_token = required(device.text_at("Token"));

    const json::Value sign_in =
        requests.post_signed("Authenticate", at.xboxSisu + "/authenticate",
                             {{"AppId", at.clientId},
                              {"DeviceToken", device_token},
                              {"Offers", json::Array{at.xbox_scope(), "offline_access"}},
                              {"Query", Object{{"code_challenge", code_challenge(code_verifier)},
                                               {"code_challenge_method", "S256"},
                                               {"prompt", "select_account"},
                                               {"state", state}}},
                              {"RedirectUri", at.redirect},
                              {"Sandbox", "RETAIL"},
                              {"TitleId", at.titleId},
                              {"TokenType", "code"}});
    const std::string session_id = requests.session_id();
    if (session_id.empty()) throw Error("Xbox lieferte keine Anmeldesitzung.");
    const std::string sign_in_address = required(sign_in.text_at("MsaOauthRedirect"));
    check_sign_in_address(sign_in_address);

    events.send(microsoft_login_event, "window");
    const std::string code = ask_user(window, sign_in_address, state, stop);
    events.send(microsoft_login_event, "verifying");

    const json::Value tokens = requests.post_form("OAuth", at.token,
                                                  {{"client_id", at.clientId},
                                                   {"code", code},
                                                   {"code_verifier", code_verifier},
                                                   {"grant_type", "authorization_code"},
                                                   {"redirect_uri", at.redirect},
                                                   {"scope", at.xbox_scope() + " offline_access"}});
    const std::string microsoft_token = required(tokens.text_at("access_token"));

    const json::Value titles = requests.post_signed("Authorize", at.xboxSisu + "/authorize",
                                                    {{"AccessToken", "t=" + microsoft_token},
                                                     {"AppId", at.clientId},
                                                     {"DeviceToken", device_token},
                                                     {"ProofKey", requests.proof_key()},
                                                     {"RelyingParty", at.xboxParty},
                                                     {"Sandbox", "RETAIL"},
                                                     {"SessionId", session_id},
                                                     {"SiteName", at.xboxUserSite},
                                                     {"UseModernGamertag", true}});
    const std::string user_token = required(titles.text_at({"UserToken", "Token"}));
    const std::string title_token = required(titles.text_at({"TitleToken", "Token"}));

    const json::Value xsts =
        requests.post_signed("Xsts", at.xboxXsts,
                             {{"Properties", Object{{"DeviceToken", device_token},
                                                    {"SandboxId", "RETAIL"},
                                                    {"TitleToken", title_token},
                                                    {"UserTokens", json::Array{user_token}}}},
                              {"RelyingParty", at.minecraftParty},
                              {"TokenType", "JWT"}});
    const std::string xsts_token = required(xsts.text_at("Token"));
    const std::string identity = "XBL3.0 x=" + required(xbox_user_hash(xsts)) + ";" + xsts_token;

    const json::Value login = requests.post("Minecraft", at.minecraft + "/authentication/login_with_xbox",
                                            {{"identityToken", identity}});
    const std::string minecraft_token = required_json_string(login, "access_token");
    const json::Value profile = requests.get("Profile", at.minecraft + "/minecraft/profile", minecraft_token);

    Account account = account_of_player(profile, minecraft_token, clock);
    if (const std::string token = tokens.text_at("refresh_token"); !token.empty())
        account.refreshToken = token;
    account.expiresAt = expiry_of(tokens, clock);
    return account;
}
