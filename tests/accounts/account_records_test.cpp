/*
 * Tests the account records without commands or a vault: how they are written as JSON, how a
 * loaded set is put in order, and how accounts are added, chosen and dropped. Sets are built from
 * names, and `summary` turns the result into a short text, so one comparison checks the order, the
 * members and the active account together.
 */
#include "accounts/account_fixture.h"

namespace {

// The active id is taken as given, even if no account has it; some tests need just that.
SavedAccounts accounts_of(std::initializer_list<const char*> names, std::optional<std::string> active = {}) {
    SavedAccounts saved;
    for (const char* name : names) saved.microsoftAccounts.push_back(stored_account(name));
    saved.activeMicrosoftUuid = std::move(active);
    return saved;
}

/// "anna *ben": the accounts in their order, the active one marked.
std::string summary(const SavedAccounts& saved) {
    std::string text;
    for (const Account& account : saved.microsoftAccounts) {
        if (!text.empty()) text += ' ';
        // An empty optional equals no id, so without an active account nothing is marked.
        if (saved.activeMicrosoftUuid == account.uuid) text += '*';
        text += account.username;
    }
    return text;
}

} // namespace

TEST(AccountRecords, AreWrittenAsTheVaultAndThePageHaveThem) {
    // An empty object is a valid record: the list becomes empty and the other fields null. The old
    // single `microsoftAccount` is not written.
    EXPECT_EQ(json::write_compact_json(json::read_record_text<SavedAccounts>("{}")),
              R"({"microsoftAccounts":[],"activeMicrosoftUuid":null,"torvaneAccount":null,)"
              R"("socialRefreshToken":null,"spotifyCredentials":null})");

    Account account = stored_account("anna", -5);
    account.uuid = "1";
    account.loginClientId = "2";
    account.sessionId = "3";
    // The access token is built from session "3", and the negative time of issue is kept as it is.
    EXPECT_EQ(json::write_compact_json(redact_account_for_ui(account)),
              R"({"username":"anna","uuid":"1","accessToken":"native-session:3","skinUrl":null,)"
              R"("loginClientId":"2","sessionId":"3","refreshToken":null,"expiresAt":null,"issuedAt":-5})");

    // A record may also come as an array, with its values in the order of the fields.
    const auto maker = json::read_record_text<TorvaneAccount>(R"(["1","anna","Anna",null,true])");
    EXPECT_EQ(json::write_compact_json(maker),
              R"({"id":"1","username":"anna","displayName":"Anna","avatarUrl":null,"isMember":true})");
}

TEST(AccountRecords, AreNormalized) {
    SavedAccounts saved = accounts_of({"anna", "ben"}, "uuid-of-ben");
    normalize_saved_accounts(saved);
    EXPECT_EQ(summary(saved), "anna *ben");

    // No active id and one that fits no account end alike: the first account becomes active.
    for (std::optional<std::string> gone : {std::optional<std::string>(), std::optional<std::string>("x")}) {
        saved.activeMicrosoftUuid = gone;
        normalize_saved_accounts(saved);
        EXPECT_EQ(summary(saved), "*anna ben");
    }

    // The one account of an older launcher joins the list, unless the list knows better.
    saved = accounts_of({"anna"});
    saved.microsoftAccount = stored_account("clara");
    normalize_saved_accounts(saved);
    EXPECT_EQ(summary(saved), "*anna clara");
    saved.microsoftAccount = stored_account("anna");
    // The token differs from the one in the list, which shows below that the list's entry wins and
    // the single one is just cleared.
    saved.microsoftAccount->accessToken = "older";
    normalize_saved_accounts(saved);
    EXPECT_EQ(summary(saved), "*anna clara");
    EXPECT_EQ(saved.microsoftAccounts[0].accessToken, "minecraft-token-of-anna");
    EXPECT_EQ(saved.microsoftAccount, std::nullopt);
}

TEST(AccountRecords, DropAccountsThatCannotBeRenewed) {
    SavedAccounts saved =
        accounts_of({"stays", "other", "foreign", "unknown", "nameless"}, "uuid-of-foreign");
    // Of the five, only the first two remain: the untouched one and the one with the other
    // accepted client id. A foreign client id, none at all, or an empty session id drops an
    // account. The active one was among those, so the first that is left takes over.
    saved.microsoftAccounts[1].loginClientId = MicrosoftServices::get().otherClientId;
    saved.microsoftAccounts[2].loginClientId = "1" + MicrosoftServices::get().clientId;
    saved.microsoftAccounts[3].loginClientId.reset();
    saved.microsoftAccounts[4].sessionId.clear();
    normalize_saved_accounts(saved);
    EXPECT_EQ(summary(saved), "*stays other");

    saved = accounts_of({"nameless"}, "uuid-of-nameless");
    saved.microsoftAccounts[0].sessionId.clear();
    normalize_saved_accounts(saved);
    // When the last account goes, the active id goes with it.
    EXPECT_EQ(saved, SavedAccounts());
}

TEST(AccountRecords, TheListKeepsItsOrderAndAnActiveAccount) {
    SavedAccounts saved = accounts_of({"anna", "ben", "clara"}, "uuid-of-ben");
    Account renamed = stored_account("anna");
    renamed.username = "anna2";
    renamed.uuid = "UUID-OF-ANNA"; // is no other account
    // Ids are compared without regard to case, so this replaces the entry in its place and makes
    // it active. A new account joins at the end and becomes active too.
    upsert_microsoft_account(saved, renamed);
    EXPECT_EQ(summary(saved), "*anna2 ben clara");
    upsert_microsoft_account(saved, stored_account("dora"));
    EXPECT_EQ(summary(saved), "anna2 ben clara *dora");

    EXPECT_TRUE(set_active_microsoft_uuid(saved, "uuid-of-ben"));
    // An unknown id is refused and Ben stays active.
    EXPECT_FALSE(set_active_microsoft_uuid(saved, "uuid-of-clara2"));
    // Dashes don't matter either. The second try finds nothing, as the account is already gone.
    EXPECT_TRUE(drop_account_by_uuid(saved, "uuidofclara"));
    EXPECT_FALSE(drop_account_by_uuid(saved, "uuid-of-clara"));
    EXPECT_EQ(summary(saved), "anna2 *ben dora");
    // Dropping the active account passes its role to the first in the list.
    EXPECT_TRUE(drop_account_by_uuid(saved, "uuid-of-ben"));
    EXPECT_EQ(summary(saved), "*anna2 dora");
    drop_account_by_uuid(saved, "uuid-of-anna");
    drop_account_by_uuid(saved, "uuid-of-dora");
    EXPECT_EQ(saved, SavedAccounts());
}
