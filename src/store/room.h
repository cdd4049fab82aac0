// The maker's store and the season pass. Both live on the social backend; nothing of them is kept here.
#pragma once

struct Foundation;
struct SocialRoom;

namespace store {

struct Room {
    Room(Foundation& base, SocialRoom& social);
};

} // namespace store
