/*
 * Registers the commands that list, preview, rename, delete and open a profile's recordings. The
 * handlers only pass their arguments on. They hold the profiles and the desktop by reference, so
 * both must outlive the commands.
 */
#include "profiles/profile_commands.h"
#include "profiles/recordings.h"

void add_recording_commands(Commands& commands, Profiles& profiles, const Desktop& desktop) {
    using Text = std::string;
    commands.add("replay_list", {"profileId"}, [&](Text id) { return list_recordings(profiles, id); });
    commands.add("replay_preview", {"profileId", "kind", "filename"}, [&](Text id, Text kind, Text filename) {
        return read_recording_preview(profiles, {id, kind, filename});
    });
    // An update reads the info file, changes it and writes it back whole, so two overlapping ones
    // for the same recording could lose a change.
    commands
        .add("replay_update", {"profileId", "kind", "filename", "name", "favorite"},
             [&](std::stop_token stop, Text id, Text kind, Text filename, Text name, bool favorite) {
                 update_recording(profiles, {id, kind, filename}, name, favorite, stop);
             })
        .in_order("recordings", {"profileId", "filename"});
    commands.add("replay_delete", {"profileId", "kind", "filename"}, [&](Text id, Text kind, Text filename) {
        delete_recording(profiles, {id, kind, filename});
    });
    commands.add("replay_open", {"profileId", "kind", "filename"},
                 [&](Text id, Text kind, std::optional<Text> filename) {
                     open_recording(profiles, desktop, id, kind, filename);
                 });
}
