#include "accounts/torvane_sign_in.h"

#include "accounts/oauth_pair.h"
#include "accounts/torvane_tokens.h"
#include "core/crypto/crypto.h"
#include "core/http/address.h"
#include "core/loopback.h"
#include "core/text/text.h"
#include "core/torvane_services.h"

namespace {

/// What the sign-in service says of the user.
struct UserInfo {
    std::string sub; // his id
    std::optional<std::string> preferred_username;
    std::optional<std::string> name;
    std::optional<std::string> picture;
};

const std::string unknown_session = "Login-Sitzung wurde nicht gefunden oder ist abgelaufen.";

std::string torvane_redirect_uri(const Environment& environment) {
    constexpr std::string_view variable = "TORVANE_OIDC_REDIRECT_URI";
    return environment.has(variable) ? environment.get(variable) : TorvaneServices::get().signInRedirect;
}

std::uint16_t port_of_redirect(const std::string& redirect_uri) {
    const http::Address address =
        with_prefix("Ungültige OIDC-Redirect-URI: ", [&] { return http::Address::parse(redirect_uri); });
    if (address.host != "127.0.0.1" || address.path != "/callback") {
        throw Error("TORVANE_OIDC_REDIRECT_URI muss auf http://127.0.0.1:<port>/callback zeigen.");
    }
    const std::optional<std::uint64_t> port = parse_number(address.port);
    if (!port) throw Error("TORVANE_OIDC_REDIRECT_URI benötigt einen Port.");
    return static_cast<std::uint16_t>(*port);
}

/// The first value of the key; nullptr when there is none.
const std::string* first_value(const http::Form& form, std::string_view key) {
    for (const auto& [name, value] : form) {
        if (name == key) return &value;
    }
    return nullptr;
}

/// What the browser was sent with. Nothing when the request can't be read.
http::Form query_of_request(std::string_view request) {
    const std::vector<std::string_view> words =
        split_white_space(request.substr(0, std::min(request.find('\n'), request.size())));
    try {
        if (words.size() < 2) return {};
        return http::read_form(http::Address::parse("http://127.0.0.1" + std::string(words[1])).query);
    } catch (const Error&) {
        return {};
    }
}

/// The code that the service gave, or throws why it gave none.
std::string code_in(const http::Form& query) {
    if (const std::string* error = first_value(query, "error")) {
        throw Error("Torvane-Login wurde abgebrochen: " + *error);
    }
    const std::string* code = first_value(query, "code");
    if (!code || code->empty()) throw Error("NERRIT hat keinen Login-Code zurückgegeben.");
    return *code;
}

std::string browser_page(std::string_view title, std::string_view text) {
    std::string page =
        "HTTP/1.1 200 OK\r\nContent-Type: text/html; charset=utf-8\r\nConnection: close\r\n\r\n"
        "<!doctype html><html><body style=\"font-family:system-ui;background:#030814;color:#dce8f8;"
        "display:grid;place-items:center;height:100vh\"><div><h1>";
    page += title;
    page += "</h1><p>";
    page += text;
    return page += "</p></div></body></html>";
}

/// The first request with this state decides. Any program may send others, and so does the browser's tab of
/// an earlier sign-in.
std::string answer_browser(const Descriptor& listener, const std::string& state,
                           std::chrono::milliseconds limit, std::stop_token stop) {
    const std::string refused =
        browser_page("Torvane Login nicht bestätigt",
                     "Du kannst dieses Fenster schließen und es im Launcher erneut versuchen.");
    const LoopbackServer::Time until = std::chrono::steady_clock::now() + limit;
    LoopbackServer server(std::span(&listener, 1), {});
    while (std::optional<LoopbackRequest> request = server.next_request(stop, until)) {
        // Browsers open connections that they don't use.
        if (request->kind == LoopbackRequest::Kind::unfinished) continue;
        const http::Form query = query_of_request(request->text);
        const std::string* given = first_value(query, "state");
        if (!given || *given != state) {
            request->answer(refused);
            continue;
        }
        try {
            std::string code = code_in(query);
            request->answer(
                browser_page("Torvane Login bestätigt",
                             "Du kannst dieses Fenster schließen und zum Launcher zurückkehren."));
            return code;
        } catch (const Error&) {
            request->answer(refused);
            throw;
        }
    }
    throw Error("Torvane-Login ist abgelaufen. Bitte versuche es erneut.");
}

} // namespace

template <>
struct json::Describe<UserInfo> {
    using R = UserInfo;
    static constexpr Field fields[] = {
        field<&R::sub>(),
        field<&R::preferred_username>().defaulted(),
        field<&R::name>().defaulted(),
        field<&R::picture>().defaulted(),
    };
    static constexpr Info info{"UserInfo", fields};
};

TorvaneSignIn::TorvaneSignIn(Vault& vault, AccountGeneration& generation, ConsentLedger& consents,
                             http::Web& web, const Environment& environment,
                             std::chrono::milliseconds time_for_browser)
    : vault_(vault), generation_(generation), consents_(consents), web_(web), environment_(environment),
      time_for_browser_(time_for_browser) {}

