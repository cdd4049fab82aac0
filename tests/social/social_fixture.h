// A launcher whose user is online with the maker's service, and the parts that connect him. Whatever a test
// does, no token may reach an answer, the log, an event or standard error.
#pragma once

#include "accounts/stored_account.h"
#include "app/launcher.h"
#include "app/rooms.h"
#include "core/files/files.h"
#include "core/http/address.h"
#include "core/text/text.h"
#include "core/torvane_services.h"
#include "stand_ins/error_of.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/pretended_browser.h"
#include "stand_ins/pretended_microsoft.h"
#include "stand_ins/pretended_torvane.h"

#include <future>

class SocialTest : public LauncherTest {
protected:
    PretendedMicrosoft microsoft{internet};
    PretendedTorvane torvane{internet};
    const std::string social_host = http::Address::parse(TorvaneServices::get().social).host;
    CapturedErrors errors;

    // These all refer to parts of the one launcher that is started here, after the pretended
    // services it talks to. They are good only until quit().
    Rooms& rooms = launcher().rooms();
    Tasks& tasks = launcher().tasks();
    Vault& vault = rooms.accounts.vault;
    AccountGeneration& generation = rooms.accounts.generation;
    SocialSession& session = rooms.social.session;
    SessionRenewal& renewal = rooms.social.renewal;
    SocialApi& social_api = rooms.social.api;
    SocialConnection& connection = rooms.social.connection;

    void TearDown() override {
        // Quits first, so that whatever the launcher still writes while it ends is searched too.
        quit();
        const std::string told = errors.text() + logged() + join(heard(), "\n");
        // Looks for a piece that tokens such as "access-token-secret" contain, so one search
        // covers them whatever their kind.
        EXPECT_EQ(told.find("-token-"), std::string::npos) << told;
    }

    std::string logged() const { return read_file_if_present(data_dir / "logs/launcher.log").value_or(""); }
    // Hides the base class's call_text, so that each answer a test asks for this way is searched
    // for tokens.
    std::string call_text(const std::string& command, const json::Object& arguments = {}) {
        const std::string answer = LauncherTest::call_text(command, arguments);
        EXPECT_EQ(answer.find("-token-"), std::string::npos) << answer;
        return answer;
    }

    void store(const std::vector<Account>& accounts) {
        // One change for all accounts. An empty list changes no account but still makes the vault
        // write.
        vault.change([&](SavedAccounts& saved) {
            for (const Account& account : accounts) upsert_microsoft_account(saved, account);
        });
    }
    /// The user signed in before this launcher started.
    std::string store_session(const std::string& user = "anna") {
        // The token goes into the vault only; the session in memory knows nothing of it until
        // something connects or renews.
        const std::string token = torvane.refresh_token_of(user);
        vault.change([&](SavedAccounts& saved) { saved.socialRefreshToken = token; });
        return token;
    }
    void connect() {
        // The token must be stored before connecting, which starts from it. The requests are
        // forgotten last, so that a test's counts begin at zero.
        store_session();
        connection.connect_social_session({});
        internet.forget_requests();
    }
    std::size_t token_requests() const { return internet.requests(social_host, "/api/oauth/token").size(); }
    // Asks the launcher's own vault, which also knows a token that could not be written to the
    // disk yet.
    std::optional<std::string> stored_refresh_token() const { return vault.load_vault().socialRefreshToken; }
};
