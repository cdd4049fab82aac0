// The two random values of a sign-in in a browser (OAuth 2.0 with PKCE, RFC 7636).
#pragma once

#include "core/crypto/crypto.h"

struct OAuthPair {
    std::string state;    // comes back with the browser, and shows that the answer is for this sign-in
    std::string verifier; // stays here until the code is exchanged
};

inline OAuthPair random_oauth_pair() {
    return {to_base64url(random_bytes(32)), to_base64url(random_bytes(32))};
}

/// What the service is told in the verifier's place, by the method "S256".
inline std::string code_challenge(std::string_view verifier) {
    Digest digest(DigestKind::sha256);
    digest.add(verifier);
    return to_base64url(digest.bytes());
}
