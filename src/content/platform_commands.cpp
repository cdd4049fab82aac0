/*
 * Makes the platform lookups callable as commands, by name and with named arguments. Each handler
 * turns its arguments into a `Search`, a `GameFilter` or an id, hands them on with the command's
 * stop token and returns the answer of the platform object. The handlers do no work of their own
 * beyond that; errors pass through them to whoever runs the command. They refer to the members of
 * the `Room` they were registered for, so that room has to outlast them and stay where it is.
 */
#include "content/content_commands.h"
#include "content/curseforge_records.h"
#include "content/manual_download.h"
#include "content/modrinth_records.h"
#include "content/torvane_records.h"

namespace {

// What may be told about the key: whether there is one, where it comes from and how long it is.
// The text itself has no field here, as it must not be shown.
struct KeyStatus {
    bool configured = false;
    std::string source;
    std::uint64_t length = 0;
};

} // namespace

template <>
struct json::Describe<KeyStatus> {
    using R = KeyStatus;
    // These fields decide what is written out. A new member of the struct stays unseen until it is
    // listed here.
    static constexpr Field fields[] = {field<&R::configured>(), field<&R::source>(), field<&R::length>()};
    static constexpr Info info{"CurseForgeApiKeyStatus", fields};
};

namespace content {
namespace {

using Text = std::optional<std::string>;

/// For a command that is one request: it tells the user why it can't be sent, and doesn't wait.
constexpr http::Admission at_once = http::Admission::refused;

// An argument that is left out becomes an empty text, which sets no condition.
GameFilter filter_of(const Text& game_version, const Text& loader) {
    return {game_version.value_or(""), loader.value_or("")};
}

/// Both platforms are searched with the same arguments.
template <class Query>
void add_search(Commands& commands, std::string_view name, Query query) {
    // The names are matched to the handler's parameters by position, after the stop token. Whoever
    // adds or moves one must change both lists alike.
    commands.add(name, {"query", "contentType", "gameVersion", "loader", "sort", "limit", "offset"},
                 [query](std::stop_token stop, std::string text, std::string type, Text game_version,
                         Text loader, Text sort, std::uint32_t limit, std::uint32_t offset) {
                     // `query` was captured by value, since the handler is called long after
                     // `add_search` has returned. A missing sort becomes an empty text, which
                     // means by relevance.
                     return query(Search{text, type, filter_of(game_version, loader), sort.value_or(""),
                                         limit, offset},
                                  stop);
                 });
}

void add_modrinth_commands(Commands& commands, const Modrinth& modrinth) {
    // The lambda is copied into the handler, but `modrinth` in it is still a reference to the
    // room's own object.
    add_search(commands, "search_modrinth_mods", [&](const Search& search, std::stop_token stop) {
        return modrinth.query_modrinth_search(search, stop, at_once);
    });
    commands.add("get_modrinth_mod", {"projectId"}, [&](std::stop_token stop, std::string id) {
        return modrinth.fetch_modrinth_project(id, stop, at_once);
    });
    commands.add("get_modrinth_versions", {"projectId", "gameVersion", "loader"},
                 [&](std::stop_token stop, std::string id, Text game_version, Text loader) {
                     return modrinth.fetch_modrinth_project_versions(id, filter_of(game_version, loader),
                                                                     stop, at_once);
                 });
}

void add_curseforge_commands(Commands& commands, const PlatformAccess& access, const CurseForge& curseforge,
                             const CurseForgeFiles& files) {
    // This reads only what the constructor of `PlatformAccess` has settled. No request is sent, so
    // there is no stop token to pass on. Without a key the answer is false, "none" and 0.
    commands.add_immediate("get_curseforge_api_key_status", {}, [&] {
        return KeyStatus{access.has_curseforge_key(), access.curseforge_key().source,
                         access.curseforge_key().text.size()};
    });
    add_search(commands, "search_curseforge_mods", [&](const Search& search, std::stop_token stop) {
        return curseforge.query_curseforge_search(search, stop, at_once);
    });
    commands.add("get_curseforge_mod", {"modId"}, [&](std::stop_token stop, std::uint64_t id) {
        return curseforge.fetch_curseforge_mod(id, stop, at_once);
    });
    commands.add("get_curseforge_versions", {"modId", "gameVersion", "loader"},
                 [&](std::stop_token stop, std::uint64_t id, Text game_version, Text loader) {
                     return curseforge.fetch_curseforge_mod_files(id, filter_of(game_version, loader), stop,
                                                                  at_once);
                 });
    commands.add("prepare_curseforge_manual_download", {"fileId"},
                 [&](std::stop_token stop, std::uint64_t id) {
                     // Unlike the lookups above, this and the import below pass no admission:
                     // `at_once` is for commands that are a single request.
                     return files.prepare_curseforge_manual_download(id, stop);
                 });
    commands.add("import_curseforge_manual_file", {"fileId", "localPath"},
                 [&](std::stop_token stop, std::uint64_t id, std::string path) {
                     // Nothing is returned: the command has succeeded when no error is thrown.
                     files.import_curseforge_manual_file(id, path, stop);
                 });
}

void add_catalog_commands(Commands& commands, const TorvaneCatalog& catalog) {
    commands.add("fetch_torvane_content", {"contentType", "gameVersion"},
                 [&](std::stop_token stop, std::string type, Text game_version) {
                     // An empty game version leaves the condition out of the query, so releases
                     // for other versions come back, too.
                     return catalog.fetch_torvane_catalog_content(type, game_version.value_or(""), stop);
                 });
    commands.add("fetch_torvane_modpacks", {"game"}, [&](std::stop_token stop, std::string game) {
        return catalog.fetch_torvane_modpack_list(game, stop);
    });
    commands.add("fetch_mandatory_mods_list", {"mcVersion", "loader"},
                 [&](std::stop_token stop, std::string game_version, std::string loader) {
                     // No value means that the list couldn't be had. The command doesn't pass this
                     // difference on: its caller gets an empty list, as if no mods were mandatory.
                     return catalog.fetch_mandatory_mods_list({game_version, loader}, stop)
                         .value_or(std::vector<MandatoryModEntry>());
                 });
}

} // namespace

void add_platform_commands(Commands& commands, Room& room) {
    add_modrinth_commands(commands, room.modrinth);
    add_curseforge_commands(commands, room.access, room.curseforge, room.curseforge_files);
    add_catalog_commands(commands, room.catalog);
}

} // namespace content
