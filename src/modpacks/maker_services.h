// Whether the services answer that a new version of one of the maker's packs comes from. Whoever changes a
// profile's game version without them leaves the player with mods that don't fit.
#pragma once

#include "modpacks/installation.h"

namespace content {
struct TorvaneModpackDetail;
}

namespace modpacks {

/// Asks each platform for a few of the pack's mods, and each host that something required is to come
/// from for one file, all side by side and for five seconds. Throws http::Failure for one that is silent,
/// can't be reached or fails. A refusal is an answer.
void check_services_answer(const Context& context, const Profiles::AtWork& work,
                           const content::TorvaneModpackDetail& detail, std::stop_token stop);

} // namespace modpacks
