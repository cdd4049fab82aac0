// The commands by which the page signs accounts in and out and chooses among them.
// None of their answers holds a token.
#pragma once

#include "accounts/account_generation.h"
#include "accounts/consent_ledger.h"
#include "accounts/microsoft_sign_in.h"
#include "accounts/social_neighbour.h"
#include "accounts/vault.h"
#include "core/commands.h"
#include "core/diagnostic_log.h"
#include "profiles/profiles.h"

void add_account_commands(Commands& commands, Vault& vault, AccountGeneration& generation,
                          MicrosoftSignIn& sign_in, const ConsentLedger& consents, Profiles& profiles,
                          DiagnosticLog& log, SocialNeighbour social);
