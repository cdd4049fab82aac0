// A second profile like the first, with its mods but without its worlds and settings files.
#pragma once

#include "profiles/profiles.h"

Profile duplicate_profile(Profiles& profiles, const std::string& profile_id, const std::string& new_name,
                          std::stop_token stop = {});
