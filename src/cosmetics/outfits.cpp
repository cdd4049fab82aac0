#include "cosmetics/outfits.h"

#include "core/files/folders.h"
#include "core/files/json_store.h"
#include "core/text/text.h"
#include "settings/settings.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace {

struct OutfitFile {
    std::uint32_t version = 0;
    std::vector<cosmetics::Outfit> outfits;
};

} // namespace

template <>
struct json::Describe<OutfitFile> {
    static constexpr Field fields[] = {field<&OutfitFile::version>().defaulted(),
                                       field<&OutfitFile::outfits>().defaulted()};
    static constexpr Info info{"OutfitFile", fields};
};

namespace cosmetics {
namespace {

std::string clean_outfit_name(std::string_view name) {
    constexpr std::size_t longest = 32;
    std::string cleaned;
    name = trim(name);
    for (std::size_t count = 0; !name.empty() && count < longest;) {
        const std::string_view character = first_characters(name, 1);
        name.remove_prefix(character.size());
        if (has_control_character(character)) continue;
        cleaned += character;
        ++count;
    }
    return cleaned;
}

/// Cleaning can bring a blank to either end.
std::string name_as_stored(std::string_view name) { return std::string(trim(clean_outfit_name(name))); }

bool is_outfit_slot(std::string_view name) {
    return is_one_of(name, "HAT", "PET", "CAPE", "BACK", "AURA", "WINGS", "TRAIL", "SHOES", "BADGE",
                     "NAMETAG", "FOOTPRINTS", "NAME_COLOR", "INSTRUMENT");
}

/// Nothing when no name is left.
std::optional<Outfit> normalize_outfit(Outfit outfit) {
    outfit.name = clean_outfit_name(outfit.name);
    if (outfit.name.empty()) return std::nullopt;
    std::erase_if(outfit.slots, [](const auto& slot) {
        return !is_outfit_slot(slot.first) || !is_valid_outfit_slot_value(slot.second);
    });
    return outfit;
}

/// Nothing when there is no plain file, or it is too large or damaged.
std::optional<std::vector<Outfit>> load_outfits(const fs::path& file) {
    std::error_code missing;
    if (!fs::is_regular_file(fs::symlink_status(file, missing))) return std::nullopt;
    std::optional<OutfitFile> stored =
        read_json_if_whole<OutfitFile>(file, {largest_outfits_file, json::from_a_stranger});
    if (!stored) return std::nullopt;
    std::vector<Outfit> outfits;
    for (Outfit& outfit : stored->outfits) {
        if (outfits.size() == most_outfits) break;
        if (std::optional<Outfit> normal = normalize_outfit(std::move(outfit))) outfits.push_back(*normal);
    }
    return outfits;
}

} // namespace

bool is_valid_outfit_slot_value(std::string_view id) {
    constexpr std::string_view allowed = "abcdefghijklmnopqrstuvwxyz0123456789_.-/";
    const auto holds = [](std::string_view text, std::string_view part) {
        return text.find(part) != text.npos;
    };
    const auto is_word = [&](std::string_view text) {
        return !text.empty() && text.find_first_not_of(allowed) == text.npos;
    };
    if (id.size() > 256 || holds(id, "..") || holds(id, ":/")) return false;
    const std::vector<std::string_view> parts = split(id, ':');
    return parts.size() == 2 && is_word(parts[0]) && !holds(parts[0], "/") && is_word(parts[1]);
}

std::vector<Outfit> Outfits::list() const {
    return load_outfits(settings_.resolve_game_dir() / outfits_file_name).value_or(std::vector<Outfit>());
}

std::vector<Outfit> Outfits::save(Outfit outfit) {
    outfit.name = name_as_stored(outfit.name);
    const std::optional<Outfit> normal = normalize_outfit(std::move(outfit));
    if (!normal) throw Error("Ein Outfit braucht einen Namen");
    return replace(normal->name, normal);
}

std::vector<Outfit> Outfits::remove(std::string_view name) { return replace(name_as_stored(name), {}); }

void Outfits::add_from(const fs::path& file) {
    const fs::path own = settings_.resolve_game_dir() / outfits_file_name;
    const StoreLock lock(own);
    if (path_exists(own, Links::not_followed) && !load_outfits(own)) return;
    std::set<std::string> names;
    for (const Outfit& outfit : list()) names.insert(to_lower_ascii(name_as_stored(outfit.name)));
    for (const Outfit& outfit : load_outfits(file).value_or(std::vector<Outfit>())) {
        if (names.insert(to_lower_ascii(name_as_stored(outfit.name))).second)
            pass_over_errors([&] { save(outfit); });
    }
}

std::vector<Outfit> Outfits::replace(std::string_view name, const std::optional<Outfit>& by) {
    const fs::path file = settings_.resolve_game_dir() / outfits_file_name;
    const StoreLock lock(file);
    const std::optional<std::vector<Outfit>> loaded = load_outfits(file);
    std::vector<Outfit> outfits = loaded.value_or(std::vector<Outfit>());
    std::erase_if(outfits, [&](const Outfit& outfit) {
        return equal_ignoring_ascii_case(name_as_stored(outfit.name), name);
    });
    if (by) {
        if (outfits.size() >= most_outfits)
            throw Error("Mehr als " + std::to_string(most_outfits) + " Outfits gehen nicht");
        outfits.push_back(*by);
        std::ranges::stable_sort(outfits, {}, [](const Outfit& outfit) { return to_lower(outfit.name); });
    }

    const std::string text = json::write_pretty_json(OutfitFile{1, outfits});
    // Nobody would read it again.
    if (text.size() > largest_outfits_file) throw Error("Mehr als 64 KiB an Outfits gehen nicht");
    if (!loaded && path_exists(file, Links::not_followed))
        set_aside_damaged(file, clock_, log_, AtLink::replaced);
    write_file_atomic(file, text);
    return outfits;
}

} // namespace cosmetics
