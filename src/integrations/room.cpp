/*
 * Builds the parts of this folder and joins them to the rest of the launcher: page commands,
 * bridge requests, sources of tokens and the deletion of the vault. The handlers are small. They
 * fill in defaults for what the page leaves out and pass the call on to the part that does the
 * work. They hold references to the parts and to the other rooms, so these must outlive them.
 */
#include "integrations/room.h"

#include "core/call_order.h"
#include "core/launcher_version.h"
#include "integrations/crash/crash_analysis.h"
#include "integrations/news.h"
#include "integrations/update/update_check.h"
#include "profiles/log_upload.h"

namespace integrations {
namespace {

using OptionalText = std::optional<std::string>;

// A token that is missing goes in as an empty text, so whoever uses the list must cope with empty
// entries.
std::vector<std::string> tokens_in(const SavedAccounts& saved) {
    std::vector<std::string> tokens{saved.socialRefreshToken.value_or("")};
    for (const Account& account : saved.microsoftAccounts)
        tokens.insert(tokens.end(), {account.accessToken, account.refreshToken.value_or("")});
    if (const auto& spotify = saved.spotifyCredentials)
        tokens.insert(tokens.end(), {spotify->access, spotify->refresh});
    return tokens;
}

// Registers functions, not tokens: each call loads the vault or asks the session afresh, so tokens
// renewed since the start are found too.
void add_token_holders(KnownTokens& known, const Vault& vault, const SocialSession& session) {
    known.add_holder([&vault] { return tokens_in(vault.load_vault()); });
    known.add_holder([&session] {
        const SocialTokens tokens = session.social_session_tokens().value_or(SocialTokens());
        return std::vector{tokens.access, tokens.refresh};
    });
}

void add_crash_commands(Foundation& base, ProfilesRoom& profiles) {
    base.commands.add("analyze_crash_log", {"profileId", "exitCode"},
                      [&](std::string id, std::optional<std::int32_t> exit_code) {
                          // The logs are read anew for each call, so the upload below may contain
                          // more than the analysis saw.
                          return classify_crash_log(read_crash_logs(profiles.store, id, base.clock),
                                                    exit_code);
                      });
    base.commands.add("upload_crash_log", {"profileId"}, [&](std::stop_token stop, std::string id) {
        OptionalText text = build_upload_log_text(read_crash_logs(profiles.store, id, base.clock));
        // There is no text when the profile has neither a log nor a report. Then nothing is sent.
        if (!text) throw Error("Kein Protokoll für dieses Profil gefunden.");
        return upload_log_to_paste_service(base.web, profiles.tokens, *std::move(text), stop);
    });
}

void add_analytics_commands(Commands& commands, Analytics& analytics) {
    commands.add_immediate("analytics_track", {"event", "properties"},
                           [&](std::string event, std::optional<Analytics::Properties> properties) {
                               analytics.analytics_track(event, properties.value_or(Analytics::Properties()));
                           });
    commands.add_immediate("analytics_forget", {}, [&] { analytics.analytics_forget(); });
}

void add_discord_commands(Commands& commands, DiscordPresence& discord, Settings& settings) {
    // Its captures refer to objects that were themselves passed by reference, so it can be called
    // after this function has returned. A parameter taken by value, or a local variable, would be
    // gone by then.
    const auto enable = [&](std::stop_token stop, bool enabled) {
        // Must come before the restart, since the new attempt reads this setting to decide whether
        // it may connect.
        settings.change([&](LauncherSettings& changed) { changed.discordRpcEnabled = enabled; });
        const std::uint64_t attempt = discord.restart_discord_presence();
        call_has_taken_effect();
        // Waits for the attempt's end, not for its success: a Discord that isn't running is no
        // error here, and get_discord_status tells the outcome.
        discord.wait_for_attempt(attempt, stop);
    };
    const auto set = [&](std::string details, std::string state, OptionalText image, OptionalText text) {
        discord.set_launcher_discord_activity({details, state, image.value_or(""), text.value_or("")});
    };
    // Both commands share the order named "discord", as a restart drops the activity chosen before
    // it: swapped, the two calls would leave a different result.
    commands.add("enable_discord_rpc", {"enabled"}, enable).in_order("discord");
    commands.add("set_discord_presence", {"details", "state", "smallImage", "smallText"}, set)
        .in_order("discord");
    commands.add("get_discord_status", {},
                 [&] { return DiscordStatus{discord.discord_presence_connected()}; });
}

void add_update_commands(Foundation& base, Updater& updater, const Settings& settings) {
    Commands& commands = base.commands;
    commands.add_immediate("get_build_channel", {}, [] { return std::string(build_channel); });
    commands.add("check_for_launcher_update", {"channel", "forceChannelInstall"},
                 [&](std::stop_token stop, OptionalText channel, std::optional<bool> forced) {
                     // The page's channel comes first, then the one in the settings. A forced
                     // installation has to be asked for explicitly.
                     if (!channel) channel = settings.load_settings_or_default().updateChannel;
                     return check_for_launcher_update(base, *channel, forced.value_or(false), stop);
                 });
    commands.add("download_launcher_update", {"url"}, [&](std::stop_token stop, std::string url) {
        return updater.download_launcher_update(url, stop);
    });
    commands.add_immediate("install_launcher_update", {"path", "channel"},
                           [&](std::filesystem::path path, OptionalText channel) {
                               updater.install_launcher_update(path, std::move(channel));
                           });
}

void add_spotify_requests(bridge::Requests& requests, Spotify& spotify) {
    // One handler serves all six names, because handle_core_spotify_request() tells them apart by
    // the request's own cmd. A new name needs a branch there as well.
    for (const char* name : {"spotify-login", "spotify-state", "spotify-logout", "spotify-search",
                             "spotify-devices", "spotify-control"}) {
        requests.add(name, [&](const bridge::BridgeRequest& request, const auto&, std::stop_token stop) {
            return spotify.handle_core_spotify_request(request, std::move(stop));
        });
    }
}

} // namespace

Room::Room(Foundation& base, SettingsRoom& settings, ProfilesRoom& profiles, BridgeRoom& bridge,
           AccountsRoom& accounts, SocialRoom& social)
    : analytics(base, settings.store, accounts.vault), discord(base, settings.store, profiles.games),
      spotify(accounts.vault, base.web, base.tasks, base.clock), updater(base, settings.store) {
    // Runs when the four members exist, since the handlers registered from here on refer to them.
    // As they keep the members' addresses, a Room must stay where it was built.
    add_token_holders(profiles.tokens, accounts.vault, social.session);
    add_crash_commands(base, profiles);
    add_news_commands(base.commands, base.web);
    add_analytics_commands(base.commands, analytics);
    add_discord_commands(base.commands, discord, settings.store);
    add_update_commands(base, updater, settings.store);
    add_spotify_requests(bridge.requests, spotify);
    // Without this, Spotify would go on using the credentials it holds in memory after the vault
    // is gone. forget() just leaves a mark and stops a sign-in; the clearing follows at the next
    // request.
    accounts.vault.before_deletion([this] { spotify.forget(); });
}

} // namespace integrations
