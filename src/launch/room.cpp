#include "launch/room.h"

#include "launch/launch_commands.h"

LaunchRoom::LaunchRoom(Foundation& base, SettingsRoom& settings, ProfilesRoom& profiles, BridgeRoom& bridge,
                       VersionsRoom& versions, AccountsRoom& accounts, SocialRoom& social,
                       cosmetics::Room& cosmetics, content::Room& content, modpacks::Room& modpacks,
                       packs::Room& packs, FinishInterruptedWork finish_work)
    : hooks(base.environment, base.events, profiles.games),
      watch(base, profiles.games, profiles.store, social.connection, social.activity, hooks),
      game(settings.store, profiles.store, versions.preparation, cosmetics.emotes, bridge.core,
           profiles.tokens, accounts.vault, hooks, watch, base.events, base.clock, base.environment),
      content_before_launch(base, content, modpacks.context, packs.context),
      preparation(profiles.store, profiles.games, accounts.vault, accounts.microsoft_sessions,
                  accounts.minecraft_identity, social.connection, social.session, cosmetics.equipment,
                  std::move(finish_work), hooks, content_before_launch, game, base.tasks, base.events) {
    add_launch_commands(base.commands, preparation, hooks, profiles.games, profiles.store);
}
