// The pauses of the request guard, which hosts are sign-in services,
// and the file that carries their pauses across a restart.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

namespace http {

/// Until when a key is paused, in Unix seconds. A key is a host, a purpose and a host ("skins:example.net"),
/// "credential:" with one of these and a digest, or "oauth:" or "request:" with a digest.
using Pauses = std::unordered_map<std::string, std::uint64_t>;

/// Whether the host belongs to a sign-in service; they take few requests and punish failed ones. A purpose
/// may stand before it.
bool is_auth_service_host(std::string_view host);

void prune_expired_pauses(Pauses& paused_until, std::uint64_t now);
/// The seconds left, if any.
std::optional<std::uint64_t> remaining_pause(const Pauses& paused_until, const std::string& key,
                                             std::uint64_t now);
/// Never shortens a pause.
void extend_pause(Pauses& paused_until, const std::string& key, std::uint64_t until);
/// The longest pause of a whole sign-in host.
std::optional<std::uint64_t> longest_auth_host_pause(const Pauses& paused_until, std::uint64_t now);

/// How long each pause was to last, in seconds, by the same keys.
using PauseLengths = std::unordered_map<std::string, std::uint64_t>;
/// For a clock that was set back: no pause has more left than its own length. True when one had.
bool shorten_to_lengths(Pauses& paused_until, PauseLengths& lengths, std::uint64_t now);

/// The pauses of the sign-in services; none when the file is missing or damaged.
Pauses load_backoff_state(const std::filesystem::path& file);
/// Their lengths. Older files have none.
PauseLengths load_pause_lengths(const std::filesystem::path& file);
std::string backoff_state_text(const Pauses& paused_until, const PauseLengths& lengths);
/// A failure is passed over: the pauses in memory hold.
void save_backoff_state(const std::filesystem::path& file, std::string_view text);

/// How long a sign-in host pauses after "too many requests": at least 60 seconds.
std::uint64_t retry_after_seconds(const std::optional<std::string>& retry_after, std::uint64_t now);

} // namespace http
