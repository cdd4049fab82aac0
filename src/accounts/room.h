// The Microsoft accounts and the maker's, and their commands.
#pragma once

#include "accounts/account_generation.h"
#include "accounts/consent_ledger.h"
#include "accounts/microsoft_sessions.h"
#include "accounts/microsoft_sign_in.h"
#include "accounts/minecraft_identity.h"
#include "accounts/social_neighbour.h"
#include "accounts/torvane_sign_in.h"
#include "accounts/vault.h"
#include "profiles/room.h"

struct AccountsRoom {
    AccountsRoom(Foundation& base, ProfilesRoom& profiles, SocialNeighbour social);

    Vault vault;
    AccountGeneration generation;
    ConsentLedger consents;
    MicrosoftSessions microsoft_sessions;
    MicrosoftSignIn microsoft_sign_in;
    MinecraftIdentity minecraft_identity;
    TorvaneSignIn torvane_sign_in;
};