LoginStart TorvaneSignIn::start_torvane_login(const ConsentSubmission& consent) {
    ConsentLedger::check_consent_submission(consent);

    generation_.maker.cancel();
    std::lock_guard lock(mutex_);
    end_latest_session();
    auto session = std::make_shared<TorvaneLoginSession>();
    session->redirectUri = torvane_redirect_uri(environment_);
    const std::uint16_t port = port_of_redirect(session->redirectUri);
    session->listener = with_prefix("Lokaler OIDC-Callback konnte nicht gestartet werden: ",
                                    [&] { return listen_on_loopback(port); });
    session->state = random_uuid();
    session->codeVerifier = without_hyphens(random_uuid()) + without_hyphens(random_uuid());
    session->id = random_uuid();
    session->consent = consent;

    std::string url =
        http::Address::parse(torvane_sign_in_address(environment_, "/api/oauth/authorize")).text;
    url += url.find('?') == std::string::npos ? '?' : '&';
    url += http::write_form({{"client_id", TorvaneServices::get().clientId},
                             {"response_type", "code"},
                             {"redirect_uri", session->redirectUri},
                             {"scope", "openid profile"},
                             {"state", session->state},
                             {"code_challenge", code_challenge(session->codeVerifier)},
                             {"code_challenge_method", "S256"}});
    latest_ = session;
    return {session->id, url};
}

void TorvaneSignIn::end_latest_session() {
    if (!latest_) return;
    latest_->ending.request_stop();
    {
        // Only when nobody waits at the listener any more can its port be used again.
        std::lock_guard lock(latest_->waiting);
        latest_->listener.close();
    }
    latest_.reset();
}

std::shared_ptr<TorvaneSignIn::TorvaneLoginSession> TorvaneSignIn::take_session(const std::string& id) {
    std::lock_guard lock(mutex_);
    if (!latest_ || latest_->id != id || std::exchange(latest_->taken, true)) throw Error(unknown_session);
    return latest_;
}

TorvaneAccount TorvaneSignIn::await_account(const std::string& session_id, std::uint64_t began_under,
                                            std::stop_token stop, const std::function<void()>& replaced) {
    const std::shared_ptr<TorvaneLoginSession> session = take_session(session_id);
    const std::string code = wait_for_code(*session, stop);
    const TokenResponse tokens = exchange_nerrit_token(web_, environment_,
                                                       {{"grant_type", "authorization_code"},
                                                        {"client_id", TorvaneServices::get().clientId},
                                                        {"code", code},
                                                        {"redirect_uri", session->redirectUri},
                                                        {"code_verifier", session->codeVerifier}},
                                                       stop);
    if (tokens.refresh_token.empty()) throw Error("Ungültige NERRIT-Token-Antwort: refresh_token ist leer");

    // The session and the name that it goes by change in one step. A user who can't be loaded leaves a
    // session without a name.
    std::optional<TorvaneAccount> account;
    std::exception_ptr failure;
    try {
        account = load_user(tokens.access_token, stop);
    } catch (...) {
        failure = std::current_exception();
    }
    const bool stored = generation_.maker.store_unless_cancelled(began_under, [&] {
        if (account) consents_.record_consent(account->id, "torvane", session->consent);
        with_prefix("NERRIT-Token konnten nicht gespeichert werden: ", [&] {
            vault_.change([&](SavedAccounts& saved) {
                saved.socialRefreshToken = tokens.refresh_token;
                saved.torvaneAccount = account;
            });
        });
    });
    if (!stored) throw Error(sign_in_overtaken);
    replaced();
    if (failure) std::rethrow_exception(failure);
    return *account;
}

std::string TorvaneSignIn::wait_for_code(TorvaneLoginSession& session, std::stop_token stop) {
    std::lock_guard lock(session.waiting);
    const Descriptor listener = std::move(session.listener); // the port is free again however this ends
    const std::stop_callback pass_on(stop, [&] { session.ending.request_stop(); });
    try {
        return answer_browser(listener, session.state, time_for_browser_, session.ending.get_token());
    } catch (const Stopped&) {
        if (stop.stop_requested()) throw;
        throw Error(unknown_session); // the user has started another sign-in
    }
}

TorvaneAccount TorvaneSignIn::load_user(const std::string& access_token, std::stop_token stop) {
    http::Request request;
    request.url = torvane_sign_in_address(environment_, "/api/oauth/userinfo");
    request.headers = {{"Authorization", "Bearer " + access_token}};
    http::Response response = with_prefix("NERRIT-Benutzer konnte nicht geladen werden: ",
                                          [&] { return web_.send_guarded_request({}, request, stop); });
    if (!response.ok()) {
        throw Error("NERRIT-Benutzerabfrage wurde abgelehnt: HTTP " + response.status_text());
    }
    return with_prefix("Ungültige NERRIT-Benutzerantwort: ", [&]() -> TorvaneAccount {
        const auto user = response.json<UserInfo>();
        const std::string username = user.preferred_username.value_or(user.sub);
        return {user.sub, username, user.name.value_or(username), user.picture, true};
    });
}
