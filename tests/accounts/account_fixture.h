// A user with profiles and a vault, and accounts to put into it.
#pragma once

#include "accounts/microsoft_services.h"
#include "accounts/vault.h"
#include "profiles/profile_fixture.h"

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

class AccountTest : public ProfileTest {
protected:
    const std::filesystem::path vault_file = data / "vault.dat";
    const std::filesystem::path key_file = data / "vault.key";
    Vault vault{folders};

    void store(const std::vector<Account>& accounts) {
        vault.change([&](SavedAccounts& saved) {
            for (const Account& account : accounts) upsert_microsoft_account(saved, account);
        });
    }
};
