/*
 * Connects the page's commands for sharing profiles and for importing from other launchers with
 * the objects that do the work. The constructor builds the room's members and then registers three
 * groups of commands: queries to the share service, operations that can be cancelled by an id, and
 * the scan and import of external instances. The lambdas hold references to the room, its members
 * and the other rooms' stores, so these must stay where they are for as long as a command can be
 * called.
 */
#include "sharing/room.h"

#include "core/text/text.h"
#include "sharing/external_import.h"
#include "sharing/external_scan.h"
#include "sharing/share_checks.h"
#include "sharing/share_import.h"

namespace sharing {
namespace {

using Text = const std::string&;
using Stop = std::stop_token;

void add_query_commands(Commands& commands, const ShareBackend& backend) {
    commands.add("social_get_profile_share_limits", {},
                 [&](Stop stop) { return ShareClient(backend).limits(stop); });
    // The keys name the page's arguments in the order of the lambda's parameters; the stop token
    // comes before them and has no key. Changing one order means changing the other.
    commands.add("social_get_profile_shares", {"cursor"}, [&](Stop stop, std::optional<std::string> cursor) {
        return ShareClient(backend).shares(cursor, stop);
    });
    commands.add("social_get_profile_share", {"code"},
                 [&](Stop stop, Text code) { return ShareClient(backend).look_up(code, stop); });
    commands.add("social_revoke_profile_share", {"shareId"}, [&](Stop stop, Text id) {
        // The id becomes part of the request's path, so it is checked before anything is sent, and
        // encoded as well.
        validate_share_id(id);
        ShareClient(backend).send_share_request({.method = "DELETE", .url = "/" + percent_encode(id)}, stop);
    });
}

void add_operation_commands(Commands& commands, Room& room, Profiles& profiles, cosmetics::Outfits& outfits) {
    // Registers a command whose id is also made known to `room.operations` by a hook on the call
    // itself. The hook reads the raw arguments and passes over an id that is missing or no text.
    // It captures `room` alone, because it outlives this function's locals.
    auto add_operation = [&](std::string_view name, Commands::Keys keys, auto body) {
        commands.add(name, keys, body).when_called = [&room](json::Object& arguments) {
            if (const auto id = arguments.find("operationId"); id != arguments.end()) {
                if (const auto* text = id->second.get<std::string>()) room.operations.expect(*text);
            }
        };
    };
    add_operation("profile_share_prepare", {"operationId", "profileId", "paths", "name"},
                  [&](Stop stop, Text id, Text profile_id, const std::vector<std::string>& paths, Text name) {
                      // A named local, so that the operation spans the whole of `prepare` and ends
                      // with the command, whether that returns or throws.
                      const ShareOperation operation(room.operations, id, stop);
                      return room.drafts.prepare(operation, profile_id, paths, name);
                  });
    add_operation("social_publish_profile_share",
                  {"operationId", "draftId", "expiresInDays", "redistributionConfirmed"},
                  [&](Stop stop, Text id, Text draft_id, std::uint32_t days, bool confirmed) {
                      // Asked before the ShareOperation is made, so a publication that wasn't
                      // confirmed doesn't begin an operation.
                      if (!confirmed) throw Error("Bitte die Weitergabe der ausgewählten Dateien bestätigen");
                      const ShareOperation operation(room.operations, id, stop);
                      return room.publishing.publish(operation, draft_id, days);
                  });
    add_operation("social_import_profile_share", {"operationId", "code", "expectedSha256", "name"},
                  [&](Stop stop, Text id, Text code, Text expected_sha256, Text name) {
                      const ShareOperation operation(room.operations, id, stop);
                      return import_profile_share(operation, ShareClient(room.backend), profiles, outfits,
                                                  code, expected_sha256, name);
                  });
    // Immediate, because a cancel has to get through while the operation it names is still
    // running.
    commands.add_immediate("profile_share_cancel", {"operationId"},
                           [&](Text id) { room.operations.cancel_share_operation(id); });

    commands.add("profile_share_scan", {"profileId"},
                 [&](Stop stop, Text profile_id) { return room.drafts.scan(profile_id, stop); });
    commands.add("profile_share_discard", {"draftId"}, [&](Text draft_id) {
        // Any running operation blocks this, not just one on the same draft, since preparing and
        // publishing both work on `room.drafts`.
        if (room.operations.is_one_running()) throw Error("Laufenden Vorgang zuerst beenden");
        room.drafts.discard(draft_id);
    });
}

void add_external_commands(Foundation& base, Profiles& profiles) {
    base.commands.add("get_external_launcher_default_paths", {"kind"}, [&](ExternalLauncherKind kind) {
        std::vector<std::string> texts;
        // Paths go to the page as valid UTF-8. Folders that don't exist are listed too, as
        // suggestions of where to look.
        for (const auto& folder : default_instance_folders(base.folders, kind))
            texts.push_back(to_valid_utf8(folder.native()));
        return texts;
    });
    // Without a custom path the default folders of this kind are searched.
    base.commands.add("scan_external_launcher", {"kind", "customPath"},
                      [&](Stop stop, ExternalLauncherKind kind, std::optional<std::string> custom_path) {
                          return scan_external_instances(base.folders, kind, custom_path, stop);
                      });
    base.commands.add("scan_all_external_launchers", {},
                      [&](Stop stop) { return scan_all_external_instances(base.folders, stop); });
    // The instances are those the page sends back, not the scan's own objects, which is why the
    // import checks versions, loader and folders itself.
    base.commands.add(
        "import_external_instances", {"instances", "categories"},
        [&](Stop stop, const std::vector<ExternalInstance>& instances, ImportCategories categories) {
            return import_external_instances(profiles, base.events, instances, categories, stop);
        });
}

} // namespace

Room::Room(Foundation& base, SettingsRoom& settings, ProfilesRoom& profiles, AccountsRoom& accounts,
           SocialRoom& social, cosmetics::Room& cosmetics)
    : backend{base.web, accounts.vault, social.session, social.api}, operations(base.events),
      drafts(profiles.store, profiles.games, settings.store, base.digests),
      publishing(drafts, backend, base.tasks) {
    // The commands are added once the members exist, for the lambdas refer to them. `publishing`
    // is given `drafts` and `backend`, so the class has to declare it after those two: members are
    // initialised in the order of their declaration, whatever the order written here.
    add_query_commands(base.commands, backend);
    add_operation_commands(base.commands, *this, profiles.store, cosmetics.outfits);
    add_external_commands(base, profiles.store);
}

} // namespace sharing
