/*
 * Cuts, compares and converts texts that should be UTF-8 but may hold any bytes. What deals with
 * whole characters goes through take_character, which gives one negative value for each broken
 * stretch, so that bad input is walked through like any other; ascii_length spares plain text that
 * work. The functions that trim, split or shorten copy no text: their views point into the
 * caller's, which must outlive them. Percent coding, splitting at a separator and the ASCII
 * comparison go byte by byte.
 */
#include "core/text/text.h"

#include <re2/re2.h>
#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <charconv>
#include <cstring>

namespace {

constexpr std::string_view replacement_character = "\uFFFD";

/// The length of the plain ASCII at the beginning, which most texts are from end to end.
std::size_t ascii_length(std::string_view text) {
    std::size_t length = 0;
    for (; length + 8 <= text.size(); length += 8) {
        std::uint64_t eight;
        std::memcpy(&eight, text.data() + length, 8);
        // Bytes beyond ASCII have their top bit set, so one test covers all eight. The loop below
        // then finds which of them it was.
        if ((eight & 0x8080808080808080) != 0) break;
    }
    while (length < text.size() && U8_IS_SINGLE(text[length])) ++length;
    return length;
}

/// Takes one character off the text. Bytes that are none give -1 and go as far as they could have begun one,
/// which is how browsers count them.
UChar32 take_character(std::string_view& text) {
    // The text must not be empty: U8_NEXT reads the first byte before it looks at the length.
    std::size_t length = 0;
    UChar32 character = 0;
    U8_NEXT(text.data(), length, text.size(), character);
    text.remove_prefix(length);
    return character;
}

/// The length of the white space character that the text ends with; 0 when it ends with another one.
std::size_t white_space_at_end(std::string_view text) {
    // No white space character takes more than three bytes in UTF-8.
    constexpr std::size_t longest = 3;
    for (std::size_t length = 1; length <= std::min(longest, text.size()); ++length) {
        std::string_view end = text.substr(text.size() - length);
        // Goes back to the byte that begins the character: for U+3000, which is E3 80 80, lengths
        // 1 and 2 are passed over and 3 is decoded.
        if (U8_IS_TRAIL(end.front())) continue;
        // Something left in `end` means that stray bytes follow the character: a blank and then a
        // lone 80 doesn't end with white space.
        return u_isUWhiteSpace(take_character(end)) && end.empty() ? length : 0;
    }
    return 0;
}

char lower(char character) {
    return character >= 'A' && character <= 'Z' ? static_cast<char>(character + ('a' - 'A')) : character;
}

int hex_value(char digit) {
    if (digit >= '0' && digit <= '9') return digit - '0';
    const char letter = lower(digit);
    return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

} // namespace

bool is_valid_utf8(std::string_view text) {
    text.remove_prefix(ascii_length(text));
    while (!text.empty()) {
        if (take_character(text) < 0) return false;
    }
    return true;
}

std::string to_valid_utf8(std::string_view text) {
    std::string valid;
    valid.reserve(text.size());
    while (!text.empty()) {
        const std::size_t plain = ascii_length(text);
        valid += text.substr(0, plain);
        text.remove_prefix(plain);
        if (text.empty()) break;
        std::string_view rest = text;
        // Good characters are copied as they are, and a broken stretch becomes one replacement
        // character: E2 82 before a "b" gives one, not two. The result can be longer than the
        // text, since one bad byte turns into three.
        valid += take_character(rest) < 0 ? replacement_character : text.substr(0, text.size() - rest.size());
        text = rest;
    }
    return valid;
}

bool has_control_character(std::string_view text) {
    for (std::size_t i = 0; i < text.size(); ++i) {
        const auto byte = static_cast<unsigned char>(text[i]);
        if (byte < 0x20 || byte == 0x7f) return true;
        // U+0080 to U+009F are control characters too, and UTF-8 writes them as C2 80 to C2 9F.
        if (byte == 0xc2 && i + 1 < text.size() && static_cast<unsigned char>(text[i + 1]) < 0xa0)
            return true;
    }
    return false;
}

// An empty text passes, unlike in is_plain_identifier.
bool is_plain_word(std::string_view text) {
    return text.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_") ==
           text.npos;
}

// Counts code points, not what a reader sees as one sign: "e" with a combining accent after it
// counts as 2.
std::size_t character_count(std::string_view text) {
    std::size_t count = 0;
    for (; !text.empty(); ++count) take_character(text);
    return count;
}

std::string_view first_characters(std::string_view text, std::size_t count) {
    std::string_view rest = text;
    for (; count > 0 && !rest.empty(); --count) take_character(rest);
    return text.substr(0, text.size() - rest.size());
}

std::string to_lower(std::string_view text) {
    if (ascii_length(text) == text.size()) return to_lower_ascii(text);
    // Calls itself once at most, as the mended text is valid.
    if (!is_valid_utf8(text)) return to_lower(to_valid_utf8(text));
    std::string lowered;
    lowered.reserve(text.size());
    icu::StringByteSink<std::string> sink(&lowered);
    UErrorCode error = U_ZERO_ERROR;
    icu::CaseMap::utf8ToLower("", 0, {text.data(), static_cast<int32_t>(text.size())}, sink, nullptr, error);
    return lowered;
}

std::string to_lower_ascii(std::string_view text) {
    std::string lowered(text);
    std::transform(lowered.begin(), lowered.end(), lowered.begin(), lower);
    return lowered;
}

// Other letters must be the same byte for byte, and texts of different length are never equal.
bool equal_ignoring_ascii_case(std::string_view left, std::string_view right) {
    return std::equal(left.begin(), left.end(), right.begin(), right.end(),
                      [](char one, char other) { return lower(one) == lower(other); });
}

std::string_view trim(std::string_view text) {
    // The condition has already moved `rest` on, so `text` follows only when what was taken was
    // white space.
    for (std::string_view rest = text; !rest.empty() && u_isUWhiteSpace(take_character(rest));) text = rest;
    while (const std::size_t length = white_space_at_end(text)) text.remove_suffix(length);
    return text;
}

std::vector<std::string_view> split_white_space(std::string_view text) {
    std::vector<std::string_view> parts;
    const char* begin = text.data();
    while (!text.empty()) {
        const char* end = text.data();
        // `end` was noted before the character was taken and `begin` is set after it, so a part
        // never includes the white space around it. In "a  b" the second blank finds both at the
        // same place and adds no empty part.
        if (!u_isUWhiteSpace(take_character(text))) continue;
        if (end != begin) parts.emplace_back(begin, end);
        begin = text.data();
    }
    const char* end = text.data();
    if (end != begin) parts.emplace_back(begin, end);
    return parts;
}

std::vector<std::string_view> split(std::string_view text, char separator) {
    std::vector<std::string_view> parts;
    for (;;) {
        const std::size_t end = text.find(separator);
        // Empty parts are kept: "a,,b" gives three, and an empty text gives one empty part. At the
        // last part `end` is npos, which takes all the rest.
        parts.push_back(text.substr(0, end));
        if (end == std::string_view::npos) return parts;
        text.remove_prefix(end + 1);
    }
}

std::vector<std::string_view> split_lines(std::string_view text) {
    std::vector<std::string_view> lines = split(text, '\n');
    // There is always a last part, even for an empty text. It is what follows the last line break:
    // nothing for "a\n", which is one line, and "b\r" for "a\r\nb\r", where the '\r' stays because
    // no '\n' came after it.
    const std::string_view unfinished = lines.back();
    lines.pop_back();
    for (std::string_view& line : lines) {
        if (line.ends_with('\r')) line.remove_suffix(1);
    }
    if (!unfinished.empty()) lines.push_back(unfinished);
    return lines;
}

std::string join(const std::vector<std::string>& parts, std::string_view separator) {
    std::string joined;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        if (i > 0) joined += separator;
        joined += parts[i];
    }
    return joined;
}

