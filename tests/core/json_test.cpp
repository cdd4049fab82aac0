/*
 * Pins down how records described by json::Describe are read, written and refused. Sample types
 * are declared first, then a description for each says which keys, defaults and variants apply,
 * and the tests send them through the reader and the writer. Records can be read straight from
 * text or from an already parsed json::Value; both ways should give the same record, while their
 * errors differ in the position and sometimes in wording. Most expectations are exact strings, so
 * a changed message or number format shows up here.
 */
#include "core/json/records.h"

#include <gtest/gtest.h>

namespace {

enum class Loader { vanilla, fabric, forge };

// kind tells which variant is chosen; custom has a meaning just for Kind::custom.
struct Icon {
    enum class Kind { grass, custom } kind = Kind::grass;
    std::string custom;
};

// The defaulted comparison lets a test compare a whole Wallet at once.
struct Wallet {
    std::uint64_t balance = 0;
    std::optional<std::string> currency;
    std::uint32_t bonusPercent = 5;
    bool operator==(const Wallet&) const = default;
};

// Combines the kinds of field a description can have; rest gathers members whose keys no other
// field claims.
struct Player {
    std::string name;
    Loader loader = Loader::vanilla;
    Icon icon;
    std::vector<std::string> tags;
    double score = 0;
    std::optional<Wallet> wallet;
    std::string note = "none";
    json::Object rest;
};

struct Part {
    std::string path;
    std::int32_t order = 0;
};

struct JavaDownload {
    std::uint32_t majorVersion = 0;
};
struct LoaderDownload {
    std::string name;
};
using Download = std::variant<JavaDownload, LoaderDownload>;

// Runs on a record that has just been read. A missing currency stays missing, since an empty
// optional must not be dereferenced.
void shout(Wallet& wallet) {
    if (wallet.currency) *wallet.currency += "!";
}
// A type of its own, so that it can have a description with a conversion while Wallet keeps its
// plain one.
struct LoudWallet : Wallet {};

} // namespace

template <>
struct json::Describe<Loader> {
    // Stands in the order of the enumerators: "fabric" at index 1 belongs to Loader::fabric.
    static constexpr std::string_view names[] = {"vanilla", "fabric", "forge"};
};
template <>
struct json::Describe<Icon> {
    // Names the member that records the choice; the variants below follow the order of Icon::Kind.
    static constexpr auto chosen = &Icon::kind;
    // grass carries nothing and is a bare name, whereas custom carries a string and is written as
    // {"custom":"a.png"}.
    static constexpr Variant variants[] = {variant("grass"), variant<&Icon::custom>("custom")};
};
template <>
struct json::Describe<Wallet> {
    // Without balance reading fails. A missing currency becomes an empty optional and a missing
    // bonusPercent keeps its 5, but an explicit null for bonusPercent is an error.
    static constexpr Field fields[] = {
        field<&Wallet::balance>(),
        field<&Wallet::currency>(),
        field<&Wallet::bonusPercent>().defaulted(),
    };
    // The name turns up in messages, as in "expected struct Wallet".
    static constexpr Info info{"Wallet", fields};
};
template <>
struct json::Describe<LoudWallet> {
    // Shares Wallet's fields, so both read the same keys, and then has shout() applied to the
    // result.
    static constexpr Info info = Info{"LoudWallet", Describe<Wallet>::fields}.converted_by<&shout>();
};
template <>
struct json::Describe<Player> {
    // The order here is the order of writing, whatever the order in the input. Empty tags and an
    // absent wallet are left out, a null note turns into "none", and the remainder is written
    // last.
    static constexpr Field fields[] = {
        field<&Player::name>(),
        field<&Player::loader>().defaulted(),
        field<&Player::icon>().defaulted(),
        field<&Player::tags>().defaulted().left_out_when_empty(),
        field<&Player::score>().defaulted(),
        field<&Player::wallet>().left_out_when_empty(),
        field<&Player::note>().defaulted().null_as_default(),
        remainder<&Player::rest>(),
    };
    // Refuses the array form that Wallet accepts, so ["a"] is an error for a Player.
    static constexpr Info info = Info{"Player", fields}.only_as_object();
};
template <>
struct json::Describe<Part> {
    // path may also be read from filePath or targetPath, but is written as partPath; errors still
    // call it path.
    static constexpr Field fields[] = {
        field<&Part::path>().also("filePath", "targetPath").written_as("partPath"),
        field<&Part::order>().defaulted(),
    };
    // An unknown key is an error here, where Wallet skips it.
    static constexpr Info info = Info{"Part", fields}.strict();
};
template <>
struct json::Describe<JavaDownload> {
    static constexpr Field fields[] = {field<&JavaDownload::majorVersion>()};
    // Messages put "struct" before this name, which gives "expected struct variant Download::Java
    // with 1 element".
    static constexpr Info info{"variant Download::Java", fields};
};
template <>
struct json::Describe<LoaderDownload> {
    static constexpr Field fields[] = {field<&LoaderDownload::name>()};
    static constexpr Info info{"variant Download::Loader", fields};
};
template <>
struct json::Describe<Download> {
    // The alternative's name is stored under "kind" among its own members, not as a key around
    // them.
    static constexpr Tagged tagged{"Download", "kind"};
    // Matches the order of the alternatives in Download: "java" is the first, JavaDownload.
    static constexpr std::string_view names[] = {"java", "loader"};
};

