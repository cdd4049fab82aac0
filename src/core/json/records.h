// Records are described once, in a table beside the struct, and then read from text or from a parsed value
// and written as compact text, as indented text or as a value. The rules, the order and every error text live
// in records.cpp, which knows no particular record.
//
//     struct Wallet {
//         std::uint64_t balance = 0;
//         std::optional<std::string> currency;   // optional: absent or null is none
//         std::uint32_t bonusPercent = 5;        // the initialiser is the default when the key is absent
//     };
//     template <> struct json::Describe<Wallet> {
//         static constexpr Field fields[] = {
//             field<&Wallet::balance>(), // required; its key is the member's name
//             field<&Wallet::currency>(),
//             field<&Wallet::bonusPercent>().defaulted(),
//         };
//         static constexpr Info info{"Wallet", fields};
//     };
//
// An enum lists the names of its enumerators, which count from 0:
//
//     template <> struct json::Describe<ModLoader> {
//         static constexpr std::string_view names[] = {"vanilla", "fabric", "forge"};
//     };
//
// An enum of which some variants carry data is a struct that holds the choice and the data:
//
//     struct ProfileIcon { enum class Kind { grass, custom } kind; std::string custom; };
//     template <> struct json::Describe<ProfileIcon> {
//         static constexpr auto chosen = &ProfileIcon::kind;
//         static constexpr Variant variants[] = {variant("grass"), variant<&ProfileIcon::custom>("custom")};
//     };
//
// A union told apart by a tag is a std::variant of records; the tag stands among the record's own members:
//
//     using DownloadRequest = std::variant<JavaDownload, LoaderDownload>;
//     template <> struct json::Describe<DownloadRequest> {
//         static constexpr Tagged tagged{"DownloadRequest", "kind"};
//         static constexpr std::string_view names[] = {"java", "loader"};
//     };
#pragma once

#include "core/json/reader.h"
#include "core/json/writer.h"

#include <array>
#include <concepts>
#include <filesystem>
#include <limits>
#include <optional>
#include <span>
#include <tuple>
#include <unordered_map>
#include <utility>
#include <variant>

namespace json {

/// A count of things in memory. Error texts call it "usize"; it is a type of its own beside std::uint64_t.
using Size = unsigned long long;

/// An integer from 0 up of any length, as a text has it.
struct Digits {
    std::string text = "0";
};

struct Info;
struct Variant;
struct Tagged;

/// What a type is in JSON, as docs/records.md tells it: a word, a table, or a word around other types.
struct Type {
    using Of = Type (*)();

    std::string_view word{}; // "text", "list of", "or null", ...; none for what has a table
    std::span<const Of> parts{};
    const Info* record = nullptr;
    std::span<const std::string_view> names{}; // an enum's, or those of a union's records
    std::span<const Variant> variants{};
    const Tagged* tagged = nullptr;
};

/// One member of a record. The marks after it say how it differs from a plain required member.
struct Field {
    enum class Presence { required, optional, defaulted };

    std::string_view key;
    std::string_view written_key;
    std::array<std::string_view, 5> aliases{};
    void (*read)(Reader&, void* record) = nullptr;
    void (*write)(Writer&, const void* record) = nullptr;
    bool (*empty)(const void* record) = nullptr;
    Object* (*remainder)(void* record) = nullptr;
    Type::Of type = nullptr;
    Presence presence = Presence::required;
    bool null_is_default = false;
    bool left_out = false;

private:
    // Clang wants it defined before the marks that use it.
    template <class Change>
    constexpr Field with(Change change) const {
        Field copy = *this;
        change(copy);
        return copy;
    }

public:
    /// The struct's initialiser stands in when the key is absent.
    constexpr Field defaulted() const {
        return with([](Field& f) { f.presence = Presence::defaulted; });
    }
    /// Like an optional member: absent or null leaves the initialiser, but an array must have its place.
    constexpr Field optional() const {
        return with([](Field& f) {
            f.presence = Presence::optional;
            f.null_is_default = true;
        });
    }
    /// Null, too, reads as the initialiser.
    constexpr Field null_as_default() const {
        return with([](Field& f) { f.null_is_default = true; });
    }
    /// Not written when it is none or empty.
    constexpr Field left_out_when_empty() const {
        return with([](Field& f) { f.left_out = true; });
    }
    /// Written under another key than it is read from.
    constexpr Field written_as(std::string_view other) const {
        return with([other](Field& f) { f.written_key = other; });
    }
    /// Further keys that are read as this one.
    template <class... Keys>
    constexpr Field also(Keys... keys) const {
        return with([keys...](Field& f) { f.aliases = {std::string_view(keys)...}; });
    }
};

/// The record as a whole.
struct Info {
    std::string_view name; // error texts say "struct " and the name
    std::span<const Field> fields{};
    bool refuses_unknown = false;
    bool refuses_array = false;
    void (*finish)(void* record) = nullptr;

