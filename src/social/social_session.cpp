/*
 * Keeps the session's tokens in memory and copies them into a session file in the directories of
 * the games that use them. New tokens go to the files first and to memory last. The end of a
 * session removes the files but keeps the documents of running games, without tokens, so that the
 * next sign-in can fill them again. Work on the files happens under the exports mutex, and the
 * tokens mutex is taken inside it, never the other way round.
 */
#include "social/social_session.h"

#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/json_store.h"
#include "core/text/text.h"
#include "core/torvane_services.h"

#include <algorithm>
#include <ctime>
#include <iostream>

namespace fs = std::filesystem;

namespace {

fs::path export_file(const fs::path& game_dir) { return game_dir / ".torvane" / "session.json"; }

/// Throws when the folder is gone: a deleted profile must not come back with tokens in it.
void write_session_export_file(const fs::path& file, const json::Value& document) {
    try {
        if (!is_folder(file.parent_path())) throw SystemError(ENOENT);
        // The document holds both tokens, so only the owner of the file gets access to it.
        write_json_atomic(file, document, Access::owner_only);
    } catch (const Error&) {
        throw Error("Could not write game session");
    }
}

// A missing file is no error here: clear_social_session also names files that were never written,
// and some of them twice.
void remove_file(const fs::path& file) {
    std::error_code ignored;
    fs::remove(file, ignored);
}

// Touches just these two keys, so the rest of a document stays as it was written, also one from an
// earlier launcher. Default tokens leave two empty strings.
void set_tokens(json::Value& document, const SocialTokens& tokens) {
    document["jwt"] = tokens.access;
    document["refreshToken"] = tokens.refresh;
}

/// Goes on while the machine sleeps, as the steady clock doesn't, and no setting of the clock moves it.
std::chrono::nanoseconds time_since_start(const Clock& clock) {
    const auto read = [](clockid_t id) {
        timespec time{};
        clock_gettime(id, &time);
        return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
    };
    // CLOCK_BOOTTIME counts suspended time and CLOCK_MONOTONIC doesn't, so their difference is the
    // time asleep. With 5000 s and 4100 s, 900 s are added to the steady reading.
    const std::chrono::nanoseconds asleep = read(CLOCK_BOOTTIME) - read(CLOCK_MONOTONIC);
    return clock.steady_now().time_since_epoch() + asleep;
}

json::Value export_document(const SocialTokens& tokens, const json::Value& equipped) {
    const TorvaneServices& at = TorvaneServices::get();
    const std::string api = at.social_api();
    json::Value document = json::Object{
        {"clientId", at.clientId},
        {"serviceScope", at.clientId},
        {"refreshOwner", "launcher"}, // the game only reads
        {"refreshUrl", api + "/oauth/token"},
        {"cosmetics",
         json::Object{
             {"apiBaseUrl", api},
             {"assetCache", json::Object{{"strategy", "http-cache"}, {"ttlSeconds", 900}}},
             {"equipped", equipped},
             {"equippedUrlTemplate", api + "/cosmetics/player/{uuid}/equipped?serviceScope=" + at.clientId},
         }},
    };
    // The same function fills a new document and updates an old one, so both use the same keys.
    set_tokens(document, tokens);
    return document;
}

/// The copies that games may be reading now.
std::vector<fs::path> copies_in_use(Profiles& profiles, const RunningGames& games) {
    std::vector<fs::path> files;
    // The list lives outside the lambda: files found before an error are still returned.
    pass_over_errors([&] {
        for (const Profile& profile : profiles.load_profile_store().profiles) {
            if (games.is_running_or_starting(profile.id))
                files.push_back(export_file(profiles.resolve_profile_game_dir(profile)));
        }
    });
    return files;
}

/// Adds those among the files that an earlier launcher has written.
void take_up_copies(std::map<fs::path, json::Value>& known, const std::vector<fs::path>& files) {
    for (const fs::path& file : files) {
        // A known document is kept rather than read again, since the one in memory is what follows
        // the tokens.
        if (known.contains(file)) continue;
        std::optional<json::Value> document = read_json_if_whole<json::Value>(file, in_game_dir);
        // Only an object will do, because set_tokens writes into it by key.
        if (document && document->get<json::Object>()) known.emplace(file, *std::move(document));
    }
}

} // namespace

