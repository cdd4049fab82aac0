#include "integrations/update/update_check.h"

#include "core/launcher_version.h"
#include "core/text/text.h"
#include "core/torvane_services.h"
#include "integrations/read_answer.h"
#include "platform/system_values.h"

#include <algorithm>

namespace {

constexpr std::size_t longest_manifest = 1 << 20;

struct PlatformAsset {
    std::string url;
    std::uint64_t size = 0;
};

struct UpdateManifest {
    std::string version;
    std::string notes;
    std::string published_at;
    std::map<std::string, PlatformAsset, std::less<>> platforms;
};

std::string manifest_address(const Environment& environment, std::string_view channel) {
    constexpr std::string_view variable = "TORVANE_UPDATE_URL";
    if (environment.has(variable) && is_valid_utf8(environment.get(variable)))
        return environment.get(variable);
    channel = trim(channel);
    if (channel.empty() || !is_plain_word(channel)) channel = "latest";
    return TorvaneServices::get().content_api() + "/update/" + std::string(channel);
}

/// Of "v1.2.3-beta": 1, 2 and 3. A part that is no number is left out.
std::vector<std::uint64_t> release_numbers(std::string_view version) {
    while (version.starts_with('v')) version.remove_prefix(1);
    std::vector<std::uint64_t> numbers;
    for (const std::string_view part : split(version.substr(0, version.find('-')), '.')) {
        const std::optional<std::uint64_t> number = parse_number(part);
        if (number && *number <= UINT32_MAX) numbers.push_back(*number);
    }
    return numbers;
}

/// A part of a pre-release, which sorts as these members do: numbers by their value, and before all words.
struct Identifier {
    bool is_word;
    std::size_t digits;
    std::string_view text;

    auto operator<=>(const Identifier&) const = default;
};

/// Of "1.2.3-beta.1+build": "beta" and 1. None for a release.
std::vector<Identifier> pre_release(std::string_view version) {
    version = version.substr(0, version.find('+', version.find('-')));
    const std::size_t hyphen = version.find('-');
    if (hyphen == version.npos) return {};
    std::vector<Identifier> identifiers;
    for (std::string_view part : split(version.substr(hyphen + 1), '.')) {
        const bool is_word = part.find_first_not_of("0123456789") != part.npos;
        while (!is_word && part.starts_with('0')) part.remove_prefix(1);
        identifiers.push_back({is_word, is_word ? 0 : part.size(), part});
    }
    return identifiers;
}

auto rank(std::string_view version) {
    const std::vector<Identifier> identifiers = pre_release(version);
    const bool is_release = identifiers.empty();
    return std::tuple(release_numbers(version), is_release, identifiers);
}

} // namespace

template <>
struct json::Describe<PlatformAsset> {
    using R = PlatformAsset;
    static constexpr Field fields[] = {field<&R::url>(), field<&R::size>().defaulted()};
    static constexpr Info info{"PlatformAsset", fields};
};

template <>
struct json::Describe<UpdateManifest> {
    using R = UpdateManifest;
    static constexpr Field fields[] = {
        field<&R::version>(),
        field<&R::notes>().defaulted(),
        field<&R::published_at>().defaulted(),
        field<&R::platforms>().defaulted(),
    };
    static constexpr Info info{"UpdateManifest", fields};
};

namespace integrations {

bool is_newer_version(std::string_view remote, std::string_view current) {
    return rank(remote) > rank(current);
}

LauncherUpdateInfo check_for_launcher_update(Foundation& base, std::string_view channel,
                                             bool whatever_its_version, std::stop_token stop) {
    const std::string own_version(launcher_version);
    const http::Client client{.time_limit = std::chrono::seconds(10)};
    const auto manifest = read_answer<UpdateManifest>(
        base.web.send_guarded_request(client, {.url = manifest_address(base.environment, channel)}, stop),
        longest_manifest);
    const auto found = manifest.platforms.find(this_system.update_platform);
    const PlatformAsset installer = found == manifest.platforms.end() ? PlatformAsset() : found->second;
    const bool is_wanted = whatever_its_version || is_newer_version(manifest.version, own_version);
    return {.available = is_wanted && !installer.url.empty(),
            .currentVersion = own_version,
            .remoteVersion = manifest.version,
            .notes = manifest.notes,
            .downloadUrl = installer.url,
            .fileSize = installer.size,
            .publishedAt = manifest.published_at};
}

} // namespace integrations
