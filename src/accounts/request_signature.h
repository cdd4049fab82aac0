// The signature by which Xbox Live knows that all requests of a sign-in come from the holder of one key.
#pragma once

#include "core/crypto/crypto.h"
#include "core/json/value.h"

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

/// The public half of the key, as the sign-in announces it.
json::Object proof_key_jwk(const SigningKey& key);

/// The time in units of 100 nanoseconds since 1601; one before 1970 counts as 1970.
std::uint64_t signature_timestamp(std::chrono::system_clock::time_point time);

/// The value of the header "Signature".
std::string build_signature_header(const SigningKey& key, std::string_view method, std::string_view path,
                                   std::string_view body, std::uint64_t timestamp);
