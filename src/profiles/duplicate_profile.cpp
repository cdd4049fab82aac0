#include "profiles/duplicate_profile.h"

#include "core/files/folders.h"
#include "core/tasks/tasks.h"
#include "core/text/text.h"
#include "profiles/profile_in_making.h"
#include "profiles/whole_copies.h"

Profile duplicate_profile(Profiles& profiles, const std::string& profile_id, const std::string& new_name,
                          std::stop_token stop) {
    auto [content, game_dir, kept] = begin_whole_copy(profiles, profile_id, stop);
    content.name = new_name;
    ProfileInMaking copy(profiles, std::move(content));

    const std::filesystem::path mods = game_dir / "mods", copied_mods = copy.game_dir() / "mods";
    if (is_folder(mods)) {
        create_folders(copied_mods);
        std::vector<FolderEntry> files = list_folder(mods);
        std::erase_if(files, [](const FolderEntry& entry) {
            return entry.kind != FolderEntry::Kind::file || entry.is_link;
        });
        constexpr std::size_t copies_at_once = 4;
        for_each_parallel(files, copies_at_once, stop,
                          [&](const FolderEntry& file, const std::stop_token& inner) {
                              with_prefix("mods/" + to_valid_utf8(file.name) + ": ", [&] {
                                  copy_file_to_free_name(mods / file.name, copied_mods / file.name, inner);
                              });
                          });
    }
    // What is known of the mods goes along. The packs' records don't: a copy follows no pack.
    const std::filesystem::path own_folder =
        profiles.user_folders().launcher_data_dir() / "profiles" / profile_id;
    const auto take_along = [&](const std::filesystem::path& record, const std::filesystem::path& copied) {
        if (!path_exists(record, Links::followed)) return;
        create_folders(copied.parent_path());
        copy_file_to_free_name(record, copied, stop);
    };
    take_along(game_dir / ".torvane/content-index.json", copy.game_dir() / ".torvane/content-index.json");
    for (const char* name :
         {"torvane_required.json", "torvane_required_owners.json", "torvane_required_game.json"})
        take_along(own_folder / name, copy.game_dir().parent_path() / name);
    return copy.store(stop);
}
