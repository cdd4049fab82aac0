#include "accounts/token_renewal.h"

#include "accounts/microsoft_services.h"
#include "accounts/sign_in_answers.h"
#include "core/text/text.h"

namespace {

enum class RefreshStep { Xbox, Xsts, Minecraft, Profile };
constexpr std::string_view step_names[] = {"Xbox", "Xsts", "Minecraft", "Profile"};

/// What is sent holds tokens, and a redirect would carry them elsewhere.
const http::Client client = {.follows_redirects = false};

[[noreturn]] void fail_refresh_step(RefreshStep step, const http::Response& response,
                                    const json::Value& answer) {
    const int status = response.status();
    const std::string http_status = std::to_string(status);
    if (status == 429) {
        throw Error("Anmeldedienst hat die Anfrage begrenzt (429). Die Wartezeit wird eingehalten; kein "
                    "automatischer Versuch.");
    }
    if (status >= 500) {
        throw Error("Anmeldedienst vorübergehend nicht verfügbar. Bitte später manuell erneut versuchen.");
    }
    if (step == RefreshStep::Xsts) {
        if (const std::optional<std::string> refusal = xbox_refusal(response, answer)) throw Error(*refusal);
        throw Error("Xbox-Anmeldung abgelehnt (HTTP " + http_status + ").");
    }
    if (step == RefreshStep::Minecraft) {
        const std::string_view key = answer.find("errorMessage") ? "errorMessage" : "developerMessage";
        if (to_lower_ascii(answer.text_at(key)).find("app registration") != std::string::npos) {
            throw Error(
                "Minecraft akzeptiert diese App-Registrierung nicht. App-Zugriff muss geklärt werden; "
                "kein Ausweichlogin.");
        }
    }
    if (step == RefreshStep::Profile && status == 404) throw Error(no_minecraft_profile);
    throw Error("Anmeldeschritt " + std::string(step_names[static_cast<int>(step)]) + " abgelehnt (HTTP " +
                http_status + "). Keine automatische Wiederholung.");
}

json::Value send_refresh_request(http::Web& web, RefreshStep step, const http::Request& request,
                                 std::stop_token stop) {
    http::Response response = web.send_guarded_request(client, request, stop);
    json::Value answer = read_sign_in_answer(response);
    if (!response.ok()) fail_refresh_step(step, response, answer);
    if (!answer.get<json::Object>()) throw Error("Ungültige Antwort des Anmeldedienstes.");
    return answer;
}

/// Microsoft's answer to the refresh token, which is spent by it.
json::Value redeem(const std::string& refresh_token, http::Web& web) {
    const MicrosoftServices& at = MicrosoftServices::get();
    http::Request request = http::Request::form(at.token, {{"client_id", at.clientId},
                                                           {"grant_type", "refresh_token"},
                                                           {"refresh_token", refresh_token},
                                                           {"scope", at.xbox_scope() + " offline_access"}});
    request.headers.emplace_back("Accept", "application/json");
    http::Response response = web.send_guarded_request(client, request);
    json::Value answer = read_sign_in_answer(response);
    if (response.ok()) return answer;

    const std::string error = answer.text_at("error");
    if (error == "invalid_grant" || error == "invalid_client" || error == "unauthorized_client") {
        throw SessionRevoked("Microsoft-Sitzung wurde widerrufen.");
    }
    throw Error("Microsoft-Token-Erneuerung abgelehnt (HTTP " + response.status_text() + ").");
}

} // namespace

Account refresh_microsoft_tokens(const std::string& refresh_token, Vault& vault, http::Web& web,
                                 const Clock& clock, DiagnosticLog& log, std::stop_token stop) {
    const MicrosoftServices& at = MicrosoftServices::get();
    const json::Value tokens = redeem(refresh_token, web);
    std::string renewed = tokens.text_at("refresh_token");
    if (renewed.empty()) renewed = refresh_token;
    const bool stored = vault.change_or_keep([refresh_token, renewed](SavedAccounts& saved) {
        for (Account& account : saved.microsoftAccounts) {
            if (account.refreshToken == refresh_token) account.refreshToken = renewed;
        }
    });
    if (!stored) {
        log.write_diagnostic_log("microsoft-session",
                                 "Erneuerter Microsoft-Token konnte nicht sicher gespeichert werden.");
    }
    const std::string microsoft_token = tokens.text_at("access_token");
    if (microsoft_token.empty()) throw Error("Microsoft-Antwort enthält keinen Zugriffstoken.");

    auto post = [&](RefreshStep step, const std::string& url, json::Object body) {
        return send_refresh_request(web, step, http::Request::json("POST", url, json::Value(std::move(body))),
                                    stop);
    };
    const json::Value user = post(
        RefreshStep::Xbox, at.xboxUser,
        {{"Properties",
          json::Object{{"AuthMethod", "RPS"}, {"RpsTicket", microsoft_token}, {"SiteName", at.xboxUserSite}}},
         {"RelyingParty", at.xboxSignInParty},
         {"TokenType", "JWT"}});
    const json::Array user_tokens = {required_json_string(user, "Token")};
    const json::Value xsts =
        post(RefreshStep::Xsts, at.xboxXsts,
             {{"Properties", json::Object{{"SandboxId", "RETAIL"}, {"UserTokens", user_tokens}}},
              {"RelyingParty", at.minecraftParty},
              {"TokenType", "JWT"}});
    const std::string user_hash = xbox_user_hash(xsts);
    if (user_hash.empty()) throw Error("Xbox lieferte keinen Benutzer-Hash.");
    const std::string identity = "XBL3.0 x=" + user_hash + ";" + required_json_string(xsts, "Token");
    const json::Value login = post(RefreshStep::Minecraft, at.minecraft + "/authentication/login_with_xbox",
                                   {{"identityToken", identity}});
    const std::string minecraft_token = required_json_string(login, "access_token");

    http::Request profile;
    profile.url = at.minecraft + "/minecraft/profile";
    profile.headers = {{"Authorization", "Bearer " + minecraft_token}};
    Account account = account_of_player(send_refresh_request(web, RefreshStep::Profile, profile, stop),
                                        minecraft_token, clock);
    account.refreshToken = renewed;
    constexpr std::int64_t usual_lifetime = 3600;
    account.expiresAt = expiry_of(tokens, clock).value_or(*account.issuedAt + usual_lifetime);
    return account;
}
