/*
 * Looks up ids in a fixed table by exact comparison, and decodes an image from its hexadecimal
 * text anew at each call of png().
 */
#include "cosmetics/builtin_cosmetics.h"

#include "core/crypto/crypto.h"

#include <algorithm>

namespace cosmetics {

std::string_view image_as_hex(std::string_view name); // made by the build, from images.cpp.in

namespace {

// Each id has to be the name of an image too, since png() asks for it by the id. A repeated id
// would hide the later entry.
constexpr BuiltinCosmetic builtin_cosmetics[] = {
    {"free-torvane-starter", "cape"},   {"free-torvane-veteran", "cape"},
    {"vanilla-minecon-2011", "cape"},   {"vanilla-minecon-2012", "cape"},
    {"vanilla-minecon-2013", "cape"},   {"vanilla-minecon-2015", "cape"},
    {"vanilla-minecon-2016", "cape"},   {"vanilla-migrator", "cape"},
    {"starter-hat-torvane-cap", "hat"}, {"starter-back-adventurer-pack", "back"},
    {"starter-wings-aether", "wings"},
};

} // namespace

std::string BuiltinCosmetic::png() const { return from_hex(image_as_hex(id)).value(); }

const BuiltinCosmetic* find_builtin_cosmetic(std::string_view id) {
    // Points into the static table, so the caller may keep it and never frees it.
    const BuiltinCosmetic* found = std::ranges::find(builtin_cosmetics, id, &BuiltinCosmetic::id);
    return found == std::end(builtin_cosmetics) ? nullptr : found;
}

} // namespace cosmetics
