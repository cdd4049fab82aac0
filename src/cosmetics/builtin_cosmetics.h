// The capes and starter items that everybody may wear without the content service. Their images lie in
// images/ and are built into the program.
#pragma once

#include <string>
#include <string_view>

namespace cosmetics {

struct BuiltinCosmetic {
    std::string_view id;   // also the name of its image
    std::string_view slot; // where it is worn

    bool is_cape() const { return slot == "cape"; }
    std::string png() const;
};

/// nullptr for the ids of the content service, and all others.
const BuiltinCosmetic* find_builtin_cosmetic(std::string_view id);

} // namespace cosmetics