std::string replace_all(std::string_view text, std::string_view from, std::string_view to) {
    std::string replaced;
    // An empty `from` would be found at the beginning again and again; the text is then returned
    // as it is. What was put in isn't searched, so replacing "a" by "aa" comes to an end.
    while (!from.empty()) {
        const std::size_t found = text.find(from);
        if (found == std::string_view::npos) break;
        replaced.append(text.substr(0, found)).append(to);
        text.remove_prefix(found + from.size());
    }
    return replaced.append(text);
}

std::optional<std::uint64_t> parse_number(std::string_view text) {
    if (text.starts_with('+')) text.remove_prefix(1);
    std::uint64_t number = 0;
    const char* end = text.data() + text.size();
    const auto [stopped, error] = std::from_chars(text.data(), end, number);
    // Refuses an empty text, a lone "+", a number beyond 64 bits and, since all must be used up,
    // "12x". from_chars takes no sign for an unsigned number, so "-5" and "++5" fail too.
    if (error != std::errc() || stopped != end) return std::nullopt;
    return number;
}

bool is_uuid(std::string_view text) {
    static const std::string hyphened = "[[:xdigit:]]{8}(-[[:xdigit:]]{4}){3}-[[:xdigit:]]{12}";
    // Made once, at the first call. Takes 32 digits without hyphens, or the hyphened form alone,
    // after "urn:uuid:" or in braces.
    static const RE2 forms("[[:xdigit:]]{32}|(urn:uuid:)?" + hyphened + "|\\{" + hyphened + "\\}");
    return RE2::FullMatch({text.data(), text.size()}, forms);
}

std::string percent_encode(std::string_view text) {
    constexpr std::string_view digits = "0123456789ABCDEF";
    std::string encoded;
    for (const char character : text) {
        const auto byte = static_cast<unsigned char>(character);
        const char letter = lower(character);
        if ((letter >= 'a' && letter <= 'z') || (character >= '0' && character <= '9') ||
            std::string_view("-._~").find(character) != std::string_view::npos) {
            encoded += character;
        } else {
            // Each byte is written by itself: "é" is C3 A9 and becomes "%C3%A9". The byte is
            // unsigned, so that the shift gives an index from 0 to 15.
            encoded += {'%', digits[byte >> 4], digits[byte & 15]};
        }
    }
    return encoded;
}

std::string percent_decode(std::string_view text, bool plus_is_blank) {
    std::string decoded;
    for (std::size_t i = 0; i < text.size(); ++i) {
        // A '%' without two hex digits after it stays as it stands, as in "%4" at the end or
        // "%zz".
        const int high = text[i] == '%' && i + 2 < text.size() ? hex_value(text[i + 1]) : -1;
        const int low = high >= 0 ? hex_value(text[i + 2]) : -1;
        if (low >= 0) {
            decoded += static_cast<char>(high << 4 | low);
            // With the loop's own step this passes all three signs, so what was decoded isn't
            // looked at again: "%2B" stays a plus even when plus_is_blank, and "%2541" gives
            // "%41".
            i += 2;
        } else {
            decoded += plus_is_blank && text[i] == '+' ? ' ' : text[i];
        }
    }
    return decoded;
}
