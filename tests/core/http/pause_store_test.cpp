/*
 * Checks how long requests to a host are held back. A Retry-After header becomes a number of
 * seconds, and pauses are kept in a map from a key, such as a host, to the second at which they
 * end. Those of sign-in services survive a restart in a file. Times are passed in as numbers, so
 * the tests need no clock.
 */
#include "core/http/pause_store.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

using namespace http;

namespace {

constexpr std::uint64_t now = 784111777; // Sun, 06 Nov 1994 08:49:37 GMT

TEST(PauseStore, TellsSignInHostsFromOthers) {
    for (const char* host :
         {"login.live.com", "user.auth.xboxlive.com", "xboxlive.com", "api.minecraftservices.com"}) {
        EXPECT_TRUE(is_auth_service_host(host)) << host;
    }
    // The name has to match from a dot onwards and up to the end, and case counts.
    for (const char* host : {"", "live.com", "notxboxlive.com", "XboxLive.com", "xboxlive.com.example.net",
                             "piston-meta.mojang.com", "resources.download.minecraft.net"}) {
        EXPECT_FALSE(is_auth_service_host(host)) << host;
    }
}

TEST(PauseStore, ReadsRetryAfter) {
    // 60 is both the least result and the answer to anything unreadable. 08:51:17 lies 100 seconds
    // after now, while 30 seconds ahead or a date in the past is raised to 60. The weekday isn't
    // checked, but day, hour and year are: 29 February passes in 1996 and not in 1995. A number
    // that no longer fits into 64 bits counts as unreadable.
    const std::pair<std::optional<std::string>, std::uint64_t> cases[] = {
        {std::nullopt, 60},
        {"120", 120},
        {"60", 60},
        {"0", 60},
        {"+90", 90},
        {"-5", 60},
        {"1.5", 60},
        {" 120", 60},
        {"18446744073709551615", 18446744073709551615u},
        {"18446744073709551616", 60},
        {"Sun, 06 Nov 1994 08:51:17 GMT", 100},
        {"someday +6  Nov 1994 8:51:17 GMT", 100},
        {"Sun, 06 Nov 1994 08:50:07 GMT", 60}, // in 30 seconds
        {"Sun, 06 Nov 1970 08:51:17 GMT", 60},
        {"Mon, 07 Nov 1994 08:49:37 GMT", 86400},
        {"Sun, 06 nov 1994 08:51:17 GMT", 60},
        {"Sun, 06 Nov 1994 08:51:17 UTC", 60},
        {"Sun, 06 Nov 1994 08:51 GMT", 60},
        {"Sun, 06 Nov 1994 08:51:17 GMT x", 60},
        {"Thu, 29 Feb 1996 00:00:00 GMT", 825552000 - now},
        {"Wed, 29 Feb 1995 00:00:00 GMT", 60},
        {"Sat, 31 Apr 1995 00:00:00 GMT", 60},
        {"Sat, 01 Apr 1995 24:00:00 GMT", 60},
        {"Sat, 01 Apr 10000 00:00:00 GMT", 60},
        {"Sunday, 06-Nov-94 08:51:17 GMT", 60},
    };
    for (const auto& [value, seconds] : cases)
        EXPECT_EQ(retry_after_seconds(value, now), seconds) << value.value_or("none");
}

TEST(PauseStore, CarriesOnlyThePausesOfSignInServicesAcrossARestart) {
    TemporaryFolder folder;
    const std::filesystem::path file = folder / "cache/network-backoff.json";
    // Dropped are the request key, the foreign host, and the credential keys with no host or a
    // foreign one.
    save_backoff_state(file,
                       R"({"oauth:1f":5,"request:1f":5,"login.live.com":5,"example.net":5,"credential:":5,)"
                       R"("credential:login.live.com:1f":5,"credential:example.net:1f":5})");
    EXPECT_EQ(load_backoff_state(file),
              (Pauses{{"oauth:1f", 5}, {"login.live.com", 5}, {"credential:login.live.com:1f", 5}}));

    // Damaged content gives no pauses instead of an error; only whole numbers from zero up are
    // accepted.
    for (const char* damaged : {"", "[]", R"({"login.live.com":-1})", R"({"login.live.com":5.0})",
                                R"({"login.live.com":5} x)", R"({"login.live.com":5)"}) {
        save_backoff_state(file, damaged);
        EXPECT_EQ(load_backoff_state(file), Pauses()) << damaged;
    }
    EXPECT_EQ(load_backoff_state(folder / "none.json"), Pauses());
}

TEST(PauseStore, ExtendsPausesAndForgetsThem) {
    Pauses pauses{{"login.live.com", 110}, {"credential:login.live.com:1f", 200}, {"example.net", 300}};
    // 105 is earlier than 110 and changes nothing, as a pause is never shortened.
    extend_pause(pauses, "login.live.com", 105);
    extend_pause(pauses, "xboxlive.com", 120);
    EXPECT_EQ(remaining_pause(pauses, "login.live.com", 100), 10u);
    // A pause is over in the very second at which it ends.
    EXPECT_EQ(remaining_pause(pauses, "login.live.com", 110), std::nullopt);
    // 20 comes from xboxlive.com. The later ends, 200 and 300, belong to keys that aren't sign-in
    // hosts.
    EXPECT_EQ(longest_auth_host_pause(pauses, 100), 20u);
    EXPECT_EQ(longest_auth_host_pause(pauses, 120), std::nullopt);
    // Removes 110 and also 120, which ends just now.
    prune_expired_pauses(pauses, 120);
    EXPECT_EQ(pauses, (Pauses{{"credential:login.live.com:1f", 200}, {"example.net", 300}}));
}

} // namespace
