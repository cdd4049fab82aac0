// Connections from other programs of this machine: a browser that comes back from a sign-in, the running
// game.
#pragma once

#include "core/files/descriptor.h"

#include <cstdint>
#include <optional>

/// Listens on 127.0.0.1. Throws SystemError when the port is taken.
Descriptor listen_on_loopback(std::uint16_t port);

/// Takes a connection that waits at the listener. Nothing when it is gone again, or came from elsewhere.
/// Throws SystemError.
std::optional<Descriptor> accept_loopback(const Descriptor& listener);
