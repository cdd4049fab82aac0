#include "social/room.h"

#include "social/commands/topics.h"
#include "social/connection_commands.h"

SocialRoom::SocialRoom(Foundation& base, SettingsRoom& settings, ProfilesRoom& profiles,
                       AccountsRoom& accounts)
    : session(profiles.store, profiles.games, base.clock),
      renewal(session, accounts.vault, accounts.generation, base.web, base.tasks, base.environment, base.log),
      api(session, renewal, base.web, base.clock), connection(session, renewal, api, accounts.vault),
      link(connection, api, session, accounts.microsoft_sessions, accounts.vault, accounts.generation,
           base.web, base.tasks, base.clock),
      activity(connection, session, renewal, profiles.games, base.tasks, base.clock) {
    add_connection_commands(base.commands, accounts.torvane_sign_in, session, connection, activity, link,
                            accounts.vault, accounts.generation);
    social::add_user_profile_commands(base.commands, api, connection, activity);
    social::add_friend_commands(base.commands, api, connection);
    social::add_message_commands(base.commands, api);
    social::add_notification_commands(base.commands, api);
    social::add_party_commands(base.commands, api);
    social::add_shared_world_commands(base.commands, api);
    social::add_relay_file_commands(base.commands, settings.store);
    social::add_administration_commands(base.commands, api);
}
