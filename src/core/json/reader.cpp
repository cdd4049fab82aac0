/*
 * Reads JSON piece by piece from two sources behind one interface: text that is parsed as it is
 * asked for, and a value already in memory. The caller drives it: next() gives a token, and after
 * an array or object, element() or member() is called until it gives false, with exactly one value
 * read or skipped after each true. The text source keeps only its place, its depth and whether a
 * comma is due; the value source keeps a stack of open containers. Strings without escapes are
 * views into the text, which has to outlive them; those with escapes share one buffer.
 */
#include "core/json/reader.h"

#include "core/json/writer.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdlib>
#include <utility>

namespace json {

namespace {

// 127 containers may be open at once and the 128th fails. This also bounds the recursion of
// skip().
constexpr int deepest_nesting = 127;

/// The text in double quotes, with what can't be seen in it escaped.
std::string quoted(std::string_view text) {
    std::string out = "\"";
    for (char c : text) {
        switch (c) {
        case '"': out += "\\\""; break;
        case '\\': out += "\\\\"; break;
        case '\n': out += "\\n"; break;
        case '\r': out += "\\r"; break;
        case '\t': out += "\\t"; break;
        case '\0': out += "\\0"; break;
        default:
            if (static_cast<unsigned char>(c) < 0x20 || c == 0x7f) {
                char digits[8];
                auto end =
                    std::to_chars(digits, digits + sizeof digits, static_cast<unsigned char>(c), 16).ptr;
                out.append("\\u{").append(digits, end).append("}");
            } else {
                out += c;
            }
        }
    }
    return out += '"';
}

std::string backquoted(std::string_view text) { return "`" + std::string(text) + "`"; }

/// The length of the UTF-8 character at `at`; 0 when the bytes are none.
std::size_t character_length(const char* at, const char* end) {
    // The caller makes sure that there is at least one byte.
    auto byte = [&](int i) { return static_cast<unsigned char>(at[i]); };
    auto follows = [&](int i, unsigned low = 0x80, unsigned high = 0xBF) {
        return end - at > i && byte(i) >= low && byte(i) <= high;
    };
    unsigned first = byte(0);
    // The lead byte tells the length. 0x80 to 0xC1 and those from 0xF5 on begin no character and
    // fall through to 0.
    if (first < 0x80) return 1;
    if (first >= 0xC2 && first <= 0xDF) return follows(1) ? 2 : 0;
    if (first >= 0xE0 && first <= 0xEF) {
        // After 0xE0 a second byte below 0xA0 would spell a character that fits in two bytes;
        // after 0xED one above 0x9F would spell a surrogate. So E2 82 AC gives 3, and ED A0 80
        // gives 0.
        return follows(1, first == 0xE0 ? 0xA0 : 0x80, first == 0xED ? 0x9F : 0xBF) && follows(2) ? 3 : 0;
    }
    if (first >= 0xF0 && first <= 0xF4) {
        // The same for four bytes: 0xF0 needs at least 0x90 next, and 0xF4 at most 0x8F, which
        // ends the range at U+10FFFF.
        return follows(1, first == 0xF0 ? 0x90 : 0x80, first == 0xF4 ? 0x8F : 0xBF) && follows(2) &&
                       follows(3)
                   ? 4
                   : 0;
    }
    return 0;
}

// Six bits go into each byte after the first: U+20AC becomes E2 82 AC. The code isn't checked
// here; that is up to take_escape().
void append_character(std::string& out, unsigned code) {
    if (code < 0x80) {
        out += static_cast<char>(code);
    } else if (code < 0x800) {
        out += static_cast<char>(0xC0 | code >> 6);
        out += static_cast<char>(0x80 | (code & 0x3F));
    } else if (code < 0x10000) {
        out += static_cast<char>(0xE0 | code >> 12);
        out += static_cast<char>(0x80 | (code >> 6 & 0x3F));
        out += static_cast<char>(0x80 | (code & 0x3F));
    } else {
        out += static_cast<char>(0xF0 | code >> 18);
        out += static_cast<char>(0x80 | (code >> 12 & 0x3F));
        out += static_cast<char>(0x80 | (code >> 6 & 0x3F));
        out += static_cast<char>(0x80 | (code & 0x3F));
    }
}

constexpr bool is_digit(char c) { return c >= '0' && c <= '9'; }

/// What ends the plain run of a string: a quote, a backslash, a control character, or the start of a
/// character that isn't ASCII.
constexpr std::array<bool, 256> stops_plain_run = [] {
    // Made at compile time, so that take_string() needs one lookup for each plain byte. The index
    // has to be an unsigned byte.
    std::array<bool, 256> stops{};
    for (int c = 0; c < 256; ++c)
        stops[static_cast<std::size_t>(c)] = c < 0x20 || c == '"' || c == '\\' || c >= 0x80;
    return stops;
}();

} // namespace

// What both sources share -----------------------------------------------------------------------------------

std::string Reader::found_text(const Token& found) const {
    auto number = [](auto value) {
        std::string text;
        Writer writer(text);
        // Floating point has to be asked for first, because is_signed_v is true for double as
        // well.
        if constexpr (std::is_floating_point_v<decltype(value)>)
            writer.floating(value);
        else if constexpr (std::is_signed_v<decltype(value)>)
            writer.integer(value);
        else
            writer.natural(value);
        return backquoted(text);
    };
    // When quotes aren't shown, numbers and strings are named by their kind alone, so that nothing
    // of the content gets into an error. Null and booleans read the same either way.
    const bool shown = quotes_ == Quotes::shown;
    switch (found.kind) {
    case Token::Kind::null: return "null";
    case Token::Kind::boolean: return "boolean " + backquoted(found.boolean ? "true" : "false");
    case Token::Kind::natural: return shown ? "integer " + number(found.natural) : "integer";
    case Token::Kind::negative: return shown ? "integer " + number(found.negative) : "integer";
    case Token::Kind::floating: return shown ? "floating point " + number(found.floating) : "floating point";
    case Token::Kind::string: return shown ? "string " + quoted(found.text) : "string";
    case Token::Kind::array: return "sequence";
    case Token::Kind::object: return "map";
    }
    return {};
}

// It always throws, and callers rely on that: what follows a call to it may assume that the check
// has held.
void Reader::fail(const std::string& message) const { throw ReadError(message + position()); }

void Reader::fail_type(const Token& found, std::string_view expected) const {
    // Gives, for example: invalid type: integer `5`, expected a string.
    fail("invalid type: " + found_text(found) + ", expected " + std::string(expected));
}

void Reader::fail_value(const Token& found, std::string_view expected) const {
    fail("invalid value: " + found_text(found) + ", expected " + std::string(expected));
}

void Reader::fail_unknown(std::string_view what, std::string_view name,
                          const std::vector<std::string_view>& known) const {
    std::string text = "unknown " + std::string(what);
    if (quotes_ == Quotes::shown) text += " " + backquoted(name);
    // The ending depends on how many names are known: none gives "there are no fields" for a
    // field, two give "`a` or `b`", three give "one of `a`, `b`, `c`".
    if (known.empty()) fail(text + ", there are no " + std::string(what) + "s");
    text += ", expected ";
    if (known.size() > 2) text += "one of ";
    for (std::size_t i = 0; i < known.size(); ++i) {
        if (i > 0) text += known.size() == 2 ? " or " : ", ";
        text += backquoted(known[i]);
    }
    fail(text);
}

// Text ------------------------------------------------------------------------------------------------------

TextReader::TextReader(std::string_view text, const TextRules& rules)
    : Reader(rules.quotes), rules_(rules), begin_(text.data()), at_(begin_), end_(begin_ + text.size()) {}

std::string TextReader::position() const {
    // The line is counted from the start of the text, which costs time only when something fails.
    // The column is the number of bytes passed in the line. That is why many steps move past a
    // wrong character before they fail: in "[1 x" the x is reported at column 4.
    const char* stop = std::min(at_, end_);
    auto line = 1 + std::count(begin_, stop, '\n');
    const char* line_begin = stop;
    while (line_begin != begin_ && line_begin[-1] != '\n') --line_begin;
    return " at line " + std::to_string(line) + " column " + std::to_string(stop - line_begin);
}

void TextReader::fault(const char* message) const {
    // Unlike fail(), this may return, so each caller needs a way to go on with the faulty text.
    if (!rules_.passes_over_faults) fail(message);
}

void TextReader::count_value() {
    // Containers count as well as what is in them, but keys don't: [1,[2]] makes four values.
    // Reaching the limit is allowed, passing it isn't.
    if (++values_ > rules_.most_values) fail("too many values");
}

void TextReader::skip_white_space() {
    while (at_ != end_ && (*at_ == ' ' || *at_ == '\n' || *at_ == '\t' || *at_ == '\r')) ++at_;
}

// To be called after the outermost value; nothing but white space may be left.
void TextReader::finish() {
    skip_white_space();
    if (at_ == end_) return;
    ++at_;
    fail("trailing characters");
}

void TextReader::enter() {
    ++at_;
    if (++depth_ > deepest_nesting) fail("recursion limit exceeded");
    // No comma is due before the first entry. One flag is enough for all depths, because element()
    // and member() clear it before they report an entry or the end.
    first_ = true;
}

// The caller has seen no more than the first letter. A text that ends within the word and a wrong
// letter give different errors. What follows the word is left to the next step.
void TextReader::take_word(std::string_view word) {
    for (char expected : word) {
        if (at_ == end_) fail("EOF while parsing a value");
        if (*at_++ != expected) fail("expected ident");
    }
}

// When it gives false, only white space has been passed, and the caller can read the value with
// next(). An "n" settles it: anything but null then fails.
bool TextReader::take_null() {
    skip_white_space();
    if (at_ == end_ || *at_ != 'n') return false;
    take_word("null");
    count_value();
    return true;
}

Token TextReader::next() {
    skip_white_space();
    if (at_ == end_) fail("EOF while parsing a value");
    // Counted before it is parsed, so that the limit stops the reader before it goes into the
    // value.
    count_value();
    Token token;
    switch (*at_) {
    case '"':
        token.kind = Token::Kind::string;
        token.text = take_string();
        return token;
    case '{':
        enter();
        token.kind = Token::Kind::object;
        return token;
    case '[':
        enter();
        token.kind = Token::Kind::array;
        return token;
    case 't':
        take_word("true");
        token.kind = Token::Kind::boolean;
        token.boolean = true;
        return token;
    case 'f':
        take_word("false");
        token.kind = Token::Kind::boolean;
        return token;
    // A new token stands for null, so there is nothing to set.
    case 'n': take_word("null"); return token;
    default:
        if (*at_ == '-' || is_digit(*at_)) return take_number();
        ++at_;
        fail("expected value");
    }
}

bool TextReader::element() {
    skip_white_space();
    if (at_ == end_) fail("EOF while parsing a list");
    // Cleared even when the array ends at once: in [[],1] the outer array has to ask for a comma
    // after the empty inner one.
    const bool first = std::exchange(first_, false);
    if (*at_ == ']') {
        ++at_;
        --depth_;
        return false;
    }
    // What stands here isn't looked at; in "[,1]" next() fails on the comma.
    if (first) return true;
    if (*at_++ != ',') fail("expected `,` or `]`");
    skip_white_space();
    if (at_ == end_) fail("EOF while parsing a value");
    // Looked for here so that [1,] is reported as a trailing comma and not as a missing value.
    if (*at_ == ']') {
        ++at_;
        fail("trailing comma");
    }
    return true;
}

bool TextReader::member(std::string_view& key) {
    skip_white_space();
    if (at_ == end_) fail("EOF while parsing an object");
    const bool first = std::exchange(first_, false);
    if (*at_ == '}') {
        ++at_;
        --depth_;
        return false;
    }
    if (!first) {
        if (*at_++ != ',') fail("expected `,` or `}`");
        skip_white_space();
        if (at_ == end_) fail("EOF while parsing a value");
    }
    if (*at_ != '"') {
        // A closing brace can only be met here after a comma, as the check above has taken the one
        // that ends the object.
        const bool closed = *at_++ == '}';
        fail(closed ? "trailing comma" : "key must be a string");
    }
    // A key with escapes lies in the shared buffer. The next string with escapes overwrites it, so
    // whoever needs the key after reading the value has to copy it.
    key = take_string();
    skip_white_space();
    if (at_ == end_) fail("EOF while parsing an object");
    if (*at_++ != ':') fail("expected `:`");
    return true;
}

// The value is parsed in full, so faults in it are still found and its parts count towards the
// limit.
void TextReader::skip() {
    Token token = next();
    std::string_view key;
    if (token.kind == Token::Kind::array) {
        while (element()) skip();
    } else if (token.kind == Token::Kind::object) {
        while (member(key)) skip();
    }
}

// To be called right after the object's token, before its first member. It reads the whole object
// to find the key wherever it stands, then goes back. `count` tells a missing key (0) from an
// empty text and shows duplicates, of which the last one is returned.
std::string TextReader::look_ahead(std::string_view key, int& count) {
    const char* begin = at_;
    const int depth = depth_;
    const std::size_t values = values_;
    std::string found;
    count = 0;
    std::string_view name;
    while (member(name)) {
        if (name != key) {
            skip();
            continue;
        }
        Token token = next();
        if (token.kind != Token::Kind::string) fail_type(token, "variant identifier");
        // Copied, because a later string may reuse the buffer that the token's text lies in.
        found = token.text;
        ++count;
    }
    // The closing brace has lowered the depth, and the members have been counted. Both are set
    // back, so that the real reading starts as if nothing had been read and no value counts twice.
    at_ = begin;
    depth_ = depth;
    values_ = values;
    first_ = true;
    return found;
}

std::string_view TextReader::take_string() {
    // The opening quote is passed; the text begins after it.
    const char* begin = ++at_;
    for (;;) {
        while (at_ != end_ && !stops_plain_run[static_cast<unsigned char>(*at_)]) ++at_;
        if (at_ == end_) fail("EOF while parsing a string");
        // The length is taken before the closing quote is passed, so the quote isn't part of the
        // text.
        if (*at_ == '"') return {begin, static_cast<std::size_t>(at_++ - begin)};
        // Below 0x80 only a backslash or a control character is left. The copying version takes
        // over and deals with both.
        if (static_cast<unsigned char>(*at_) < 0x80) return take_escaped_string(begin);
        std::size_t length = character_length(at_, end_);
        if (length == 0) fault("invalid unicode code point");
        // A byte that is no character has length 0. If such faults are passed over, it stays in
        // the text as it is, and the step of 1 keeps the loop moving.
        at_ += std::max<std::size_t>(length, 1);
    }
}

/// A string with escapes in it; its beginning has been passed already.
std::string_view TextReader::take_escaped_string(const char* begin) {
    // The plain run up to here is copied first, since the result can no longer be a view into the
    // text.
    scratch_.assign(begin, at_);
    for (;;) {
        if (at_ == end_) fail("EOF while parsing a string");
        char c = *at_;
        if (c == '"') {
            ++at_;
            return scratch_;
        }
        if (c == '\\') {
            ++at_;
            take_escape();
        } else if (static_cast<unsigned char>(c) < 0x20) {
            ++at_;
            fail("control character (\\u0000-\\u001F) found while parsing a string");
        } else {
            std::size_t length = character_length(at_, end_);
            if (length == 0) {
                fault("invalid unicode code point");
                length = 1;
            }
            scratch_.append(at_, length);
            at_ += length;
        }
    }
}

unsigned TextReader::take_hex_digits() {
    // Checked first, because from_chars below is given four bytes without looking for the end.
    if (end_ - at_ < 4) {
        at_ = end_;
        fail("EOF while parsing a string");
    }
    unsigned code = 0;
    auto [stop, error] = std::from_chars(at_, at_ + 4, code, 16);
    // from_chars is content with fewer digits, so where it stopped has to be checked: "00g1" stops
    // after two.
    if (error != std::errc() || stop != at_ + 4) fail("invalid escape");
    at_ += 4;
    return code;
}

// The backslash has been passed already.
void TextReader::take_escape() {
    if (at_ == end_) fail("EOF while parsing a string");
    switch (*at_++) {
    case '"': scratch_ += '"'; return;
    case '\\': scratch_ += '\\'; return;
    case '/': scratch_ += '/'; return;
    case 'b': scratch_ += '\b'; return;
    case 'f': scratch_ += '\f'; return;
    case 'n': scratch_ += '\n'; return;
    case 'r': scratch_ += '\r'; return;
    case 't': scratch_ += '\t'; return;
    case 'u': break;
    default: fail("invalid escape");
    }
    unsigned code = take_hex_digits();
    // If faults are passed over, the code goes on and is appended as three bytes.
    if (code >= 0xDC00 && code <= 0xDFFF) fault("lone leading surrogate in hex escape");
    if (code >= 0xD800 && code <= 0xDBFF) {
        // A first half needs the second half right behind it. If that fault is passed over,
        // nothing is appended, and reading goes on after the first escape.
        if (end_ - at_ < 2 || at_[0] != '\\' || at_[1] != 'u') return fault("unexpected end of hex escape");
        at_ += 2;
        unsigned low = take_hex_digits();
        if (low < 0xDC00 || low > 0xDFFF) return fault("lone leading surrogate in hex escape");
        code = 0x10000 + ((code - 0xD800) << 10) + (low - 0xDC00);
    }
    append_character(scratch_, code);
}

Token TextReader::take_number() {
    const char* begin = at_;
    const bool negative = *at_ == '-';
    if (negative) ++at_;
    auto take_digits = [&] {
        const char* first = at_;
        while (at_ != end_ && is_digit(*at_)) ++at_;
        // At least one digit is needed wherever this is called: after the sign, after the point
        // and after the exponent's sign. So "-", "1." and "1e+" fail.
        if (at_ != first) return;
        if (at_ == end_) fail("EOF while parsing a value");
        ++at_;
        fail("invalid number");
    };
    const char* digits = at_;
    take_digits();
    // A lone 0 is a number, but 012 isn't. The place is set behind the second digit, so that the
    // error points there.
    if (*digits == '0' && at_ - digits > 1) {
        at_ = digits + 2;
        fail("invalid number");
    }
    Token token;
    if (at_ == end_ || (*at_ != '.' && *at_ != 'e' && *at_ != 'E')) {
        std::uint64_t natural = 0;
        // The digits are read without their sign, so that the whole range of 64 bits is there for
        // natural numbers.
        const bool fits = std::from_chars(digits, at_, natural).ec == std::errc();
        // Set before the size is known, so an integer that ends up as a double still has its own
        // digits in the text.
        token.text = {begin, static_cast<std::size_t>(at_ - begin)};
        if (fits && !negative) {
            token.kind = Token::Kind::natural;
            token.natural = natural;
            return token;
        }
        // The magnitude may be as large as 2^63, which is the lowest 64-bit integer. Subtracting
        // from 0 wraps around without overflow, and the cast makes it negative: 5 becomes 2^64 - 5
        // and then -5.
        if (fits && natural != 0 && natural <= std::uint64_t(1) << 63) {
            token.kind = Token::Kind::negative;
            token.negative = static_cast<std::int64_t>(0 - natural);
            return token;
        }
        // An integer too large for 64 bits, and -0, are kept as a double.
    }
    // An integer that came through from above has neither point nor exponent and passes both steps
    // untouched.
    if (at_ != end_ && *at_ == '.') {
        ++at_;
        take_digits();
    }
    if (at_ != end_ && (*at_ == 'e' || *at_ == 'E')) {
        ++at_;
        if (at_ != end_ && (*at_ == '+' || *at_ == '-')) ++at_;
        take_digits();
    }
    token.kind = Token::Kind::floating;
    if (std::from_chars(begin, at_, token.floating).ec == std::errc::result_out_of_range) {
        // Too small reads as zero, too large is an error; strtod tells the two apart.
        token.floating = std::strtod(std::string(begin, at_).c_str(), nullptr);
        // 1e400 comes back as infinity and is a fault; 1e-400 comes back as zero and is kept. If
        // faults are passed over, the infinity stays.
        if (token.floating > 1 || token.floating < -1) fault("number out of range");
    }
    return token;
}

// Values ----------------------------------------------------------------------------------------------------

ValueReader::ValueReader(const Value& value, Quotes quotes) : Reader(quotes), value_(&value) {}

// Reads the value that the constructor, element() or member() has pointed at. A container is put
// on the stack and becomes the one that element() or member() goes through next. Null matches no
// branch and gives the new token.
Token ValueReader::next() {
    Token token;
    if (const bool* boolean = value_->get<bool>()) {
        token.kind = Token::Kind::boolean;
        token.boolean = *boolean;
    } else if (const std::uint64_t* natural = value_->get<std::uint64_t>()) {
        token.kind = Token::Kind::natural;
        token.natural = *natural;
    } else if (const std::int64_t* negative = value_->get<std::int64_t>()) {
        token.kind = Token::Kind::negative;
        token.negative = *negative;
    } else if (const double* floating = value_->get<double>()) {
        token.kind = Token::Kind::floating;
        token.floating = *floating;
    } else if (const std::string* text = value_->get<std::string>()) {
        token.kind = Token::Kind::string;
        token.text = *text;
    } else if (const Array* array = value_->get<Array>()) {
        token.kind = Token::Kind::array;
        length_ = array->size();
        open_.push_back({.array = array});
    } else if (const Object* object = value_->get<Object>()) {
        token.kind = Token::Kind::object;
        length_ = object->size();
        open_.push_back({.object = object, .member = object->begin()});
    }
    return token;
}

// Nothing has to be passed here: the next element() or member() points at another value anyway.
bool ValueReader::take_null() { return value_->is_null(); }

bool ValueReader::element() {
    Open& open = open_.back();
    if (open.position == open.array->size()) {
        // The container around it is on top again. A caller that stops before it gets false would
        // leave the inner one there.
        open_.pop_back();
        return false;
    }
    // The position moves on before the element is read, because reading a container puts another
    // one on top of this.
    value_ = &(*open.array)[open.position++];
    return true;
}

bool ValueReader::member(std::string_view& key) {
    Open& open = open_.back();
    if (open.member == open.object->end()) {
        open_.pop_back();
        return false;
    }
    key = open.member->first;
    value_ = &open.member->second;
    ++open.member;
    return true;
}

std::string ValueReader::look_ahead(std::string_view key, int& count) {
    const Value* found = nullptr;
    // The object can be searched directly, so nothing is moved and nothing has to be set back. The
    // count is 0 or 1.
    auto member = open_.back().object->find(key);
    if (member != open_.back().object->end()) found = &member->second;
    count = found != nullptr;
    if (found == nullptr) return {};
    if (const std::string* text = found->get<std::string>()) return *text;
    // A reader of its own makes the token for the error, so that this one's value and stack stay
    // as they are.
    fail_type(ValueReader(*found).next(), "variant identifier");
}

} // namespace json
