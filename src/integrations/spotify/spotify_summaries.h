// What the game is told of Spotify's answers: a few members, with short texts that are safe to show. Whatever
// is missing or of another kind reads as empty.
#pragma once

#include "core/json/value.h"

namespace integrations {

inline constexpr std::uint64_t longest_track_milliseconds = 24 * 60 * 60 * 1000;

/// "spotify:track:" and 22 letters or digits.
bool is_spotify_track_uri(std::string_view text);

/// Of the player's state: "device", "deviceId", "item", "playing", "progressMs" and "volume".
json::Object summarize_spotify_player(const json::Value& player);
/// The tracks that a search has found.
json::Array summarize_spotify_search(const json::Value& reply);
/// The devices that can be steered.
json::Array summarize_spotify_devices(const json::Value& reply);

} // namespace integrations
