#include "accounts/room.h"

#include "accounts/account_commands.h"

AccountsRoom::AccountsRoom(Foundation& base, ProfilesRoom& profiles, SocialNeighbour social)
    : vault(base.folders), consents(base.data_dir, base.clock, base.log),
      microsoft_sessions(vault, generation, profiles.store, base.web, base.tasks, base.events, base.clock,
                         base.log),
      microsoft_sign_in(vault, generation, base.web, sign_in_window(base.environment, base.program),
                        base.tasks, base.events, base.clock, base.log),
      minecraft_identity(base.web, generation, base.clock),
      torvane_sign_in(vault, generation, consents, base.web, base.environment) {
    add_account_commands(base.commands, vault, generation, microsoft_sign_in, consents, profiles.store,
                         base.log, std::move(social));
}
