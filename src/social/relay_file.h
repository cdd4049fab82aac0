// The file that tells a game how to reach a shared world: ".torvane/relay-session.json" in a game directory.
// Only the game reads it.
#pragma once

#include <filesystem>

namespace social {

std::filesystem::path relay_file(const std::filesystem::path& game_dir);

/// For a game that is to join no friend's world: removes what the restart into one has left for the game
/// before it. What the page itself has written for this start stays; that alone has a "relayOtp".
void remove_left_relay_file(const std::filesystem::path& game_dir);

} // namespace social
