/*
 * Registers the commands that install, import, check, relink and update modpacks. Except for the
 * lookup of a pack's id, a handler does no work itself: it passes the room's context, its
 * arguments and the stop token to a free function and returns what that gives. The handlers
 * capture the room by its address, so it must stay in place for as long as a command can run.
 */
#include "modpacks/room.h"

#include "content/room.h"
#include "modpacks/maker_packs.h"
#include "modpacks/pack_import.h"
#include "modpacks/pack_state.h"
#include "modpacks/pack_update.h"
#include "profiles/room.h"

namespace modpacks {

Room::Room(Foundation& base, ProfilesRoom& profiles, content::Room& content)
    : context{base, profiles.store, content, content.modrinth} {
    using Name = std::optional<std::string>;
    Commands& commands = base.commands;

    // The names in the braces stand in the order of the handler's parameters after the stop token;
    // change both together. A Name may be missing.
    commands.add("install_torvane_modpack", {"modpackId", "profileName"},
                 [this](std::stop_token stop, std::string modpackId, Name profileName) {
                     return install_torvane_modpack(context, modpackId, profileName, stop);
                 });
    for (const char* name : {"repair_torvane_modpack", "update_torvane_modpack"}) {
        // Repairing and updating are the same work here: both names run the same refresh.
        commands.add(name, {"profileId"}, [this](std::stop_token stop, std::string profileId) {
            return refresh_torvane_modpack(context, profileId, stop);
        });
    }
    commands.add_immediate("get_profile_pack_id", {"profileId"}, [this](std::string profileId) {
        Name id;
        // An error while the state is read leaves id empty, so the answer is then the same as for
        // a profile without such a pack.
        pass_over_errors([&] {
            if (const auto state = load_torvane_pack_state(context.game_dir_of(profileId)))
                id = state->packId;
        });
        return id;
    });

    commands.add("import_modrinth_pack", {"mrpackPath", "profileName"},
                 [this](std::stop_token stop, std::string mrpackPath, Name profileName) {
                     return import_mrpack_file(context, {mrpackPath, profileName}, stop);
                 });
    commands.add("import_curseforge_pack", {"zipPath", "profileName"},
                 [this](std::stop_token stop, std::string zipPath, Name profileName) {
                     return import_curseforge_zip(context, {zipPath, profileName}, stop);
                 });

    commands.add("check_profile_modpack_update", {"profileId"},
                 [this](std::stop_token stop, std::string profileId) {
                     return check_modpack_update(context, profileId, stop);
                 });
    commands.add("relink_profile_modpack", {"profileId"},
                 [this](std::stop_token stop, std::string profileId) {
                     return relink_profile_modpack(context, profileId, stop);
                 });
    commands.add("update_profile_modpack", {"profileId"},
                 [this](std::stop_token stop, std::string profileId) {
                     return update_profile_modpack(context, profileId, stop);
                 });
}

} // namespace modpacks
