#include "social/connection_commands.h"

#include "core/text/text.h"

#include <iostream>

namespace {

void merge_social_profile_into_account(TorvaneAccount& account, const SocialProfile& profile) {
    if (!trim(profile.displayName).empty()) account.displayName = profile.displayName;
    if (!trim(profile.username).empty()) account.username = profile.username;
    account.avatarUrl = profile.avatarUrl;
}

} // namespace

void add_connection_commands(Commands& commands, TorvaneSignIn& sign_in, SocialSession& session,
                             SocialConnection& connection, ActivityHeartbeat& activity, AccountLink& link,
                             Vault& vault, AccountGeneration& generation) {
    commands.add("start_torvane_login", {"consent"},
                 [&](ConsentSubmission consent) { return sign_in.start_torvane_login(consent); });

    commands.add("complete_torvane_login", {"sessionId"}, [&](std::stop_token stop, std::string session_id) {
        const std::uint64_t began_under = generation.maker.now();
        TorvaneAccount account = sign_in.await_account(session_id, began_under, stop, [&] {
            generation.void_account_checks();
            connection.drop_replaced_session();
        });
        try {
            TorvaneAccount merged = account;
            merge_social_profile_into_account(merged, connection.connect_social_session(stop));
            generation.maker.store_unless_cancelled(began_under, [&] {
                vault.change([&](SavedAccounts& now) { now.torvaneAccount = merged; });
                account = merged;
            });
        } catch (const Error& error) {
            std::cerr << "[Torvane] Social session could not be persisted after login: " +
                             std::string(error.what()) + "\n";
        }
        activity.tell_latest_game(); // the old session's end has ended that, too
        const SavedAccounts saved = vault.load_vault();
        // A sign-out has removed it meanwhile, or another sign-in has taken its place. "social_disconnect"
        // leaves the account, but moves the counter and takes the session's token.
        if (saved.torvaneAccount != account ||
            (generation.maker.now() != began_under && !saved.socialRefreshToken))
            throw Error(TorvaneSignIn::sign_in_overtaken);
        if (const Account* active = active_microsoft_account(saved)) {
            try {
                link.sync_torvane_account_link(*active, stop);
            } catch (const std::runtime_error&) {
                // The sign-in stands, also when the launcher quits. The next change of accounts tries again.
            }
        }
        return account;
    });

    commands.add("social_connect", {}, [&](std::stop_token stop) {
        SocialProfile profile = connection.connect_social_session(stop);
        // A game may go on from before this launcher's start, and nobody has told of it since.
        if (session.activity_generation() == 0) activity.tell_latest_game();
        return profile;
    });
    commands.add("social_get_my_profile", {},
                 [&](std::stop_token stop) { return connection.fetch_my_social_profile(stop); });
    commands.add_immediate("social_is_connected", {},
                           [&] { return session.social_access_token().has_value(); });
    commands.add("social_disconnect", {}, [&](std::stop_token stop) {
        generation.maker.cancel();
        connection.disconnect_social_session(stop);
    });
}