namespace {

// Gives the message of the failed read, which ends in a line and column, or "no error". Other
// exceptions than ReadError pass through and fail the test.
template <class T>
std::string error_of_text(std::string_view text, json::Quotes quotes = json::Quotes::shown) {
    try {
        json::read_record_text<T>(text, quotes);
    } catch (const json::ReadError& error) {
        return error.what();
    }
    return "no error";
}

// Same as error_of_text, but by way of a parsed value, which no longer knows positions, so its
// messages carry none. Parsing happens inside the try, so broken JSON would be reported as well.
template <class T>
std::string error_of_value(std::string_view text) {
    try {
        json::read_record_value<T>(json::parse(text));
    } catch (const json::ReadError& error) {
        return error.what();
    }
    return "no error";
}

} // namespace

TEST(Json, ReadsARecordFromTextAndFromAValueAlike) {
    // Deliberately awkward input: keys out of order, a surrogate pair for one character, the
    // loader as a map with null, an integer for a double, and an unknown member with nesting.
    const std::string text =
        R"( {"wallet":{"balance":7},"unknown":[{"a":[1,2.5,null]}],"icon":{"custom":"a.png"},
        "name":"J\u00f6rg \ud83d\ude00\n","loader":{"fabric":null},"score":3,"note":null,"tags":["x"]} )";
    const Player players[] = {json::read_record_text<Player>(text),
                              json::read_record_value<Player>(json::parse(text))};
    for (const Player& player : players) {
        EXPECT_EQ(player.name, "Jörg 😀\n");
        EXPECT_EQ(player.loader, Loader::fabric);
        EXPECT_EQ(player.icon.custom, "a.png");
        EXPECT_EQ(player.score, 3.0);
        EXPECT_EQ(player.note, "none");
        ASSERT_TRUE(player.wallet);
        // Just the balance was given; the other two come from their defaults.
        EXPECT_EQ(*player.wallet, (Wallet{7, std::nullopt, 5}));
        // The members come out in the order of the description, and the unknown one survives at
        // the end.
        EXPECT_EQ(
            json::write_compact_json(player),
            R"({"name":"Jörg 😀\n","loader":"fabric","icon":{"custom":"a.png"},"tags":["x"],"score":3.0,)"
            R"("wallet":{"balance":7,"currency":null,"bonusPercent":5},"note":"none",)"
            R"("unknown":[{"a":[1,2.5,null]}]})");
    }
}

TEST(Json, WritesThreeForms) {
    Wallet wallet{250, std::nullopt, 10};
    EXPECT_EQ(json::write_compact_json(wallet), R"({"balance":250,"currency":null,"bonusPercent":10})");
    EXPECT_EQ(json::write_pretty_json(std::vector{wallet}),
              "[\n  {\n    \"balance\": 250,\n    \"currency\": null,\n    \"bonusPercent\": 10\n  }\n]");
    // A value sorts its keys, so bonusPercent moves ahead of currency, unlike in a record written
    // directly.
    EXPECT_EQ(json::write_compact_json(json::to_json_value(wallet)),
              R"({"balance":250,"bonusPercent":10,"currency":null})");
    // Empty lists and objects stay on one line even in the pretty form.
    EXPECT_EQ(json::write_pretty_json(std::map<std::string, std::vector<int>>{{"a", {}}}),
              "{\n  \"a\": []\n}");
    EXPECT_EQ(json::write_pretty_json(json::Object()), "{}");
}

