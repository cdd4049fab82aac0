// The store inside the running game. Prices and repeated requests are the backend's to judge: what the game
// sends goes out once, as it is.
#pragma once

#include "bridge/requests.h"
#include "core/http/web.h"

class SocialApi;
class Vault;

namespace store {

void add_store_requests(bridge::Requests& requests, const Vault& vault, SocialApi& api, http::Web& web);

} // namespace store
