/*
 * Wraps OpenSSL's digests, AES-256-GCM and P-256 signatures in strings and owning pointers, and
 * draws random bytes from the kernel. Results of OpenSSL go mostly through require, which turns a
 * failure into an Error with the library's own text. A Digest is fed piece by piece and ended
 * once, by bytes or hex. Encryption and decryption share one set-up function and one layout, the
 * tag behind the ciphertext. Signatures are converted from OpenSSL's DER to two numbers of fixed
 * width.
 */
#include "core/crypto/crypto.h"

#include "core/error.h"
#include "core/freed_by.h"

#include <openssl/ec.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <sys/random.h>

#include <array>
#include <cerrno>
#include <climits>

namespace {

using CipherContext = std::unique_ptr<EVP_CIPHER_CTX, FreedBy<EVP_CIPHER_CTX_free>>;
using DigestContext = std::unique_ptr<EVP_MD_CTX, FreedBy<EVP_MD_CTX_free>>;

/// OpenSSL's functions return 1 for success.
void require(int result) {
    if (result == 1) return;
    char text[256];
    ERR_error_string_n(ERR_get_error(), text, sizeof text);
    // The queue belongs to the thread and outlives this call. Entries left in it would be reported
    // as the cause of some later failure.
    ERR_clear_error();
    throw Error(text);
}

unsigned char* octets(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }
const unsigned char* octets(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}

/// Looking an algorithm up costs more than hashing a small file, so it is done once.
const EVP_MD* algorithm(DigestKind kind) {
    // The enumerator's value is the index, so the order has to be that of DigestKind: sha256 is 2
    // and picks the third entry.
    static const std::array<EVP_MD*, 4> all = {
        EVP_MD_fetch(nullptr, "MD5", nullptr), EVP_MD_fetch(nullptr, "SHA1", nullptr),
        EVP_MD_fetch(nullptr, "SHA256", nullptr), EVP_MD_fetch(nullptr, "SHA512", nullptr)};
    return all[static_cast<std::size_t>(kind)];
}

} // namespace

struct Digest::Context {
    DigestContext digest{EVP_MD_CTX_new()};
};

Digest::Digest(DigestKind kind) : context_(std::make_unique<Context>()) {
    require(EVP_DigestInit_ex2(context_->digest.get(), algorithm(kind), nullptr));
}
// Defaulted here rather than in the header, because the unique_ptr can delete a Context only where
// that type is complete.
Digest::~Digest() = default;

void Digest::add(std::string_view bytes) {
    require(EVP_DigestUpdate(context_->digest.get(), bytes.data(), bytes.size()));
}

std::string Digest::bytes() {
    // Room for the longest digest, cut afterwards to the length that OpenSSL reports, such as 32
    // for SHA-256. Finalizing ends the context, so bytes and hex can't both be called on one
    // Digest.
    std::string digest(EVP_MAX_MD_SIZE, '\0');
    unsigned length = 0;
    require(EVP_DigestFinal_ex(context_->digest.get(), octets(digest), &length));
    digest.resize(length);
    return digest;
}

std::string Digest::hex() { return to_hex(bytes()); }

std::string digest_hex(DigestKind kind, std::string_view bytes) {
    Digest digest(kind);
    digest.add(bytes);
    return digest.hex();
}

std::string random_bytes(std::size_t count) {
    std::string bytes(count, '\0');
    // getrandom may deliver fewer bytes than asked for, or be interrupted by a signal before it
    // delivers any. The loop asks again for the rest; a count of 0 never enters it.
    for (std::size_t filled = 0; filled < count;) {
        const ssize_t more = getrandom(bytes.data() + filled, count - filled, 0);
        if (more > 0)
            filled += static_cast<std::size_t>(more);
        else if (errno != EINTR)
            throw SystemError(errno);
    }
    return bytes;
}

std::string random_uuid() {
    std::string id = random_bytes(16);
    // The masks keep the random low bits and set only the high ones: 0xb7 becomes 0x47 here, and
    // 0xd5 becomes 0x95 in byte 8.
    id[6] = static_cast<char>((id[6] & 0x0f) | 0x40); // version 4
    id[8] = static_cast<char>((id[8] & 0x3f) | 0x80); // the variant of RFC 4122
    std::string text = to_hex(id);
    // Each position counts the hyphens put in before it, so the order has to be ascending: 8
    // digits, then 8 + 1 + 4 = 13. The 32 digits become 36 characters.
    for (const std::size_t hyphen : {8, 13, 18, 23}) text.insert(hyphen, 1, '-');
    return text;
}

// Encryption ------------------------------------------------------------------------------------------------

namespace {

constexpr std::size_t key_size = 32, nonce_size = 12, tag_size = 16;

int length_of(std::string_view bytes) {
    // OpenSSL takes these lengths as int, so a larger size must be refused before the cast changes
    // it.
    if (bytes.size() > INT_MAX) throw Error("too long to be encrypted at once");
    return static_cast<int>(bytes.size());
}

/// A context with key, nonce and associated data in place.
CipherContext begin_aes_gcm(std::string_view key, std::string_view nonce, std::string_view associated,
                            bool encrypts) {
    static EVP_CIPHER* const aes = EVP_CIPHER_fetch(nullptr, "AES-256-GCM", nullptr);
    CipherContext context(EVP_CIPHER_CTX_new());
    int written = 0;
    // No lengths are passed for key and nonce: OpenSSL reads 32 and 12 bytes from these pointers.
    // Callers must therefore check both sizes first.
    require(EVP_CipherInit_ex2(context.get(), aes, octets(key), octets(nonce), encrypts, nullptr));
    // With no output buffer the input counts as associated data, which the tag covers but which
    // isn't encrypted. It has to come before the text itself.
    require(EVP_CipherUpdate(context.get(), nullptr, &written, octets(associated), length_of(associated)));
    return context;
}

} // namespace