TEST(Json, WritesTextsSoThatEveryoneCanReadThem) {
    // Quote, backslash and characters below 0x20 are escaped, with the short form for the tab; the
    // slash, 0x7f and é go out as they are.
    EXPECT_EQ(json::write_compact_json(std::string("\"\\/\t\x01\x1f\x7fé")), R"("\"\\/\t\u0001\u001f)"
                                                                             "\x7fé\"");
    // The byte 0xff can't occur in UTF-8 and is replaced by U+FFFD, the three bytes EF BF BD, so
    // the output remains valid.
    EXPECT_EQ(json::write_compact_json(std::string("a\xffz")), "\"a\xEF\xBF\xBDz\"")
        << "a file name in no Unicode";
}

TEST(Json, WritesNumbersInTheirShortestForm) {
    // Whole numbers keep ".0", so they are read back as floating point. Plain digits reach from
    // 0.00001 to below 1e16, outside that an exponent is used, and infinity, which JSON can't
    // express, becomes null.
    const std::pair<double, const char*> cases[] = {{3, "3.0"},
                                                    {0.1, "0.1"},
                                                    {12.5, "12.5"},
                                                    {100000, "100000.0"},
                                                    {0.00001, "0.00001"},
                                                    {0.000001, "1e-6"},
                                                    {1e16, "1e16"},
                                                    {2.5e20, "2.5e20"},
                                                    {1.5e-7, "1.5e-7"},
                                                    {-0.0, "-0.0"},
                                                    {0.00001234, "0.00001234"},
                                                    {9999999999999998, "9999999999999998.0"},
                                                    {1.0 / 0.0, "null"}};
    for (auto [number, text] : cases) EXPECT_EQ(json::write_compact_json(number), text);
    // Parsing keeps integers apart from floating point: 1e2 becomes 100.0, while 2^64-1 comes back
    // exactly, which a double couldn't hold.
    EXPECT_EQ(json::write_compact_json(json::parse("[100,1e2,-5,18446744073709551615]")),
              "[100,100.0,-5,18446744073709551615]");
}

TEST(Json, SaysWhatIsWrongWithARecord) {
    // The array form needs the currency too: [1] is too short though {"balance":1} would do, and
    // [1,null] suffices because bonusPercent has a default. 4294967296 is 2^32, one more than a
    // u32 holds.
    const std::tuple<const char*, const char*> wallets[] = {
        {R"({})", "missing field `balance`"},
        {R"([])", "invalid length 0, expected struct Wallet with 3 elements"},
        {R"([1])", "invalid length 1, expected struct Wallet with 3 elements"},
        {R"([1,null])", "no error"},
        {R"("x")", "invalid type: string \"x\", expected struct Wallet"},
        {R"({"balance":"a\"b\n"})", "invalid type: string \"a\\\"b\\n\", expected u64"},
        {R"({"balance":-1})", "invalid value: integer `-1`, expected u64"},
        {R"({"balance":100.0})", "invalid type: floating point `100.0`, expected u64"},
        {R"({"balance":1,"bonusPercent":4294967296})", "invalid value: integer `4294967296`, expected u32"},
        {R"({"balance":1,"bonusPercent":null})", "invalid type: null, expected u32"},
        {R"({"balance":1,"currency":true})", "invalid type: boolean `true`, expected a string"},
        {R"({"balance":[]})", "invalid type: sequence, expected u64"},
    };
    for (auto [text, message] : wallets) {
        EXPECT_EQ(error_of_value<Wallet>(text), message) << text;
        // The text reader appends the position, so just the start is compared.
        EXPECT_EQ(error_of_text<Wallet>(text).substr(0, std::string_view(message).size()), message) << text;
    }
    // A parsed array knows its length; the text reader instead stops at the comma after the third
    // element and reports trailing characters.
    EXPECT_EQ(error_of_value<Wallet>("[1,null,2,3]"), "invalid length 4, expected fewer elements in array");
    EXPECT_EQ(error_of_value<std::vector<Wallet>>("{}"), "invalid type: map, expected a sequence");
    EXPECT_EQ(error_of_value<Player>(R"(["a"])"), "invalid type: sequence, expected struct Player");
    // Names are compared with their case, so "Fabric" is not fabric.
    EXPECT_EQ(error_of_value<Player>(R"({"name":"a","loader":"Fabric"})"),
              "unknown variant `Fabric`, expected one of `vanilla`, `fabric`, `forge`");
    EXPECT_EQ(error_of_value<Player>(R"({"name":"a","loader":{}})"),
              "invalid value: map, expected map with a single key");
    EXPECT_EQ(error_of_value<Player>(R"({"name":"a","loader":{"fabric":1}})"),
              "invalid type: integer `1`, expected unit");
    EXPECT_EQ(error_of_value<Player>(R"({"name":"a","loader":3})"),
              "invalid type: integer `3`, expected string or map");
    // The bare name would do for grass, but custom needs its string.
    EXPECT_EQ(error_of_value<Player>(R"({"name":"a","icon":"custom"})"),
              "invalid type: unit variant, expected newtype variant");
    EXPECT_EQ(error_of_value<Part>(R"({"path":"a","x":1})"), "unknown field `x`, expected `path` or `order`");
    // A value hands out its members in the order of their keys.
    EXPECT_EQ(error_of_value<Player>(R"({"note":2,"name":1})"),
              "invalid type: integer `1`, expected a string");
}

