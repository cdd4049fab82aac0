/*
 * Turns bytes into hexadecimal or base64 text and back. Both base64 forms share encode and decode,
 * which carry bits over from one character to the next and know nothing of padding; to_base64 adds
 * it and from_base64 takes it off. The tables for reading are computed at compile time from
 * alphabet strings. Malformed text gives nothing rather than an exception.
 */
#include "core/crypto/crypto.h"

#include <array>
#include <cstdint>

namespace {

using Alphabet = std::string_view;
constexpr Alphabet hex_digits = "0123456789abcdef";
constexpr Alphabet standard = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr Alphabet for_addresses = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

/// The value of each character; -1 for those that aren't in the alphabet.
constexpr std::array<signed char, 256> values_of(Alphabet alphabet) {
    std::array<signed char, 256> values{};
    // 0 is the value of an alphabet's first character, so unknown ones need another mark.
    values.fill(-1);
    for (std::size_t i = 0; i < alphabet.size(); ++i) {
        values[static_cast<unsigned char>(alphabet[i])] = static_cast<signed char>(i);
    }
    return values;
}

std::string encode(std::string_view bytes, Alphabet alphabet) {
    std::string text;
    text.reserve((bytes.size() + 2) / 3 * 4);
    std::uint32_t bits = 0;
    int count = 0; // of the bits that aren't written yet
    for (const char byte : bytes) {
        bits = bits << 8 | static_cast<unsigned char>(byte);
        // Bits already written stay above the waiting ones, and the mask with 63 hides them. The
        // byte "M" is 77: 77 >> 2 is 19, "T", and two bits wait. The line after the loop fills
        // them up with zeros to 16, "Q".
        for (count += 8; count >= 6; count -= 6) text += alphabet[bits >> (count - 6) & 63];
    }
    if (count > 0) text += alphabet[bits << (6 - count) & 63];
    return text;
}

std::optional<std::string> decode(std::string_view text, const std::array<signed char, 256>& values) {
    // A single character beyond a group of four carries six bits, too few for a byte.
    if (text.size() % 4 == 1) return std::nullopt;
    std::string bytes;
    bytes.reserve(text.size() * 3 / 4);
    std::uint32_t bits = 0;
    int count = 0;
    for (const char character : text) {
        const int value = values[static_cast<unsigned char>(character)];
        if (value < 0) return std::nullopt;
        bits = bits << 6 | static_cast<std::uint32_t>(value);
        count += 6;
        // For "TQ" the values 19 and 16 make 1232; shifted right by 4 that is 77, "M", and four
        // zero bits are left over. "TR" would leave a 1 there and is refused below.
        if (count >= 8) {
            count -= 8;
            bytes += static_cast<char>(bits >> count);
        }
    }
    // What is left over is zero in every text that an encoder wrote.
    if ((bits & ((1u << count) - 1)) != 0) return std::nullopt;
    return bytes;
}

} // namespace

std::string to_hex(std::string_view bytes) {
    std::string digits;
    digits.reserve(2 * bytes.size());
    for (const char character : bytes) {
        const auto byte = static_cast<unsigned char>(character);
        digits += hex_digits[byte >> 4];
        digits += hex_digits[byte & 15];
    }
    return digits;
}

std::optional<std::string> from_hex(std::string_view digits) {
    static constexpr auto lower = values_of(hex_digits), upper = values_of("0123456789ABCDEF");
    if (digits.size() % 2 != 0) return std::nullopt;
    std::string bytes;
    bytes.reserve(digits.size() / 2);
    for (std::size_t i = 0; i < digits.size(); i += 2) {
        const auto high = static_cast<unsigned char>(digits[i]),
                   low = static_cast<unsigned char>(digits[i + 1]);
        // A character missing from one table has -1 there, so the maximum takes the value from the
        // table that knows it. Upper and lower case may be mixed.
        const int first = std::max(lower[high], upper[high]), second = std::max(lower[low], upper[low]);
        if (first < 0 || second < 0) return std::nullopt;
        bytes += static_cast<char>(first << 4 | second);
    }
    return bytes;
}

std::string to_base64(std::string_view bytes) {
    std::string text = encode(bytes, standard);
    // Fills the last group up to four characters: "TQ" becomes "TQ==".
    text.resize((bytes.size() + 2) / 3 * 4, '=');
    return text;
}

std::optional<std::string> from_base64(std::string_view text) {
    static constexpr auto values = values_of(standard);
    // Padding is taken off only where it completes a group of four. In "TQ=" the sign stays, and
    // decode refuses it as a character outside the alphabet.
    if (text.size() % 4 == 0 && text.ends_with('=')) text.remove_suffix(text.ends_with("==") ? 2 : 1);
    return decode(text, values);
}

std::string to_base64url(std::string_view bytes) { return encode(bytes, for_addresses); }

std::optional<std::string> from_base64url(std::string_view text) {
    static constexpr auto values = values_of(for_addresses);
    return decode(text, values);
}
