// A game directory as a launcher leaves it that was killed between two steps of a change. The next launcher
// reads at its start what there is to finish.
#pragma once

#include "core/files/change_journals.h"
#include "core/files/files.h"
#include "core/json/value.h"
#include "core/text/text.h"

#include <filesystem>
#include <string>

/// The new content of these files lies beside them, and nothing is in place yet.
inline void interrupt_change(const std::filesystem::path& data_dir, const std::filesystem::path& game_dir,
                             const std::vector<std::string>& replaced,
                             const std::vector<std::string>& removed = {}) {
    const auto told = [](const std::optional<KnownFile>& file) {
        return file ? json::Value(json::Object{{"size", file->size}, {"modifiedAt", file->modifiedAt}})
                    : json::Value();
    };
    json::Array changes;
    for (const auto* paths : {&replaced, &removed}) {
        for (const std::string& path : *paths) {
            const std::filesystem::path target = game_dir / path;
            changes.push_back(json::Object{
                {"path", percent_encode(target.native())},
                {"before", told(look_at(target))},
                {"after", paths == &replaced ? told(look_at(new_beside(target))) : json::Value()},
                {"keepAs", ""},
            });
        }
    }
    const json::Object part{{"folder", percent_encode(game_dir.native())}, {"changes", std::move(changes)}};
    write_file_atomic(
        data_dir / "unfinished-changes/of-a-killed-launcher.json",
        json::write_compact_json(json::Object{{"isWritten", true}, {"parts", json::Array{part}}}));
}

/// One mod was to take another's place.
inline void interrupt_replacement(const std::filesystem::path& data_dir,
                                  const std::filesystem::path& game_dir, const std::string& old_mod,
                                  const std::string& new_mod) {
    std::filesystem::create_directories(game_dir / "mods");
    write_file_atomic(game_dir / "mods" / old_mod, old_mod);
    write_file_atomic(game_dir / "mods" / (new_mod + ".torvane-tmp"), new_mod);
    interrupt_change(data_dir, game_dir, {"mods/" + new_mod}, {"mods/" + old_mod});
}
