/*
 * Tests the account commands as the page calls them, by the text that each one answers and by what
 * it leaves in the vault, the profiles and the log. The fixture replaces the social room by two
 * callbacks that write into `told`, so a test can compare which calls were made and in which
 * order. Accounts get into the vault by `store`, where the last one becomes the active one.
 */
#include "accounts/account_commands.h"

#include "accounts/account_fixture.h"

namespace {

class AccountCommandsTest : public OnlineAccountTest {
protected:
    ConsentLedger consents{data, clock, log};
    // Each call adds a word with a space after it: "disconnect " or the access token of the active
    // account.
    std::string told;                    // what the social room was asked
    std::optional<std::size_t> playable; // Microsoft accounts when it was asked to disconnect
    Tasks tasks;
    // Declared after `tasks`, which it takes in its constructor.
    MicrosoftSignIn sign_in{vault, generation, web, microsoft.window(), tasks, events, clock, log};

    AccountCommandsTest() {
        add_account_commands(commands, vault, generation, sign_in, consents, profiles, log,
                             {.disconnect =
                                  [this](std::stop_token) {
                                      told += "disconnect ";
                                      // If the vault can't be read, `playable` keeps its earlier
                                      // value and the disconnect still counts as done.
                                      pass_over_errors(
                                          [&] { playable = vault.load_vault().microsoftAccounts.size(); });
                                  },
                              .sync_torvane_account_link =
                                  [this](const Account& active, std::stop_token) {
                                      told += active.accessToken + " ";
                                      // It fails on every call, so the tests also show that a
                                      // command succeeds when the link to the maker's account does
                                      // not.
                                      throw Error("no such service");
                                  }});
    }
    // Stops the tasks while `sign_in` and the other members still exist; they are destroyed only
    // after this body.
    ~AccountCommandsTest() override { tasks.stop(); }

    json::Value uuid_of(const std::string& player) const {
        return json::Object{{"uuid", stored_account(player).uuid}};
    }
    // The text by which a command answers an account: the stored one after redaction.
    static std::string shown(const std::string& player) {
        return json::write_compact_json(redact_account_for_ui(stored_account(player)));
    }
    // Adds a profile that belongs to the player's account and returns its id, for `is_linked` to
    // ask later whether the tie is still there. The account itself need not be in the vault.
    std::string link(const std::string& player) {
        Profile profile = profiles.add_new_profile("of " + player, "1.21", ModLoader::vanilla);
        profile.accountUuid = stored_account(player).uuid;
        profiles.replace_profile(profile);
        return profile.id;
    }
    bool is_linked(const std::string& profile_id) {
        // The profile must exist, since the result of `find` is used without a test.
        return profiles.load_profile_store().find(profile_id)->accountUuid.has_value();
    }
};

const json::Value maker_account =
    json::parse(R"({"id":"7","username":"anna","displayName":"Anna","avatarUrl":null,"isMember":true})");

} // namespace

TEST_F(AccountCommandsTest, ThePageSeesAccountsWithoutTokens) {
    EXPECT_EQ(call("get_saved_accounts"), R"({"microsoftAccount":null,"microsoftAccounts":[],)"
                                          R"("activeMicrosoftUuid":null,"torvaneAccount":null})");
    store({stored_account("anna"), stored_account("ben")});
    // These secrets have no field in the answer. The comparison below is with the whole text, so
    // one that slipped in would fail it.
    vault.change([](SavedAccounts& saved) {
        saved.socialRefreshToken = "secret";
        saved.spotifyCredentials = SpotifyCredentials{"secret", "secret", 1};
    });
    EXPECT_EQ(call("get_saved_accounts"),
              R"({"microsoftAccount":)" + shown("ben") + R"(,"microsoftAccounts":[)" + shown("anna") + "," +
                  shown("ben") + R"(],"activeMicrosoftUuid":"uuid-of-ben","torvaneAccount":null})");
    EXPECT_NE(shown("ben").find(R"("accessToken":"native-session:session-of-ben")"), std::string::npos);
    EXPECT_NE(shown("ben").find(R"("refreshToken":null)"), std::string::npos);
}

