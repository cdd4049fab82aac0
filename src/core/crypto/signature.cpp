/*
 * Checks an ECDSA signature against a digest that the caller has already made. The key is decoded,
 * its curve compared, and only then is the signature verified; a step that fails makes the answer
 * false.
 */
#include "core/crypto/signature.h"

#include "core/freed_by.h"

#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/x509.h>

#include <memory>

namespace {

const unsigned char* unsigned_bytes(std::string_view bytes) {
    return reinterpret_cast<const unsigned char*>(bytes.data());
}

bool is_on_p256(const EVP_PKEY* key) {
    char curve[64];
    // A key without a named group, such as one for RSA, fails the first call, and the buffer isn't
    // read.
    return EVP_PKEY_get_group_name(key, curve, sizeof curve, nullptr) == 1 &&
           std::string_view(curve) == SN_X9_62_prime256v1;
}

bool verify(EVP_PKEY* key, std::string_view sha256, std::string_view signature) {
    const std::unique_ptr<EVP_PKEY_CTX, FreedBy<EVP_PKEY_CTX_free>> context(EVP_PKEY_CTX_new(key, nullptr));
    return context && EVP_PKEY_verify_init(context.get()) == 1 &&
           EVP_PKEY_CTX_set_signature_md(context.get(), EVP_sha256()) == 1 &&
           EVP_PKEY_verify(context.get(), unsigned_bytes(signature), signature.size(), unsigned_bytes(sha256),
                           sha256.size()) == 1;
}

} // namespace

bool is_signed_by(std::string_view public_key, std::string_view sha256, std::string_view signature) {
    const unsigned char* encoded = unsigned_bytes(public_key);
    const std::unique_ptr<EVP_PKEY, FreedBy<EVP_PKEY_free>> key(
        d2i_PUBKEY(nullptr, &encoded, static_cast<long>(public_key.size())));
    const bool is_signed = key && is_on_p256(key.get()) && verify(key.get(), sha256, signature);
    // Refusals leave entries in the thread's error queue, which a later failure elsewhere would
    // report as its own.
    ERR_clear_error();
    return is_signed;
}
