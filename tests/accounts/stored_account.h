// An account as the vault holds it, and a watch for its tokens.
#pragma once

#include "accounts/account_records.h"
#include "accounts/microsoft_services.h"

#include <iostream>
#include <sstream>

inline Account stored_account(const std::string& name, std::optional<std::int64_t> issued_at = {}) {
    Account account;
    account.username = name;
    account.uuid = "uuid-of-" + name;
    account.accessToken = "minecraft-token-of-" + name;
    account.loginClientId = MicrosoftServices::get().clientId;
    account.sessionId = "session-of-" + name;
    account.refreshToken = "refresh-token-of-" + name;
    account.issuedAt = issued_at;
    return account;
}

/// Takes what is written to std::cerr as long as it lives.
class CapturedErrors {
public:
    ~CapturedErrors() { std::cerr.rdbuf(before_); }
    std::string text() const { return text_.str(); }

private:
    std::ostringstream text_;
    std::streambuf* const before_ = std::cerr.rdbuf(text_.rdbuf());
};
