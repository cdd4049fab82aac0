// The maker's store and the season pass. Both live on the social backend; nothing of them is kept here.
#pragma once

struct AccountsRoom;
struct BridgeRoom;
struct Foundation;
struct SocialRoom;

namespace store {

struct Room {
    Room(Foundation& base, BridgeRoom& bridge, AccountsRoom& accounts, SocialRoom& social);
};

} // namespace store
