// Named sets of cosmetics that the user can put on again. They lie in one file in the folder that all
// profiles share. Packs and the game's mods write it too, so it is read anew each time; the last writer wins.
#pragma once

#include "core/json/records.h"

class Clock;
class DiagnosticLog;
class Settings;

namespace cosmetics {

inline constexpr std::string_view outfits_file_name = ".torvane/cosmetic-outfits.json";
inline constexpr std::size_t most_outfits = 24;
inline constexpr std::size_t largest_outfits_file = 65'536;

struct Outfit {
    std::string name;
    std::map<std::string, std::string> slots; // item ids, by the slot's name in upper case
};

/// An id as the game writes it: "torvane:capes/summer".
bool is_valid_outfit_slot_value(std::string_view id);

class Outfits {
public:
    Outfits(const Settings& settings, const Clock& clock, DiagnosticLog& log)
        : settings_(settings), clock_(clock), log_(log) {}

    /// None when the file can't be read.
    std::vector<Outfit> list() const;

    // Both give the list as it is stored now. Names are compared without regard to the case of A to Z.

    /// Takes the place of an outfit of this name. Slots that don't exist and ids that are none are left out.
    std::vector<Outfit> save(Outfit outfit);
    std::vector<Outfit> remove(std::string_view name);

    /// Adds those of another such file whose names the user hasn't, as many as fit. None of his is replaced.
    /// Gives whether he has all of them now as they are in that file.
    bool add_from(const std::filesystem::path& file);

private:
    std::vector<Outfit> replace(std::string_view name, const std::optional<Outfit>& by);

    const Settings& settings_;
    const Clock& clock_;
    DiagnosticLog& log_;
};

} // namespace cosmetics

template <>
struct json::Describe<cosmetics::Outfit> {
    using R = cosmetics::Outfit;
    static constexpr Field fields[] = {field<&R::name>(), field<&R::slots>().defaulted()};
    static constexpr Info info{"Outfit", fields};
};
