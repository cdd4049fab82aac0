/*
 * Appends JSON to the caller's string as the calls come in, without a stack of open containers.
 * The last character written tells whether a comma is due, and level_ gives the indentation.
 * Values add no separator of their own, so key() has to come before each member's value.
 */
#include "core/json/writer.h"

#include "core/text/text.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>

namespace json {

namespace {

/// What can't be copied as it is: quotes, backslashes and control characters; and characters that aren't
/// ASCII, because they may be no Unicode.
constexpr std::array<bool, 256> needs_care = [] {
    std::array<bool, 256> care{};
    for (int c = 0; c < 256; ++c)
        care[static_cast<std::size_t>(c)] = c < 0x20 || c == '"' || c == '\\' || c >= 0x80;
    return care;
}();

} // namespace

void Writer::begin(char bracket) {
    out_ += bracket;
    ++level_;
}

void Writer::end(char opening, char closing) {
    --level_;
    // An empty container closes right behind its opening bracket, even in the pretty layout.
    if (layout_ == Layout::pretty && out_.back() != opening) break_line();
    out_ += closing;
}

/// A bracket stands last only while nothing has been written inside it.
void Writer::separate() {
    // Needs a non-empty out_. A string that ends in a bracket can't mislead the test, since its
    // closing quote stands last.
    if (out_.back() != '{' && out_.back() != '[') out_ += ',';
    if (layout_ == Layout::pretty) break_line();
}

void Writer::break_line() {
    out_ += '\n';
    out_.append(std::size_t(2) * level_, ' ');
}

void Writer::key(std::string_view key) {
    separate();
    string(key);
    out_ += layout_ == Layout::pretty ? ": " : ":";
}

void Writer::natural(std::uint64_t value) {
    // The largest value, 18446744073709551615, fills all 20 places.
    char digits[20];
    out_.append(digits, std::to_chars(digits, digits + sizeof digits, value).ptr);
}

void Writer::integer(std::int64_t value) {
    char digits[20];
    out_.append(digits, std::to_chars(digits, digits + sizeof digits, value).ptr);
}

void Writer::floating(double value) {
    if (!std::isfinite(value)) return null();
    // True for -0.0 as well, which comes out as "-0.0"; the digits below are made without a sign.
    if (std::signbit(value)) out_ += '-';
    if (value == 0) {
        out_ += "0.0";
        return;
    }
    // "1.2345e-05": the shortest digits, and the exponent of the first one.
    char text[32];
    const char* end =
        std::to_chars(text, text + sizeof text, std::fabs(value), std::chars_format::scientific).ptr;
    const char* e = std::find(static_cast<const char*>(text), end, 'e');
    std::string digits(1, text[0]);
    // Skips the point: "1.2345e-05" gives the digits 12345, while "5e+00" has only its first.
    if (e - text > 2) digits.append(static_cast<const char*>(text) + 2, e);
    int exponent = 0;
    // std::from_chars accepts a minus but no plus, so the plus is stepped over.
    std::from_chars(e + (e[1] == '+' ? 2 : 1), end, exponent);

    const int count = static_cast<int>(digits.size());
    // Exponents from -5 to 15 are written in full; 1e16 stays "1e16".
    if (exponent < -5 || exponent > 15) {
        out_ += digits[0];
        if (count > 1) out_.append(1, '.').append(digits, 1);
        out_ += 'e';
        integer(exponent);
    } else if (exponent < 0) {
        // For 1.2e-4 three zeros go before the digits 12: "0.00012".
        out_.append("0.").append(static_cast<std::size_t>(-exponent - 1), '0').append(digits);
    } else if (count <= exponent + 1) {
        // For 1200 the digits 12 get two zeros: "1200.0". The ".0" keeps it a double when read
        // back.
        out_.append(digits).append(static_cast<std::size_t>(exponent + 1 - count), '0').append(".0");
    } else {
        // For 12.5 the exponent 1 puts two digits before the point.
        out_.append(digits, 0, static_cast<std::size_t>(exponent + 1)).append(1, '.');
        out_.append(digits, static_cast<std::size_t>(exponent + 1));
    }
}

void Writer::string(std::string_view text) {
    out_ += '"';
    const char *at = text.data(), *end = at + text.size();
    while (at != end) {
        const char* plain = at;
        while (at != end && !needs_care[static_cast<unsigned char>(*at)]) ++at;
        out_.append(plain, at);
        if (at == end) break;
        unsigned char c = static_cast<unsigned char>(*at);
        if (c >= 0x80) {
            // The whole run of bytes is checked at once, so no character is split between two
            // checks.
            const char* run = at;
            while (at != end && static_cast<unsigned char>(*at) >= 0x80) ++at;
            std::string_view characters(run, static_cast<std::size_t>(at - run));
            if (is_valid_utf8(characters))
                out_ += characters;
            else
                out_ += to_valid_utf8(characters);
            continue;
        }
        ++at;
        switch (c) {
        case '"': out_ += "\\\""; break;
        case '\\': out_ += "\\\\"; break;
        case '\b': out_ += "\\b"; break;
        case '\t': out_ += "\\t"; break;
        case '\n': out_ += "\\n"; break;
        case '\f': out_ += "\\f"; break;
        case '\r': out_ += "\\r"; break;
        default:
            out_ += "\\u00";
            out_ += "0123456789abcdef"[c >> 4];
            out_ += "0123456789abcdef"[c & 15];
        }
    }
    out_ += '"';
}

} // namespace json
