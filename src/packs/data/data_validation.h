// What a file must be to travel in a pack or a share. The settings of the maker's own mods and the game's
// options are looked into, freed of what belongs to one machine, and refused when they hold a secret.
#pragma once

#include "core/json/value.h"

#include <cstdint>

namespace packs {

/// The bytes to store for a file that is to lie at this path of a game directory.
std::string validate_pack_data_file(std::string_view path, std::string bytes);

/// The same for a file that enters a pack, but checked a second time: indenting makes JSON longer, and each
/// application checks the stored form against the limits again.
std::string stored_form_of(std::string_view path, std::string bytes);

/// The tests that need no content. True when the content matters too; it has at most 1 MiB then. Every other
/// file is stored as it is, and needn't be held in memory.
bool needs_content_validation(std::string_view path, std::uint64_t size);

/// Whether a setting of the maker's mods belongs to one machine, as those of the physics do.
bool stays_with_installation(std::string_view setting);

/// Throws "Nicht übertragbares Feld: <key>" for the first key, at any depth, that sounds like a secret.
void reject_sensitive_json_keys(const json::Value& value);

/// Of options.txt. Every line ends in "\n" afterwards.
std::string remove_last_server_lines(std::string_view text);

/// Throws "Ungültiges JSON: <cause>".
json::Value parse_data_json(std::string_view text);
/// Throws when the bytes are no text.
void ensure_utf8(std::string_view bytes);

} // namespace packs
