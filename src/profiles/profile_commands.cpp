#include "profiles/profile_commands.h"

void add_profile_commands(Commands& commands, Profiles& profiles, const ProfileNeighbours& neighbours) {
    commands.add("get_profiles", {}, [&] {
        ProfileStore store = profiles.load_profile_store();
        return std::tuple(std::move(store.profiles), std::move(store.selected_profile_id));
    });

    // At once, because the next call may launch the selected profile.
    commands.add_immediate("select_profile", {"profileId"},
                           [&](std::string id) { profiles.set_selected_profile(id); });

    commands.add("create_profile", {"name", "version", "loader", "loaderVersion", "javaVersion"},
                 [&profiles, neighbours](std::stop_token stop, std::string name, std::string version,
                                         ModLoader loader, std::optional<std::string> loader_version,
                                         std::optional<std::uint32_t> java_version) {
                     Profile created =
                         profiles.add_new_profile(name, version, loader, loader_version, java_version);
                     try {
                         if (loader != ModLoader::vanilla) neighbours.sync_mandatory_mods(created, stop);
                     } catch (const std::runtime_error&) {
                         // Failed or stopped: the profile is there, and each start of its game tries again.
                     }
                     return created;
                 });

    commands
        .add("update_profile", {"profile"},
             [&profiles, neighbours](Profile profile) {
                 // What was stored before is no reason to refuse another change.
                 const ProfileStore store = profiles.load_profile_store();
                 const Profile* stored = store.find(profile.id);
                 if (profile.accountUuid && (!stored || profile.accountUuid != stored->accountUuid) &&
                     !neighbours.is_signed_in(*profile.accountUuid)) {
                     throw Error("Dieses Microsoft-Konto ist nicht angemeldet.");
                 }
                 if (stored && profile.gameDir && profile.gameDir != stored->gameDir) {
                     check_game_dir(*profile.gameDir);
                     profiles.make_game_dir(profile); // a profile that was played needs one that is there
                 }
                 return profiles.replace_profile(std::move(profile));
             })
        .in_order("profiles");

    commands.add("delete_profile", {"profileId", "deleteFiles"},
                 [&profiles, neighbours](std::stop_token stop, std::string id, bool delete_files) {
                     // Should the packs fail to forget the profile, it is deleted all the same. A pack that
                     // still names it can't be applied until the user has unlinked it there.
                     profiles.remove_profile(id, delete_files, stop, [&] {
                         pass_over_errors([&] { neighbours.remove_profile_from_sync_packs(id); });
                     });
                 });
}
