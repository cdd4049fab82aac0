// The page has the relay file written after a join and removed after leaving.
#include "social/relay_file.h"

#include "core/files/files.h"
#include "settings/settings.h"
#include "social/commands/topics.h"

#include <unistd.h>

#include <cerrno>

namespace {

/// In the launcher-wide game folder, not in a profile's.
std::filesystem::path common_relay_file(const Settings& settings) {
    // The folder is resolved anew on each call, so a changed setting counts from the next command
    // on. Writing and clearing both come through here and so mean the same path.
    return social::relay_file(settings.resolve_game_dir());
}

} // namespace

void social::add_relay_file_commands(Commands& commands, const Settings& settings) {
    const auto add_writer = [&](std::string_view name, bool joins_by_itself) {
        // The flag is captured by value since it is a parameter of add_writer, which has returned
        // before the command runs. The settings are held by reference and must outlive the
        // commands.
        const auto write = [&settings, joins_by_itself](std::string session_id, std::string relay_otp,
                                                        std::string join_code) {
            json::Object relay = {
                {"joinCode", join_code}, {"relayOtp", relay_otp}, {"sessionId", session_id}};
            // For a plain store the key is left out, not set to false. As the whole file is
            // replaced, storing also drops an autoJoin from an earlier write.
            if (joins_by_itself) relay["autoJoin"] = true;
            // The file holds the relay credential, hence the access for the owner alone.
            write_json_atomic(common_relay_file(settings), relay, Access::owner_only);
        };
        commands.add(name, {"sessionId", "relayOtp", "joinCode"}, write).in_order("relay file");
    };
    add_writer("social_store_relay_session", false);
    add_writer("social_arm_shared_world_join", true);

    const auto clear = [&] {
        const std::filesystem::path file = common_relay_file(settings);
        // A missing file or folder counts as cleared, so clearing twice succeeds. Other failures,
        // such as EACCES, are thrown. The command shares its queue with the writers, so a clear
        // cannot overtake an earlier write.
        if (unlink(file.c_str()) != 0 && errno != ENOENT && errno != ENOTDIR) throw SystemError(errno);
    };
    commands.add("social_clear_relay_session", {}, clear).in_order("relay file");
}
