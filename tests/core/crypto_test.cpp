/*
 * Checks the cryptographic helpers against published values, against each other and against
 * damaged input. Digests and the cipher are compared with known results, while encodings and
 * encryption also go there and back, and is_signed_by judges the signatures. The functions that
 * read return an empty optional for input they refuse; encrypt_aes_gcm throws instead when its key
 * has the wrong length.
 */
#include "core/crypto/crypto.h"
#include "core/error.h"
#include "stand_ins/signature_check.h"

#include <gtest/gtest.h>

using namespace std::string_view_literals;

namespace {

TEST(Digests, MatchTheirPublishedValues) {
    const std::pair<DigestKind, std::string> of_abc[] = {
        {DigestKind::md5, "900150983cd24fb0d6963f7d28e17f72"},
        {DigestKind::sha1, "a9993e364706816aba3e25717850c26c9cd0d89d"},
        {DigestKind::sha256, "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
        {DigestKind::sha512, "ddaf35a193617abacc417349ae20413112e6fa4e89a97ea20a9eeee64b55d39a"
                             "2192992a274fc1a836ba3c23a3feebbd454d4423643ce80e2a9ac94fa54ca49f"},
    };
    for (const auto& [kind, expected] : of_abc) {
        EXPECT_EQ(digest_hex(kind, "abc"), expected);
        Digest in_pieces(kind);
        // The empty piece must change nothing, and the cuts must not show: the three pieces give
        // the digest of abc.
        for (const char* piece : {"a", "", "bc"}) in_pieces.add(piece);
        EXPECT_EQ(in_pieces.hex(), expected);
    }
}

TEST(RandomUuid, HasItsVersionAndVariant) {
    constexpr std::string_view form = "xxxxxxxx-xxxx-4xxx-vxxx-xxxxxxxxxxxx";
    for (int i = 0; i < 50; ++i) {
        const std::string id = random_uuid();
        ASSERT_EQ(id.size(), form.size());
        for (std::size_t at = 0; at < form.size(); ++at) {
            // Any sign but x and v stands for itself, so position 14 takes only a 4, and position
            // 19 one of the four variant digits.
            const std::string_view allowed = form[at] == 'x'   ? "0123456789abcdef"
                                             : form[at] == 'v' ? "89ab"
                                                               : form.substr(at, 1);
            EXPECT_NE(allowed.find(id[at]), std::string_view::npos) << id;
        }
    }
    EXPECT_NE(random_uuid(), random_uuid());
}

TEST(Encodings, WriteAndReadEachOther) {
    // The last row has groups of six bits with the values 62 and 63, where the two alphabets
    // differ. sv keeps its zero byte, at which a plain C string would end.
    const std::tuple<std::string_view, std::string_view, std::string_view> cases[] = {
        {"", "", ""},
        {"f", "Zg==", "Zg"},
        {"fo", "Zm8=", "Zm8"},
        {"foobar", "Zm9vYmFy", "Zm9vYmFy"},
        {"\xfb\xff\xbf\0"sv, "+/+/AA==", "-_-_AA"},
    };
    for (const auto& [bytes, standard, for_addresses] : cases) {
        EXPECT_EQ(to_base64(bytes), standard);
        EXPECT_EQ(to_base64url(bytes), for_addresses);
        EXPECT_EQ(from_base64(standard), bytes);
        EXPECT_EQ(from_base64url(for_addresses), bytes);
        EXPECT_EQ(from_hex(to_hex(bytes)), bytes);
    }
    // Padding may be missing on reading, and hex digits may be capitals, though the writers make
    // neither.
    EXPECT_EQ(from_base64("Zg"), "f");
    EXPECT_EQ(to_hex("\x01\xaf"), "01af");
    EXPECT_EQ(from_hex("01aF"), "\x01\xaf");
}

TEST(Encodings, RefuseWhatNoEncoderWrites) {
    // Zh== is refused because h is 33, binary 100001: its last four bits belong to no byte and
    // must be zero, as they are in Zg==.
    for (const char* text : {"A", "Zg=", "Z===", "====", "=", "Zh==", "Zm 8", "Zm8=\n", "-_-_", "Zm=8"}) {
        EXPECT_EQ(from_base64(text), std::nullopt) << text;
    }
    for (const char* text : {"Zg==", "+/+/", "Zh"}) EXPECT_EQ(from_base64url(text), std::nullopt) << text;
    for (const char* text : {"0", "0g", "0x", " 1"}) EXPECT_EQ(from_hex(text), std::nullopt) << text;
}

TEST(Encryption, MatchesAPublishedValue) {
    // Test case 16 of the cipher's own description.
    const std::string key = *from_hex("feffe9928665731c6d6a8f9467308308feffe9928665731c6d6a8f9467308308");
    const std::string nonce = *from_hex("cafebabefacedbaddecaf888");
    const std::string associated = *from_hex("feedfacedeadbeeffeedfacedeadbeefabaddad2");
    const std::string plain = *from_hex("d9313225f88406e5a55909c5aff5269a86a7a9531534f7da2e4c303d8a318a72"
                                        "1c3c0c95956809532fcf0e2449a6b525b16aedf5aa0de657ba637b39");
    const std::string sealed = encrypt_aes_gcm(key, nonce, plain, associated);
    // The 60 bytes of text keep their length and the 16 bytes of the tag follow, 76 in all.
    EXPECT_EQ(to_hex(sealed), "522dc1f099567d07f47f37a32a84427d643a8cdcbfe5c0c97598a2bd2555d1aa"
                              "8cb08e48590dbb3da7b08b1056828838c5f61e6393ba7a0abcc9f662"
                              "76fc6ece0f4e1768cddf8853bb2d551b");
    EXPECT_EQ(decrypt_aes_gcm(key, nonce, sealed, associated), plain);
}

TEST(Encryption, OpensOnlyWhatIsWholeAndWithTheRightKey) {
    const std::string key = random_bytes(32), nonce = random_bytes(12);
    const std::string sealed = encrypt_aes_gcm(key, nonce, "secret");
    EXPECT_EQ(decrypt_aes_gcm(key, nonce, sealed), "secret");
    EXPECT_EQ(decrypt_aes_gcm(key, nonce, encrypt_aes_gcm(key, nonce, "")), "");
    // Flips one bit in each byte of text and tag, and tries each shorter beginning, from nothing
    // up to one byte short.
    for (std::size_t i = 0; i < sealed.size(); ++i) {
        std::string changed = sealed;
        changed[i] ^= 1;
        EXPECT_EQ(decrypt_aes_gcm(key, nonce, changed), std::nullopt);
        EXPECT_EQ(decrypt_aes_gcm(key, nonce, sealed.substr(0, i)), std::nullopt);
    }
    EXPECT_EQ(decrypt_aes_gcm(random_bytes(32), nonce, sealed), std::nullopt);
    EXPECT_EQ(decrypt_aes_gcm(key, random_bytes(12), sealed), std::nullopt);
    // The associated data isn't part of sealed but must be the same for opening; here it was
    // empty.
    EXPECT_EQ(decrypt_aes_gcm(key, nonce, sealed, "x"), std::nullopt);
    EXPECT_EQ(decrypt_aes_gcm("short", nonce, sealed), std::nullopt);
    EXPECT_THROW(encrypt_aes_gcm("short", nonce, "secret"), Error);
}

TEST(SigningKey, SignaturesAreAcceptedByWhoeverHasThePublicPoint) {
    const SigningKey key = SigningKey::generate();
    EXPECT_NE(key.x(), SigningKey::generate().x());
    // A number that begins with a zero byte keeps its 32 bytes: among this many there are some.
    for (int i = 0; i < 600; ++i) {
        // Each signature is two numbers of 32 bytes. About one in 256 begins with a zero byte, so
        // 1200 numbers hold about five.
        const std::string signature = key.sign("message");
        ASSERT_EQ(signature.size(), 64u);
        ASSERT_TRUE(is_signed_by(key.x(), key.y(), "message", signature));
    }
    EXPECT_FALSE(is_signed_by(key.x(), key.y(), "another", key.sign("message")));
}

} // namespace
