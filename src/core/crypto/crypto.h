// Digests, random values, encryption and signatures, all by OpenSSL.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

enum class DigestKind { md5, sha1, sha256, sha512 };

/// A digest that runs along while data passes.
class Digest {
public:
    explicit Digest(DigestKind kind);
    ~Digest();
    void add(std::string_view bytes);
    /// The digest in lower-case hexadecimal digits. Ends the digest.
    std::string hex();
    std::string bytes();

private:
    struct Context;
    std::unique_ptr<Context> context_;
};

std::string digest_hex(DigestKind kind, std::string_view bytes);
inline std::string sha256_hex(std::string_view bytes) { return digest_hex(DigestKind::sha256, bytes); }

/// From the operating system's random source.
std::string random_bytes(std::size_t count);
/// Version 4, in lower case: "0f8c2d1e-5b7a-4c39-9e61-2a4b8d7c3f10".
std::string random_uuid();

std::string to_hex(std::string_view bytes);
std::optional<std::string> from_hex(std::string_view digits);
std::string to_base64(std::string_view bytes);
/// Accepts text with or without padding; nothing when it is no base64.
std::optional<std::string> from_base64(std::string_view text);
/// The alphabet for addresses, without padding.
std::string to_base64url(std::string_view bytes);
std::optional<std::string> from_base64url(std::string_view text);

/// AES-256-GCM with a 32-byte key and a 12-byte nonce; the 16-byte tag stands at the end.
std::string encrypt_aes_gcm(std::string_view key, std::string_view nonce, std::string_view plain,
                            std::string_view associated = {});
/// Nothing when the key, the nonce or a byte is wrong.
std::optional<std::string> decrypt_aes_gcm(std::string_view key, std::string_view nonce,
                                           std::string_view sealed, std::string_view associated = {});

/// A key pair on the curve P-256.
class SigningKey {
public:
    static SigningKey generate();
    SigningKey(SigningKey&&) noexcept;
    ~SigningKey();
    /// The public point's coordinates, 32 bytes each.
    std::string x() const;
    std::string y() const;
    /// ECDSA over the SHA-256 digest of the bytes: r and s, 32 bytes each.
    std::string sign(std::string_view bytes) const;

private:
    struct Key;
    explicit SigningKey(std::unique_ptr<Key> key);
    std::unique_ptr<Key> key_;
};
