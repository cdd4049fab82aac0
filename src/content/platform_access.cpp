/*
 * Settles once, at construction, which CurseForge key is used and which hosts may see it, and
 * builds from that the client for each request to a platform. Single requests go through `send`,
 * files through `download_with_retries`, which brings a check of the content where there is no
 * digest. The concurrency limits ask the settings at each call, and the caller's number is their
 * upper bound. The free functions turn ids and forms into parts of an address.
 */
#include "content/platform_access.h"

#include "content/file_checks.h"
#include "core/services.h"
#include "core/text/text.h"
#include "profiles/profile.h"

#include <algorithm>

namespace content {
namespace {

CurseForgeKey resolve_curseforge_api_key(const Environment& environment) {
    const std::string given = environment.get("CURSEFORGE_API_KEY");
    // A key from the environment goes before the built-in one. If it isn't valid UTF-8, or is
    // nothing but white space, the built-in one is taken as if none had been given.
    if (is_valid_utf8(given) && !trim(given).empty()) return {std::string(trim(given)), "runtime"};
    const std::string built_in = services_section("curseforge").text_at("apiKey");
    if (!trim(built_in).empty()) return {std::string(trim(built_in)), "embedded"};
    return {};
}

bool fits_into_header(std::string_view key) {
    // The byte has to be unsigned: where char is signed, bytes from 0x80 on would be negative,
    // count as less than ' ' and be refused.
    return std::none_of(key.begin(), key.end(),
                        [](unsigned char byte) { return (byte < ' ' && byte != '\t') || byte == 0x7F; });
}

} // namespace

GameFilter GameFilter::of(const Profile& profile) {
    return {profile.version,
            profile.loader == ModLoader::vanilla ? "" : std::string(loader_name(profile.loader))};
}

PlatformAccess::PlatformAccess(http::Web& its_web, const Environment& environment, const Settings& settings)
    : web(its_web), settings_(settings), key_(resolve_curseforge_api_key(environment)) {
    // With a key that doesn't fit, `key_` is filled while `secret_` stays empty.
    // `require_curseforge_key` tells its two failures apart by that.
    if (!has_curseforge_key() || !fits_into_header(key_.text)) return;
    const json::Value& hosts = *services_section("curseforge").find("keyHosts");
    secret_ = {"x-api-key", key_.text, json::read_record_value<std::vector<std::string>>(hosts)};
}

http::Client PlatformAccess::mod_platform_client(std::optional<std::chrono::seconds> time_limit) const {
    return {.time_limit = time_limit, .user_agent = "torvane-launcher/0.1.0", .secret = secret_};
}

void PlatformAccess::require_curseforge_key() const {
    if (!has_curseforge_key()) throw Error("CurseForge API-Key nicht konfiguriert.");
    if (!secret_) throw Error("CurseForge API-Key enthält ungültige Header-Zeichen.");
}

http::Response PlatformAccess::send(const http::Request& request, std::stop_token stop,
                                    http::Admission admission) const {
    return web.send_guarded_request(mod_platform_client(), request, std::move(stop), admission);
}

http::ReceivedFile PlatformAccess::download_with_retries(const std::string& url,
                                                         const http::Destination& destination,
                                                         std::stop_token stop, Addresses allowed) const {
    http::Destination checked = destination;
    const http::Expected& expected = destination.expected;
    // The digests are joined only to see whether all three are empty. A check that the caller has
    // brought stays. The lambda refers to `destination`, which outlasts the download.
    if ((expected.sha1 + expected.sha256 + expected.sha512).empty() && !checked.check)
        checked.check = [&](const std::filesystem::path& file) { check_content(file, destination.target); };
    http::Client client = mod_platform_client();
    client.public_addresses_only = allowed == Addresses::only_public;
    return http::download_with_retries(web, client, url, checked, std::move(stop),
                                       {.after_wrong_file = true});
}

std::size_t PlatformAccess::download_concurrency_limit(std::uint32_t most) const {
    return limit_by_settings(most, false);
}

std::size_t PlatformAccess::write_concurrency_limit(std::uint32_t most) const {
    return limit_by_settings(most, true);
}

std::size_t PlatformAccess::limit_by_settings(std::uint32_t most, bool writes) const {
    pass_over_errors([&] {
        // With `most` 8 and a setting of 4 downloads and 2 writes, writers get 2 and others 4. If
        // loading throws, `most` is still the caller's number.
        const LauncherSettings settings = settings_.load_settings();
        most =
            std::min({most, settings.maxConcurrentDownloads, writes ? settings.maxConcurrentWrites : most});
    });
    // A setting of 0 would let nothing run at all, so it counts as 1.
    return std::max(most, 1u);
}

std::string path_part(std::string_view id) {
    if (id == "." || id == "..") throw Error("Ungültige ID: " + std::string(id));
    return percent_encode(id);
}

std::string query_part(const http::Form& query) { return query.empty() ? "" : "?" + http::write_form(query); }

} // namespace content
