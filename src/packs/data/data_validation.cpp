/*
 * Turns the bytes of a file into the form in which a pack stores them, or refuses them. The path's
 * category decides whether the content matters; if not, the bytes pass through untouched. JSON is
 * parsed, stripped of physics settings, searched for secret keys, checked against its format and
 * written anew with indentation. TOML is only searched, and options.txt loses its lines about the
 * last server. An excluded path throws at the very start, when its category is asked for.
 */
#include "packs/data/data_validation.h"

#include "core/json/records.h"
#include "core/json/toml.h"
#include "core/text/text.h"
#include "packs/data/data_paths.h"

#include <algorithm>

namespace packs {
namespace {

constexpr std::uint64_t largest_settings = 1 << 20;

bool is_first_version(const json::Value& document) {
    const std::uint64_t* version = document.find<std::uint64_t>("version");
    return version && *version == 1;
}

bool is_collection(const json::Value& document, std::string_view key, std::size_t most_items) {
    const json::Array* items = document.find<json::Array>(key);
    return is_first_version(document) && items && items->size() <= most_items;
}

void remove_physics_settings(json::Value& document) {
    // Tested first, as the next line relies on the member being there and being an object.
    if (!document.find<json::Object>("settings")) return;
    std::erase_if(*document["settings"].get<json::Object>(),
                  [](const auto& setting) { return stays_with_installation(setting.first); });
}

// The size is that of the text as it came in, not of the document as it will be written. Core
// preferences have no format to meet here, and a HUD profile may lack its version, but 3 or more
// is refused.
void check_format(std::string_view path, const json::Value& document, std::size_t size) {
    const std::string category = classify_pack_data_path(path);
    if (category == "hud") {
        if (size > 256 << 10) throw Error("HUD-Profil überschreitet 256 KiB");
        if (const auto* version = document.find<std::uint64_t>("version"); version && *version > 2)
            throw Error("Neuere HUD-Version wird nicht unterstützt");
        if (!document.find<json::Object>("hudModules")) throw Error("HUD-Profil ohne Module");
    } else if (category == "core" && path.find("/profiles/") != std::string_view::npos) {
        if (document.text_at("format") != "torvane-core-profile" || !is_first_version(document) ||
            !document.find<json::Object>("settings")) {
            throw Error("Core-Profilformat wird nicht unterstützt");
        }
    } else if (category == "outfits") {
        if (!is_collection(document, "outfits", cosmetics::most_outfits) ||
            size > cosmetics::largest_outfits_file)
            throw Error("Outfitformat oder Limit nicht unterstützt");
    } else if (category == "waypoints") {
        if (!is_collection(document, "waypoints", most_waypoints) || size > 256 << 10)
            throw Error("Wegpunktformat oder Limit nicht unterstützt");
    }
}

/// The blanks that the value gets when it is written indented, at least.
std::uint64_t indentation_of(const json::Value& value, std::uint64_t depth = 0) {
    // Two blanks for each level. In {"a":[1,2]} the list lies at depth 1 and its numbers at depth
    // 2, which makes 2 + 4 + 4 = 10; the blanks before closing brackets aren't counted.
    std::uint64_t blanks = 2 * depth;
    if (const json::Array* items = value.get<json::Array>()) {
        for (const json::Value& item : *items) blanks += indentation_of(item, depth + 1);
    } else if (const json::Object* members = value.get<json::Object>()) {
        for (const auto& [key, inner] : *members) blanks += indentation_of(inner, depth + 1);
    }
    return blanks;
}

void check_settings_size(std::uint64_t size) {
    if (size > largest_settings) throw Error("Konfiguration größer als 1 MiB");
}

std::string normalised_json(std::string_view path, std::string_view text) {
    json::Value document = parse_data_json(text);
    if (!document.get<json::Object>()) throw Error("JSON-Objekt erwartet");
    // Must come before the search for sensitive keys: "physics" is one of its words, so a document
    // with such settings would be refused instead of freed of them. A physics key outside the
    // top-level "settings" is still refused.
    remove_physics_settings(document);
    reject_sensitive_json_keys(document);
    check_format(path, document, text.size());
    // A long list, nested deeply, would grow a hundredfold.
    check_settings_size(indentation_of(document));
    return json::write_pretty_json(document);
}

// A word counts anywhere in the key and in any case, so "accountName" and "Tokenizer" are refused
// as well.
bool is_sensitive(std::string_view key) {
    constexpr std::string_view words[] = {
        "token",      "password", "secret", "credential", "entitlement",   "account", "sessionid",
        "session_id", "jwt",      "apikey", "api_key",    "authorization", "cookie",  "physics"};
    const std::string lower = to_lower(key);
    return std::ranges::any_of(words, [&](std::string_view word) { return lower.find(word) != lower.npos; });
}

} // namespace

bool needs_content_validation(std::string_view path, std::uint64_t size) {
    const std::string category = classify_pack_data_path(path);
    if (size > largest_file) throw Error("Datei zu groß");
    // Files of category "configs" aren't in this list, so the settings of other mods are neither
    // opened nor held to 1 MiB.
    if (!is_one_of(category, "hud", "core", "tools", "waypoints", "outfits", "options")) return false;
    check_settings_size(size);
    return true;
}

std::string validate_pack_data_file(std::string_view path, std::string bytes) {
    if (!needs_content_validation(path, bytes.size())) return bytes;
    if (path.ends_with(".json")) return normalised_json(path, bytes);
    ensure_utf8(bytes);
    // options.txt is what ends in neither .json nor .toml here.
    if (!path.ends_with(".toml")) return remove_last_server_lines(bytes);
    // Parsed only to look at the keys. The bytes go back as they came, with their comments and
    // layout.
    reject_sensitive_json_keys(json::parse_toml(bytes));
    return bytes;
}

std::string stored_form_of(std::string_view path, std::string bytes) {
    // The second pass measures the indented text. A HUD profile of 200 KiB that grows to 300 KiB
    // passes the first time and fails the second, as its limit is 256 KiB.
    return validate_pack_data_file(path, validate_pack_data_file(path, std::move(bytes)));
}

bool stays_with_installation(std::string_view setting) {
    return setting.starts_with("physics.") || setting.starts_with("keys.key.torvane_physics.") ||
           setting.starts_with("keys.modifier.key.torvane_physics.");
}

// Looks at keys only: a text value that contains such a word passes.
void reject_sensitive_json_keys(const json::Value& value) {
    if (const json::Array* items = value.get<json::Array>()) {
        for (const json::Value& item : *items) reject_sensitive_json_keys(item);
    } else if (const json::Object* members = value.get<json::Object>()) {
        for (const auto& [key, inner] : *members) {
            if (is_sensitive(key)) throw Error("Nicht übertragbares Feld: " + key);
            reject_sensitive_json_keys(inner);
        }
    }
}

std::string remove_last_server_lines(std::string_view text) {
    std::string kept;
    for (const std::string_view line : split_lines(text)) {
        if (!line.starts_with("lastServer:")) kept.append(line).push_back('\n');
    }
    return kept;
}

json::Value parse_data_json(std::string_view text) {
    return with_prefix("Ungültiges JSON: ", [&] { return json::parse(text); });
}

void ensure_utf8(std::string_view bytes) {
    if (is_valid_utf8(bytes)) return;
    // Repairing the text changes it first where it stops being valid, so the first difference is
    // the index: 2 for "ab" followed by a byte FF. The repaired copy is gone after this statement;
    // only the position in the original is used.
    const auto index =
        std::ranges::mismatch(bytes, std::string_view(to_valid_utf8(bytes))).in1 - bytes.begin();
    throw Error("invalid utf-8 sequence from index " + std::to_string(index));
}

} // namespace packs
