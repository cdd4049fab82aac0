/*
 * Lists, previews, renames, deletes and opens the recordings in a profile's game directory, where
 * each kind has its own folder. A recording named by a caller goes through resolve_recording_file,
 * which checks kind, name, folder and file before the path is used; a listing starts from the
 * folder's entries and checks each in read_recording. Name, favorite mark and duration are kept in
 * a JSON file beside the recording, the preview in a PNG file there. Nothing is remembered between
 * calls: each looks up the profile and the disk again.
 */
#include "profiles/recordings.h"

#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/png.h"
#include "core/text/text.h"
#include "profiles/token_files.h"
#include "profiles/world_recording.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

namespace fs = std::filesystem;

namespace {

// Names are limited in bytes. The longest ending added to one, ".markers.json", brings 240 to 253,
// still below the 255 that Linux file systems commonly allow.
constexpr std::size_t most_listed = 10'000, longest_name = 240, longest_shown_name = 128;
constexpr std::uint64_t longest_info = 64 << 10, longest_preview = 2 << 20;
constexpr const char *info_ending = ".info.json", *preview_ending = ".png";

constexpr std::string_view world_kind = "recording";
// The accepted kinds, each with its folder below "torvane". A listing walks them in this order,
// which also decides between recordings that sort as equal.
constexpr std::pair<std::string_view, const char*> folders_of_kinds[] = {
    {world_kind, "replays"}, {"clip", "clips"}, {"export", "videos"}};

const char* recording_kind_folder(std::string_view kind) {
    for (const auto& [name, folder] : folders_of_kinds) {
        if (name == kind) return folder;
    }
    throw Error("Unbekannte Aufnahmeart.");
}

// Accepts a single path component only: no separators and no "..". World recordings must be a UUID
// followed by ".treplay", 44 bytes in all; any other kind needs just the ending ".mp4", so the
// kind itself has to be checked elsewhere.
bool is_valid_recording_file_name(std::string_view name, std::string_view kind) {
    if (name.size() > longest_name || !is_valid_utf8(name) || has_control_character(name)) return false;
    if (name.find_first_of("/\\:<>|?*\"") != name.npos || name.find("..") != name.npos) return false;
    if (kind != world_kind) return name.ends_with(".mp4");
    constexpr std::size_t uuid_length = 36;
    // The minimum keeps substr from throwing on a name shorter than a UUID; the rest is then empty
    // and doesn't match.
    return name.substr(std::min(name.size(), uuid_length)) == ".treplay" &&
           is_uuid(name.substr(0, uuid_length));
}

/// Need not exist; when it does, it lies in the game directory, links or not.
fs::path recordings_folder(Profiles& profiles, const std::string& profile_id, std::string_view kind) {
    const ProfileStore store = profiles.load_profile_store();
    const Profile* profile = store.find(profile_id);
    if (profile == nullptr) throw Error("Profil nicht gefunden.");
    const fs::path game_dir = profiles.resolve_profile_game_dir(*profile);
    fs::path folder = game_dir / "torvane" / recording_kind_folder(kind);
    // Both sides are resolved, because the game directory may itself be reached through a link. A
    // folder that doesn't exist yet passes unchecked.
    if (path_exists(folder, Links::followed) && !lies_in(resolve_links(folder), resolve_links(game_dir))) {
        throw Error("Aufnahmeordner liegt außerhalb des Profils.");
    }
    return folder;
}

/// Only a link can lead out of the folder; one that leads nowhere would make a file there.
fs::path join_inside_folder(const fs::path& folder, const std::string& name) {
    fs::path path = folder / name;
    std::error_code missing;
    // For a link that leads nowhere canonical gives an empty path, whose parent can't equal the
    // folder, so it is refused like one that leads out.
    if (fs::is_symlink(path, missing) &&
        fs::canonical(path, missing).parent_path() != resolve_links(folder)) {
        throw Error("Ungültiger Aufnahmepfad.");
    }
    return path;
}

// The ending is added to the whole name: "a.mp4" gets "a.mp4.info.json". Such a name fits no kind,
// so a listing doesn't take it for a recording.
fs::path recording_sidecar_path(const fs::path& recording, const char* ending) {
    return join_inside_folder(recording.parent_path(), recording.filename().native() + ending);
}

fs::path resolve_recording_file(Profiles& profiles, const RecordingName& recording) {
    // Called only for its exception: the name check below would treat an unknown kind like a clip.
    recording_kind_folder(recording.kind);
    if (!is_valid_recording_file_name(recording.filename, recording.kind)) {
        throw Error("Ungültiger Dateiname.");
    }
    const fs::path folder = recordings_folder(profiles, recording.profile_id, recording.kind);
    fs::path file = join_inside_folder(folder, recording.filename);
    std::error_code missing;
    if (!fs::is_regular_file(file, missing)) {
        throw Error("Aufnahme nicht mehr vorhanden. Bitte aktualisieren.");
    }
    return file;
}

/// What is known of the recording; nothing when the file is missing, damaged or too long.
json::Object read_info(const fs::path& recording) {
    const fs::path file = recording_sidecar_path(recording, info_ending);
    std::error_code missing;
    const std::uint64_t size = fs::file_size(file, missing);
    // The size is checked before reading, so that an oversized file never gets into memory.
    if (missing || size > longest_info) return {};
    try {
        json::Value value = json::parse(read_file(file));
        json::Object* info = value.get<json::Object>();
        return info ? std::move(*info) : json::Object();
    } catch (const Error&) {
        return {};
    }
}

// Null when the key is missing or its value has another type, so callers treat both alike. The
// pointer leads into the object and lasts only as long as the entry does.
template <class Kind>
const Kind* find(const json::Object& info, const char* key) {
    const auto found = info.find(key);
    return found == info.end() ? nullptr : found->second.get<Kind>();
}

// A name from the info file wins unless it is blank, then the one inside the recording, then the
// file name without its ending: "a.mp4.mp4" is shown as "a".
std::string shown_name(const json::Object& info, const std::optional<std::string>& own_name,
                       std::string_view filename) {
    const std::string* given = find<std::string>(info, "name");
    std::string_view name = filename;
    if (given && !trim(*given).empty())
        name = *given;
    else if (own_name)
        name = *own_name;
    else
        while (name.ends_with(".mp4")) name.remove_suffix(4);
    return std::string(first_characters(name, longest_shown_name));
}

/// Throws when it is no recording, or one that can't be read.
RecordingEntry read_recording(const fs::path& folder, const std::string& filename, std::string_view kind) {
    if (!is_valid_recording_file_name(filename, kind)) throw Error("Ungültiger Dateiname.");
    const fs::path file = join_inside_folder(folder, filename);
    struct stat status {};
    if (stat(file.c_str(), &status) != 0) throw SystemError(errno);
    if (!S_ISREG(status.st_mode)) throw SystemError(EISDIR);

    RecordingEntry entry;
    entry.filename = filename;
    entry.kind = kind;
    entry.bytes = static_cast<std::uint64_t>(status.st_size);
    const std::int64_t modified = status.st_mtim.tv_sec * 1000 + status.st_mtim.tv_nsec / 1'000'000;
    // Milliseconds since 1970. A time before that would turn into a huge number in the unsigned
    // field, so it becomes 0.
    entry.createdAt = static_cast<std::uint64_t>(std::max<std::int64_t>(modified, 0));

    const json::Object info = read_info(file);
    if (const auto* duration = find<std::uint64_t>(info, "duration")) entry.duration = *duration;
    if (const auto* favorite = find<bool>(info, "favorite")) entry.favorite = *favorite;
    std::optional<std::string> own_name;
    if (kind == world_kind) {
        // Opens the recording itself, which clips and exports are spared. Its own creation time,
        // if it has one, replaces the file's, which copying can change.
        WorldRecording world(file);
        own_name = std::move(world.name);
        entry.minecraft = std::move(world.minecraft);
        entry.loader = std::move(world.loader);
        entry.createdAt = world.created_at.value_or(entry.createdAt);
    }
    entry.name = shown_name(info, own_name, filename);
    return entry;
}

// Counts as UTF-16 does: "a" is one unit, an emoji of four UTF-8 bytes is one character plus one,
// so two. 64 such emoji fill a limit of 128.
std::size_t utf16_length(std::string_view text) {
    constexpr unsigned char first_of_four = 0xf0; // begins a character that takes two units
    const auto is_long = [](char byte) { return static_cast<unsigned char>(byte) >= first_of_four; };
    return character_count(text) + std::count_if(text.begin(), text.end(), is_long);
}

} // namespace

