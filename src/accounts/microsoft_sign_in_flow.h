// One sign-in of a Microsoft account, from an Xbox device token over the window in which the user signs in to
// the player's Minecraft session.
#pragma once

#include "accounts/account_records.h"
#include "core/clock.h"
#include "core/events.h"
#include "core/http/web.h"
#include "platform/sign_in_window.h"

#include <stop_token>

inline constexpr EventOf<std::string> microsoft_login_event{"microsoft-login-status"};

/// Stores nothing and sends nothing twice: the first failure ends it. The page hears
/// "microsoft-login-status": "window", then "verifying".
Account microsoft_sign_in_flow(http::Web& web, const SignInWindow& window, Events& events, const Clock& clock,
                               std::stop_token stop);
