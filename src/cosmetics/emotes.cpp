/*
 * Writes the emote preferences as compact JSON into the game's folder, and only when the copy
 * there differs.
 */
#include "cosmetics/emotes.h"

#include "core/files/json_store.h"

namespace {

struct EmotePreferences {
    std::vector<std::string> favorites;
    std::vector<std::optional<std::string>> slots; // the places of the wheel
};

} // namespace

template <>
struct json::Describe<EmotePreferences> {
    using R = EmotePreferences;
    static constexpr Field fields[] = {field<&R::favorites>().defaulted(), field<&R::slots>().defaulted()};
    static constexpr Info info{"EmotePreferences", fields};
};

void cosmetics::Emotes::export_emote_favorites_to_game(const std::filesystem::path& game_dir) const {
    // Without readable preferences this is the text of an empty record, which then replaces an
    // older copy too.
    const std::string text =
        json::write_compact_json(read_json_if_whole<EmotePreferences>(file_).value_or(EmotePreferences()));
    const std::filesystem::path copy = game_dir / "config/torvane_emotes/launcher-favorites.json";
    // Most launches find it as it should be, and needn't wait for the disk.
    std::error_code missing;
    bool is_current = false;
    // For a missing file file_size() gives the largest number, which no text has as its size, so
    // the copy is written. A failed read leaves is_current false, with the same result.
    if (std::filesystem::file_size(copy, missing) == text.size())
        pass_over_errors([&] { is_current = read_file(copy) == text; });
    if (is_current) return;
    with_prefix("Emote-Favoriten konnten nicht übernommen werden: ", [&] { write_file_atomic(copy, text); });
}