std::vector<RecordingEntry> list_recordings(Profiles& profiles, const std::string& profile_id) {
    std::vector<RecordingEntry> recordings;
    for (const auto& [kind, _] : folders_of_kinds) {
        // Outside the try block, so an unknown profile or a folder that leads out fails the whole
        // listing, not just one entry.
        const fs::path folder = recordings_folder(profiles, profile_id, kind);
        if (!path_exists(folder, Links::followed)) continue;
        std::vector<FolderEntry> files = list_folder(folder);
        // Cut before the names are checked, so companion files count towards the limit too.
        if (files.size() > most_listed) files.resize(most_listed);
        for (const FolderEntry& file : files) {
            try {
                recordings.push_back(read_recording(folder, file.name, kind));
            } catch (const Error&) {
                // Something else, or a recording that was cut off at its very beginning.
            }
        }
    }
    // Favorites first, then the newest.
    std::stable_sort(recordings.begin(), recordings.end(), [](const auto& left, const auto& right) {
        if (left.favorite != right.favorite) return left.favorite;
        return left.createdAt > right.createdAt;
    });
    return recordings;
}

std::optional<std::string> read_recording_preview(Profiles& profiles, const RecordingName& recording) {
    const fs::path file = recording_sidecar_path(resolve_recording_file(profiles, recording), preview_ending);
    std::error_code missing;
    // If the size can't be read, file_size gives the largest possible number, which also ends here
    // without a preview.
    if (!path_exists(file, Links::followed) || fs::file_size(file, missing) > longest_preview)
        return std::nullopt;
    TokenFiles(profiles).refuse(file);
    const std::string picture = read_file(file);
    if (!picture.starts_with(png_signature)) return std::nullopt;
    return png_data_url(picture);
}

