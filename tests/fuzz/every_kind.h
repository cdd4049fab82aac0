// A record with a member of every kind and every mark that the record engine knows.
#pragma once

#include "core/json/records.h"

namespace fuzz {

enum class Colour { red, green };

struct Point {
    // Two narrow types, one signed: x holds -128 to 127 and y 0 to 65535, so 200 fits y but not x.
    std::int8_t x = 0;
    std::uint16_t y = 0;
};

struct Label {
    std::string text;
};

using Shape = std::variant<Point, Label>;

struct Icon {
    // Tells whether custom below has a meaning: its description ties that member to "custom" and
    // none to "plain".
    enum class Kind { plain, custom } kind = Kind::plain;
    Point custom;
};

// A new member needs a line in the description below too. The round trip compares written JSON, so
// a member that is not described would be lost without any test noticing.
struct EveryKind {
    std::string name;
    bool flag = false;
    std::int64_t whole = 0;
    double real = 0;
    json::Digits digits;
    std::filesystem::path path;
    std::optional<Colour> colour;
    Icon icon;
    std::vector<Shape> shapes;
    std::map<std::string, json::OrUnknown<Point>> points;
    json::Value anything;
    json::Object others;
};

} // namespace fuzz

template <>
struct json::Describe<fuzz::Colour> {
    // In the order of the enumerators: red, then green.
    static constexpr std::string_view names[] = {"red", "green"};
};

template <>
struct json::Describe<fuzz::Point> {
    static constexpr Field fields[] = {field<&fuzz::Point::x>(), field<&fuzz::Point::y>().optional()};
    static constexpr Info info = Info{"Point", fields}.strict();
};

template <>
struct json::Describe<fuzz::Label> {
    static constexpr Field fields[] = {field<&fuzz::Label::text>()};
    static constexpr Info info = Info{"Label", fields}.only_as_object();
};

template <>
struct json::Describe<fuzz::Shape> {
    static constexpr Tagged tagged{"Shape", "kind"};
    // In the order of the alternatives of Shape: Point is "point", Label is "label". Whoever
    // reorders one must reorder the other.
    static constexpr std::string_view names[] = {"point", "label"};
};

template <>
struct json::Describe<fuzz::Icon> {
    static constexpr auto chosen = &fuzz::Icon::kind;
    static constexpr Variant variants[] = {variant("plain"), variant<&fuzz::Icon::custom>("custom")};
};

template <>
struct json::Describe<fuzz::EveryKind> {
    using R = fuzz::EveryKind;
    // name is the one field with neither a default nor a mark for being empty, so the smallest
    // samples still carry it. The last line gathers members that no other line names.
    static constexpr Field fields[] = {
        field<&R::name>().also("title"),
        field<&R::flag>().defaulted().null_as_default(),
        field<&R::whole>().defaulted(),
        field<&R::real>().defaulted(),
        field<&R::digits>().defaulted(),
        field<&R::path>().defaulted(),
        field<&R::colour>().left_out_when_empty(),
        field<&R::icon>().defaulted(),
        field<&R::shapes>().defaulted(),
        field<&R::points>().defaulted(),
        field<&R::anything>().defaulted(),
        remainder<&R::others>(),
    };
    static constexpr Info info{"EveryKind", fields};
};
