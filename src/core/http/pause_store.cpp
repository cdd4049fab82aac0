/*
 * Keeps until which Unix second each key has to pause, and carries these pauses through a JSON
 * file from which only those for signing in are taken back. In memory the ends and the lengths are
 * two maps with the same keys; the file holds them as one, where a length's key has a mark at its
 * end, and each loader picks out its half. The current time always comes from the caller.
 */
#include "core/http/pause_store.h"

#include "core/files/json_store.h"
#include "core/services.h"
#include "core/text/text.h"

#include <algorithm>
#include <chrono>

namespace http {
namespace {

struct SignInHosts {
    std::vector<std::string> domains;
};

constexpr std::uint64_t shortest_pause = 60;
/// For a pause whose length isn't known: the longest that the guard sets of its own accord.
constexpr std::uint64_t usual_longest_pause = 480;

/// In the file a length stands beside its pause, under a key that older launchers pass over.
constexpr std::string_view length_mark = "#length";

bool is_auth_pause_key(std::string_view key) {
    // Must come first: "oauth:a#length" would pass the next test, and its length would be read as
    // the end of a pause.
    if (key.ends_with(length_mark)) return false;
    constexpr std::string_view credential = "credential:";
    if (key.starts_with("oauth:")) return true;
    if (!key.starts_with(credential)) return is_auth_service_host(key);
    key.remove_prefix(credential.size());
    // Cuts off what follows the last colon, so "credential:host:name" asks about "host". Without a
    // further colon the whole rest is taken.
    return is_auth_service_host(key.substr(0, key.rfind(':')));
}

/// "Sun, 06 Nov 1994 08:49:37 GMT", in Unix seconds.
std::optional<std::uint64_t> parse_http_date(std::string_view text) {
    constexpr std::string_view months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                           "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    std::vector<std::string_view> parts = split_white_space(text);
    // The weekday has to be there as a part, but it isn't compared with the date.
    if (parts.size() != 6 || parts[5] != "GMT") return {};
    std::vector<std::string_view> time = split(parts[4], ':');
    if (time.size() != 3) return {};

    auto month = std::find(std::begin(months), std::end(months), parts[2]);
    std::optional day = parse_number(parts[1]), year = parse_number(parts[3]);
    std::optional hour = parse_number(time[0]), minute = parse_number(time[1]),
                  second = parse_number(time[2]);
    if (month == std::end(months) || !day || !year || !hour || !minute || !second) return {};
    // Stands before the casts, so that a huge number can't shrink into a valid one. No year before
    // 1970 also means that the count of days is never negative.
    if (*day > 31 || *year < 1970 || *year > 9999 || *hour > 23 || *minute > 59 || *second > 59) return {};

    std::chrono::year_month_day date(std::chrono::year(static_cast<int>(*year)),
                                     std::chrono::month(static_cast<unsigned>(month - months + 1)),
                                     std::chrono::day(static_cast<unsigned>(*day)));
    // Refuses days that the month doesn't have, such as 30 Feb.
    if (!date.ok()) return {};
    auto days = static_cast<std::uint64_t>(std::chrono::sys_days(date).time_since_epoch().count());
    // For the example above, 9075 days and 08:49:37 make 784111777.
    return ((days * 24 + *hour) * 60 + *minute) * 60 + *second;
}

} // namespace
} // namespace http

template <>
struct json::Describe<http::SignInHosts> {
    static constexpr Field fields[] = {field<&http::SignInHosts::domains>()};
    static constexpr Info info{"SignInHosts", fields};
};