bool social_token_expiring(std::string_view access_token, const Clock& clock) {
    const std::vector<std::string_view> parts = split(access_token, '.');
    // The payload is the second part of a JWT, and its base64url has no padding. A token of
    // another form counts as not expiring, as does one whose payload can't be read.
    if (parts.size() < 2 || parts[1].find('=') != std::string_view::npos) return false;
    const std::optional<std::string> payload = from_base64url(parts[1]);
    if (!payload) return false;
    try {
        const json::Value claims = json::parse(*payload);
        const std::uint64_t* seconds = claims.find<std::uint64_t>("exp");
        // The limit itself counts: at a clock of 1000, an `exp` of 1180 is expiring and 1181
        // isn't. One already past is expiring too.
        return seconds && *seconds <= clock.unix_seconds() + 180;
    } catch (const json::ReadError&) {
        return false;
    }
}

bool is_renewal_due(const SocialTokens& tokens, const Clock& clock) {
    // Both conditions must hold. Tokens received at 100 s aren't due before 400 s, whatever their
    // `exp` says.
    return social_token_expiring(tokens.access, clock) &&
           time_since_start(clock) - tokens.received >= std::chrono::minutes(5);
}

std::optional<SocialTokens> SocialSession::social_session_tokens() const {
    std::lock_guard lock(tokens_mutex_);
    return tokens_;
}

std::optional<std::string> SocialSession::social_access_token() const {
    std::lock_guard lock(tokens_mutex_);
    return tokens_ ? std::optional(tokens_->access) : std::nullopt;
}

void SocialSession::store_social_tokens(const SocialTokens& tokens) {
    std::lock_guard exports_lock(exports_mutex_);
    // Brings in running games that were started under an earlier launcher, so that they get the
    // new tokens too.
    take_up_copies(exports_, copies_in_use(profiles_, games_));
    for (auto& [file, document] : exports_) {
        set_tokens(document, tokens);
        // Caught inside the loop, so that one copy that fails doesn't keep the others from being
        // written.
        try {
            write_session_export_file(file, document);
        } catch (const Error&) {
            std::cerr << "[Torvane] Could not update a game session export\n";
        }
    }
    // Taken only after the file work, so that readers of the tokens don't wait for the disk. The
    // tokens are kept even if no copy could be written.
    std::lock_guard lock(tokens_mutex_);
    tokens_ = tokens;
    tokens_->received = time_since_start(clock_);
}

void SocialSession::clear_social_session() {
    // Comes first, so that heartbeats of the ending session find their generation over.
    advance_activity_generation();
    std::vector<fs::path> files;
    try {
        for (const Profile& profile : profiles_.load_profile_store().profiles) {
            files.push_back(export_file(profiles_.resolve_profile_game_dir(profile)));
        }
    } catch (const Error&) {
        // Those of this run are known all the same.
    }
    std::lock_guard exports_lock(exports_mutex_);
    const std::vector<fs::path> in_use = copies_in_use(profiles_, games_);
    // Must come before the files are removed, as it reads documents from them.
    take_up_copies(exports_, in_use);
    for (const auto& [file, document] : exports_) files.push_back(file);
    for (const fs::path& file : files) remove_file(file);
    // Games that no longer run are forgotten. The others stay known with empty tokens, in memory
    // only, until store_social_tokens writes their files again.
    std::erase_if(exports_,
                  [&](const auto& known) { return std::ranges::find(in_use, known.first) == in_use.end(); });
    for (auto& [file, document] : exports_) set_tokens(document, {});
    std::lock_guard lock(tokens_mutex_);
    tokens_.reset();
}

void SocialSession::write_game_session_export(const fs::path& game_dir, const json::Value& equipped) {
    const fs::path file = export_file(game_dir);
    // Held from reading the tokens until the document is entered below. Otherwise new tokens could
    // arrive in between and this game would keep the old ones.
    std::lock_guard lock(exports_mutex_);
    const std::optional<SocialTokens> tokens = social_session_tokens();
    if (!tokens) remove_file(file);
    // Made without a session too, since a later write refuses a folder that isn't there.
    create_folders(file.parent_path());
    json::Value document = export_document(tokens.value_or(SocialTokens()), equipped);
    if (tokens) write_session_export_file(file, document);
    // Comes after the write, so a write that throws leaves the known documents unchanged.
    exports_.insert_or_assign(file, std::move(document));
}