    /// Unknown keys are an error.
    constexpr Info strict() const {
        Info copy = *this;
        copy.refuses_unknown = true;
        return copy;
    }
    /// The form of an array with the members' values in order isn't accepted.
    constexpr Info only_as_object() const {
        Info copy = *this;
        copy.refuses_array = true;
        return copy;
    }
    /// `function(Record&)` runs on each record that was read.
    template <auto function>
    constexpr Info converted_by() const;
};

struct Variant {
    std::string_view name;
    void (*read)(Reader&, void* choice) = nullptr; // nullptr: carries no data
    void (*write)(Writer&, const void* choice) = nullptr;
    Type::Of type = nullptr;
};

struct Tagged {
    std::string_view name;
    std::string_view tag;
};

template <class T>
struct Describe;

/// A T, or what can't be read as one. A later version may have written it, and gets it back as it was.
template <class T>
using OrUnknown = std::variant<T, Value>;

template <class T>
concept Record = requires {
    Describe<T>::info;
};
template <class T>
concept PlainEnum = std::is_enum_v<T> && requires {
    Describe<T>::names;
};
template <class T>
concept Choice = requires {
    Describe<T>::variants;
};
template <class T>
concept TaggedUnion = requires {
    Describe<T>::tagged;
};

// What most code calls --------------------------------------------------------------------------------------

/// Reads the one value that the text holds: a record, a list or map of them, a plain value or a json::Value.
template <class T>
T read_record_text(std::string_view text, Quotes quotes = Quotes::shown);
template <class T>
T read_record_text(std::string_view text, const TextRules& rules);
template <class T>
T read_record_value(const Value& value, Quotes quotes = Quotes::shown);

template <class T>
std::string write_compact_json(const T& value);
/// Indented by two spaces, without a final line feed.
template <class T>
std::string write_pretty_json(const T& value);
template <class T>
Value to_json_value(const T& value);

inline Value parse(std::string_view text) { return read_record_text<Value>(text); }

// The rules, in records.cpp ---------------------------------------------------------------------------------

void read_record(Reader& reader, const Info& info, void* record);
/// The members of an object just entered (or the rest of an array), but for the tag.
void read_members(Reader& reader, const Info& info, void* record, std::string_view tag = {});
void read_elements(Reader& reader, const Info& info, void* record, bool after_tag = false);
void write_record(Writer& writer, const Info& info, const void* record, Tagged tagged = {},
                  std::string_view variant = {});

std::size_t read_enum(Reader& reader, std::span<const std::string_view> names);
std::size_t read_choice(Reader& reader, std::span<const Variant> variants, void* choice);
void write_choice(Writer& writer, const Variant& variant, const void* choice);
/// Enters a tagged union and gives its variant's position; `in_array` says which form the members have.
std::size_t read_tag(Reader& reader, Tagged tagged, std::span<const std::string_view> names, bool& in_array);

std::uint64_t read_natural(Reader& reader, std::uint64_t largest, std::string_view expected);
std::int64_t read_integer(Reader& reader, std::int64_t smallest, std::int64_t largest,
                          std::string_view expected);
void read_digits(Reader& reader, Digits& digits);
void read_value(Reader& reader, Value& value);
void write_value(Writer& writer, const Value& value);
void read_path(Reader& reader, std::filesystem::path& path);
void write_path(Writer& writer, const std::filesystem::path& path);

// One reader and one writer for each kind of value ----------------------------------------------------------

template <class T>
inline constexpr bool is_optional = false;
template <class T>
inline constexpr bool is_optional<std::optional<T>> = true;
template <class T>
inline constexpr bool is_or_unknown = false;
template <class T>
inline constexpr bool is_or_unknown<OrUnknown<T>> = true;
template <class T>
inline constexpr bool is_list = false;
template <class T>
inline constexpr bool is_list<std::vector<T>> = true;
template <class T>
inline constexpr bool is_map = false;
template <class T>
inline constexpr bool is_map<std::map<std::string, T, std::less<>>> = true;
template <class T>
inline constexpr bool is_map<std::map<std::string, T>> = true;
template <class T>
inline constexpr bool is_map<std::unordered_map<std::string, T>> = true;

template <std::integral T>
constexpr std::string_view integer_name() {
    if (std::is_same_v<T, Size>) return "usize";
    constexpr std::string_view natural[] = {"u8", "u16", "u32", "u64"},
                               signed_names[] = {"i8", "i16", "i32", "i64"};
    constexpr std::size_t index = sizeof(T) == 1 ? 0 : sizeof(T) == 2 ? 1 : sizeof(T) == 4 ? 2 : 3;
    return std::is_signed_v<T> ? signed_names[index] : natural[index];
}

template <class T>
void read(Reader& reader, T& into) {
    if constexpr (std::is_same_v<T, bool>) {
        Token token = reader.next();
        if (token.kind != Token::Kind::boolean) reader.fail_type(token, "a boolean");
        into = token.boolean;
    } else if constexpr (std::unsigned_integral<T>) {
        into = static_cast<T>(read_natural(reader, std::numeric_limits<T>::max(), integer_name<T>()));
    } else if constexpr (std::signed_integral<T>) {
        into = static_cast<T>(read_integer(reader, std::numeric_limits<T>::min(),
                                           std::numeric_limits<T>::max(), integer_name<T>()));
    } else if constexpr (std::is_same_v<T, Digits>) {
        read_digits(reader, into);
    } else if constexpr (std::is_same_v<T, double>) {
        Token token = reader.next();
        if (token.kind == Token::Kind::floating)
            into = token.floating;
        else if (token.kind == Token::Kind::natural)
            into = static_cast<double>(token.natural);
        else if (token.kind == Token::Kind::negative)
            into = static_cast<double>(token.negative);
        else
            reader.fail_type(token, "f64");
    } else if constexpr (std::is_same_v<T, std::string>) {
        Token token = reader.next();
        if (token.kind != Token::Kind::string) reader.fail_type(token, "a string");
        into.assign(token.text);
    } else if constexpr (is_optional<T>) {
        if (reader.take_null())
            into.reset();
        else
            read(reader, into.emplace());
    } else if constexpr (is_list<T>) {
        Token token = reader.next();
        if (token.kind != Token::Kind::array) reader.fail_type(token, "a sequence");
        into.clear();
        constexpr std::size_t most_reserved = 1048576 / sizeof(typename T::value_type);
        into.reserve(std::min<std::size_t>(reader.known_length(), most_reserved));
        while (reader.element()) {
            if constexpr (std::is_same_v<typename T::value_type, bool>) {
                bool item = false;
                read(reader, item);
                into.push_back(item);
            } else {
                read(reader, into.emplace_back());
            }
        }
    } else if constexpr (std::is_same_v<T, Value>) {
        read_value(reader, into);
    } else if constexpr (is_or_unknown<T>) {
        Value value;
        read_value(reader, value);
        try {
            into = read_record_value<std::variant_alternative_t<0, T>>(value);
        } catch (const ReadError&) {
            into = std::move(value);
        }
    } else if constexpr (is_map<T>) {
        Token token = reader.next();
        if (token.kind != Token::Kind::object) reader.fail_type(token, "a map");
        into.clear();
        std::string_view key;
        while (reader.member(key)) {
            typename T::mapped_type& item = into[std::string(key)];
            item = {};
            read(reader, item);
        }
    } else if constexpr (std::is_same_v<T, std::filesystem::path>) {
        read_path(reader, into);
    } else if constexpr (PlainEnum<T>) {
        into = static_cast<T>(read_enum(reader, Describe<T>::names));
    } else if constexpr (Choice<T>) {
        using Kind = std::remove_reference_t<decltype(into.*Describe<T>::chosen)>;
        into.*Describe<T>::chosen = static_cast<Kind>(read_choice(reader, Describe<T>::variants, &into));
    } else if constexpr (TaggedUnion<T>) {
        bool in_array = false;
        std::size_t index = read_tag(reader, Describe<T>::tagged, Describe<T>::names, in_array);
        [&]<std::size_t... i>(std::index_sequence<i...>) {
            auto read_variant = [&]<std::size_t position>() {
                auto& variant = into.template emplace<position>();
                const Info& info = Describe<std::remove_reference_t<decltype(variant)>>::info;
                if (in_array)
                    read_elements(reader, info, &variant, true);
                else
                    read_members(reader, info, &variant, Describe<T>::tagged.tag);
            };
            (void)((i == index && (read_variant.template operator()<i>(), true)) || ...);
        }
        (std::make_index_sequence<std::variant_size_v<T>>());
    } else {
        static_assert(Record<T>, "this type has no json::Describe");
        read_record(reader, Describe<T>::info, &into);
    }
}

template <class T>
void write(Writer& writer, const T& value) {
    if constexpr (std::is_same_v<T, bool>)
        writer.boolean(value);
    else if constexpr (std::unsigned_integral<T>)
        writer.natural(value);
    else if constexpr (std::signed_integral<T>)
        writer.integer(value);
    else if constexpr (std::is_same_v<T, Digits>)
        writer.digits(value.text);
    else if constexpr (std::is_same_v<T, double>)
        writer.floating(value);
    else if constexpr (std::is_convertible_v<const T&, std::string_view>)
        writer.string(value);
    else if constexpr (is_optional<T>) {
        if (value)
            write(writer, *value);
        else
            writer.null();
    } else if constexpr (is_list<T>) {
        writer.begin_array();
        for (const auto& item : value) {
            writer.element();
            write<typename T::value_type>(writer, item);
        }
        writer.end_array();
    } else if constexpr (std::is_same_v<T, Value>) {
        write_value(writer, value);
    } else if constexpr (is_or_unknown<T>) {
        std::visit([&](const auto& held) { write(writer, held); }, value);
    } else if constexpr (is_map<T>) {
        writer.begin_object();
        for (const auto& [key, item] : value) {
            writer.key(key);
            write(writer, item);
        }
        writer.end_object();
    } else if constexpr (requires { std::tuple_size<T>::value; }) {
        writer.begin_array();
        std::apply([&](const auto&... item) { ((writer.element(), write(writer, item)), ...); }, value);
        writer.end_array();
    } else if constexpr (std::is_same_v<T, std::filesystem::path>) {
        write_path(writer, value);
    } else if constexpr (PlainEnum<T>) {
        writer.string(Describe<T>::names[static_cast<std::size_t>(value)]);
    } else if constexpr (Choice<T>) {
        write_choice(writer, Describe<T>::variants[static_cast<std::size_t>(value.*Describe<T>::chosen)],
                     &value);
    } else if constexpr (TaggedUnion<T>) {
        std::visit(
            [&](const auto& variant) {
                write_record(writer, Describe<std::remove_cvref_t<decltype(variant)>>::info, &variant,
                             Describe<T>::tagged, Describe<T>::names[value.index()]);
            },
            value);
    } else {
        static_assert(Record<T>, "this type has no json::Describe");
        write_record(writer, Describe<T>::info, &value);
    }
}

// What a type is, for the documents -------------------------------------------------------------------------

template <class T>
Type type_of();
template <class... T>
inline constexpr Type::Of types_of[] = {type_of<T>...};
template <template <class...> class Holder, class... T>
std::span<const Type::Of> types_in(const Holder<T...>*) {
    return types_of<T...>;
}

template <class T>
Type type_of() {
    if constexpr (std::is_void_v<T>)
        return {};
    else if constexpr (std::is_same_v<T, bool>)
        return {"boolean"};
    else if constexpr (std::is_integral_v<T> || std::is_same_v<T, Digits>)
        return {"number"};
    else if constexpr (std::is_same_v<T, double>)
        return {"fraction"};
    else if constexpr (std::is_convertible_v<T, std::string_view> || std::is_same_v<T, std::filesystem::path>)
        return {"text"};
    else if constexpr (std::is_same_v<T, Value>)
        return {"any JSON"};
    else if constexpr (std::is_same_v<T, Object>)
        return {"object"};
    else if constexpr (is_or_unknown<T>)
        return type_of<std::variant_alternative_t<0, T>>();
    else if constexpr (is_optional<T>)
        return {"or null", types_of<typename T::value_type>};
    else if constexpr (is_list<T>)
        return {"list of", types_of<typename T::value_type>};
    else if constexpr (is_map<T>)
        return {"map of", types_of<typename T::mapped_type>};
    else if constexpr (PlainEnum<T>)
        return {.names = Describe<T>::names};
    else if constexpr (Choice<T>)
        return {.variants = Describe<T>::variants};
    else if constexpr (Record<T>)
        return {.record = &Describe<T>::info};
    else if constexpr (TaggedUnion<T>)
        return {.parts = types_in(static_cast<const T*>(nullptr)),
                .names = Describe<T>::names,
                .tagged = &Describe<T>::tagged};
    else
        return {"array of", types_in(static_cast<const T*>(nullptr))};
}

// How the tables are made -----------------------------------------------------------------------------------

template <class Class, class Member>
Class class_of(Member Class::*);
template <class Class, class Member>
Member member_of(Member Class::*);

/// "balance" for &Wallet::balance. The compiler spells it out: "... [with auto member = &Wallet::balance]".
template <auto member>
constexpr auto name_of() {
    const std::string_view spelt = __PRETTY_FUNCTION__;
    const std::size_t begin = spelt.rfind("::") + 2;
    return spelt.substr(begin, spelt.rfind(']') - begin);
}

/// A member of a record, under its own name unless another key is given. An optional member may be absent
/// without further marks.
template <auto member>
constexpr Field field(std::string_view key = name_of<member>()) {
    using Owner = decltype(class_of(member));
    using Held = decltype(member_of(member));
    Field made;
    made.key = made.written_key = key;
    made.read = [](Reader& reader, void* record) { read(reader, static_cast<Owner*>(record)->*member); };
    made.write = [](Writer& writer, const void* record) {
        write(writer, static_cast<const Owner*>(record)->*member);
    };
    made.empty = [](const void* record) {
        [[maybe_unused]] const Held& value = static_cast<const Owner*>(record)->*member;
        if constexpr (is_optional<Held>)
            return !value.has_value();
        else if constexpr (requires { value.empty(); })
            return value.empty();
        else
            return false;
    };
    made.type = type_of<Held>;
    if (is_optional<Held>) made.presence = Field::Presence::optional;
    return made;
}

/// A json::Object that takes the members which the record doesn't know, and writes them back in its place.
template <auto member>
constexpr Field remainder() {
    using Owner = decltype(class_of(member));
    Field made;
    made.presence = Field::Presence::defaulted;
    made.remainder = [](void* record) { return &(static_cast<Owner*>(record)->*member); };
    return made;
}

constexpr Variant variant(std::string_view name) { return {name}; }

/// A variant that carries this member of the struct.
template <auto member>
constexpr Variant variant(std::string_view name) {
    using Owner = decltype(class_of(member));
    return {
        name, [](Reader& reader, void* choice) { read(reader, static_cast<Owner*>(choice)->*member); },
        [](Writer& writer, const void* choice) { write(writer, static_cast<const Owner*>(choice)->*member); },
        type_of<decltype(member_of(member))>};
}

template <class Argument>
Argument argument_of(void (*)(Argument&));

template <auto function>
constexpr Info Info::converted_by() const {
    Info copy = *this;
    copy.finish = [](void* record) { function(*static_cast<decltype(argument_of(function))*>(record)); };
    return copy;
}

template <class T>
T read_record_text(std::string_view text, Quotes quotes) {
    return read_record_text<T>(text, TextRules{.quotes = quotes});
}

template <class T>
T read_record_text(std::string_view text, const TextRules& rules) {
    TextReader reader(text, rules);
    T value{};
    read(reader, value);
    reader.finish();
    return value;
}

template <class T>
T read_record_value(const Value& value, Quotes quotes) {
    ValueReader reader(value, quotes);
    T made{};
    read(reader, made);
    return made;
}

template <class T>
std::string write_compact_json(const T& value) {
    std::string text;
    text.reserve(128);
    Writer writer(text);
    write(writer, value);
    return text;
}

template <class T>
std::string write_pretty_json(const T& value) {
    std::string text;
    text.reserve(128);
    Writer writer(text, Layout::pretty);
    write(writer, value);
    return text;
}

template <class T>
Value to_json_value(const T& value) {
    return parse(write_compact_json(value));
}

} // namespace json