TEST(Json, SaysWhereTheTextWentWrong) {
    const std::tuple<const char*, const char*> cases[] = {
        {"{}", "missing field `balance` at line 1 column 2"},
        {"{\n  \"balance\": 1,\n  \"balance\": 2}", "duplicate field `balance` at line 3 column 12"},
        {"", "EOF while parsing a value at line 1 column 0"},
        {R"({"balance":1)", "EOF while parsing an object at line 1 column 12"},
        {R"({"balance":1,})", "trailing comma at line 1 column 14"},
        {R"({"balance" 1})", "expected `:` at line 1 column 12"},
        {R"({"balance":1 "x":2})", "expected `,` or `}` at line 1 column 14"},
        {R"({5:1})", "key must be a string at line 1 column 2"},
        {R"({"balance":01})", "invalid number at line 1 column 13"},
        {R"({"balance":nul})", "expected ident at line 1 column 15"},
        {R"({"balance":1} x)", "trailing characters at line 1 column 15"},
        {R"([1,null,2,3])", "trailing characters at line 1 column 10"},
        {"{\"balance\":1,\"currency\":\"a\nb\"}",
         "control character (\\u0000-\\u001F) found while parsing a string at line 2 column 0"},
        {"{\"balance\":1,\"currency\":\"\xff\"}", "invalid unicode code point at line 1 column 25"},
        {R"({"balance":1,"currency":"\ud800"})", "unexpected end of hex escape at line 1 column 31"},
        {R"({"balance":1,"x":1e999})", "number out of range at line 1 column 22"},
    };
    for (auto [text, message] : cases) EXPECT_EQ(error_of_text<Wallet>(text), message) << text;
    // Differs from the message for a parsed value, which can name the integer 3.
    EXPECT_EQ(error_of_text<Player>(R"({"name":"a","loader":3})"), "expected value at line 1 column 22");
    EXPECT_EQ(error_of_text<std::vector<int>>("[1,]"), "trailing comma at line 1 column 4");
    EXPECT_EQ(error_of_text<std::vector<int>>("[1 2]"), "expected `,` or `]` at line 1 column 4");
}

TEST(Json, LeavesSecretsOutOfItsErrors) {
    // The type of the wrong value is still told, but not its content; column 19 is the closing
    // quote.
    EXPECT_EQ(error_of_text<Wallet>(R"({"balance":"secret"})", json::Quotes::left_out),
              "invalid type: string, expected u64 at line 1 column 19");
    EXPECT_EQ(
        error_of_text<Player>(R"({"name":"a","loader":"secret"})", json::Quotes::left_out).find("secret"),
        std::string::npos);
}

TEST(Json, LimitsNestingInWhatIsReadAndInWhatIsSkipped) {
    auto nested = [](int depth) { return std::string(depth, '[') + std::string(depth, ']'); };
    // 127 levels are the most that pass; the 128th bracket is the one refused.
    EXPECT_NO_THROW(json::parse(nested(127)));
    EXPECT_EQ(error_of_text<json::Value>(nested(128)), "recursion limit exceeded at line 1 column 128");
    // The record's own object takes one level, so a skipped member may have 126 more and fails
    // with 127.
    EXPECT_NO_THROW(json::read_record_text<Wallet>(R"({"balance":1,"x":)" + nested(126) + "}"));
    EXPECT_THROW(json::read_record_text<Wallet>(R"({"balance":1,"x":)" + nested(127) + "}"), json::ReadError);
}

