/*
 * Builds the parts that launching needs, joins them to the rooms it is given, and then registers
 * the commands that work on them.
 */
#include "launch/room.h"

#include "launch/launch_commands.h"

// The initializers follow the order of the members in room.h: hooks goes into watch, both go into
// game, and game goes with content_before_launch into preparation.
LaunchRoom::LaunchRoom(Foundation& base, SettingsRoom& settings, ProfilesRoom& profiles, BridgeRoom& bridge,
                       VersionsRoom& versions, AccountsRoom& accounts, SocialRoom& social,
                       cosmetics::Room& cosmetics, content::Room& content, modpacks::Room& modpacks,
                       packs::Room& packs, FinishInterruptedWork finish_work)
    : hooks(base.environment, base.events, profiles.games),
      watch(base, profiles.games, profiles.store, social.connection, social.activity, hooks),
      game(base, settings, profiles, bridge, versions, accounts, cosmetics, hooks, watch),
      content_before_launch(base, content, modpacks.context, packs.context),
      preparation(base, profiles, accounts, social, cosmetics, std::move(finish_work), hooks,
                  content_before_launch, game) {
    add_launch_commands(base.commands, preparation, hooks, profiles.games, profiles.store);
}
