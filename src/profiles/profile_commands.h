// The commands by which the page works with profiles and looks into their game directories.
#pragma once

#include "core/commands.h"
#include "core/http/web.h"
#include "platform/desktop.h"
#include "profiles/profiles.h"

/// The list of profiles: get, select, create, update, delete.
void add_profile_commands(Commands& commands, Profiles& profiles);

/// Their files: tree, browser, worlds, logs and screenshots.
void add_profile_file_commands(Commands& commands, Profiles& profiles, http::Web& web);

/// Whole profiles on their way to another machine or a second name: export, preview, import, duplicate.
void add_profile_transfer_commands(Commands& commands, Profiles& profiles, DiagnosticLog& log);

/// What the game has recorded: list, preview, update, delete, open.
void add_recording_commands(Commands& commands, Profiles& profiles, const Desktop& desktop);
