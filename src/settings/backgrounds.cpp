/*
 * Sorts a folder's files into pictures and videos by their names alone; no file is opened, so a
 * wrong ending gives a wrong kind. A folder that doesn't exist gives an empty list, not an error.
 */
#include "settings/backgrounds.h"

#include "core/files/folders.h"
#include "core/text/text.h"

#include <algorithm>

std::vector<LauncherBackgroundEntry> list_launcher_backgrounds(const std::filesystem::path& folder) {
    using Kind = LauncherBackgroundEntry::Kind;
    std::vector<LauncherBackgroundEntry> backgrounds;
    if (!is_folder(folder)) return backgrounds;
    for (const FolderEntry& entry : list_folder(folder)) {
        // A link is passed over even when it leads to a picture.
        if (entry.kind != FolderEntry::Kind::file || entry.is_link) continue;
        // Lowered first, so that "Beach.JPG" counts as well.
        const std::string ending = to_lower_ascii(std::filesystem::path(entry.name).extension().native());
        if (is_one_of(ending, ".png", ".jpg", ".jpeg", ".gif", ".webp", ".avif"))
            backgrounds.push_back({entry.name, Kind::image, entry.size});
        else if (is_one_of(ending, ".mp4", ".ogv", ".webm"))
            backgrounds.push_back({entry.name, Kind::video, entry.size});
    }
    std::ranges::sort(backgrounds, {}, &LauncherBackgroundEntry::name);
    return backgrounds;
}
