/*
 * Decides whether a request may go out, and turns each outcome into pauses that later decisions
 * meet. RequestGuard::admit asks check_request_allowed under mutex_, again and again if it may
 * wait; the call that lets a request through also counts it. The RequestPermit gives back the
 * place when it is dropped, while record_outcome sets pauses through record_request_outcome and
 * saves them after failures at a sign-in host. Both free functions work on a RequestGuardState
 * without locking, so the caller holds mutex_. Where both locks are needed, file_mutex_ comes
 * first.
 */
#include "core/http/request_guard.h"

#include "core/crypto/crypto.h"
#include "core/text/text.h"

#include <algorithm>

namespace http {
namespace {

struct Limits {
    std::size_t admissions_a_minute;
    std::uint64_t in_flight;
};
constexpr Limits sign_in_limits{24, 8};
constexpr Limits general_limits{1000, 32};

/// A request that may wait does so for a pause of at most so many seconds; a general host's is never longer.
constexpr std::uint64_t longest_awaited_pause = 30;

/// Of a sign-in host. It doubles with each failure of the service, but not where only the way there is
/// missing.
constexpr std::uint64_t shortest_pause = 30;

// A header that is missing and one that is empty look the same to the caller.
std::string first_header(const Request& request, std::string_view name) {
    for (const auto& [header, value] : request.headers) {
        if (equal_ignoring_ascii_case(header, name)) return value;
    }
    return {};
}

void pause(RequestGuardState& state, const std::string& key, std::uint64_t seconds, std::uint64_t now) {
    // The minimum keeps the sum from wrapping round to a time long past when the seconds are huge.
    extend_pause(state.paused_until, key, now + std::min(seconds, UINT64_MAX - now));
    // Read back instead of taken from seconds, since extend_pause keeps a longer pause: with 100
    // seconds left and 60 asked for, the length is 100.
    state.pause_lengths[key] = state.paused_until[key] - now;
}

} // namespace

std::optional<Refusal> check_request_allowed(RequestGuardState& state, const RequestKeys& keys, Load load,
                                             std::uint64_t now) {
    prune_expired_pauses(state.paused_until, now);
    // The first pause found is the one reported, so a host's pause hides a longer one of the
    // request or credential.
    for (const std::string* key : {&keys.host, &keys.request, &keys.credential}) {
        if (std::optional left = remaining_pause(state.paused_until, *key, now)) {
            return Refusal{"Anfragen pausiert: noch " + std::to_string(*left) +
                               " Sekunden. Es wird kein neuer Versuch gesendet.",
                           *left};
        }
    }
    // This refusal has a pause of 0, so in admit only Admission::refused throws it; the others
    // wait until the twin is done.
    if (state.requests_in_flight.contains(keys.request)) return Refusal{"Diese Anfrage läuft bereits."};

    HostRequestState& host = state.hosts[keys.host];
    // An admission at 100 counts up to 159 and goes at 160. One that lies in the future stems from
    // a clock that was set back, and would otherwise fill the minute for too long.
    std::erase_if(host.recent,
                  [&](std::uint64_t admitted) { return admitted + 60 <= now || admitted > now; });
    bool sign_in = is_auth_service_host(keys.host);
    const Limits& limits = sign_in ? sign_in_limits : general_limits;
    bool counted = sign_in || load == Load::request;
    // Files at a general host skip the limit by the minute, but not the one on requests under way.
    // Up to here nothing has been counted, so a waiting request can ask repeatedly at no cost.
    if (host.in_flight >= limits.in_flight || (counted && host.recent.size() >= limits.admissions_a_minute)) {
        return Refusal{"Lokale Anfragegrenze erreicht. Bitte später erneut versuchen."};
    }
    ++host.in_flight;
    if (counted) host.recent.push_back(now);
    state.requests_in_flight.insert(keys.request);
    return {};
}

// Statuses without a branch, such as 404 at a sign-in host, change nothing. A success ends the row
// of failures but leaves a running pause alone.
void record_request_outcome(RequestGuardState& state, const RequestKeys& keys, int status,
                            const std::optional<std::string>& retry_after, std::uint64_t now) {
    HostRequestState& host = state.hosts[keys.host];
    if (status >= 200 && status < 300) {
        host.failures = 0;
    } else if (!is_auth_service_host(keys.host)) {
        // A general host pauses only when a 429 brings a Retry-After that parse_number can read:
        // 10 gives 10 seconds, 300 gives 30.
        std::optional seconds = status == 429 && retry_after ? parse_number(*retry_after) : std::nullopt;
        if (seconds) pause(state, keys.host, std::min<std::uint64_t>(*seconds, 30), now);
    } else if (status == nobody_reached) {
        pause(state, keys.host, shortest_pause, now);
    } else if (status == no_answer || (status >= 500 && status < 600)) {
        if (host.failures < UINT32_MAX) ++host.failures;
        // The failure was counted just above, so the subtraction can't go below 0. Pauses run 30,
        // 60, 120, 240 and then stay at 480 seconds.
        pause(state, keys.host, shortest_pause << std::min(host.failures - 1, 4u), now);
    } else if (status == 429) {
        pause(state, keys.host, retry_after_seconds(retry_after, now), now);
    } else if (status == 401) {
        // Anonymous requests to a host all share one credential key, so pausing that would stop
        // every one of them.
        pause(state, keys.is_anonymous ? keys.request : keys.credential, 60, now);
    } else if (status == 403 || (status == 400 && keys.request.starts_with("oauth:"))) {
        pause(state, keys.host, 60, now);
    }
}

RequestGuard::RequestGuard(const Clock& clock, DiagnosticLog& log, std::filesystem::path pause_file)
    : clock_(clock), log_(log), pause_file_(std::move(pause_file)) {
    state_.paused_until = load_backoff_state(pause_file_);
    if (!state_.paused_until.empty()) state_.pause_lengths = load_pause_lengths(pause_file_);
}

RequestKeys RequestKeys::of(const Request& request, const Address& address, const std::string& counted_as) {
    RequestKeys keys;
    keys.host = counted_as + (address.host.empty() ? "unknown" : address.host);
    const std::string who =
        first_header(request, "Authorization") + first_header(request, "X-Minecraft-Token");
    // Both headers go into one digest, so the key tells askers apart without holding their tokens.
    keys.credential = "credential:" + keys.host + ":" + sha256_hex(who);
    keys.is_anonymous = who.empty();

    // The prefix chosen from this is what makes record_request_outcome pause the host after a 400.
    bool asks_for_token = address.path.find("/oauth/token") != std::string::npos ||
                          address.path.ends_with("/oauth2/v2.0/token");
    Digest digest(DigestKind::sha256);
    // The credential is among the parts, so two accounts may ask for the same address at once.
    // Other headers don't count, and a missing body equals an empty one.
    for (std::string_view part :
         {std::string_view(request.method), std::string_view(address.text), std::string_view(keys.credential),
          request.body ? std::string_view(*request.body) : ""}) {
        digest.add(part);
    }
    keys.request = (asks_for_token ? "oauth:" : "request:") + digest.hex();
    return keys;
}

RequestPermit RequestGuard::admit(const RequestKeys& keys, Admission admission, Load load,
                                  std::stop_token stop) {
    follow_clock();
    // With 0, any pause refuses at once, while a full host or a twin under way is still waited
    // for.
    const std::uint64_t longest_pause =
        admission == Admission::awaited_unless_paused ? 0 : longest_awaited_pause;
    std::optional<Refusal> refusal;
    // Runs with mutex_ held. Once it returns true it isn't called again, so a request is counted
    // only once. A pause that grows beyond the longest one during the wait ends the wait with a
    // refusal.
    auto decided = [&] {
        refusal = check_request_allowed(state_, keys, load, clock_.unix_seconds());
        return !refusal || admission == Admission::refused || refusal->pause > longest_pause;
    };
    std::unique_lock lock(mutex_);
    // Time, too, makes room: a pause ends, a minute passes.
    while (!released_.wait_for(lock, stop, std::chrono::milliseconds(200), decided)) {
        if (stop.stop_requested()) throw Stopped();
    }
    if (refusal) throw Refused(refusal->text, refusal->pause);
    return RequestPermit(*this, keys);
}

void RequestGuard::release_request_permit(const RequestKeys& keys) {
    {
        std::lock_guard lock(mutex_);
        // The admission stays in the host's recent list: a finished request still counts for its
        // minute.
        state_.requests_in_flight.erase(keys.request);
        --state_.hosts[keys.host].in_flight;
    }
    // Waiters may want different hosts, so waking just one could wake one that has no use for the
    // place.
    released_.notify_all();
}

void RequestGuard::record_outcome(const RequestKeys& keys, int status,
                                  std::optional<std::string> retry_after) {
    // A value with control characters or bytes beyond ASCII counts as absent, both for the log and
    // for the pause.
    if (retry_after && std::any_of(retry_after->begin(), retry_after->end(),
                                   [](char c) { return (c < ' ' || c > '~') && c != '\t'; })) {
        retry_after.reset();
    }
    if (status == 429) {
        std::uint64_t pause = retry_after_seconds(retry_after, clock_.unix_seconds());
        log_.write_diagnostic_log(
            "request-limit", "HTTP 429 host=" + keys.host + ", pause=" + std::to_string(pause) +
                                 "s, Retry-After=" + retry_after.value_or("absent (local 60s fallback)"));
    }
    {
        std::lock_guard lock(mutex_);
        record_request_outcome(state_, keys, status, retry_after, clock_.unix_seconds());
    }
    // Outside the block above, because save_pauses locks mutex_ itself.
    if ((status <= no_answer || status >= 400) && is_auth_service_host(keys.host)) save_pauses();
}

void RequestGuard::follow_clock() {
    {
        std::lock_guard lock(mutex_);
        if (!shorten_to_lengths(state_.paused_until, state_.pause_lengths, clock_.unix_seconds())) return;
    }
    save_pauses(); // else the pause would begin again with each start
}

void RequestGuard::save_pauses() {
    // The disk is slow: only other writers wait for it.
    // Each writes the pauses as they are when its turn comes.
    std::lock_guard file_lock(file_mutex_);
    std::string text;
    {
        std::lock_guard lock(mutex_);
        text = backoff_state_text(state_.paused_until, state_.pause_lengths);
    }
    save_backoff_state(pause_file_, text);
}

std::optional<std::uint64_t> RequestGuard::longest_auth_host_pause() {
    follow_clock();
    std::lock_guard lock(mutex_);
    // Without the namespace the name would mean this method, which hides the free function.
    return http::longest_auth_host_pause(state_.paused_until, clock_.unix_seconds());
}

} // namespace http
