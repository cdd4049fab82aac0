// The commands of the mod browser and of a profile's list of content.
#pragma once

#include "content/room.h"

namespace content {

/// What the platforms and the maker offer.
void add_platform_commands(Commands& commands, Room& room);
/// What lies in a profile, or is to.
void add_content_commands(Foundation& base, Profiles& profiles, Room& room);

} // namespace content
