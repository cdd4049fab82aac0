// The maker's social backend, and the commands over it.
#pragma once

#include "accounts/room.h"
#include "social/account_link.h"
#include "social/playing_activity.h"
#include "social/session_renewal.h"
#include "social/social_api.h"
#include "social/social_connection.h"
#include "social/social_session.h"

struct SocialRoom {
    SocialRoom(Foundation& base, SettingsRoom& settings, ProfilesRoom& profiles, AccountsRoom& accounts);

    SocialSession session;
    SessionRenewal renewal;
    SocialApi api;
    SocialConnection connection;
    AccountLink link;
    ActivityHeartbeat activity;
};
