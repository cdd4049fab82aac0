// Asks the maker's content service what players wear and own. Every failure is the text for the user.
#pragma once

#include "core/http/web.h"
#include "cosmetics/inventory_records.h"

namespace cosmetics {

/// A player's id becomes part of addresses and file names: hexadecimal digits and hyphens, at least one.
bool is_player_uuid(std::string_view text);
/// Throws for every other.
void check_player_uuid(std::string_view text);

/// Anybody may ask for any player.
PlayerEquipped fetch_player_equipped(http::Web& web, const std::string& uuid, std::stop_token stop,
                                     http::Admission admission = http::Admission::refused,
                                     std::optional<std::chrono::milliseconds> time_limit = {});

/// `access_token` is the player's for the Minecraft services.
UserCosmeticsV2 fetch_user_cosmetics(http::Web& web, const std::string& uuid, const std::string& access_token,
                                     std::stop_token stop,
                                     http::Admission admission = http::Admission::refused);

} // namespace cosmetics
