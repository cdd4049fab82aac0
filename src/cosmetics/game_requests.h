// What the running game may ask about the player's skins, and the checks that its store requests share.
#pragma once

#include "accounts/account_records.h"
#include "bridge/requests.h"

class Vault;

namespace cosmetics {

class Skins;

/// The account that a request about skins or the store is carried out for: the launcher's active one, and
/// only while that is the one that plays. Throws the text for the game otherwise, and for input that is too
/// long or holds control characters.
Account account_for_request(const Vault& vault, const bridge::BridgeRequest& request,
                            const bridge::BridgeLaunchContext& game);

void add_skin_requests(bridge::Requests& requests, const Vault& vault, Skins& skins);

} // namespace cosmetics
