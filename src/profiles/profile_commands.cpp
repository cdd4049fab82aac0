#include "profiles/profile_commands.h"

void add_profile_commands(Commands& commands, Profiles& profiles) {
    commands.add("get_profiles", {}, [&] {
        ProfileStore store = profiles.load_profile_store();
        return std::tuple(std::move(store.profiles), std::move(store.selected_profile_id));
    });

    // At once, because the next call may launch the selected profile.
    commands.add_immediate("select_profile", {"profileId"},
                           [&](std::string id) { profiles.set_selected_profile(id); });

    commands.add("create_profile", {"name", "version", "loader", "loaderVersion", "javaVersion"},
                 [&](std::stop_token stop, std::string name, std::string version, ModLoader loader,
                     std::optional<std::string> loader_version, std::optional<std::uint32_t> java_version) {
                     Profile created =
                         profiles.add_new_profile(name, version, loader, loader_version, java_version);
                     const auto& sync_mandatory_mods = profiles.neighbours().sync_mandatory_mods;
                     if (loader == ModLoader::vanilla || !sync_mandatory_mods) return created;
                     try {
                         sync_mandatory_mods(created, stop);
                     } catch (const Error&) {
                         // The profile is there; each start of its game tries again.
                     }
                     return created;
                 });

    commands.add("update_profile", {"profile"}, [&](Profile profile) {
        const auto& is_signed_in = profiles.neighbours().is_signed_in;
        if (profile.accountUuid && is_signed_in && !is_signed_in(*profile.accountUuid)) {
            throw Error("Dieses Microsoft-Konto ist nicht angemeldet.");
        }
        profiles.replace_profile(profile);
        return profile;
    });

    commands.add("delete_profile", {"profileId", "deleteFiles"},
                 [&](std::string id, bool delete_files) { profiles.remove_profile(id, delete_files); });
}
