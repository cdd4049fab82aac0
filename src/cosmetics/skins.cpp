#include "cosmetics/skins.h"

#include "accounts/microsoft_services.h"
#include "accounts/microsoft_sessions.h"
#include "core/files/json_store.h"
#include "core/files/names.h"
#include "core/http/multipart.h"
#include "core/png.h"

#include <algorithm>

template <>
struct json::Describe<cosmetics::SkinHistoryEntry> {
    using R = cosmetics::SkinHistoryEntry;
    static constexpr Field fields[] = {field<&R::skinId>(), field<&R::appliedAt>()};
    static constexpr Info info{"SkinHistoryEntry", fields};
};

template <>
struct json::Describe<cosmetics::SkinLibrary> {
    using R = cosmetics::SkinLibrary;
    static constexpr Field fields[] = {field<&R::skins>().defaulted(), field<&R::history>().defaulted(),
                                       field<&R::currentSkinId>().defaulted()};
    static constexpr Info info{"SkinLibrary", fields};
};

namespace cosmetics {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr std::size_t longest_history = 20;
constexpr std::uint64_t largest_skin = 256 << 10;
constexpr std::uint64_t largest_shown_image = 4 << 20; // no skin, but the user may see what he has put there
constexpr std::size_t longest_preview_url = 512 << 10;

JsonStore<SkinLibrary> library_store(Foundation& base, const fs::path& folder) {
    return {folder / "library.json", base.clock, base.log};
}

const SkinEntry* find_skin(const SkinLibrary& library, const std::string& id) {
    const auto found = std::ranges::find(library.skins, id, &SkinEntry::id);
    return found == library.skins.end() ? nullptr : &*found;
}

/// Nothing when it is larger than that. Throws SystemError; a name that leaves the folder is a missing file.
std::optional<std::string> read_image(const fs::path& folder, const SkinEntry& skin, std::uint64_t largest) {
    const std::optional<fs::path> file = path_inside(folder, skin.fileName);
    if (!file) throw SystemError(ENOENT);
    if (file_state(*file).size > largest) return std::nullopt;
    return read_file(*file);
}

/// Nothing when the image is too large to be shown.
std::optional<std::string> data_url_of(const fs::path& folder, const SkinEntry& skin) {
    try {
        const std::optional<std::string> image = read_image(folder, skin, largest_shown_image);
        return image ? std::optional(png_data_url(*image)) : std::nullopt;
    } catch (const SystemError& error) {
        const bool is_missing = error.number() == ENOENT || error.number() == ENOTDIR;
        return is_missing ? "" : png_data_url("");
    }
}

SkinEntryWithData with_data(const fs::path& folder, const SkinEntry& skin) {
    return {skin, data_url_of(folder, skin).value_or(png_data_url(""))};
}

void validate_skin_png(std::string_view image, bool is_slim) {
    const std::optional<ImageSize> size = png_size(image);
    if (!size) throw Error("Datei ist kein PNG-Bild.");
    // The old layout has no room for slim arms.
    if (size == ImageSize{64, 64} || (size == ImageSize{64, 32} && !is_slim)) return;
    throw Error("Der Skin hat " + std::to_string(size->width) + "×" + std::to_string(size->height) +
                " Pixel, braucht aber " + (is_slim ? "64×64." : "64×64 oder 64×32."));
}

void upload_skin(http::Web& web, const std::string& access_token, std::string_view image, bool is_slim,
                 std::stop_token stop) {
    http::Request request = http::multipart_request(
        MicrosoftServices::get().minecraft + "/minecraft/profile/skins",
        {{"variant", is_slim ? "slim" : "classic"}, {"file", image, "skin.png", "image/png"}});
    request.headers.emplace_back("Authorization", "Bearer " + access_token);
    // The sign-in asks the same host: a refused skin mustn't pause it.
    const http::Client client{.time_limit = 20s, .user_agent = "TorvaneLauncher/1.0", .counted_as = "skins:"};
    http::Response response =
        with_prefix("Netzwerkfehler: ", [&] { return web.send_guarded_request(client, request, stop); });
    if (response.ok()) return;
    std::string reason;
    pass_over_errors([&] { reason = response.text(64 << 10); });
    throw Error("Mojang-API (" + response.status_text() + "): " + reason);
}

void note_as_worn(SkinLibrary& library, const std::string& skin_id, std::uint64_t now) {
    std::vector<SkinHistoryEntry>& history = library.history;
    std::erase_if(history, [&](const SkinHistoryEntry& worn) { return worn.skinId == skin_id; });
    history.push_back({skin_id, now});
    if (history.size() > longest_history) history.erase(history.begin(), history.end() - longest_history);
    library.currentSkinId = skin_id;
}

} // namespace

SkinLibrary Skins::library() const { return library_store(base_, folder_).load(); }

std::vector<SkinEntryWithData> Skins::list_skin_library_entries() const {
    std::vector<SkinEntryWithData> entries;
    for (const SkinEntry& skin : library().skins) entries.push_back(with_data(folder_, skin));
    return entries;
}

std::vector<SkinEntryWithData> Skins::history() const {
    const SkinLibrary stored = library();
    std::vector<SkinEntryWithData> entries;
    for (auto worn = stored.history.rbegin(); worn != stored.history.rend(); ++worn) {
        if (const SkinEntry* skin = find_skin(stored, worn->skinId))
            entries.push_back(with_data(folder_, *skin));
    }
    return entries;
}

SkinEntryWithData Skins::load_ingame_skin_preview(const std::string& skin_id) const {
    const SkinLibrary stored = library();
    const SkinEntry* skin = find_skin(stored, skin_id);
    if (!skin) throw Error("Skin nicht gefunden");
    const std::optional<std::string> url = data_url_of(folder_, *skin);
    if (!url || url->size() > longest_preview_url) throw Error("Skinbild zu gross");
    return {*skin, *url};
}

void Skins::apply_skin(const std::string& reference, const std::string& skin_id, std::stop_token stop) {
    const std::string access_token = sessions_.resolve_minecraft_session(reference, stop);
    const SkinLibrary stored = library();
    const SkinEntry* skin = find_skin(stored, skin_id);
    if (!skin) throw Error("Skin nicht gefunden.");
    const std::optional<std::string> image = with_prefix(
        "Skin-Datei konnte nicht gelesen werden: ", [&] { return read_image(folder_, *skin, largest_skin); });
    if (!image) throw Error("Datei ist zu groß (max. 256 KB).");
    const bool is_slim = skin->variant == "slim";
    validate_skin_png(*image, is_slim);

    const OneAtATime::Turn turn = uploads_.wait_for("", stop);
    upload_skin(base_.web, access_token, *image, is_slim, stop);
    // The player wears it now, whether or not that can be noted.
    pass_over_errors([&] {
        library_store(base_, folder_).change([&](SkinLibrary& library) {
            note_as_worn(library, skin_id, base_.clock.unix_seconds());
        });
    });
}

} // namespace cosmetics
