// Checks signatures as the other side does it: from the bare numbers of a P-256 key.
#pragma once

#include <string>
#include <string_view>

/// Whether r and s (32 bytes each) sign the SHA-256 digest of the message for the key with these coordinates.
bool is_signed_by(const std::string& x, const std::string& y, std::string_view message,
                  const std::string& signature);
