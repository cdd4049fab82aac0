// The digests by which services and packs name a file, made together while its bytes pass.
#pragma once

#include "core/crypto/crypto.h"

#include <cstdint>

/// Each one costs its time, so only those are made that somebody asks for: `{.sha1 = true}`.
struct WantedDigests {
    bool sha1 = false, sha256 = false, sha512 = false;

    bool any() const { return sha1 || sha256 || sha512; }
};
inline constexpr WantedDigests all_digests{true, true, true};

/// In lower-case hexadecimal digits; empty where it wasn't made.
struct Digests {
    std::uint64_t size = 0;
    std::string sha1 = {}, sha256 = {}, sha512 = {};

    /// Those that are there.
    WantedDigests kinds() const { return {!sha1.empty(), !sha256.empty(), !sha512.empty()}; }
};

class RunningDigests {
public:
    explicit RunningDigests(WantedDigests wanted);
    void add(std::string_view bytes);
    std::uint64_t size() const { return size_; }
    /// Nothing may be added afterwards.
    Digests finish();

private:
    std::uint64_t size_ = 0;
    std::optional<Digest> sha1_, sha256_, sha512_;
};
