// What the launcher notes of a launch, and what the game prints. While a game starts and runs,
// logs/latest.log is the game's alone: it archives the last game's there and begins its own. Our lines are
// kept beside it (logs/game-4711.log) and are added when the game has ended.
#pragma once

#include "core/files/descriptor.h"

#include <cstdint>
#include <filesystem>
#include <mutex>
#include <string>
#include <string_view>

class GameLogFile {
public:
    /// The line by which a start begins. Crash help reads no further back.
    static constexpr std::string_view start_of_start = "[Torvane][launcher] Start Profil '";

    /// Throws SystemError when there can be no log.
    explicit GameLogFile(const std::filesystem::path& game_dir);
    /// For a game that an earlier launcher has started; `log_before` is what that one's log told.
    GameLogFile(const std::filesystem::path& game_dir, std::uint32_t pid, std::string log_before);
    GameLogFile(const GameLogFile&) = delete;
    /// When there was no game, as after a repair or a failed start, the lines are added to latest.log.
    ~GameLogFile();

    /// Adds the line "[Torvane][source] text"; a failure is passed over.
    void write_game_log_line(std::string_view source, std::string_view text);

    /// The game's process runs.
    void begin_game(std::uint32_t pid);
    /// Tells latest.log as it was before the game from any later one.
    const std::string& log_before() const { return log_before_; }
    /// When somebody last wrote latest.log or our lines, in Unix seconds.
    std::uint64_t last_written() const;
    /// The game has ended. When it has begun no log of its own, the last one is archived as games do it, and
    /// our lines are the new one. Else only the message is added, and after a crash what was printed last and
    /// isn't in the log: there Java itself tells why it crashed.
    void end_game(std::string_view message, bool has_crashed);

private:
    std::filesystem::path latest() const { return folder_ / "latest.log"; }
    std::filesystem::path kept_lines_of(std::uint32_t pid) const;

    const std::filesystem::path folder_;
    const std::string log_before_;
    std::mutex mutex_;           // guards what follows: one line at a time
    std::string lines_;          // as long as there is no game
    std::filesystem::path kept_; // since there is one
    Descriptor file_;            // of that path, until the game has ended
};
