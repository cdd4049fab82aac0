// The user's favourite emotes and his emote wheel, of which each game gets a copy before it starts.
#pragma once

#include <filesystem>

namespace cosmetics {

class Emotes {
public:
    explicit Emotes(const std::filesystem::path& data_dir) : file_(data_dir / "emote-preferences.json") {}

    /// Preferences that are missing or can't be read count as none. Throws when the copy can't be written.
    void export_emote_favorites_to_game(const std::filesystem::path& game_dir) const;

private:
    const std::filesystem::path file_;
};

} // namespace cosmetics
