// Whether something comes from the holder of a key.
#pragma once

#include <string_view>

/// ECDSA on the curve P-256. The key is a SubjectPublicKeyInfo and the signature a pair of numbers, both in
/// DER; the digest is the 32 bytes of SHA-256. False, too, for a key or signature of any other form.
bool is_signed_by(std::string_view public_key, std::string_view sha256, std::string_view signature);
