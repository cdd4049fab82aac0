#include "integrations/spotify/spotify_summaries.h"

#include "core/http/address.h"
#include "core/text/text.h"
#include "integrations/spotify/spotify_service.h"

#include <algorithm>
#include <ranges>

namespace integrations {
namespace {

using Path = std::initializer_list<std::string_view>;

constexpr std::string_view track_prefix = "spotify:track:";
constexpr std::size_t longest_device_name = 80, longest_device_id = 128;

template <class Kind>
const Kind& member(const json::Value& value, Path path) {
    static const Kind none{};
    const Kind* found = value.find<Kind>(path);
    return found ? *found : none;
}

/// Without control characters, and cut to so many characters.
std::string sanitize_json_text(const json::Value& value, Path path, std::size_t most_characters) {
    std::string_view rest = member<std::string>(value, path);
    std::string kept;
    for (std::size_t count = 0; count < most_characters && !rest.empty();) {
        const std::string_view character = first_characters(rest, 1);
        rest.remove_prefix(character.size());
        if (has_control_character(character)) continue;
        kept += character;
        ++count;
    }
    return kept;
}

bool is_on_image_host(const std::string& url) {
    if (url.size() > 512 || has_control_character(url)) return false;
    try {
        const auto address = http::Address::parse(url);
        return address.scheme == "https" && address.host == SpotifyServices::get().imageHost &&
               address.user.empty() && address.port.empty();
    } catch (const Error&) {
        return false;
    }
}

/// Spotify lists the smallest image last.
std::string choose_cover(const json::Value& item) {
    for (const json::Value& image : member<json::Array>(item, {"album", "images"}) | std::views::reverse) {
        if (const std::string* url = image.find<std::string>("url"))
            return is_on_image_host(*url) ? *url : "";
    }
    return "";
}

/// Null for what is no track, such as an episode.
json::Value summarize_spotify_track(const json::Value& item) {
    const std::string uri = item.text_at("uri"), title = sanitize_json_text(item, {"name"}, 96);
    if (!is_spotify_track_uri(uri) || title.empty()) return nullptr;
    std::vector<std::string> artists;
    for (const json::Value& artist : member<json::Array>(item, {"artists"}) | std::views::take(4))
        artists.push_back(sanitize_json_text(artist, {"name"}, 48));
    return json::Object{
        {"uri", uri},
        {"title", title},
        {"artist", join(artists, ", ")},
        {"cover", choose_cover(item)},
        {"durationMs", std::min(member<std::uint64_t>(item, {"duration_ms"}), longest_track_milliseconds)},
        {"url", SpotifyServices::get().player + "/track/" + uri.substr(track_prefix.size())},
    };
}

} // namespace

bool is_spotify_track_uri(std::string_view text) {
    if (!text.starts_with(track_prefix)) return false;
    const std::string_view id = text.substr(track_prefix.size());
    return id.size() == 22 && is_plain_word(id) && id.find_first_of("-_") == id.npos;
}

json::Object summarize_spotify_player(const json::Value& player) {
    const json::Value* item = player.find("item");
    return {
        {"playing", member<bool>(player, {"is_playing"})},
        {"item", item ? summarize_spotify_track(*item) : json::Value()},
        {"progressMs", member<std::uint64_t>(player, {"progress_ms"})},
        {"device", sanitize_json_text(player, {"device", "name"}, longest_device_name)},
        {"deviceId", sanitize_json_text(player, {"device", "id"}, longest_device_id)},
        {"volume", member<std::uint64_t>(player, {"device", "volume_percent"})},
    };
}

json::Array summarize_spotify_search(const json::Value& reply) {
    json::Array tracks;
    for (const json::Value& item : member<json::Array>(reply, {"tracks", "items"})) {
        if (json::Value track = summarize_spotify_track(item); !track.is_null())
            tracks.push_back(std::move(track));
    }
    return tracks;
}

json::Array summarize_spotify_devices(const json::Value& reply) {
    json::Array devices;
    for (const json::Value& device : member<json::Array>(reply, {"devices"}) | std::views::take(32)) {
        if (member<bool>(device, {"is_restricted"})) continue;
        devices.push_back(json::Object{{"id", sanitize_json_text(device, {"id"}, longest_device_id)},
                                       {"name", sanitize_json_text(device, {"name"}, longest_device_name)},
                                       {"active", member<bool>(device, {"is_active"})}});
    }
    return devices;
}

} // namespace integrations
