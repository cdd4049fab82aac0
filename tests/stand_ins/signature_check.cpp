/*
 * Rebuilds a P-256 public key from its coordinates and the DER form of a signature from r and s,
 * then lets OpenSSL hash the message and verify it.
 */
#include "stand_ins/signature_check.h"

#include <openssl/core_names.h>
#include <openssl/ec.h>
#include <openssl/evp.h>

bool is_signed_by(const std::string& x, const std::string& y, std::string_view message,
                  const std::string& signature) {
    auto octets = [](std::string_view text) { return reinterpret_cast<const unsigned char*>(text.data()); };
    // The byte 4 marks an uncompressed point: 1 + 32 + 32 = 65 bytes. The parameters point into
    // both strings, which must live until the key is made.
    std::string curve = "P-256", point = "\4" + x + y;
    const OSSL_PARAM parameters[] = {
        OSSL_PARAM_construct_utf8_string(OSSL_PKEY_PARAM_GROUP_NAME, curve.data(), 0),
        OSSL_PARAM_construct_octet_string(OSSL_PKEY_PARAM_PUB_KEY, point.data(), point.size()),
        OSSL_PARAM_construct_end(),
    };
    EVP_PKEY* key = nullptr;
    EVP_PKEY_CTX* making = EVP_PKEY_CTX_new_from_name(nullptr, "EC", nullptr);
    EVP_PKEY_fromdata_init(making);
    EVP_PKEY_fromdata(making, &key, EVP_PKEY_PUBLIC_KEY, const_cast<OSSL_PARAM*>(parameters));
    EVP_PKEY_CTX_free(making);

    ECDSA_SIG* numbers = ECDSA_SIG_new();
    // The signature takes ownership of both numbers, so freeing it frees them. Exactly 64 bytes
    // are read.
    ECDSA_SIG_set0(numbers, BN_bin2bn(octets(signature), 32, nullptr),
                   BN_bin2bn(octets(signature) + 32, 32, nullptr));
    unsigned char* encoded = nullptr;
    const int length = i2d_ECDSA_SIG(numbers, &encoded);
    ECDSA_SIG_free(numbers);

    EVP_MD_CTX* context = EVP_MD_CTX_new();
    EVP_DigestVerifyInit_ex(context, nullptr, "SHA256", nullptr, nullptr, key, nullptr);
    // Only 1 means valid; 0 is a mismatch and a negative value an error.
    const bool good = EVP_DigestVerify(context, encoded, static_cast<std::size_t>(length), octets(message),
                                       message.size()) == 1;
    EVP_MD_CTX_free(context);
    OPENSSL_free(encoded);
    EVP_PKEY_free(key);
    return good;
}
