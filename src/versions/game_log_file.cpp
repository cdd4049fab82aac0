#include "versions/game_log_file.h"

#include "core/error.h"
#include "core/files/folders.h"

#include <fcntl.h>

GameLogFile::GameLogFile(const std::filesystem::path& game_dir, const Profile& profile,
                         std::string_view version_id) {
    const std::filesystem::path folder = game_dir / "logs";
    create_folders(folder);
    file_ = open_file(folder / "latest.log", O_WRONLY | O_CREAT | O_TRUNC | O_APPEND);
    write_game_log_line("launcher", "Start Profil '" + profile.name + "' (" + profile.id + ") mit " +
                                        std::string(version_id));
}

void GameLogFile::write_game_log_line(std::string_view source, std::string_view text) {
    std::string line = "[Torvane][";
    line.append(source).append("] ").append(text).append("\n");
    std::lock_guard lock(mutex_);
    try {
        write_all(file_.number(), line);
    } catch (const SystemError&) {
        // A full disk ends no game.
    }
}
