#include "accounts/sign_in_answers.h"

#include "accounts/microsoft_services.h"
#include "core/crypto/crypto.h"
#include "core/text/text.h"

#include <limits>

namespace {

/// The address of the skin that the player wears.
std::optional<std::string> active_skin(const json::Value& profile) {
    const json::Value* skins = profile.find("skins");
    const json::Array* list = skins ? skins->get<json::Array>() : nullptr;
    if (!list) return std::nullopt;
    for (const json::Value& skin : *list) {
        if (skin.text_at("state") != "ACTIVE") continue;
        const json::Value* url = skin.find("url");
        const std::string* text = url ? url->get<std::string>() : nullptr;
        return text ? std::optional(*text) : std::nullopt;
    }
    return std::nullopt;
}

} // namespace

json::Value read_sign_in_answer(http::Response& response) {
    constexpr std::size_t longest = 1 << 20;
    try {
        return json::parse(response.text(longest));
    } catch (const Error&) {
        return nullptr;
    }
}

std::string required_json_string(const json::Value& answer, std::string_view key) {
    std::string text = answer.text_at(key);
    if (text.empty()) throw Error("Anmeldeantwort enthält kein gültiges Feld " + std::string(key) + ".");
    return text;
}

std::optional<std::string> xbox_refusal(const http::Response& response, const json::Value& answer) {
    const json::Value* reason = answer.find("XErr");
    const std::uint64_t* in_body = reason ? reason->get<std::uint64_t>() : nullptr;
    const std::optional<std::uint64_t> number =
        in_body ? *in_body : parse_number(response.header("X-Err").value_or(""));
    if (!number) return std::nullopt;
    return "Xbox-Anmeldung abgelehnt (XErr " + std::to_string(*number) +
           "). Bitte Xbox-Profil und Kontoeinstellungen prüfen.";
}

std::string xbox_user_hash(const json::Value& answer) {
    const json::Value* users = answer.find({"DisplayClaims", "xui"});
    const json::Array* list = users ? users->get<json::Array>() : nullptr;
    return list && !list->empty() ? list->front().text_at("uhs") : std::string();
}

std::optional<std::int64_t> expiry_of(const json::Value& token_answer, const Clock& clock) {
    const json::Value* lifetime = token_answer.find("expires_in");
    const std::uint64_t* seconds = lifetime ? lifetime->get<std::uint64_t>() : nullptr;
    if (!seconds) return std::nullopt;
    const std::uint64_t now = clock.unix_seconds();
    constexpr std::uint64_t latest = std::numeric_limits<std::int64_t>::max();
    return static_cast<std::int64_t>(now + std::min(*seconds, latest - now));
}

Account account_of_player(const json::Value& profile, const std::string& minecraft_token,
                          const Clock& clock) {
    Account account;
    account.uuid = required_json_string(profile, "id");
    if (!is_uuid(account.uuid)) throw Error("Ungültige Minecraft-Profil-ID.");
    account.skinUrl = active_skin(profile);
    account.username = required_json_string(profile, "name");
    account.accessToken = minecraft_token;
    account.loginClientId = MicrosoftServices::get().clientId;
    account.sessionId = random_uuid();
    account.issuedAt = static_cast<std::int64_t>(clock.unix_seconds());
    return account;
}
