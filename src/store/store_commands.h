// What the page asks of the store and of the season pass.
#pragma once

#include "core/commands.h"
#include "social/social_api.h"

namespace store {

void add_store_commands(Commands& commands, SocialApi& api);
void add_season_pass_commands(Commands& commands, SocialApi& api);

} // namespace store
