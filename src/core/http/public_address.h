// For addresses that a stranger has chosen, such as those in a modpack's list of files. The launcher doesn't
// let them use up what the sign-in services allow, or reach into the player's own network.
#pragma once

#include <string>

namespace http {

/// Throws Failure unless the address is https on the usual port and names neither a sign-in service nor a
/// loopback or private address. Client::public_addresses_only asks the same of where redirects lead.
void ensure_public_download_address(const std::string& address);

} // namespace http
