/*
 * Decides whether a pack manifest may be installed, without fetching or writing anything itself.
 * check_server_pack_manifest() starts with the identity check and then puts each file through
 * fault_of(), which combines the rules for target path, checksum, size and download address. The
 * first bad file ends the check with an error naming the step, the file and the reason. The path
 * rules are applied again when a target is resolved on disk, where links are looked for as well.
 * The allowed download hosts come from the services configuration.
 */
#include "servers/pack/server_pack_checks.h"

#include "bridge/launch_mods.h"
#include "core/error.h"
#include "core/files/names.h"
#include "core/http/address.h"
#include "core/services.h"
#include "core/text/identifier.h"
#include "core/text/text.h"
#include "profiles/profile.h"

namespace fs = std::filesystem;

namespace servers {
namespace {

constexpr std::size_t most_pack_files = 16384;

const json::Value& server_pack_services() { return services_section("serverPacks"); }

bool is_hexadecimal(std::string_view text) {
    return text.find_first_not_of("0123456789abcdefABCDEF") == text.npos;
}

/// Without a host when it is no address.
http::Address address_of(const std::string& url) {
    // A parse error is swallowed and leaves the default address, so callers judge a malformed URL
    // by its empty host instead of catching.
    http::Address address;
    pass_over_errors([&] { address = http::Address::parse(url); });
    return address;
}

/// Empty when nothing is wrong with it.
std::string fault_of(const PackFile& file, const std::string& target) {
    // The order matters to the message only: the first rule that is broken gives the text, and
    // later ones go unmentioned.
    if (!is_allowed_pack_path(target)) return "Zielpfad wird vom Datei-Installer abgelehnt: " + target;
    if (!is_verifiable_checksum(file.hash)) {
        return "Ungültige Prüfsumme. Benötigt: SHA-1 (40), SHA-256 (64) oder SHA-512 (128 Hex-Zeichen). "
               "Erhalten: " +
               std::to_string(file.hash.size()) +
               " Zeichen; gültiges Hex: " + (is_hexadecimal(file.hash) ? "true." : "false.");
    }
    // A size of 0 means unknown and passes here, so for such a file this limit says nothing about
    // the real download.
    if (file.size > largest_pack_file) {
        return "Dateigröße " + std::to_string(file.size) + " Bytes überschreitet die erlaubten " +
               std::to_string(largest_pack_file) + " Bytes.";
    }
    if (!is_allowed_download_url(file.url)) {
        const std::string host = address_of(file.url).host;
        return "Downloadadresse ist nicht freigegeben. Host: " +
               (host.empty() ? "ungültige Adresse" : to_valid_utf8(host)) +
               ". Benötigt: HTTPS auf einem freigegebenen Pack-/Mod-Host.";
    }
    return {};
}

/// Its first 180 characters that aren't control characters.
std::string shown(std::string_view target) {
    std::string text;
    // Control characters are dropped without being counted, so a target with line breaks in it
    // can't add lines to the error text that it is put into.
    for (int count = 0; count < 180 && !target.empty();) {
        const std::string_view character = first_characters(target, 1);
        target.remove_prefix(character.size());
        if (has_control_character(character)) continue;
        text += character;
        ++count;
    }
    return text;
}

} // namespace

void check_manifest_identity(const Manifest& manifest, std::string_view address, std::uint16_t port) {
    const bool is_named_well =
        is_plain_identifier(manifest.serverId) && is_plain_identifier(manifest.projectId) &&
        is_plain_identifier(manifest.revision) && is_plain_identifier(manifest.clientPackId);
    // The address may differ in ASCII case, the port may not. Port 0 is refused even when both
    // sides have it.
    const bool is_for_server =
        equal_ignoring_ascii_case(manifest.address, address) && port != 0 && manifest.port == port;
    // The loader must be one that the launcher knows. Its version may be empty, as it is for a
    // world whose modpack names none; the game's version may not.
    const bool names_game = loader_named(manifest.loader) && !manifest.minecraftVersion.empty() &&
                            manifest.minecraftVersion.size() <= 64 && manifest.loaderVersion.size() <= 128;
    if (manifest.schemaVersion != 1 || !is_named_well || !is_for_server || !names_game)
        throw Error("Ungültige Server-Pack-Zuordnung.");
}

void check_server_pack_manifest(const Manifest& manifest, std::string_view address, std::uint16_t port) {
    check_manifest_identity(manifest, address, port);
    if (manifest.files.size() > most_pack_files) throw Error("Server-Pack enthält zu viele Dateien.");
    std::set<std::string> seen;
    std::uint64_t total = 0;
    for (const PackFile& file : manifest.files) {
        const std::string target = pack_file_target(file);
        std::string fault = fault_of(file, target);
        // Compared in lower case, since on a file system that ignores case "mods/A.jar" and
        // "mods/a.jar" are one file and the second would overwrite the first.
        if (fault.empty() && !seen.insert(to_lower_ascii(target)).second)
            fault = "Derselbe Zielpfad ist mehrfach im Clientpack eingetragen.";
        if (!fault.empty())
            throw Error("Prüfschritt: Homepage-Dateikatalog\nDatei: " + shown(target) + "\nGrund: " + fault);
        // Can't overflow: at most 16384 files of at most 128 MiB each come to 2^14 * 2^27 = 2^41
        // bytes.
        total += file.size;
    }
    // Exactly 2 GiB is still allowed, for example 16 files of 128 MiB.
    if (total > largest_pack) throw Error("Pack überschreitet 2 GiB.");
}

void check_server_address(std::string_view address, std::uint16_t port) {
    if (address.empty() || address.size() > 253 || has_control_character(address) || port == 0)
        throw Error("Ungültige Serveradresse");
}

bool is_allowed_pack_path(std::string_view target) {
    // These are the only targets allowed directly in the game directory; everything else needs a
    // folder from the lists below.
    if (is_one_of(target, "options.txt", "servers.dat", "optionsof.txt", "optionsshaders.txt",
                  "modpack_source.json")) {
        return true;
    }
    if (target.size() > 500) return false;
    const std::vector<std::string_view> segments = split(target, '/');
    if (segments.size() < 2 || segments.size() > 32) return false;
    // Mods lie directly in their folder: "mods/a.jar" has two segments and goes on to the name
    // check, "mods/sub/a.jar" has three and is refused.
    if (segments[0] == "mods") return segments.size() == 2 && is_safe_mod_file_name(segments[1]);
    if (!is_one_of(segments[0], "data", "config", "kubejs", "scripts", "packmenu", "thingpacks",
                   "shaderpacks", "global_packs", "resourcepacks", "defaultconfigs")) {
        return false;
    }
    // The part after the last dot, in lower case, so "config/Run.BAT" gives "bat" and is refused.
    // Without a dot rfind() gives npos, which plus 1 is 0, and the whole target is compared and
    // matches none.
    const std::string extension = to_lower_ascii(target.substr(target.rfind('.') + 1));
    return std::ranges::all_of(segments, is_safe_relative_path) &&
           !is_one_of(extension, "exe", "bat", "cmd", "ps1", "dll", "lnk", "sh", "so", "dylib");
}

bool is_safe_mod_file_name(std::string_view name) {
    // The ending must be in lower case. A leading dot is refused, which also rules out a file
    // called just ".jar".
    return name.size() <= 180 && name.ends_with(".jar") && !name.starts_with('.') &&
           name.find('/') == name.npos && is_safe_relative_path(name);
}

bool is_verifiable_checksum(std::string_view hash) {
    return (hash.size() == 40 || hash.size() == 64 || hash.size() == 128) && is_hexadecimal(hash);
}

fs::path resolve_pack_file_path(const fs::path& base, std::string_view target) {
    if (!is_allowed_pack_path(target)) throw Error("Ungültiger Pack-Pfad");
    return path_without_links(base, target);
}

fs::path path_without_links(const fs::path& base, std::string_view name) {
    fs::path path = base;
    bridge::reject_linked_path(path);
    // Each step of the way is tested, not just its end: for "mods/a.jar" first the base, then
    // "mods", then the file. A link in the middle would otherwise lead the write out of the base
    // folder.
    for (const std::string_view segment : split(name, '/')) bridge::reject_linked_path(path /= segment);
    return path;
}

bool is_allowed_download_url(const std::string& url) {
    const http::Address address = address_of(url);
    const json::Array& hosts = *server_pack_services().find<json::Array>("downloadHosts");
    // The host must equal an entry of the list; a subdomain of a listed host needs an entry of its
    // own. User names, explicit ports and fragments are refused whatever the host.
    return address.scheme == "https" && address.user.empty() && address.port.empty() &&
           url.find('#') == url.npos && std::ranges::count(hosts, json::Value(address.host)) > 0;
}

std::string resolve_client_pack_download_url(const std::optional<std::string>& url) {
    if (!url) throw Error("Homepage-Pack enthält einen nicht aufgelösten Download");
    // A path such as "/uploads/a.jar" is put behind the configured site address. The result goes
    // through the same host check as a complete URL.
    const std::string whole =
        url->starts_with("/uploads/") ? server_pack_services().text_at("uploads") + *url : *url;
    if (!is_allowed_download_url(whole)) throw Error("Nicht freigegebene Downloadadresse im Homepage-Pack");
    return whole;
}

} // namespace servers
