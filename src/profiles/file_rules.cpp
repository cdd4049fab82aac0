/*
 * Decides from names and paths, without touching the disk, what must stay out of an export or an
 * import. A path is lowered once and split, then tested in turn for unsafe form, secret
 * components, top folder and extension; the first hit gives the reason. The export rule is the
 * import rule plus the names that are for the user alone. Functions that end in when_lower expect
 * a name that is already in lower case.
 */
#include "profiles/file_rules.h"

#include "core/files/names.h"
#include "core/text/text.h"

namespace {

/// Empty when the only dot is the name's first character.
std::string_view extension_of(std::string_view name) {
    // "a.tar.gz" gives "gz", and ".env" gives nothing.
    const std::size_t dot = name.rfind('.');
    return dot == std::string_view::npos || dot == 0 ? std::string_view() : name.substr(dot + 1);
}

bool is_secret_when_lower(std::string_view name) {
    // The game's arguments hold the token that it is started with.
    return name.starts_with(".torvane-pack") || name.starts_with(argument_file_prefix) ||
           is_one_of(name, ".env", "auth.json", "tokens.json", "session.lock", "accounts.json",
                     "usercache.json", "credentials.json", "launcher_accounts.json",
                     "launcher_profiles.json");
}

// The words match anywhere in the name, so "tokenizer.json" is caught too.
bool has_secret_word_when_lower(std::string_view name) {
    for (std::string_view word : {"token", "credential", "session", "secret"}) {
        if (name.find(word) != std::string_view::npos) return true;
    }
    return false;
}

} // namespace

bool is_for_the_user_alone(std::string_view name) {
    const std::string lower = to_lower_ascii(name);
    // "core.4711" or "core.java.4711"; "core.json" is a mod's.
    const bool is_core = lower.starts_with("core.") && parse_number(extension_of(lower));
    return lower == "command_history.txt" || lower.ends_with("accounts.json") || is_core ||
           (lower.starts_with("hs_err_pid") && lower.ends_with(".log")) ||
           (lower.starts_with("java_pid") && lower.ends_with(".hprof"));
}

bool is_secret_file_name(std::string_view name) {
    return is_secret_when_lower(to_lower_ascii(name)) || is_for_the_user_alone(name);
}

bool has_secret_word(std::string_view name) { return has_secret_word_when_lower(to_lower_ascii(name)); }

std::optional<std::string_view> export_exclusion_reason(std::string_view path) {
    if (const auto reason = import_exclusion_reason(path)) return reason;
    // Without a "/" rfind gives npos, and npos + 1 is 0, so the whole path is taken as the name.
    if (is_for_the_user_alone(path.substr(path.rfind('/') + 1))) return secrets_stay_here;
    return std::nullopt;
}

std::optional<std::string_view> import_exclusion_reason(std::string_view path) {
    if (!is_safe_relative_path(path)) return unsafe_relative_path;
    // The components are views into this string, so it must outlive them.
    const std::string lower = to_lower_ascii(path);
    const std::vector<std::string_view> components = split(lower, '/');
    for (std::string_view component : components) {
        if (is_secret_when_lower(component) || has_secret_word_when_lower(component)) {
            return secrets_stay_here;
        }
    }
    // The first component alone decides: "logs/a.txt" is refused, "config/logs/a.txt" isn't.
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
    // "mods/old/a.jar" passes; "a.jar" in the root is its own top component and is refused.
    if (extension == "jar" && top != "mods") return "JAR-Dateien nur im Mods-Ordner";
    return std::nullopt;
}
