#include "accounts/sign_in_answers.h"

#include "accounts/microsoft_services.h"
#include "core/crypto/crypto.h"
#include "core/text/text.h"

#include <limits>

namespace {

/// The address of the skin that the player wears.
std::optional<std::string> active_skin(const json::Value& profile) {
    const json::Array* skins = profile.find<json::Array>("skins");
    if (!skins) return std::nullopt;
    for (const json::Value& skin : *skins) {
        if (skin.text_at("state") != "ACTIVE") continue;
        const std::string* url = skin.find<std::string>("url");
        return url ? std::optional(*url) : std::nullopt;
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
    const std::uint64_t* in_body = answer.find<std::uint64_t>("XErr");
    const std::optional<std::uint64_t> number =
        in_body ? *in_body : parse_number(response.header("X-Err").value_or(""));
    if (!number) return std::nullopt;
    return "Xbox-Anmeldung abgelehnt (XErr " + std::to_string(*number) +
           "). Bitte Xbox-Profil und Kontoeinstellungen prüfen.";
}

std::string xbox_user_hash(const json::Value& answer) {
    const json::Array* users = answer.find<json::Array>({"DisplayClaims", "xui"});
    return users && !users->empty() ? users->front().text_at("uhs") : std::string();
}

std::optional<std::int64_t> expiry_of(const json::Value& token_answer, const Clock& clock) {
    const std::uint64_t* seconds = token_answer.find<std::uint64_t>("expires_in");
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
