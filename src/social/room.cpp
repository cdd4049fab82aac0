#include "social/room.h"

#include "social/connection_commands.h"

SocialRoom::SocialRoom(Foundation& base, ProfilesRoom& profiles, AccountsRoom& accounts)
    : session(profiles.store),
      renewal(session, accounts.vault, accounts.generation, base.web, base.tasks, base.environment, base.log),
      api(session, renewal, base.web, base.clock), connection(session, renewal, api, accounts.vault),
      link(connection, api, session, accounts.microsoft_sessions, accounts.vault, accounts.generation,
           base.web, base.tasks, base.clock),
      activity(connection, api, session, renewal, base.tasks, base.clock) {
    add_connection_commands(base.commands, accounts.torvane_sign_in, session, connection, link,
                            accounts.vault, accounts.generation);
}
