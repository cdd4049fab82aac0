// The way back from a sign-in in the user's browser: the service sends the browser to a port of this machine,
// with a code or an error in the address.
#pragma once

#include "core/files/descriptor.h"

#include <chrono>
#include <cstdint>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>

struct CallbackOutcome {
    enum class Kind { invalid, code, denied };
    Kind kind = Kind::invalid;
    std::string code;

    bool operator==(const CallbackOutcome&) const = default;
};

/// What a request says that came to "http://127.0.0.1:<port>/" or "http://localhost:<port>/".
CallbackOutcome parse_callback_request(std::string_view request, std::uint16_t port, std::string_view state);

/// Waits for the authorization code of the sign-in with this state; nothing when the time was over first.
/// Throws the text for the user when he refused.
std::optional<std::string> serve_login_callback(std::span<const Descriptor> listeners, std::uint16_t port,
                                                const std::string& state, std::chrono::milliseconds limit,
                                                std::stop_token stop);
