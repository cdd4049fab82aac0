#include "accounts/account_records.h"

#include "accounts/microsoft_services.h"
#include "core/text/text.h"

#include <algorithm>
#include <utility>

namespace {

template <class Accounts, class Test>
auto find_account(Accounts& accounts, Test is_meant) {
    auto found = std::find_if(accounts.begin(), accounts.end(), is_meant);
    return found == accounts.end() ? nullptr : &*found;
}

auto has_uuid(std::string_view uuid) {
    return [uuid](const Account& account) { return is_same_uuid(account.uuid, uuid); };
}

bool can_be_renewed(const Account& account) {
    const MicrosoftServices& services = MicrosoftServices::get();
    return !account.sessionId.empty() &&
           (account.loginClientId == services.clientId || account.loginClientId == services.otherClientId);
}

} // namespace

Account redact_account_for_ui(Account account) {
    account.accessToken = std::string(native_session_prefix) + account.sessionId;
    account.refreshToken.reset();
    return account;
}

const Account* find_stored_microsoft_account(const SavedAccounts& saved, std::string_view uuid) {
    return find_account(saved.microsoftAccounts, has_uuid(uuid));
}

const Account* active_microsoft_account(const SavedAccounts& saved) {
    return saved.activeMicrosoftUuid ? find_stored_microsoft_account(saved, *saved.activeMicrosoftUuid)
                                     : nullptr;
}

Account* find_account_by_session(SavedAccounts& saved, std::string_view session_id) {
    return find_account(saved.microsoftAccounts,
                        [&](const Account& account) { return account.sessionId == session_id; });
}

void upsert_microsoft_account(SavedAccounts& saved, const Account& account) {
    if (Account* stored = find_account(saved.microsoftAccounts, has_uuid(account.uuid))) {
        const Account before = std::exchange(*stored, account);
        // A sign-in that brings no refresh token leaves the one that was given to the same client.
        if (!account.refreshToken && before.loginClientId == account.loginClientId)
            stored->refreshToken = before.refreshToken;
    } else {
        saved.microsoftAccounts.push_back(account);
    }
    saved.activeMicrosoftUuid = account.uuid;
}

bool drop_account_by_uuid(SavedAccounts& saved, std::string_view uuid) {
    std::vector<Account>& accounts = saved.microsoftAccounts;
    if (std::erase_if(accounts, has_uuid(uuid)) == 0) return false;
    if (!active_microsoft_account(saved)) {
        saved.activeMicrosoftUuid.reset();
        if (!accounts.empty()) saved.activeMicrosoftUuid = accounts.front().uuid;
    }
    return true;
}

bool set_active_microsoft_uuid(SavedAccounts& saved, std::string_view uuid) {
    if (!find_stored_microsoft_account(saved, uuid)) return false;
    saved.activeMicrosoftUuid = uuid;
    return true;
}

void normalize_saved_accounts(SavedAccounts& saved) {
    std::vector<Account>& accounts = saved.microsoftAccounts;
    if (saved.microsoftAccount && !find_stored_microsoft_account(saved, saved.microsoftAccount->uuid)) {
        accounts.push_back(*saved.microsoftAccount);
    }
    saved.microsoftAccount.reset();
    std::erase_if(accounts, [](const Account& account) { return !can_be_renewed(account); });
    if (!active_microsoft_account(saved)) {
        saved.activeMicrosoftUuid.reset();
        if (!accounts.empty()) saved.activeMicrosoftUuid = accounts.front().uuid;
    }
}
