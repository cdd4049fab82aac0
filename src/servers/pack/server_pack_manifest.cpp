/*
 * Compares a pack with a profile and words the differences for the player. The yes or no and the
 * reply for the game both rest on reasons_against(), so they can't disagree.
 */
#include "servers/pack/server_pack_manifest.h"

#include "profiles/profile.h"

namespace servers {
namespace {

json::Array reasons_against(const Manifest& manifest, const Profile& profile) {
    json::Array reasons;
    const auto compare = [&](const std::string& what, const std::string& needed, std::string_view actual) {
        // Exact text comparison: needed "1.20.1" against "1.20" adds "Minecraft-Version: benötigt
        // 1.20.1, dein Profil 1.20."
        if (needed != actual)
            reasons.push_back(what + ": benötigt " + needed + ", dein Profil " + std::string(actual) + ".");
    };
    compare("Minecraft-Version", manifest.minecraftVersion, profile.version);
    compare("Modloader", manifest.loader, loader_name(profile.loader));
    return reasons;
}

} // namespace

bool manifest_fits_profile(const Manifest& manifest, const Profile& profile) {
    return reasons_against(manifest, profile).empty();
}

// Doesn't check for itself that something is wrong: for a fitting profile it would still say
// "incompatible", with empty reasons. Differing loader versions are shown but give no reason.
json::Value incompatible_reply(const Manifest& manifest, const Profile& profile) {
    return json::Object{{"kind", "incompatible"},
                        {"minecraftVersion", manifest.minecraftVersion},
                        {"loader", manifest.loader},
                        {"loaderVersion", manifest.loaderVersion},
                        {"actualMinecraftVersion", profile.version},
                        {"actualLoader", loader_name(profile.loader)},
                        {"actualLoaderVersion", json::to_json_value(profile.loaderVersion)},
                        {"reasons", reasons_against(manifest, profile)}};
}

} // namespace servers
