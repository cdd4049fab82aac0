// A JSON document in memory, for what is looked into, merged or passed on before a record reads it.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <map>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

namespace json {

class Value;
using Array = std::vector<Value>;
/// Each key once, in ascending order of its bytes.
using Object = std::map<std::string, Value, std::less<>>;

class Value {
public:
    /// An integer is unsigned from 0 up and signed below; a number with a point or an exponent is a double.
    using Held =
        std::variant<std::nullptr_t, bool, std::uint64_t, std::int64_t, double, std::string, Array, Object>;

    Value(std::nullptr_t = nullptr) {}
    Value(std::string text) : held_(std::move(text)) {}
    Value(std::string_view text) : held_(std::string(text)) {}
    Value(const char* text) : held_(std::string(text)) {}
    Value(Array array) : held_(std::move(array)) {}
    Value(Object object) : held_(std::move(object)) {}
    template <class Number>
    requires std::is_arithmetic_v<Number> Value(Number number) : held_(hold(number)) {}

    const Held& held() const { return held_; }
    bool is_null() const { return std::holds_alternative<std::nullptr_t>(held_); }

    /// What the value holds when it is of this kind, else nullptr.
    /// A kind is bool, std::uint64_t, std::string, Array, ...
    template <class Kind>
    const Kind* get() const {
        return std::get_if<Kind>(&held_);
    }
    template <class Kind>
    Kind* get() {
        return std::get_if<Kind>(&held_);
    }

    /// The member under this key, or under these keys one inside the other; nullptr when there is none.
    const Value* find(std::string_view key) const;
    const Value* find(std::initializer_list<std::string_view> path) const;
    /// What it holds when it is there and of this kind, else nullptr.
    template <class Kind>
    const Kind* find(std::string_view key) const {
        return find<Kind>({key});
    }
    template <class Kind>
    const Kind* find(std::initializer_list<std::string_view> path) const {
        const Value* value = find(path);
        return value == nullptr ? nullptr : value->get<Kind>();
    }

    /// The text under this key or path; empty when there is none or it is no text.
    std::string text_at(std::string_view key) const { return text_at({key}); }
    std::string text_at(std::initializer_list<std::string_view> path) const;

    /// The member under this key; it is made when it is absent, and so is the object around it.
    Value& operator[](std::string_view key);

    bool operator==(const Value&) const = default;

private:
    template <class Number>
    static Held hold(Number number) {
        if constexpr (std::is_same_v<Number, bool> || std::is_floating_point_v<Number>)
            return number;
        else if (number < 0)
            return static_cast<std::int64_t>(number);
        else
            return static_cast<std::uint64_t>(number);
    }

    Held held_;
};

} // namespace json
