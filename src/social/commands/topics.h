// What the page asks of the social backend, one file for each topic. Nearly every command is one request: the
// backend keeps all state and decides every rule. Each file holds the records that its answers have.
#pragma once

#include "core/commands.h"
#include "social/social_api.h"

class ActivityHeartbeat;
class Settings;
class SocialConnection;

namespace social {

void add_user_profile_commands(Commands& commands, SocialApi& api, SocialConnection& connection,
                               ActivityHeartbeat& activity);
void add_friend_commands(Commands& commands, SocialApi& api, SocialConnection& connection);
void add_message_commands(Commands& commands, SocialApi& api);
void add_notification_commands(Commands& commands, SocialApi& api);
void add_party_commands(Commands& commands, SocialApi& api);
void add_shared_world_commands(Commands& commands, SocialApi& api);
void add_relay_file_commands(Commands& commands, const Settings& settings);
void add_administration_commands(Commands& commands, SocialApi& api);

/// The query takes the place of "{}" in the pattern. A blank query finds nobody and needs no session.
inline std::vector<SocialUser> search_users(SocialApi& api, std::string_view pattern, std::string_view query,
                                            std::stop_token stop) {
    if (trim(query).empty()) return {};
    return api.get<std::vector<SocialUser>>(api_path(pattern, {query}), std::move(stop));
}

/// For an answer whose `data` may be null, such as the user's party.
/// The error for a malformed record names the field.
template <class T>
std::optional<T> get_if_any(SocialApi& api, const std::string& path, std::stop_token stop) {
    return json::read_record_value<std::optional<T>>(api.get<json::Value>(path, std::move(stop)));
}

} // namespace social