namespace http {

bool is_auth_service_host(std::string_view host) {
    // Read at the first call and shared by all later ones.
    static const std::vector<std::string> domains = read_services<SignInHosts>("signInHosts").domains;
    return std::any_of(domains.begin(), domains.end(), [&](const std::string& domain) {
        if (!host.ends_with(domain)) return false;
        // The match must begin at a border: for "example.com", "login.example.com" counts and
        // "myexample.com" doesn't. A host equal to the domain has nothing before it, which is
        // treated like a dot.
        const char before = host.size() == domain.size() ? '.' : host[host.size() - domain.size() - 1];
        return before == '.' || before == ':';
    });
}

void prune_expired_pauses(Pauses& paused_until, std::uint64_t now) {
    std::erase_if(paused_until, [&](const auto& pause) { return pause.second <= now; });
}

std::optional<std::uint64_t> remaining_pause(const Pauses& paused_until, const std::string& key,
                                             std::uint64_t now) {
    auto found = paused_until.find(key);
    if (found == paused_until.end() || found->second <= now) return {};
    return found->second - now;
}

void extend_pause(Pauses& paused_until, const std::string& key, std::uint64_t until) {
    // A new key starts at 0 and takes the given end. A later end that is already there stays: 500
    // isn't drawn back to 400.
    std::uint64_t& end = paused_until[key];
    end = std::max(end, until);
}

std::optional<std::uint64_t> longest_auth_host_pause(const Pauses& paused_until, std::uint64_t now) {
    // Starting from now leaves out pauses that are over, and if nothing lies later there is no
    // pause to tell.
    std::uint64_t last = now;
    for (const auto& [key, until] : paused_until) {
        // Keys with a colon, such as those for a credential, are passed over; only bare hosts
        // count.
        if (key.find(':') == key.npos && is_auth_service_host(key)) last = std::max(last, until);
    }
    if (last == now) return {};
    return last - now;
}

bool shorten_to_lengths(Pauses& paused_until, PauseLengths& lengths, std::uint64_t now) {
    // Goes first, so that a later pause under the same key doesn't inherit the length of one that
    // is gone.
    std::erase_if(lengths, [&](const auto& length) { return !paused_until.contains(length.first); });
    bool shortened = false;
    for (auto& [key, until] : paused_until) {
        // A known length stays; a pause without one is entered with 480 seconds.
        const std::uint64_t length = lengths.try_emplace(key, usual_longest_pause).first->second;
        // More time left than the pause was long can come from a clock that was set back. With a
        // length of 60 and 1000 seconds left, the end moves to now + 60. The first test also keeps
        // the unsigned subtraction from wrapping.
        if (until <= now || until - now <= length) continue;
        until = now + length;
        shortened = true;
    }
    return shortened;
}

PauseLengths load_pause_lengths(const std::filesystem::path& file) {
    PauseLengths lengths;
    for (const auto& [key, seconds] : read_json_if_whole<Pauses>(file).value_or(Pauses())) {
        if (key.ends_with(length_mark)) lengths[key.substr(0, key.size() - length_mark.size())] = seconds;
    }
    return lengths;
}

std::string backoff_state_text(const Pauses& paused_until, const PauseLengths& lengths) {
    Pauses stored = paused_until;
    for (const auto& [key, seconds] : lengths) stored[key + std::string(length_mark)] = seconds;
    return json::write_compact_json(stored);
}

Pauses load_backoff_state(const std::filesystem::path& file) {
    Pauses pauses = read_json_if_whole<Pauses>(file).value_or(Pauses());
    // This drops the lengths as well, which load_pause_lengths reads from the same file.
    std::erase_if(pauses, [](const auto& pause) { return !is_auth_pause_key(pause.first); });
    return pauses;
}

void save_backoff_state(const std::filesystem::path& file, std::string_view text) {
    pass_over_errors([&] { write_file_atomic(file, text); });
}

std::uint64_t retry_after_seconds(const std::optional<std::string>& retry_after, std::uint64_t now) {
    if (!retry_after) return shortest_pause;
    // The header holds either seconds or a date. A 10 is raised to 60, and 300 stays.
    if (std::optional seconds = parse_number(*retry_after)) return std::max(*seconds, shortest_pause);
    std::uint64_t date = parse_http_date(*retry_after).value_or(0);
    // A date that can't be read counts as 0 and so as past, which gives the shortest pause.
    // Comparing before subtracting keeps a past date from wrapping into a huge pause.
    return std::max(date > now ? date - now : 0, shortest_pause);
}

} // namespace http
