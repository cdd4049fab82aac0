// The tokens of the maker's sign-in service: what a sign-in or a renewal brings.
#pragma once

#include "core/environment.h"
#include "core/error.h"
#include "core/http/web.h"

#include <stop_token>
#include <string>

struct TokenResponse {
    std::string access_token;
    std::string refresh_token; // takes the place of the one that was sent
};

template <>
struct json::Describe<TokenResponse> {
    using R = TokenResponse;
    static constexpr Field fields[] = {
        field<&R::access_token>(),
        field<&R::refresh_token>(),
    };
    static constexpr Info info{"TokenResponse", fields};
};

/// The user has to sign in to the maker's service again. The page knows it by the text's beginning.
class SessionExpired : public Error {
public:
    SessionExpired()
        : Error("SESSION_EXPIRED: Deine Torvane-Sitzung ist abgelaufen. Bitte melde dich erneut an.") {}
};

/// The sign-in service's address for this path. TORVANE_OIDC_ISSUER puts another service in its place.
std::string torvane_sign_in_address(const Environment& environment, std::string_view path);

/// Spends the code or refresh token in the form. Throws SessionExpired when the service doesn't take it, and
/// gives up after 30 seconds.
TokenResponse exchange_nerrit_token(http::Web& web, const Environment& environment, const http::Form& form,
                                    std::stop_token stop);