void update_recording(Profiles& profiles, const RecordingName& recording, const std::string& name,
                      bool favorite, std::stop_token stop) {
    const std::string_view new_name = trim(name);
    // Measured after trimming, so surrounding spaces don't count and a name made of them is
    // refused.
    if (new_name.empty() || utf16_length(new_name) > longest_shown_name || has_control_character(new_name)) {
        throw Error("Name muss 1–128 Zeichen enthalten.");
    }
    const fs::path file = resolve_recording_file(profiles, recording);
    // Starting from what is stored keeps keys that aren't set here. A damaged file reads as empty
    // and is replaced.
    json::Object info = read_info(file);
    info["name"] = new_name;
    info["favorite"] = favorite;
    // Read from the recording once and then stored, so later updates skip this and a listing can
    // show it without working it out.
    if (recording.kind == world_kind && !find<std::uint64_t>(info, "duration")) {
        info["duration"] = WorldRecording(file).read_duration(stop);
    }
    write_json_atomic(recording_sidecar_path(file, info_ending), json::Value(std::move(info)));
}

void delete_recording(Profiles& profiles, const RecordingName& recording) {
    const fs::path file = resolve_recording_file(profiles, recording);
    // All paths are worked out before anything is deleted: a companion that links out of the
    // folder throws while the recording is still whole.
    std::vector<fs::path> companions;
    for (const char* ending : {info_ending, preview_ending, ".edit.json", ".markers.json"}) {
        companions.push_back(recording_sidecar_path(file, ending));
    }
    // The recording goes first, so when this fails its companions are untouched. Of a link only
    // the link is removed.
    if (unlink(file.c_str()) != 0) throw SystemError(errno);
    for (const fs::path& companion : companions) {
        // Most recordings needn't have every companion, so a missing one is no error.
        if (unlink(companion.c_str()) != 0 && errno != ENOENT) throw SystemError(errno);
    }
}

void open_recording(Profiles& profiles, const Desktop& desktop, const std::string& profile_id,
                    const std::string& kind, const std::optional<std::string>& filename) {
    if (filename) {
        if (kind == world_kind) throw Error("Weltaufnahmen werden im Replay-Mod mit F8 geöffnet.");
        return desktop.open_with_system(resolve_recording_file(profiles, {profile_id, kind, *filename}));
    }
    create_folders(recordings_folder(profiles, profile_id, kind));
    // Resolved a second time because the folder now exists: only then is it checked to lie in the
    // game directory, which matters when "torvane" is a link.
    desktop.open_with_system(recordings_folder(profiles, profile_id, kind));
}