TEST_F(AccountCommandsTest, ASignInAnswersTheStoredAccount) {
    const json::Value account = json::parse(call("login_microsoft_sisu"));
    const Account stored = vault.load_vault().microsoftAccounts.at(0);
    EXPECT_EQ(account, json::to_json_value(redact_account_for_ui(stored)));
    // The link was tried once, with the token of the new account. Its error reaches the log only,
    // and the sign-in above was answered as a success.
    EXPECT_EQ(told, stored.accessToken + " ");
    EXPECT_NE(logged().find("Microsoft-Anmeldung ok: anna (" + stored.uuid + ")"), std::string::npos);
    EXPECT_NE(logged().find("Torvane-Verknüpfung fehlgeschlagen (Anmeldung bleibt gültig): no such service"),
              std::string::npos);

    call("cancel_microsoft_login");
    internet.unplug();
    // A failed command answers with its error text, and the log must hold the same text.
    const std::string error = call("login_microsoft_sisu");
    EXPECT_NE(logged().find("Microsoft-Anmeldung fehlgeschlagen: " + error), std::string::npos);
}

TEST_F(AccountCommandsTest, SwitchingAndRemovingAnswerTheActiveAccount) {
    store({stored_account("anna"), stored_account("ben"), stored_account("clara")});
    const std::string unknown = "Dieses Microsoft-Konto ist nicht angemeldet.";
    const std::string annas = link("anna"), bens = link("ben");
    // Two counters are watched: one moves when running sign-ins are to end, the other when running
    // checks are.
    const std::uint64_t sign_ins = generation.microsoft.now(), checks = generation.checks();

    EXPECT_EQ(call("switch_microsoft_account", uuid_of("ben")), shown("ben"));
    EXPECT_EQ(generation.microsoft.now(), sign_ins); // a running sign-in goes on
    EXPECT_NE(generation.checks(), checks);
    // An unknown account changes nothing and adds nothing to `told`.
    EXPECT_EQ(call("switch_microsoft_account", uuid_of("dora")), unknown);

    // However the page writes it, it finds the active one in the list.
    EXPECT_EQ(call("switch_microsoft_account", json::Object{{"uuid", "UUIDOFBEN"}}), shown("ben"));
    // The id was given in capitals and without dashes, yet the answer has the stored spelling.
    EXPECT_EQ(json::parse(call("get_saved_accounts")).text_at("activeMicrosoftUuid"), "uuid-of-ben");

    // Clara is not active, so Ben stays. When Ben goes next, the first of the list, Anna, takes
    // over.
    EXPECT_EQ(call("remove_microsoft_account", uuid_of("clara")), shown("ben"));
    EXPECT_EQ(call("remove_microsoft_account", uuid_of("ben")), shown("anna"));
    EXPECT_NE(generation.microsoft.now(), sign_ins);
    EXPECT_EQ(call("remove_microsoft_account", uuid_of("ben")), unknown);
    // Only the profile of the removed account loses its tie.
    EXPECT_TRUE(is_linked(annas));
    EXPECT_FALSE(is_linked(bens));
    EXPECT_EQ(call("remove_microsoft_account", uuid_of("anna")), "null");
    // One token for each successful command that leaves an active account: two switches to Ben,
    // the removal of Clara, then Ben's own removal, which makes Anna active. The two refusals and
    // the removal of the last account add none.
    EXPECT_EQ(told, "minecraft-token-of-ben minecraft-token-of-ben minecraft-token-of-ben "
                    "minecraft-token-of-anna ");
}

