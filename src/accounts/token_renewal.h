// Turns a Microsoft refresh token into a fresh Minecraft session, without the user.
#pragma once

#include "accounts/vault.h"
#include "core/clock.h"
#include "core/diagnostic_log.h"
#include "core/http/web.h"

#include <stop_token>

/// Microsoft no longer takes the refresh token: the user has to sign in again.
/// Every other failure says nothing about it.
class SessionRevoked : public Error {
public:
    using Error::Error;
};

/// The refresh token is spent by the first answer: from then on the vault has the new one, whatever follows.
/// That first request can't be stopped. Nothing is sent twice.
Account refresh_microsoft_tokens(const std::string& refresh_token, Vault& vault, http::Web& web,
                                 const Clock& clock, DiagnosticLog& log, std::stop_token stop);
