// Keeps the launcher a polite guest: limits the requests to each host, refuses one that is under way already,
// and pauses a host after failures. It sends nothing itself.
#pragma once

#include "core/http/address.h"
#include "core/http/pause_store.h"
#include "core/http/web.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <unordered_set>

namespace http {

/// What a request is counted and paused by.
struct RequestKeys {
    std::string host;          // "unknown" when the address has none; after a client's `counted_as`
    std::string credential;    // the same host with a digest of who asks
    std::string request;       // a digest of all that makes a request equal to another
    bool is_anonymous = false; // it has no header that says who asks; its body may

    static RequestKeys of(const Request& request, const Address& address, const std::string& counted_as = {});
};

struct HostRequestState {
    std::deque<std::uint64_t> recent; // when requests were admitted, oldest first
    std::uint64_t in_flight = 0;
    std::uint32_t failures = 0; // of a sign-in host, in a row
};

struct RequestGuardState {
    std::unordered_map<std::string, HostRequestState> hosts;
    std::unordered_set<std::string> requests_in_flight;
    Pauses paused_until;
    PauseLengths pause_lengths;
};

/// Game files come by the thousand and aren't counted by the minute, except at a sign-in host.
enum class Load { request, file };

/// Why a request isn't admitted.
struct Refusal {
    std::string text;
    std::uint64_t pause = 0; // the seconds left, when a pause is the reason
};

/// Admits the request and counts it, or says why not.
std::optional<Refusal> check_request_allowed(RequestGuardState& state, const RequestKeys& keys, Load load,
                                             std::uint64_t now);
/// In the place of a status.
inline constexpr int no_answer = 0, nobody_reached = -1;

/// Sets pauses by the answer's status.
void record_request_outcome(RequestGuardState& state, const RequestKeys& keys, int status,
                            const std::optional<std::string>& retry_after, std::uint64_t now);

class RequestPermit;

class RequestGuard {
public:
    RequestGuard(const Clock& clock, DiagnosticLog& log, std::filesystem::path pause_file);

    /// Throws Refused, or Stopped when it waits. The keys must outlive the permit.
    RequestPermit admit(const RequestKeys& keys, Admission admission, Load load, std::stop_token stop);
    /// To be called before the permit is dropped, so that the next request meets a new pause.
    void record_outcome(const RequestKeys& keys, int status, std::optional<std::string> retry_after);

    std::optional<std::uint64_t> longest_auth_host_pause();

private:
    friend RequestPermit;
    void release_request_permit(const RequestKeys& keys);
    void follow_clock();
    void save_pauses();

    const Clock& clock_;
    DiagnosticLog& log_;
    const std::filesystem::path pause_file_;

    std::mutex file_mutex_; // one writer of the pause file at a time; taken before mutex_
    std::mutex mutex_;      // guards state_; held for moments only
    RequestGuardState state_;
    std::condition_variable_any released_;
};

/// The place of an admitted request among those under way, given back when it is dropped.
class RequestPermit {
public:
    RequestPermit(RequestGuard& guard, const RequestKeys& keys) : guard_(guard), keys_(keys) {}
    RequestPermit(const RequestPermit&) = delete;
    ~RequestPermit() { guard_.release_request_permit(keys_); }

private:
    RequestGuard& guard_;
    const RequestKeys& keys_;
};

} // namespace http
