// How a pack's file and the one that a profile has become one.
#pragma once

#include <set>
#include <string>
#include <string_view>

namespace packs {

/// Of options.txt, sorted by key. The profile keeps its version, its last server and its resource packs; from
/// another version of the game it takes only the options that it knows and can read.
std::string merge_options(std::string_view current, std::string_view incoming, bool same_game_version);

/// Outfits and waypoints are merged as lists, by their names;
/// all else object by object, where a list is replaced whole.
std::string merge_json(std::string_view path, std::string_view current, std::string_view incoming);

/// A file of the maker's mods as it is to be placed, with the settings that stay with each installation from
/// the one that is there.
std::string with_settings_of_installation(std::string_view current, std::string_view placed);

/// Whether options.txt or a JSON file says the same in both forms: games write their own order and blanks.
/// Options with these keys make no difference.
bool says_the_same(std::string_view path, std::string_view left, std::string_view right,
                   const std::set<std::string_view>& passed_over = {});

} // namespace packs
