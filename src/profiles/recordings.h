// What the game has recorded in a profile: worlds to walk through again, clips, and videos made of either.
// Beside a recording lie its name and mark as a favourite, its preview and the player's edits.
#pragma once

#include "platform/desktop.h"
#include "profiles/profiles.h"

struct RecordingEntry {
    std::string filename;
    std::string name;
    std::string kind; // "recording" (of a world), "clip" or "export"
    std::uint64_t bytes = 0;
    std::uint64_t createdAt = 0; // Unix milliseconds
    std::optional<std::uint64_t> duration;
    bool favorite = false;
    std::optional<std::string> minecraft; // known for worlds alone, as is the loader
    std::optional<std::string> loader;
};

template <>
struct json::Describe<RecordingEntry> {
    using R = RecordingEntry;
    static constexpr Field fields[] = {
        field<&R::filename>(), field<&R::name>(),      field<&R::kind>(),
        field<&R::bytes>(),    field<&R::createdAt>(), field<&R::duration>(),
        field<&R::favorite>(), field<&R::minecraft>(), field<&R::loader>(),
    };
    static constexpr Info info{"RecordingEntry", fields};
};

/// Favourites first, then the newest.
std::vector<RecordingEntry> list_recordings(Profiles& profiles, const std::string& profile_id);

/// A recording by its profile, kind and file name, as the page names it.
struct RecordingName {
    std::string profile_id, kind, filename;
};

/// The picture as a data URL, when there is one.
std::optional<std::string> read_recording_preview(Profiles& profiles, const RecordingName& recording);

void update_recording(Profiles& profiles, const RecordingName& recording, const std::string& name,
                      bool favorite, std::stop_token stop = {});

/// With all that lies beside it.
void delete_recording(Profiles& profiles, const RecordingName& recording);

/// Shows a clip or video, or the folder of the kind when no file is named.
void open_recording(Profiles& profiles, const Desktop& desktop, const std::string& profile_id,
                    const std::string& kind, const std::optional<std::string>& filename);
