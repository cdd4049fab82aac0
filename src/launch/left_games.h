// What a launcher leaves behind for the next one when it ends before its games do, however it ends: which
// games run, and what is to be done after them. It is kept in left-games.json.
#pragma once

#include "core/json/records.h"
#include "profiles/running_games.h"

#include <cstdint>
#include <string>

struct LeftGame {
    std::string process; // Process::identity
    GameInstance game;
    std::string minecraftVersion;
    std::string gameDir;
    std::string argumentFile; // empty for none
    std::string logBefore;    // GameLogFile::log_before
    std::string postExitHook;
    std::string hookProcess;        // once the game has ended and its hook runs
    std::uint64_t startedAfter = 0; // the machine's start, in seconds
};

template <>
struct json::Describe<LeftGame> {
    using R = LeftGame;
    static constexpr Field fields[] = {
        field<&R::process>(),      field<&R::game>(),         field<&R::minecraftVersion>(),
        field<&R::gameDir>(),      field<&R::argumentFile>(), field<&R::logBefore>(),
        field<&R::postExitHook>(), field<&R::hookProcess>(),  field<&R::startedAfter>(),
    };
    static constexpr Info info{"LeftGame", fields};
};
