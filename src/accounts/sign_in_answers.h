// What the sign-in services answer, to a sign-in and to a renewal alike.
// Their answers hold tokens: no error text quotes one.
#pragma once

#include "accounts/account_records.h"
#include "core/clock.h"
#include "core/http/web.h"

/// The answer's body; null when it is no JSON, or longer than such an answer can be.
json::Value read_sign_in_answer(http::Response& response);

/// Throws when there is no text under the key.
std::string required_json_string(const json::Value& answer, std::string_view key);

inline constexpr const char* no_minecraft_profile =
    "Für dieses Konto wurde kein Minecraft-Java-Profil gefunden.";

/// Why Xbox Live takes nobody with this account, as a text for the user; none when neither the answer's body
/// nor its headers tell.
std::optional<std::string> xbox_refusal(const http::Response& response, const json::Value& answer);

/// Whom an Xbox token is for; empty when the answer doesn't say.
std::string xbox_user_hash(const json::Value& answer);

/// When the token runs out that this answer brings, if it says so.
std::optional<std::int64_t> expiry_of(const json::Value& token_answer, const Clock& clock);

/// The account of the player whom the Minecraft services describe, with a session id of its own, issued now.
/// The refresh token and the expiry are still to be set.
Account account_of_player(const json::Value& profile, const std::string& minecraft_token, const Clock& clock);
