// Text of all languages: case, white space, lines. Texts are UTF-8; bytes that are none count as U+FFFD.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

bool is_valid_utf8(std::string_view text);
/// Bytes that are no Unicode become U+FFFD.
std::string to_valid_utf8(std::string_view text);
/// U+0000 to U+001F and U+007F to U+009F.
bool has_control_character(std::string_view text);
/// Nothing but the letters A to Z and a to z, digits, "-" and "_"; the empty text too.
bool is_plain_word(std::string_view text);
/// The number of characters, and the first `count` of them.
std::size_t character_count(std::string_view text);
std::string_view first_characters(std::string_view text, std::size_t count);

/// Lower case by the rules of Unicode, without regard to the user's language.
std::string to_lower(std::string_view text);
/// A to Z only.
std::string to_lower_ascii(std::string_view text);
bool equal_ignoring_ascii_case(std::string_view left, std::string_view right);

template <class... Texts>
bool is_one_of(std::string_view text, const Texts&... texts) {
    return ((text == texts) || ...);
}

/// Unicode white space at both ends goes.
std::string_view trim(std::string_view text);
/// The parts between runs of Unicode white space; none is empty.
std::vector<std::string_view> split_white_space(std::string_view text);
/// All parts, empty ones too.
std::vector<std::string_view> split(std::string_view text, char separator);
/// Lines end at "\n"; a "\r" before it goes too, and a final "\n" starts no further line.
std::vector<std::string_view> split_lines(std::string_view text);
std::string join(const std::vector<std::string>& parts, std::string_view separator);
std::string replace_all(std::string_view text, std::string_view from, std::string_view to);

/// A decimal number: an optional "+" and digits alone, within 64 bits.
std::optional<std::uint64_t> parse_number(std::string_view text);

/// 32 hexadecimal digits, plain or with hyphens, and then also in braces or after "urn:uuid:".
bool is_uuid(std::string_view text);
inline std::string without_hyphens(std::string_view uuid) { return replace_all(uuid, "-", ""); }
/// Whatever their hyphens and their case.
inline bool is_same_uuid(std::string_view left, std::string_view right) {
    return equal_ignoring_ascii_case(without_hyphens(left), without_hyphens(right));
}

/// Everything but letters, digits and "-._~" as %XX, for a part of an address.
std::string percent_encode(std::string_view text);
/// %XX resolved; with `plus_is_blank` as in forms and queries.
std::string percent_decode(std::string_view text, bool plus_is_blank = false);