std::string encrypt_aes_gcm(std::string_view key, std::string_view nonce, std::string_view plain,
                            std::string_view associated) {
    if (key.size() != key_size || nonce.size() != nonce_size)
        throw Error("a key or nonce of the wrong length");
    const CipherContext context = begin_aes_gcm(key, nonce, associated, true);
    // GCM adds no padding, so the ciphertext is as long as the plain text. Five bytes give 21: the
    // ciphertext at 0 to 4 and the tag at 5 to 20.
    std::string sealed(plain.size() + tag_size, '\0');
    int written = 0, rest = 0;
    require(EVP_CipherUpdate(context.get(), octets(sealed), &written, octets(plain), length_of(plain)));
    require(EVP_CipherFinal_ex(context.get(), octets(sealed) + written, &rest));
    // The tag covers the whole message and can be read only after the final call.
    require(
        EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_GET_TAG, tag_size, octets(sealed) + plain.size()));
    return sealed;
}

std::optional<std::string> decrypt_aes_gcm(std::string_view key, std::string_view nonce,
                                           std::string_view sealed, std::string_view associated) {
    // Exactly 16 bytes are allowed: they are the tag of an empty text.
    if (key.size() != key_size || nonce.size() != nonce_size || sealed.size() < tag_size) return std::nullopt;
    const CipherContext context = begin_aes_gcm(key, nonce, associated, false);
    // A copy, since the control call below wants a pointer to bytes that aren't const.
    std::string tag(sealed.substr(sealed.size() - tag_size));
    sealed.remove_suffix(tag_size);
    std::string plain(sealed.size(), '\0');
    int written = 0, rest = 0;
    require(EVP_CipherUpdate(context.get(), octets(plain), &written, octets(sealed), length_of(sealed)));
    require(EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_SET_TAG, tag_size, tag.data()));
    // The tag is compared only in this call. Until it succeeds the decrypted text is unverified
    // and must not be handed out.
    if (EVP_CipherFinal_ex(context.get(), octets(plain) + written, &rest) != 1) return std::nullopt;
    return plain;
}

// Signatures ------------------------------------------------------------------------------------------------

struct SigningKey::Key {
    std::unique_ptr<EVP_PKEY, FreedBy<EVP_PKEY_free>> pair;

    /// The byte 4 and both coordinates.
    std::string public_point() const {
        unsigned char* encoded = nullptr;
        const std::size_t length = EVP_PKEY_get1_encoded_public_key(pair.get(), &encoded);
        // OpenSSL allocated the buffer and leaves it to the caller, so it is copied before it is
        // freed.
        const std::string point(reinterpret_cast<char*>(encoded), length);
        OPENSSL_free(encoded);
        return point;
    }
};

SigningKey SigningKey::generate() {
    auto key = std::make_unique<Key>();
    key->pair.reset(EVP_EC_gen("P-256"));
    require(key->pair != nullptr);
    return SigningKey(std::move(key));
}

SigningKey::SigningKey(std::unique_ptr<Key> key) : key_(std::move(key)) {}
// A SigningKey that was moved from holds no key; x, y and sign must not be called on it any more.
SigningKey::SigningKey(SigningKey&&) noexcept = default;
SigningKey::~SigningKey() = default;

// Index 0 holds the byte 4, so x takes the bytes 1 to 32 and y those from 33 to 64.
std::string SigningKey::x() const { return key_->public_point().substr(1, 32); }
std::string SigningKey::y() const { return key_->public_point().substr(33, 32); }

std::string SigningKey::sign(std::string_view bytes) const {
    const DigestContext context(EVP_MD_CTX_new());
    require(
        EVP_DigestSignInit_ex(context.get(), nullptr, "SHA256", nullptr, nullptr, key_->pair.get(), nullptr));
    std::size_t length = 0;
    // Without an output buffer this only asks for the greatest possible size. The second call
    // signs and sets length to the size really used, which varies because DER stores numbers
    // without needless leading zeros.
    require(EVP_DigestSign(context.get(), nullptr, &length, octets(bytes), bytes.size()));
    std::string encoded(length, '\0');
    require(EVP_DigestSign(context.get(), octets(encoded), &length, octets(bytes), bytes.size()));

    // d2i_ECDSA_SIG moves the pointer it is given, so it gets one of its own.
    const unsigned char* at = octets(encoded);
    const std::unique_ptr<ECDSA_SIG, FreedBy<ECDSA_SIG_free>> numbers(
        d2i_ECDSA_SIG(nullptr, &at, static_cast<long>(length)));
    require(numbers != nullptr);
    std::string signature(64, '\0');
    // Padded with zeros on the left: an r of 31 bytes gets one in front, so that s starts at byte
    // 32 whatever the numbers are.
    BN_bn2binpad(ECDSA_SIG_get0_r(numbers.get()), octets(signature), 32);
    BN_bn2binpad(ECDSA_SIG_get0_s(numbers.get()), octets(signature) + 32, 32);
    return signature;
}
