/*
 * Passes each piece of a file to up to three digests and counts its bytes. Kinds that nobody
 * wanted stay empty optionals, which add skips and finish turns into empty texts.
 */
#include "core/crypto/running_digests.h"

RunningDigests::RunningDigests(WantedDigests wanted) {
    if (wanted.sha1) sha1_.emplace(DigestKind::sha1);
    if (wanted.sha256) sha256_.emplace(DigestKind::sha256);
    if (wanted.sha512) sha512_.emplace(DigestKind::sha512);
}

void RunningDigests::add(std::string_view bytes) {
    size_ += bytes.size();
    for (std::optional<Digest>* digest : {&sha1_, &sha256_, &sha512_}) {
        if (*digest) (*digest)->add(bytes);
    }
}

Digests RunningDigests::finish() {
    const auto hex = [](std::optional<Digest>& digest) { return digest ? digest->hex() : std::string(); };
    return {size_, hex(sha1_), hex(sha256_), hex(sha512_)};
}
