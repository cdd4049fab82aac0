/*
 * Brings a pack's file together with the one that a profile already has. Options are merged line
 * by line under their keys; JSON is merged by identity for outfits and waypoints and member by
 * member otherwise, and the result passes validation again. Two more functions serve files that
 * aren't merged: one carries the installation's own settings over into a placed file, the other
 * tells whether two files differ in more than their layout.
 */
#include "packs/data/merge.h"

#include "core/json/records.h"
#include "core/text/text.h"
#include "packs/data/data_paths.h"
#include "packs/data/data_validation.h"

namespace packs {
namespace {

template <class Body>
void for_each_option(std::string_view text, Body body) {
    ensure_utf8(text);
    for (const std::string_view line : split_lines(text)) {
        // Only the first colon divides, so "a:b:c" has the key "a" and the value "b:c". Lines
        // without a colon are passed over.
        if (const std::size_t colon = line.find(':'); colon != line.npos)
            body(line.substr(0, colon), line.substr(colon + 1));
    }
}

/// Of a repeated key the last value.
std::map<std::string_view, std::string_view> options_in(std::string_view text) {
    // Keys and values are views into the text, which must outlive the map.
    std::map<std::string_view, std::string_view> options;
    for_each_option(text, [&](std::string_view key, std::string_view value) { options[key] = value; });
    return options;
}

/// Keys were numbers up to 1.12, and languages had capitals up to 1.10. What is in the other form makes the
/// game reset more than this option.
bool is_of_other_form(std::string_view key, std::string_view own, std::string_view incoming) {
    // True for "17" and "-100", false for "key.keyboard.w" and for an empty text.
    const auto is_number = [](std::string_view text) { return text.find_first_of("-0123456789") == 0; };
    const auto has_capitals = [](std::string_view text) { return to_lower_ascii(text) != text; };
    if (key.starts_with("key_")) return is_number(own) != is_number(incoming);
    return key == "lang" && has_capitals(own) != has_capitals(incoming);
}

const json::Array& list_in(const json::Value& document, std::string_view key, const char* when_none) {
    const json::Array* list = document.find<json::Array>(key);
    if (!list) throw Error(when_none);
    return *list;
}

json::Value member_or_null(const json::Value& item, std::string_view key) {
    const json::Value* member = item.find(key);
    return member ? *member : json::Value();
}

void merge_lists(json::Value& current, const json::Value& incoming, std::string_view list_key,
                 std::size_t limit, const std::vector<std::string_view>& identity) {
    // A copy, so the document is unchanged if the merge fails.
    json::Array items = list_in(current, list_key, "Ungültige bestehende Sammlung");
    for (const json::Value& item : list_in(incoming, list_key, "Ungültige Sammlung")) {
        // The search covers items added in earlier rounds too, so of two incoming ones with the
        // same identity the later replaces the earlier. A missing member counts as null: two
        // outfits without a name are the same.
        const auto same = std::ranges::find_if(items, [&](const json::Value& other) {
            return std::ranges::all_of(identity, [&](std::string_view key) {
                return member_or_null(item, key) == member_or_null(other, key);
            });
        });
        if (same != items.end())
            *same = item;
        else
            items.push_back(item);
        // Ends the search early, as each further item would be compared with the whole list. The
        // test after the loop is still needed for an existing list that is too long when nothing
        // comes in.
        if (items.size() > limit) break;
    }
    if (items.size() > limit)
        throw Error("Zusammenführen überschreitet das Limit von " + std::to_string(limit));
    current[list_key] = std::move(items);
}

/// False, with nothing changed, unless both are objects.
bool merge_objects(json::Value& current, const json::Value& incoming) {
    if (!current.get<json::Object>() || !incoming.get<json::Object>()) return false;
    for (const auto& [key, value] : *incoming.get<json::Object>()) {
        // A missing key appears as null here, so the inner merge declines and the whole value is
        // set. {"a":{"x":1,"y":2}} with {"a":{"x":3}} gives x 3 and y 2, but lists are replaced
        // whole: [1,2] with [3] gives [3].
        if (!merge_objects(current[key], value)) current[key] = value;
    }
    return true;
}

} // namespace

// Incoming values win, except for four keys that stay the profile's own. Between different game
// versions only options that the profile already has, in the same form, are taken: an incoming
// "17" doesn't replace "key.keyboard.w". The result is sorted by key, and lines without a colon
// are lost.
std::string merge_options(std::string_view current, std::string_view incoming, bool same_game_version) {
    std::map<std::string_view, std::string_view> options = options_in(current);
    for_each_option(incoming, [&](std::string_view key, std::string_view value) {
        if (is_one_of(key, "version", "lastServer", "resourcePacks", "incompatibleResourcePacks")) return;
        const auto own = options.find(key);
        if (same_game_version || (own != options.end() && !is_of_other_form(key, own->second, value)))
            options[key] = value;
    });
    std::string merged;
    for (const auto& [key, value] : options) merged.append(key).append(":").append(value).append("\n");
    return merged;
}

std::string merge_json(std::string_view path, std::string_view current, std::string_view incoming) {
    json::Value merged = parse_data_json(current);
    const json::Value added = parse_data_json(incoming);
    if (path.ends_with("cosmetic-outfits.json"))
        merge_lists(merged, added, "outfits", cosmetics::most_outfits, {"name"});
    else if (path.ends_with("waypoints.json"))
        merge_lists(merged, added, "waypoints", most_waypoints, {"name", "world", "dimension"});
    else
        merge_objects(merged, added);
    // The merged document can break limits that each half kept. For files whose content is
    // checked, this also drops the profile's physics settings and refuses secret keys from either
    // side.
    return validate_pack_data_file(path, json::write_pretty_json(merged));
}

// The placed text must be valid JSON, while an unreadable current one just has nothing to carry
// over, and the placed text is returned unchanged. If there are settings, the document is written
// anew even when none of them belongs to the installation.
std::string with_settings_of_installation(std::string_view current, std::string_view placed) {
    json::Value document = json::parse(placed), there;
    pass_over_errors([&] { there = json::parse(current); });
    const json::Object* settings = there.find<json::Object>("settings");
    if (!settings) return std::string(placed);
    for (const auto& [key, value] : *settings) {
        if (stays_with_installation(key)) document["settings"][key] = value;
    }
    return json::write_pretty_json(document);
}

// Different bytes can still say the same: options in another order, or JSON with other blanks. The
// keys to pass over matter for options.txt only. Any other kind of file must match byte for byte.
bool says_the_same(std::string_view path, std::string_view left, std::string_view right,
                   const std::set<std::string_view>& passed_over) {
    if (left == right) return true;
    const auto compared = [&](std::string_view text) {
        auto options = options_in(text);
        std::erase_if(options, [&](const auto& option) { return passed_over.contains(option.first); });
        return options;
    };
    try {
        if (path == "options.txt") return compared(left) == compared(right);
        return path.ends_with(".json") && json::parse(left) == json::parse(right);
    } catch (const Error&) {
        // A text that can't be read can't be shown to be equal, so it counts as different.
        return false;
    }
}

} // namespace packs
