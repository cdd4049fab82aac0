// The accounts that the launcher keeps, as the vault and the page have them, and what is done to their list.
#pragma once

#include "core/json/records.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// A signed-in Microsoft account with its Minecraft profile.
struct Account {
    std::string username;
    std::string uuid;        // as the profile service wrote it; tells stored accounts apart
    std::string accessToken; // for the Minecraft services
    std::optional<std::string> skinUrl;
    std::optional<std::string> loginClientId; // the client that the refresh token was given to
    std::string sessionId;                    // no secret: what the page holds in place of the tokens
    std::optional<std::string> refreshToken;
    std::optional<std::int64_t> expiresAt; // Unix seconds, as is issuedAt
    std::optional<std::int64_t> issuedAt;

    bool operator==(const Account&) const = default;
};

/// The account of the maker's service.
struct TorvaneAccount {
    std::string id;
    std::string username;
    std::string displayName;
    std::optional<std::string> avatarUrl;
    bool isMember = false;

    bool operator==(const TorvaneAccount&) const = default;
};

/// What Spotify gave the launcher.
struct SpotifyCredentials {
    std::string access;
    std::string refresh;
    std::uint64_t expires = 0; // Unix seconds

    bool operator==(const SpotifyCredentials&) const = default;
};

/// The content of the vault.
struct SavedAccounts {
    std::optional<Account> microsoftAccount; // from before there was a list; none once it is loaded
    std::vector<Account> microsoftAccounts;  // in the order in which they were added
    std::optional<std::string> activeMicrosoftUuid;
    std::optional<TorvaneAccount> torvaneAccount;
    std::optional<std::string> socialRefreshToken; // of the session with the maker's service
    std::optional<SpotifyCredentials> spotifyCredentials;

    bool operator==(const SavedAccounts&) const = default;
};

/// The accounts as the page sees them, without a token.
struct AccountsState {
    std::optional<Account> microsoftAccount; // the active one
    std::vector<Account> microsoftAccounts;
    std::optional<std::string> activeMicrosoftUuid;
    std::optional<TorvaneAccount> torvaneAccount;
};

/// The text that stands for an account's tokens, followed by its sessionId.
inline constexpr std::string_view native_session_prefix = "native-session:";

/// The account without its tokens. Every account that leaves the program passes through here.
Account redact_account_for_ui(Account account);

/// nullptr when there is none.
const Account* find_stored_microsoft_account(const SavedAccounts& saved, std::string_view uuid);
const Account* active_microsoft_account(const SavedAccounts& saved);
Account* find_account_by_session(SavedAccounts& saved, std::string_view session_id);

/// Puts the account in the place of the one with its uuid, or at the end, and makes it active.
void upsert_microsoft_account(SavedAccounts& saved, const Account& account);
/// When the active account goes, the first one left becomes active. False when there was none to drop.
bool drop_account_by_uuid(SavedAccounts& saved, std::string_view uuid);
/// False when there is no such account.
bool set_active_microsoft_uuid(SavedAccounts& saved, std::string_view uuid);

/// Brings what an older launcher wrote into today's form, drops accounts that can't be renewed any more, and
/// sees to it that an account is active when there is one.
void normalize_saved_accounts(SavedAccounts& saved);

template <>
struct json::Describe<Account> {
    using R = Account;
    static constexpr Field fields[] = {
        field<&R::username>(),     field<&R::uuid>(),          field<&R::accessToken>(),
        field<&R::skinUrl>(),      field<&R::loginClientId>(), field<&R::sessionId>().defaulted(),
        field<&R::refreshToken>(), field<&R::expiresAt>(),     field<&R::issuedAt>(),
    };
    static constexpr Info info{"Account", fields};
};

template <>
struct json::Describe<TorvaneAccount> {
    using R = TorvaneAccount;
    static constexpr Field fields[] = {
        field<&R::id>(),        field<&R::username>(), field<&R::displayName>(),
        field<&R::avatarUrl>(), field<&R::isMember>(),
    };
    static constexpr Info info{"TorvaneAccount", fields};
};

template <>
struct json::Describe<SpotifyCredentials> {
    using R = SpotifyCredentials;
    static constexpr Field fields[] = {
        field<&R::access>(),
        field<&R::refresh>(),
        field<&R::expires>(),
    };
    static constexpr Info info{"Credentials", fields};
};

template <>
struct json::Describe<SavedAccounts> {
    using R = SavedAccounts;
    static constexpr Field fields[] = {
        field<&R::microsoftAccount>().left_out_when_empty(),
        field<&R::microsoftAccounts>().defaulted(),
        field<&R::activeMicrosoftUuid>(),
        field<&R::torvaneAccount>(),
        field<&R::socialRefreshToken>(),
        field<&R::spotifyCredentials>(),
    };
    static constexpr Info info{"SavedAccounts", fields};
};

template <>
struct json::Describe<AccountsState> {
    using R = AccountsState;
    static constexpr Field fields[] = {
        field<&R::microsoftAccount>(),
        field<&R::microsoftAccounts>(),
        field<&R::activeMicrosoftUuid>(),
        field<&R::torvaneAccount>(),
    };
    static constexpr Info info{"AccountsState", fields};
};
