#include "core/crypto/crypto.h"

#include "core/error.h"
#include "core/files/descriptor.h"

#include <fcntl.h>
#include <openssl/core_names.h>
#include <openssl/ec.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <sys/random.h>

#include <array>
#include <cerrno>
#include <climits>

namespace {

template <auto free_it>
struct FreedBy {
    template <class T>
    void operator()(T* it) const {
        free_it(it);
    }
};
using CipherContext = std::unique_ptr<EVP_CIPHER_CTX, FreedBy<EVP_CIPHER_CTX_free>>;
using DigestContext = std::unique_ptr<EVP_MD_CTX, FreedBy<EVP_MD_CTX_free>>;

/// OpenSSL's functions return 1 for success.
void require(int result) {
    if (result == 1) return;
    char text[256];
    ERR_error_string_n(ERR_get_error(), text, sizeof text);
    ERR_clear_error();
    throw Error(text);
}

unsigned char* octets(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

/// Looking an algorithm up costs more than hashing a small file, so it is done once.
const EVP_MD* algorithm(DigestKind kind) {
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
Digest::Digest(Digest&&) noexcept = default;
Digest::~Digest() = default;

void Digest::add(std::string_view bytes) {
    require(EVP_DigestUpdate(context_->digest.get(), bytes.data(), bytes.size()));
}

std::string Digest::bytes() {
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

std::string digest_file(DigestKind kind, const std::filesystem::path& path) {
    const Descriptor file = open_file(path, O_RDONLY);
    Digest digest(kind);
    char piece[65536];
    while (const std::size_t count = read_some(file.number(), piece, sizeof piece))
        digest.add({piece, count});
    return digest.hex();
}

std::string random_bytes(std::size_t count) {
    std::string bytes(count, '\0');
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
    id[6] = static_cast<char>((id[6] & 0x0f) | 0x40); // version 4
    id[8] = static_cast<char>((id[8] & 0x3f) | 0x80); // the variant of RFC 4122
    std::string text = to_hex(id);
    for (const std::size_t hyphen : {8, 13, 18, 23}) text.insert(hyphen, 1, '-');
    return text;
}
