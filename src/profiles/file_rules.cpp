#include "profiles/file_rules.h"

#include "core/error.h"
#include "core/text/text.h"

#include <algorithm>

namespace {

constexpr std::string_view unsafe_path = "Unsicherer relativer Pfad";
constexpr std::size_t longest_path = 240;

template <class... Names>
bool is_one_of(std::string_view name, Names... names) {
    return ((name == names) || ...);
}

/// Names that stand for devices on some systems, whatever follows the first dot.
bool is_device_name(std::string_view component) {
    component = component.substr(0, component.find('.'));
    if (component.size() != 3 && component.size() != 4) return false;
    const std::string name = to_lower_ascii(component);
    if (is_one_of(name, "con", "prn", "aux", "nul")) return true;
    return (name.starts_with("com") || name.starts_with("lpt")) && name[3] >= '1' && name[3] <= '9';
}

bool is_safe_component(std::string_view component) {
    return !component.empty() && component != "." && component != ".." && component.back() != ' ' &&
           component.back() != '.' && !has_control_character(component) && !is_device_name(component);
}

/// Empty when the only dot is the name's first character.
std::string_view extension_of(std::string_view name) {
    const std::size_t dot = name.rfind('.');
    return dot == std::string_view::npos || dot == 0 ? std::string_view() : name.substr(dot + 1);
}

bool is_secret_when_lower(std::string_view name) {
    // The game's arguments hold the token that it is started with.
    return name.starts_with(".torvane-pack") || name.starts_with(".torvane-launch-args") ||
           is_one_of(name, ".env", "auth.json", "tokens.json", "session.lock", "accounts.json",
                     "usercache.json", "credentials.json", "launcher_accounts.json",
                     "launcher_profiles.json");
}

bool has_secret_word_when_lower(std::string_view name) {
    for (std::string_view word : {"token", "credential", "session", "secret"}) {
        if (name.find(word) != std::string_view::npos) return true;
    }
    return false;
}

} // namespace

void check_file_name(std::string_view name) {
    const bool names_folder = !name.empty() && name.find_first_not_of(". ") == std::string_view::npos;
    if (names_folder || name.find_first_of(std::string_view("/\\:\0", 4)) != std::string_view::npos ||
        name.find("..") != std::string_view::npos) {
        throw Error("Ungültiger Dateiname.");
    }
}

bool is_safe_relative_path(std::string_view path) {
    if (path.empty() || path.size() > longest_path || !is_valid_utf8(path)) return false;
    if (path.find_first_of(":\\") != std::string_view::npos) return false;
    const std::vector<std::string_view> components = split(path, '/');
    return std::all_of(components.begin(), components.end(), is_safe_component);
}

void validate_relative_path(std::string_view path) {
    if (!is_safe_relative_path(path)) throw Error(std::string(unsafe_path));
}

bool is_secret_file_name(std::string_view name) { return is_secret_when_lower(to_lower_ascii(name)); }
bool has_secret_word(std::string_view name) { return has_secret_word_when_lower(to_lower_ascii(name)); }

std::optional<std::string_view> export_exclusion_reason(std::string_view path) {
    if (!is_safe_relative_path(path)) return unsafe_path;
    const std::string lower = to_lower_ascii(path);
    const std::vector<std::string_view> components = split(lower, '/');
    for (std::string_view component : components) {
        if (is_secret_when_lower(component) || has_secret_word_when_lower(component)) {
            return "Sitzungs- oder Zugangsdaten werden nicht übertragen";
        }
    }
    const std::string_view top = components.front();
    if (is_one_of(top, "logs", "assets", "natives", "runtime", "versions", "webcache", "libraries",
                  "crash-reports")) {
        return "Laufzeit-, Cache- oder Protokolldaten";
    }
    const std::string_view extension = extension_of(components.back());
    if (is_one_of(extension, "exe", "dll", "bat", "cmd", "ps1", "com", "msi", "lnk", "key", "pem", "pfx",
                  "sh")) {
        return "Ausführbare Datei oder privater Schlüssel";
    }
    if (extension == "jar" && top != "mods") return "JAR-Dateien nur im Mods-Ordner";
    return std::nullopt;
}
