/*
 * Holds the text functions to tables of inputs and expected results: repairing and counting UTF-8,
 * lower case, white space, lines, numbers, UUIDs and percent encoding. The tests share no state.
 * Most of the rows are edge cases, such as empty text, broken bytes and input that has to be
 * refused or left as it is.
 */
#include "core/text/text.h"

#include <gtest/gtest.h>

using namespace std::string_view_literals;
using Parts = std::vector<std::string_view>;

namespace {

TEST(Utf8, CountsEachBrokenPartOnceAsBrowsersDo) {
    // One count serves both texts, since each replaced part counts as the one character U+FFFD
    // that stands for it.
    struct Case {
        std::string_view bytes, repaired;
        std::size_t characters;
    };
    // Bytes that could still have become a character are replaced together: F0 9F 98 lacks only
    // its last byte and gives one mark. In E0 80 AF the second byte already rules out a character,
    // so each of the three gets its own. The last row needs sv, as a plain literal would end at
    // its zero byte.
    const Case cases[] = {
        {"", "", 0},
        {"plain text of some length", "plain text of some length", 25},
        {"Größe 日本 😀", "Größe 日本 😀", 10},
        {"eight_by\xff", "eight_by\uFFFD", 9},
        {"a\xc3", "a\uFFFD", 2},                             // cut off
        {"a\xf0\x9f\x98", "a\uFFFD", 2},                     // cut off later
        {"\xe6\x97(\xf0\x9f\x98x", "\uFFFD(\uFFFDx", 4},     // broken off by a letter
        {"\xc0\xaf", "\uFFFD\uFFFD", 2},                     // longer than need be
        {"\xe0\x80\xaf", "\uFFFD\uFFFD\uFFFD", 3},           // the same
        {"\xed\xa0\x80", "\uFFFD\uFFFD\uFFFD", 3},           // half of a pair
        {"\xf4\x90\x80\x80", "\uFFFD\uFFFD\uFFFD\uFFFD", 4}, // past the last character
        {"\x80\xbf", "\uFFFD\uFFFD", 2},
        {"a\0b"sv, "a\0b"sv, 3},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(to_valid_utf8(c.bytes), c.repaired);
        EXPECT_EQ(is_valid_utf8(c.bytes), c.bytes == c.repaired) << c.repaired;
        EXPECT_EQ(character_count(c.bytes), c.characters) << c.repaired;
        EXPECT_EQ(character_count(c.repaired), c.characters) << c.repaired;
    }
}

TEST(Utf8, FirstCharactersNeverCutOneInTwo) {
    // Each of these letters takes two bytes, so a limit counted in bytes would return only one of
    // them.
    EXPECT_EQ(first_characters("äöü", 2), "äö");
    EXPECT_EQ(first_characters("äöü", 9), "äöü");
    EXPECT_EQ(first_characters("äöü", 0), "");
}

TEST(Case, IsLoweredByTheRulesOfUnicode) {
    // Lowering can change the length: İ has two bytes, and the i with a combining dot that comes
    // of it has three. Broken bytes are repaired on the way.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"", ""},
        {"SODIUM-0.5", "sodium-0.5"},
        {"ÄÖÜ Straße É", "äöü straße é"},
        {"ОПТИМИЗАЦИЯ", "оптимизация"},
        {"ΣΟΦΟΣ", "σοφος"}, // the last sigma has a form of its own
        {"I İ", "i i̇"},     // and not as in Turkish
        {"Ä\xff", "ä\uFFFD"},
    };
    for (const auto& [text, lowered] : cases) EXPECT_EQ(to_lower(text), lowered);
    // The characters @ and [ stand right before A and right after Z, so a range that is one too
    // wide would change them.
    EXPECT_EQ(to_lower_ascii("AZ[@Ä"), "az[@Ä");
    EXPECT_TRUE(equal_ignoring_ascii_case("Content-Type", "content-tYPE"));
    EXPECT_FALSE(equal_ignoring_ascii_case("a", "ab"));
    // These two differ by 32, just as a capital and its small letter do, so ignoring that bit
    // alone would make them equal.
    EXPECT_FALSE(equal_ignoring_ascii_case("[", "{"));
}

