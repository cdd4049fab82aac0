// What the work on packs stands on. The room's functions take it as their first argument.
#pragma once

class Profiles;
class RunningGames;
class Settings;
struct Foundation;

namespace content {
struct Room;
}

namespace packs {

class PackStore;

struct Context {
    Foundation& base;
    const Settings& settings;
    Profiles& profiles;
    const RunningGames& games;
    content::Room& content;
    PackStore& store;
};

} // namespace packs
