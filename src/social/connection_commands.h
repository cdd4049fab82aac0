// The commands by which the page signs the user in to the maker's service
// and connects with its social backend.
#pragma once

#include "accounts/account_generation.h"
#include "accounts/torvane_sign_in.h"
#include "accounts/vault.h"
#include "core/commands.h"
#include "social/account_link.h"
#include "social/playing_activity.h"
#include "social/social_connection.h"
#include "social/social_session.h"

void add_connection_commands(Commands& commands, TorvaneSignIn& sign_in, SocialSession& session,
                             SocialConnection& connection, ActivityHeartbeat& activity, AccountLink& link,
                             Vault& vault, AccountGeneration& generation);
