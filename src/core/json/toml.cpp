/*
 * Parses a TOML text with toml++ and copies the resulting tree, node by node, into a Value. Dots
 * are counted before the library sees the text and nesting is checked during the copy; both limits
 * end in the same Error.
 */
#include "core/json/toml.h"

#include "core/error.h"

#include <toml++/toml.h>

#include <algorithm>

namespace json {
namespace {

constexpr int deepest = 128;
/// Each dot of a key opens a table, and the library follows them until the stack is full.
constexpr std::ptrdiff_t most_dots = 10'000;

[[noreturn]] void too_deep() { throw Error("TOML parse error: recursion limit exceeded"); }

Value value_of(const toml::node& node, int depth) {
    // The root table has depth 0, so a node 128 levels down still passes and one at 129 throws,
    // plain values included.
    if (depth > deepest) too_deep();
    if (const toml::table* table = node.as_table()) {
        Object object;
        for (const auto& [key, member] : *table) object.emplace(key.str(), value_of(member, depth + 1));
        return object;
    }
    if (const toml::array* items = node.as_array()) {
        Array array;
        for (const toml::node& item : *items) array.push_back(value_of(item, depth + 1));
        return array;
    }
    if (const auto* text = node.as_string()) return text->get();
    // The integer arrives signed; Value's constructor stores 5 as std::uint64_t and -5 as
    // std::int64_t.
    if (const auto* integer = node.as_integer()) return integer->get();
    if (const auto* number = node.as_floating_point()) return number->get();
    if (const auto* truth = node.as_boolean()) return truth->get();
    return nullptr;
}

} // namespace

Value parse_toml(std::string_view text) {
    if (std::ranges::count(text, '.') > most_dots) too_deep();
    try {
        return value_of(toml::parse(text), 0);
    } catch (const toml::parse_error& error) {
        throw Error("TOML parse error at line " + std::to_string(error.source().begin.line) + ", column " +
                    std::to_string(error.source().begin.column) + ": " + std::string(error.description()));
    }
}

} // namespace json
