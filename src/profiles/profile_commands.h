// The commands by which the page works with profiles and looks into their game directories.
#pragma once

#include "core/commands.h"
#include "core/http/web.h"
#include "profiles/profiles.h"

/// The list of profiles: get, select, create, update, delete.
void add_profile_commands(Commands& commands, Profiles& profiles);

/// Their files: tree, browser, worlds, logs and screenshots.
void add_profile_file_commands(Commands& commands, Profiles& profiles, http::Web& web);
