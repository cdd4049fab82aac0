// A user online with the maker's service: the rooms that connect him, joined as the launcher does it.
#pragma once

#include "accounts/account_commands.h"
#include "accounts/account_fixture.h"
#include "core/http/address.h"
#include "core/torvane_services.h"
#include "social/connection_commands.h"
#include "stand_ins/pretended_browser.h"
#include "stand_ins/pretended_torvane.h"

#include <future>

class SocialTest : public OnlineAccountTest {
protected:
    PretendedTorvane torvane{internet};
    const std::string social_host = http::Address::parse(TorvaneServices::get().social).host;
    const std::uint16_t port = free_port();
    Tasks tasks;
    ConsentLedger consents{data, clock};
    MicrosoftSignIn microsoft_sign_in{vault, generation, web, microsoft.window(), tasks, events, clock, log};
    MicrosoftSessions microsoft_sessions{vault, generation, profiles, web, tasks, events, clock, log};
    TorvaneSignIn torvane_sign_in{vault, generation, consents, web, environment};
    SocialSession session{profiles};
    SessionRenewal renewal{session, vault, generation, web, tasks, environment, log};
    SocialApi social_api{session, renewal, web, clock};
    SocialConnection connection{session, renewal, social_api, vault};
    AccountLink link{connection, social_api, session, microsoft_sessions,      vault, generation,
                     web,        tasks,      clock,   std::chrono::seconds(60)};

    SocialTest() {
        environment.variables["TORVANE_OIDC_REDIRECT_URI"] =
            "http://127.0.0.1:" + std::to_string(port) + "/callback";
        add_account_commands(
            commands, vault, generation, microsoft_sign_in, consents, profiles, log,
            {.disconnect = [this](std::stop_token stop) { connection.disconnect_social_session(stop); },
             .sync_torvane_account_link =
                 [this](const Account& active, std::stop_token stop) {
                     link.sync_torvane_account_link(active, stop);
                 }});
        add_connection_commands(commands, torvane_sign_in, session, connection, link, vault, generation);
    }
    ~SocialTest() override { tasks.stop(); }

    /// The command's answer, or its error. Neither holds a token.
    std::string call(std::string_view command, const json::Value& arguments = json::Object()) {
        const std::string answer = OnlineAccountTest::call(command, arguments);
        EXPECT_EQ(answer.find("-token-"), std::string::npos) << answer;
        return answer;
    }

    /// The user signed in before this launcher started.
    std::string store_session(const std::string& user = "anna") {
        const std::string token = torvane.refresh_token_of(user);
        vault.change([&](SavedAccounts& saved) { saved.socialRefreshToken = token; });
        return token;
    }
    void connect() {
        store_session();
        connection.connect_social_session({});
        internet.forget_requests();
    }
    std::size_t token_requests() const { return internet.requests(social_host, "/api/oauth/token").size(); }
    std::optional<std::string> stored_refresh_token() const { return vault.load_vault().socialRefreshToken; }
};
