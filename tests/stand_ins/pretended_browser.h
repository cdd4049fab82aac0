// The user's browser, as far as it comes back to this machine after a sign-in.
#pragma once

#include "core/files/descriptor.h"

#include <cstdint>
#include <string>

/// A port of this machine that nobody uses.
std::uint16_t free_port();

/// Throws SystemError when nobody listens.
Descriptor connect_to(std::uint16_t port);
/// What comes until the other side closes the connection.
std::string read_to_end(const Descriptor& connection);

/// Goes to an address on this machine, and gives the whole answer.
std::string browse(const std::string& url);
