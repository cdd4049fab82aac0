// What the page hears of a game, beside the list of all that run (profiles/running_games.h).
#pragma once

#include "core/events.h"

#include <cstdint>
#include <optional>
#include <string>

struct GameStatus {
    std::string status; // "started", "running", "exited" or "crashed"
    std::optional<std::uint32_t> pid;
    std::optional<std::int32_t> exitCode;
    std::string message; // for the user
    std::optional<std::string> profileId;
    std::optional<std::string> profileName;
};
inline constexpr EventOf<GameStatus> game_status_event{"game-status"};

template <>
struct json::Describe<GameStatus> {
    using R = GameStatus;
    static constexpr Field fields[] = {
        field<&R::status>(),  field<&R::pid>(),       field<&R::exitCode>(),
        field<&R::message>(), field<&R::profileId>(), field<&R::profileName>(),
    };
    static constexpr Info info{"GameStatus", fields};
};

struct GameLogLine {
    std::string stream; // "stdout" or "stderr"
    std::string line;
};
inline constexpr EventOf<GameLogLine> game_log_line_event{"game-log-line"};

template <>
struct json::Describe<GameLogLine> {
    static constexpr Field fields[] = {field<&GameLogLine::stream>(), field<&GameLogLine::line>()};
    static constexpr Info info{"GameLogLine", fields};
};

/// For a game that didn't even start.
inline void emit_launch_failed_status(Events& events, const std::string& message) {
    events.send(game_status_event, GameStatus{"crashed", {}, {}, message, {}, {}});
}
