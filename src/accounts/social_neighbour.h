// What this room asks of the room "social", which is built on it. `app/rooms.cpp` joins the two.
#pragma once

#include "accounts/account_records.h"

#include <functional>
#include <stop_token>

struct SocialNeighbour {
    /// Ends the session with the maker's service, in memory, in the vault and in the game folder of every
    /// profile. Never fails.
    std::function<void(std::stop_token)> disconnect;

    /// Has the maker's service link its account to the Minecraft account, which is the active one. Throws
    /// with the reason when it doesn't.
    std::function<void(const Account& active, std::stop_token)> sync_torvane_account_link;
};
