// A game directory as a launcher leaves it that was killed between two steps of a change.
#pragma once

#include "core/files/files.h"
#include "core/json/value.h"

#include <sys/stat.h>

#include <filesystem>
#include <string>

/// One mod was to take another's place: the old one still lies there, and the new one doesn't yet.
inline void interrupt_replacement(const std::filesystem::path& game_dir, const std::string& old_mod,
                                  const std::string& new_mod) {
    const auto state_of = [&](const std::string& path) -> json::Value {
        struct stat status {};
        if (stat((game_dir / path).c_str(), &status) != 0)
            return json::Object{{"inode", 0}, {"size", 0}, {"modifiedAt", 0}};
        return json::Object{
            {"inode", std::uint64_t(status.st_ino)},
            {"size", std::uint64_t(status.st_size)},
            {"modifiedAt", std::int64_t(status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec)}};
    };
    std::filesystem::create_directories(game_dir / "mods");
    std::filesystem::create_directories(game_dir / ".torvane");
    write_file_atomic(game_dir / "mods" / old_mod, old_mod);
    write_file_atomic(game_dir / "mods" / (new_mod + ".torvane-tmp"), new_mod);
    const auto step = [&](const std::string& mod, const std::string& after) {
        return json::Object{{"path", "mods/" + mod},
                            {"before", state_of("mods/" + mod)},
                            {"after", state_of(after)},
                            {"keepAs", ""}};
    };
    const json::Array steps{step(new_mod, "mods/" + new_mod + ".torvane-tmp"), step(old_mod, "nothing")};
    write_file_atomic(game_dir / ".torvane/unfinished-change.json",
                      json::write_compact_json(json::Value(steps)));
}
