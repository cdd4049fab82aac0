#include "accounts/request_signature.h"

#include "core/json/value.h"

namespace {

std::string big_endian(std::uint64_t number, int bytes) {
    std::string text;
    while (bytes-- > 0) text += static_cast<char>(number >> (8 * bytes));
    return text;
}

} // namespace

json::Object proof_key_jwk(const SigningKey& key) {
    return {{"alg", "ES256"},
            {"crv", "P-256"},
            {"kty", "EC"},
            {"use", "sig"},
            {"x", to_base64url(key.x())},
            {"y", to_base64url(key.y())}};
}

std::uint64_t signature_timestamp(std::chrono::system_clock::time_point time) {
    constexpr std::uint64_t from_1601_to_1970 = 116444736000000000;
    using Ticks = std::chrono::duration<std::int64_t, std::ratio<1, 10'000'000>>;
    const std::int64_t since_1970 = std::chrono::floor<Ticks>(time.time_since_epoch()).count();
    return from_1601_to_1970 + static_cast<std::uint64_t>(std::max<std::int64_t>(since_1970, 0));
}

std::string build_signature_header(const SigningKey& key, std::string_view method, std::string_view path,
                                   std::string_view body, std::uint64_t timestamp) {
    const std::string version = big_endian(1, 4), time = big_endian(timestamp, 8);
    std::string message;
    // The empty part is an authorization, which these requests don't have.
    for (const std::string_view part :
         {std::string_view(version), std::string_view(time), method, path, std::string_view(), body}) {
        message.append(part).push_back('\0');
    }
    return to_base64(version + time + key.sign(message));
}