TEST(Json, RefusesTooManyValuesWhileReading) {
    // value serves to name the type; its content isn't used.
    const auto error_of = [](auto value, std::string_view text) -> std::string {
        try {
            json::read_record_text<decltype(value)>(text, json::TextRules{.most_values = 4});
            return "";
        } catch (const json::ReadError& error) {
            return error.what();
        }
    };
    // The outer list, the empty list, null and the empty object make exactly four.
    EXPECT_EQ(error_of(json::Value(), "[[],null,{}]"), "");
    // The 5 would be the fifth value. The error comes before the invalid "oh" is reached, so
    // counting happens during reading and not afterwards.
    EXPECT_EQ(error_of(json::Value(), "[[],null,{},5,oh"), "too many values at line 1 column 12");
    // Skipped values count too: the object, 1, the list and its two numbers make five.
    EXPECT_NE(error_of(Wallet(), R"({"balance":1,"skipped":[1,2]})"), "");
    // The object, 21 and "java" are three values. Keys don't count, or it would be five and over
    // the limit.
    EXPECT_EQ(error_of(Download(), R"({"majorVersion":21,"kind":"java"})"), "")
        << "what is read twice counts once";
    EXPECT_EQ(json::from_a_stranger.most_values, 1'000'000u);
}

TEST(Json, KnowsAliasesAndOtherKeysForWriting) {
    EXPECT_EQ(json::write_compact_json(json::read_record_text<Part>(R"({"filePath":"a"})")),
              R"({"partPath":"a","order":0})");
    // An alias and the real key fill the same field, so giving both is a duplicate.
    EXPECT_EQ(error_of_value<Part>(R"({"filePath":"a","path":"b"})"), "duplicate field `path`");
}

TEST(Json, TellsTaggedVariantsApartWhereverTheTagStands) {
    // The tag may come first, last or as the first element of an array; writing puts it first.
    for (const char* text :
         {R"({"kind":"java","majorVersion":21})", R"({"majorVersion":21,"kind":"java"})", R"(["java",21])"}) {
        EXPECT_EQ(json::write_compact_json(json::read_record_text<Download>(text)),
                  R"({"kind":"java","majorVersion":21})");
        EXPECT_EQ(json::write_compact_json(json::read_record_value<Download>(json::parse(text))),
                  R"({"kind":"java","majorVersion":21})");
    }
    EXPECT_EQ(error_of_value<Download>("{}"), "missing field `kind`");
    EXPECT_EQ(error_of_value<Download>(R"({"kind":"x"})"),
              "unknown variant `x`, expected `java` or `loader`");
    EXPECT_EQ(error_of_value<Download>("5"),
              "invalid type: integer `5`, expected internally tagged enum Download");
    // The tag is not counted: after "java" nothing is left, hence length 0.
    EXPECT_EQ(error_of_value<Download>(R"(["java"])"),
              "invalid length 0, expected struct variant Download::Java with 1 element");
    EXPECT_EQ(error_of_value<Download>(R"(["java",21,22])"),
              "invalid length 2, expected 1 element in sequence");
    for (const char* text : {R"({"kind":5})", "[5]"}) {
        EXPECT_EQ(error_of_value<Download>(text), "invalid type: integer `5`, expected variant identifier");
    }
    // 22 is the length of the expected text, so the position behind it is ignored.
    EXPECT_EQ(error_of_text<Download>(R"({"kind":"java","kind":"java"})").substr(0, 22),
              "duplicate field `kind`");
}

TEST(Json, KeepsWhatALaterVersionHasWritten) {
    const std::string text = R"([{"kind":"java","majorVersion":21},{"kind":"hologram","size":3}])";
    // An element with an unknown tag doesn't fail the list but is kept as a plain json::Value.
    const auto downloads = json::read_record_text<std::vector<json::OrUnknown<Download>>>(text);
    EXPECT_TRUE(std::holds_alternative<Download>(downloads[0]));
    EXPECT_TRUE(std::holds_alternative<json::Value>(downloads[1]));
    // The value writes its keys sorted, and kind comes before size, so even the unknown element
    // matches the input exactly.
    EXPECT_EQ(json::write_compact_json(downloads), text);
}

TEST(Json, ConvertsARecordAfterReadingIt) {
    // The array gives balance 1 and currency "EUR"; the conversion then adds the exclamation mark.
    EXPECT_EQ(json::read_record_text<LoudWallet>(R"([1,"EUR"])").currency, "EUR!");
}
