#include "social/relay_file.h"

#include "core/files/json_store.h"

namespace social {

std::filesystem::path relay_file(const std::filesystem::path& game_dir) {
    return game_dir / ".torvane" / "relay-session.json";
}

void remove_left_relay_file(const std::filesystem::path& game_dir) {
    const std::filesystem::path file = relay_file(game_dir);
    const auto relay = read_json_if_whole<json::Value>(file, in_game_dir);
    if (relay && relay->find("relayOtp")) return;
    std::error_code ignored;
    std::filesystem::remove(file, ignored);
}

} // namespace social
