// Asks the Minecraft services whether an access token is still good, and whose it is.
#pragma once

#include "accounts/account_generation.h"
#include "core/clock.h"
#include "core/http/web.h"
#include "core/tasks/one_at_a_time.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <exception>
#include <optional>
#include <stop_token>
#include <string>

/// The service takes this access token no longer.
class SessionRefused : public Error {
public:
    using Error::Error;
};

class MinecraftIdentity {
public:
    MinecraftIdentity(http::Web& web, const AccountGeneration& generation, const Clock& clock)
        : web_(web), generation_(generation), clock_(clock) {}

    /// Throws the text for the user unless the token is that of this player. What the service says of it
    /// holds for a minute, unless the user changes his accounts. Who asks during a check gets its result; a
    /// failure to ask is told to nobody else.
    void verify_minecraft_identity(const std::string& uuid, const std::string& access_token,
                                   std::stop_token stop);

private:
    struct Answer {
        std::string key;            // whom it is about; names the token by its digest alone
        std::exception_ptr failure; // none when the session is good
        std::chrono::steady_clock::time_point expiry;
        std::uint64_t generation = 0;
    };

    std::exception_ptr ask(const std::string& uuid, const std::string& access_token, std::stop_token stop);
    void check_generation(std::uint64_t before) const;

    http::Web& web_;
    const AccountGeneration& generation_;
    const Clock& clock_;
    OneAtATime checks_; // a turn covers the request and what follows
    std::optional<Answer> latest_;
    std::atomic<std::uint64_t> finished_ = 0; // checks; also read without a turn
};
