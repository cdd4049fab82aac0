// The user's own commands around a game: one line for his shell each.
#pragma once

#include "core/environment.h"
#include "core/process.h"

#include <filesystem>
#include <functional>
#include <stop_token>
#include <string>

enum class Hook {
    pre_launch, // ends with the launcher: there will be no game
    post_exit   // goes on without it: it may be saving something
};

/// Runs the command in this folder and waits for its end, however long that takes; a blank one is nothing to
/// run. Its output goes to our standard error. `has_started` is told of the process. Throws "Pre-Launch-Hook
/// fehlgeschlagen: exit code: 3".
void run_hook(Hook hook, const std::string& command, const std::filesystem::path& folder,
              const Environment& environment, std::stop_token stop,
              const std::function<void(const Process&)>& has_started = {});
