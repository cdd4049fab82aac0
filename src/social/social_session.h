// The launcher's session with the social backend: its tokens, in memory, and the copies of them that the
// running games read. Nothing here waits for the network.
#pragma once

#include "core/clock.h"
#include "core/json/value.h"
#include "profiles/profiles.h"
#include "profiles/running_games.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <string>

struct SocialTokens {
    std::string access;
    std::string refresh;                 // brings the next pair, once
    std::chrono::nanoseconds received{}; // since the machine's start; the session sets it
};

/// Whether the access token runs out within three minutes. One that doesn't say when doesn't.
bool social_token_expiring(std::string_view access_token, const Clock& clock);
/// Whether the tokens are to be renewed before they are used. Those of the last five minutes aren't: when
/// they seem to run out, it is the machine's clock that is wrong, and each renewal would bring another such
/// pair.
bool is_renewal_due(const SocialTokens& tokens, const Clock& clock);

class SocialSession {
public:
    SocialSession(Profiles& profiles, const RunningGames& games, const Clock& clock)
        : profiles_(profiles), games_(games), clock_(clock) {}

    /// None while the launcher isn't connected.
    std::optional<std::string> social_access_token() const;
    std::optional<SocialTokens> social_session_tokens() const;

    /// The games' copies follow. A copy that can't be written is told on standard error.
    void store_social_tokens(const SocialTokens& tokens);
    /// The copies go from the game directories of all profiles, those of earlier runs too. A game that still
    /// runs gets one again with the next tokens.
    void clear_social_session();

    /// Writes the copy for a game that is about to start. Without a session an old one goes, and the next
    /// tokens bring another. `equipped` is what the player wears, or null.
    void write_game_session_export(const std::filesystem::path& game_dir, const json::Value& equipped);

    /// What friends are told of the user's game holds as long as this value: another game advances it, and so
    /// does the end of the session.
    std::uint64_t activity_generation() const { return activity_generation_; }
    std::uint64_t advance_activity_generation() { return ++activity_generation_; }

private:
    Profiles& profiles_;
    const RunningGames& games_;
    const Clock& clock_;
    std::atomic<std::uint64_t> activity_generation_ = 0;

    // In the order in which they are taken.
    std::mutex exports_mutex_; // held while copies are written, so that none keeps older tokens
    std::map<std::filesystem::path, json::Value> exports_; // those that follow the tokens, by file
    mutable std::mutex tokens_mutex_;                      // held for moments only
    std::optional<SocialTokens> tokens_;
};