TEST(WhiteSpace, OfAllLanguagesIsTrimmedAndSplitAt) {
    // U+00A0 is written as the bytes C2 A0. White space must therefore be recognised by whole
    // characters, and an A0 on its own stays.
    const std::pair<std::string_view, std::string_view> trimmed[] = {
        {"", ""},
        {" \t\r\n\v\f", ""},
        {"\u00a0\u3000 a b\u2003\u2028\u0085", "a b"},
        {"\u200b a \ufeff", "\u200b a \ufeff"}, // without width, but no white space
        {"a\xa0", "a\xa0"},                     // a broken byte is none either
        {"\x1c", "\x1c"},
        {" ä ", "ä"},
    };
    for (const auto& [text, expected] : trimmed) EXPECT_EQ(trim(text), expected);
    EXPECT_EQ(split_white_space("  a\u00a0bc \n d"), (Parts{"a", "bc", "d"}));
    EXPECT_EQ(split_white_space(" \u3000"), Parts());
    EXPECT_EQ(split_white_space(""), Parts());
    EXPECT_EQ(split_white_space("ä "), Parts{"ä"});
}

TEST(Lines, EndWithALineFeedAndAnOptionalReturn) {
    // A line feed ends a line and doesn't separate two, so "a\n\n" has two lines and not three. A
    // return is dropped only right before a line feed.
    const std::pair<std::string_view, Parts> cases[] = {
        {"", {}},
        {"\n", {""}},
        {"a", {"a"}},
        {"a\nb\n", {"a", "b"}},
        {"a\r\n\r\nb", {"a", "", "b"}},
        {"a\rb\r", {"a\rb\r"}},
        {"a\n\n", {"a", ""}},
    };
    for (const auto& [text, lines] : cases) EXPECT_EQ(split_lines(text), lines) << text;
}

TEST(Parts, AreSplitJoinedAndReplaced) {
    // Each separator divides, so three commas give four parts, empty ones included. Empty text
    // gives one empty part, where split_white_space gives none.
    EXPECT_EQ(split("a,,b,", ','), (Parts{"a", "", "b", ""}));
    EXPECT_EQ(split("", ','), Parts{""});
    EXPECT_EQ(join({"a", "", "b"}, ", "), "a, , b");
    EXPECT_EQ(join({}, ", "), "");
    // What was put in isn't searched again: the first two letters become one, the third stays, and
    // "aa" is left.
    EXPECT_EQ(replace_all("aaa.b", "aa", "a"), "aa.b");
    EXPECT_EQ(replace_all("abc", "", "x"), "abc");
}

TEST(Numbers, AreReadWholeOrNotAtAll) {
    // The largest number accepted is 2^64 - 1; one more gives nothing instead of wrapping round to
    // 0. Spaces are refused, so a caller with a line in hand has to trim it first.
    const std::pair<std::string_view, std::optional<std::uint64_t>> cases[] = {
        {"0", 0},
        {"+7", 7},
        {"007", 7},
        {"18446744073709551615", 18446744073709551615u},
        {"", std::nullopt},
        {"+", std::nullopt},
        {"-1", std::nullopt},
        {"18446744073709551616", std::nullopt},
        {" 1", std::nullopt},
        {"1 ", std::nullopt},
        {"++1", std::nullopt},
        {"+-1", std::nullopt},
        {"0x1", std::nullopt},
    };
    for (const auto& [text, number] : cases) EXPECT_EQ(parse_number(text), number) << text;
}

TEST(Uuids, AreKnownInTheirFourForms) {
    // The capital C in the first form shows that case doesn't matter.
    const std::string plain = "0f8C2d1e5b7a4c399e612a4b8d7c3f10",
                      hyphened = "0f8c2d1e-5b7a-4c39-9e61-2a4b8d7c3f10";
    for (const std::string& good : {plain, hyphened, "{" + hyphened + "}", "urn:uuid:" + hyphened}) {
        EXPECT_TRUE(is_uuid(good)) << good;
    }
    // The forms don't mix: braces belong to the hyphened one only and must come as a pair.
    for (const std::string& bad : {std::string(), std::string("abc"), plain + "0", "{" + plain + "}",
                                   "{" + hyphened, hyphened + "\n", replace_all(hyphened, "-", "_")}) {
        EXPECT_FALSE(is_uuid(bad)) << bad;
    }
}

TEST(PercentEncoding, WritesAndReadsPartsOfAddresses) {
    // Every byte outside the letters, digits and - _ . ~ is written as % with two capital digits,
    // so ä, the bytes C3 A4, becomes two groups.
    EXPECT_EQ(percent_encode("a-Z_0.9~ /?&=+%ä"), "a-Z_0.9~%20%2F%3F%26%3D%2B%25%C3%A4");
    EXPECT_EQ(percent_decode("%C3%a4%20+%"), "ä +%");
    // The flag turns + into a space, while an encoded %2B still comes out as a plus.
    EXPECT_EQ(percent_decode("a+b%2Bc", true), "a b+c");
    EXPECT_EQ(percent_decode("100%zz%4"), "100%zz%4");
}

} // namespace