TEST_F(AccountCommandsTest, TheMakersAccountIsShownOnlyWithItsConsent) {
    const json::Value arguments = json::Object{{"account", maker_account}};
    // Without consent the command is refused before the vault is changed.
    EXPECT_EQ(call("save_torvane_account", arguments),
              "CONSENT_REQUIRED: Für dieses Torvane-Konto liegt keine aktuelle Zustimmung vor.");
    EXPECT_EQ(vault.load_vault().torvaneAccount, std::nullopt);

    const std::string version = "2026-09-02";
    // The consent is recorded for "7", the id in `maker_account`.
    consents.record_consent("7", "torvane", {version, version, version, version, true, true, true, true});
    EXPECT_EQ(call("save_torvane_account", arguments), "null");
    EXPECT_EQ(json::parse(call("get_plain_torvane_account")), maker_account);
    EXPECT_EQ(*json::parse(call("get_saved_accounts")).find("torvaneAccount"), maker_account);

    // Without the ledger both commands hide the account at once, but the vault keeps it.
    std::filesystem::remove(data / "consent-ledger.json");
    EXPECT_EQ(call("get_plain_torvane_account"), "null");
    EXPECT_TRUE(json::parse(call("get_saved_accounts")).find("torvaneAccount")->is_null());
    EXPECT_NE(vault.load_vault().torvaneAccount, std::nullopt);

    // With a damaged vault one command answers as if there were no account, the other reports the
    // damage.
    write_file_atomic(vault_file, "damaged");
    EXPECT_EQ(call("get_plain_torvane_account"), "null");
    EXPECT_NE(call("get_saved_accounts").find("vault.dat ist beschädigt"), std::string::npos);
}

TEST_F(AccountCommandsTest, EachSignOutForgetsWhatItIsMeantFor) {
    // Puts the same full vault in place before a sign-out, so that each one can be judged by what
    // is left.
    auto fill = [&] {
        store({stored_account("anna"), stored_account("ben")});
        vault.change([](SavedAccounts& saved) {
            saved.torvaneAccount = json::read_record_value<TorvaneAccount>(maker_account);
            saved.spotifyCredentials = SpotifyCredentials{"a", "b", 1};
        });
    };
    fill();
    const std::string annas = link("anna"), bens = link("ben");
    EXPECT_EQ(call("clear_saved_microsoft_account"), "null");
    SavedAccounts left = vault.load_vault();
    EXPECT_EQ(left.microsoftAccounts.size(), 0u);
    EXPECT_EQ(left.activeMicrosoftUuid, std::nullopt);
    EXPECT_TRUE(left.torvaneAccount && left.spotifyCredentials);
    EXPECT_FALSE(is_linked(annas) || is_linked(bens));
    // Signing out of Microsoft alone doesn't disconnect the social room.
    EXPECT_EQ(told, "");

    fill();
    EXPECT_EQ(call("clear_saved_torvane_account"), "null");
    left = vault.load_vault();
    EXPECT_EQ(left.torvaneAccount, std::nullopt);
    EXPECT_EQ(left.microsoftAccounts.size(), 2u);
    EXPECT_EQ(told, "disconnect ");
    // The Microsoft accounts were not part of this sign-out, so the callback still counted both.
    EXPECT_EQ(playable, 2u);

    EXPECT_EQ(call("clear_saved_accounts"), "null");
    // The count is taken inside the callback, so 0 proves that the vault was emptied before the
    // disconnect and not after it.
    EXPECT_EQ(playable, 0u) << "nobody plays while a slow service hears of the end";

    // A vault that nobody can read any more goes this way too.
    const std::string carlas = link("carla");
    // The accounts in the file can't be read now, yet the profile must lose its tie and the file
    // must go.
    write_file_atomic(vault_file, "damaged");
    EXPECT_EQ(call("clear_saved_accounts"), "null");
    EXPECT_FALSE(is_linked(carlas));
    EXPECT_FALSE(std::filesystem::exists(vault_file));
    // One for the maker's account and one for each of the two full sign-outs.
    EXPECT_EQ(told, "disconnect disconnect disconnect ");
    // Signing out again works with no vault file at all.
    EXPECT_EQ(call("clear_saved_accounts"), "null");
}
