/*
 * Turns JSON into records, enums, unions and plain values, and writes them back, guided by tables
 * of fields and variants rather than by code per type. Reading pulls tokens from a Reader, so text
 * and parsed values follow the same rules. An Info drives read_record, which hands an object to
 * read_members and an array to read_elements; both end with the optional finish hook. For a union
 * told apart by a tag, read_tag must come first, and the caller then goes on inside the object or
 * array it entered. Failures leave by exception, so a record may be half filled by then.
 */
#include "core/json/records.h"

#include "core/text/text.h"

#include <bitset>

namespace json {

namespace {

// Size of the seen set in read_members. The subscript of std::bitset does not check its index, so
// a table read there may have at most this many fields.
constexpr std::size_t most_fields = 128;

std::string struct_text(const Info& info) { return "struct " + std::string(info.name); }

std::string count_text(const Info& info) {
    std::size_t count = info.fields.size();
    return std::to_string(count) + (count == 1 ? " element" : " elements");
}

// A remainder field matches no key, not even its own. Aliases must fill their slots from the
// front: an empty first slot ends the search, and later empty slots are passed over so that an
// empty key in the input does not match them.
bool names(const Field& field, std::string_view key) {
    if (field.remainder != nullptr) return false;
    if (field.key == key) return true;
    if (field.aliases[0].empty()) return false;
    for (std::string_view alias : field.aliases) {
        if (alias == key && !alias.empty()) return true;
    }
    return false;
}

/// The position of the field with this key.
/// Keys mostly come in their order, so the search starts at the next one.
std::size_t find_field(std::span<const Field> fields, std::string_view key, std::size_t next) {
    // The guess compares the main key only; an alias is found by the full search below. A result
    // equal to fields.size() means that no field matched.
    if (next < fields.size() && fields[next].key == key && fields[next].remainder == nullptr) return next;
    for (std::size_t i = 0; i < fields.size(); ++i) {
        if (names(fields[i], key)) return i;
    }
    return fields.size();
}

// With null_is_default a null is consumed and the member keeps the value it had before reading.
// read_members still counts such a field as seen, so a null satisfies even a required one.
void read_field(Reader& reader, const Field& field, void* record) {
    if (field.null_is_default && reader.take_null()) return;
    field.read(reader, record);
}

Object* remainder_of(const Info& info, void* record) {
    for (const Field& field : info.fields) {
        if (field.remainder != nullptr) return field.remainder(record);
    }
    return nullptr;
}

[[noreturn]] void fail_unknown_field(Reader& reader, const Info& info, std::string_view key) {
    std::vector<std::string_view> known;
    for (const Field& field : info.fields) known.push_back(field.key);
    reader.fail_unknown("field", key, known);
}

} // namespace

void read_record(Reader& reader, const Info& info, void* record) {
    Token token = reader.next();
    if (token.kind == Token::Kind::object) return read_members(reader, info, record);
    // fail_type does not return, so only an array that the record accepts gets past this line.
    if (token.kind != Token::Kind::array || info.refuses_array) reader.fail_type(token, struct_text(info));
    read_elements(reader, info, record);
}

// Expects the object to be entered already, by read_record or read_tag. A non-empty tag names the
// key that read_tag has dealt with.
void read_members(Reader& reader, const Info& info, void* record, std::string_view tag) {
    std::bitset<most_fields> seen;
    Object* remainder = remainder_of(info, record);
    std::size_t next = 0;
    std::string_view key;
    while (reader.member(key)) {
        std::size_t index = find_field(info.fields, key, next);
        if (index < info.fields.size()) {
            const Field& field = info.fields[index];
            // Duplicates are counted by field, not by spelling: if `a` has the alias `b`, then
            // {"a":1,"b":2} fails with "duplicate field `a`".
            if (seen[index]) reader.fail("duplicate field `" + std::string(field.key) + "`");
            seen[index] = true;
            next = index + 1;
            read_field(reader, field, record);
        } else if (!tag.empty() && key == tag) {
            // look_ahead put the object back to its beginning, so the tag turns up again here.
            // This case stands before the next two, or the tag would land in the remainder or be
            // refused as unknown.
            reader.skip();
        } else if (remainder != nullptr) {
            // The key is copied before the value is read, because its view ends with the next
            // token.
            read_value(reader, (*remainder)[std::string(key)]);
        } else if (info.refuses_unknown) {
            fail_unknown_field(reader, info, key);
        } else {
            reader.skip();
        }
    }
    // A remainder field is never marked as seen, so it must not be declared required. Absent
    // fields that are not required keep what the record held.
    for (std::size_t i = 0; i < info.fields.size(); ++i) {
        if (!seen[i] && info.fields[i].presence == Field::Presence::required) {
            reader.fail("missing field `" + std::string(info.fields[i].key) + "`");
        }
    }
    if (info.finish != nullptr) info.finish(record);
}

void read_elements(Reader& reader, const Info& info, void* record, bool after_tag) {
    // Taken before any field is read, since known_length speaks of the array entered last and a
    // field may enter one of its own.
    const std::size_t length = reader.known_length();
    bool ended = false;
    for (std::size_t i = 0; i < info.fields.size(); ++i) {
        // Once element() has said no, the array is left; asking again would ask about whatever
        // encloses it. Hence `ended` stays true and stops further calls.
        ended = ended || !reader.element();
        if (!ended)
            read_field(reader, info.fields[i], record);
        else if (info.fields[i].presence != Field::Presence::defaulted) {
            // An array of two elements for three fields without defaults stops at i = 2: "invalid
            // length 2, expected struct ... with 3 elements".
            reader.fail("invalid length " + std::to_string(i) + ", expected " + struct_text(info) + " with " +
                        count_text(info));
        }
    }
    // When elements and fields are equal in number, the loop has not met the end yet; this call is
    // also what leaves the array.
    if (!ended && reader.element()) {
        if (reader.over_text()) reader.fail("trailing characters");
        if (after_tag) {
            // The tag is part of the known length but not of the fields: a tag and three elements
            // for two fields give 4 - 1 = 3, "invalid length 3, expected 2 elements in sequence".
            reader.fail("invalid length " + std::to_string(length - 1) + ", expected " + count_text(info) +
                        " in sequence");
        }
        reader.fail("invalid length " + std::to_string(length) + ", expected fewer elements in array");
    }
    if (info.finish != nullptr) info.finish(record);
}

// The tag goes first, and remainder members are written among the record's own, not as a nested
// object. `variant` is used only when there is a tag.
void write_record(Writer& writer, const Info& info, const void* record, Tagged tagged,
                  std::string_view variant) {
    writer.begin_object();
    if (!tagged.tag.empty()) {
        writer.key(tagged.tag);
        writer.string(variant);
    }
    for (const Field& field : info.fields) {
        if (field.remainder != nullptr) {
            // The pointer is made for reading; nothing is changed through it here.
            for (const auto& [key, value] : *field.remainder(const_cast<void*>(record))) {
                writer.key(key);
                write_value(writer, value);
            }
            continue;
        }
        // `empty` is called only for fields marked left_out, so others need not supply it.
        if (field.left_out && field.empty(record)) continue;
        writer.key(field.written_key);
        field.write(writer, record);
    }
    writer.end_object();
}

// Enums and unions ------------------------------------------------------------------------------------------

namespace {

/// The position of the variant whose name comes next, as a plain text or as the one key of an object.
template <class NameOf>
std::size_t read_variant_name(Reader& reader, std::size_t count, NameOf name_of, bool& in_object) {
    Token token = reader.next();
    std::string_view name = token.text;
    in_object = token.kind == Token::Kind::object;
    if (in_object) {
        if (!reader.member(name)) {
            if (reader.over_text()) reader.fail("expected value");
            reader.fail_value(token, "map with a single key");
        }
        // A parsed value knows its size and is refused here; over text a second key shows only
        // later, in leave_variant.
        if (!reader.over_text() && reader.known_length() != 1)
            reader.fail_value(token, "map with a single key");
    } else if (token.kind != Token::Kind::string) {
        if (reader.over_text()) reader.fail("expected value");
        reader.fail_type(token, "string or map");
    }
    // Filled during the search, so it holds all the names by the time the failure below is
    // reached.
    std::vector<std::string_view> known;
    for (std::size_t i = 0; i < count; ++i) {
        if (name_of(i) == name) return i;
        known.push_back(name_of(i));
    }
    reader.fail_unknown("variant", name, known);
}

void read_no_content(Reader& reader) {
    Token content = reader.next();
    if (content.kind != Token::Kind::null) reader.fail_type(content, "unit");
}

void leave_variant(Reader& reader) {
    std::string_view key;
    // Asking for a member is also what leaves the object after its single key, so the call is
    // needed even when nothing follows.
    if (reader.member(key)) reader.fail("expected value");
}

} // namespace

// Accepts both "a" and {"a": null} and returns the position in `names`.
std::size_t read_enum(Reader& reader, std::span<const std::string_view> names) {
    bool in_object = false;
    std::size_t index = read_variant_name(
        reader, names.size(), [&](std::size_t i) { return names[i]; }, in_object);
    if (in_object) {
        read_no_content(reader);
        leave_variant(reader);
    }
    return index;
}

// A variant without a `read` function has no content and is taken like a plain enum name. One with
// content must come as {"name": content}; its bare name is refused.
std::size_t read_choice(Reader& reader, std::span<const Variant> variants, void* choice) {
    bool in_object = false;
    std::size_t index = read_variant_name(
        reader, variants.size(), [&](std::size_t i) { return variants[i].name; }, in_object);
    const Variant& variant = variants[index];
    if (!in_object) {
        if (variant.read != nullptr) reader.fail("invalid type: unit variant, expected newtype variant");
        return index;
    }
    if (variant.read != nullptr)
        variant.read(reader, choice);
    else
        read_no_content(reader);
    leave_variant(reader);
    return index;
}

void write_choice(Writer& writer, const Variant& variant, const void* choice) {
    if (variant.write == nullptr) return writer.string(variant.name);
    writer.begin_object();
    writer.key(variant.name);
    variant.write(writer, choice);
    writer.end_object();
}

std::size_t read_tag(Reader& reader, Tagged tagged, std::span<const std::string_view> names, bool& in_array) {
    Token token = reader.next();
    in_array = token.kind == Token::Kind::array;
    std::string name;
    // Stays 1 for an array, where the tag can stand only in first place, so that the two checks of
    // the count pass; for an object look_ahead sets it.
    int count = 1;
    if (in_array) {
        if (!reader.element()) reader.fail("missing field `" + std::string(tagged.tag) + "`");
        const Token variant = reader.next();
        if (variant.kind != Token::Kind::string) reader.fail_type(variant, "variant identifier");
        name = variant.text;
    } else {
        if (token.kind != Token::Kind::object) {
            reader.fail_type(token, "internally tagged enum " + std::string(tagged.name));
        }
        name = reader.look_ahead(tagged.tag, count);
    }
    if (count == 0) reader.fail("missing field `" + std::string(tagged.tag) + "`");
    if (count > 1) reader.fail("duplicate field `" + std::string(tagged.tag) + "`");
    for (std::size_t i = 0; i < names.size(); ++i) {
        if (names[i] == name) return i;
    }
    reader.fail_unknown("variant", name, {names.begin(), names.end()});
}

// Plain values ----------------------------------------------------------------------------------------------

std::uint64_t read_natural(Reader& reader, std::uint64_t largest, std::string_view expected) {
    Token token = reader.next();
    // With a largest of 255, both 300 and -1 end in fail_value, while 1.5 or a string ends in
    // fail_type.
    if (token.kind == Token::Kind::natural && token.natural <= largest) return token.natural;
    if (token.kind == Token::Kind::natural || token.kind == Token::Kind::negative)
        reader.fail_value(token, expected);
    reader.fail_type(token, expected);
}

std::int64_t read_integer(Reader& reader, std::int64_t smallest, std::int64_t largest,
                          std::string_view expected) {
    Token token = reader.next();
    if (token.kind == Token::Kind::natural) {
        // `largest` must not be negative: the cast would turn it into a huge number and let
        // naturals through. Negative tokens are compared with `smallest` alone.
        if (token.natural <= static_cast<std::uint64_t>(largest))
            return static_cast<std::int64_t>(token.natural);
        reader.fail_value(token, expected);
    }
    if (token.kind != Token::Kind::negative) reader.fail_type(token, expected);
    if (token.negative < smallest) reader.fail_value(token, expected);
    return token.negative;
}

void read_digits(Reader& reader, Digits& digits) {
    const Token token = reader.next();
    const bool is_number = token.kind == Token::Kind::natural || token.kind == Token::Kind::floating;
    // Token text holds digits only for an integer read from text, so a floating token passes only
    // if it carries them. Numbers from a parsed value have none and are refused.
    if (!is_number || token.text.empty() || token.text.front() == '-') reader.fail_type(token, "u128");
    digits.text = token.text;
}

void read_value(Reader& reader, Value& value) {
    Token token = reader.next();
    switch (token.kind) {
    case Token::Kind::null: value = nullptr; return;
    case Token::Kind::boolean: value = token.boolean; return;
    case Token::Kind::natural: value = token.natural; return;
    case Token::Kind::negative: value = token.negative; return;
    case Token::Kind::floating: value = token.floating; return;
    case Token::Kind::string: value = token.text; return;
    case Token::Kind::array: {
        Array array;
        while (reader.element()) read_value(reader, array.emplace_back());
        // Assigned only when complete, so a failure inside an element leaves `value` as it was.
        value = std::move(array);
        return;
    }
    case Token::Kind::object: {
        Object object;
        std::string_view key;
        while (reader.member(key)) read_value(reader, object[std::string(key)]);
        value = std::move(object);
        return;
    }
    }
}

void write_value(Writer& writer, const Value& value) {
    std::visit(
        [&](const auto& held) {
            using Kind = std::remove_cvref_t<decltype(held)>;
            // Null has no `write` call of its own; every other type that a Value can hold needs a
            // `write` accepting it, or this does not compile.
            if constexpr (std::is_same_v<Kind, std::nullptr_t>)
                writer.null();
            else
                write(writer, held);
        },
        value.held());
}

void read_path(Reader& reader, std::filesystem::path& path) {
    std::string text;
    read(reader, text);
    path = text;
}

void write_path(Writer& writer, const std::filesystem::path& path) {
    // File names may hold arbitrary bytes on POSIX systems, so the check comes before the text
    // reaches the writer.
    if (!is_valid_utf8(path.native())) throw Error("path contains invalid UTF-8 characters");
    writer.string(path.native());
}

} // namespace json
