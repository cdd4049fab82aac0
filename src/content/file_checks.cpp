/*
 * Judges files by their bytes, in three ways. Where a digest was published, its length picks the
 * algorithm, FileDigests makes that digest of the file and checksum_matches compares them. Where
 * none was, check_content looks at the archive structure or at the first bytes, depending on the
 * name. For CurseForge's fingerprint the file is read twice without its white space, and
 * Fingerprints remembers the result by path for as long as the file's state stays equal.
 */
#include "content/file_checks.h"

#include "content/content_types.h"
#include "core/error.h"
#include "core/files/descriptor.h"
#include "core/files/folders.h"
#include "core/text/text.h"

#include <fcntl.h>

namespace fs = std::filesystem;

namespace content {
namespace {

/// A pipe must not make anybody wait.
Descriptor open_for_reading(const fs::path& file) { return open_file(file, O_RDONLY | O_NONBLOCK); }

/// Hands on the file's bytes piece by piece, without tabs, line ends and blanks.
void read_without_white_space(const fs::path& file, std::stop_token stop,
                              const std::function<void(std::string_view)>& take) {
    const Descriptor opened = open_for_reading(file);
    std::string piece(256 << 10, '\0');
    char* const bytes = piece.data();
    // A count of 0 is the end of the file. The same buffer serves each round, so a view given to
    // take is valid during that call only.
    while (const std::size_t count = read_some(opened.number(), bytes, piece.size())) {
        if (stop.stop_requested()) throw Stopped();
        // The bytes are moved together within the buffer. kept never passes i, so no unread byte
        // is overwritten: "a b\n" becomes "ab" with kept at 2.
        std::size_t kept = 0;
        for (std::size_t i = 0; i < count; ++i) {
            const char byte = bytes[i];
            // Written even when the byte is to be dropped; kept then stays where it is, and the
            // next byte takes the place.
            bytes[kept] = byte;
            // Without a branch to guess.
            kept += (byte != '\t') & (byte != '\n') & (byte != '\r') & (byte != ' ');
        }
        take({bytes, kept});
    }
}

/// MurmurHash2 with the seed 1. It begins with the number of bytes, which a first reading has to find.
std::uint32_t read_fingerprint(const fs::path& file, std::stop_token stop) {
    constexpr std::uint32_t multiplier = 0x5BD1E995;
    std::uint64_t length = 0;
    read_without_white_space(file, stop, [&](std::string_view bytes) { length += bytes.size(); });

    // Only the low 32 bits of the length enter the hash. block and bits live outside the callback
    // because a group of four bytes may begin in one piece and end in the next.
    std::uint32_t hash = 1 ^ static_cast<std::uint32_t>(length), block = 0, bits = 0;
    read_without_white_space(file, stop, [&](std::string_view bytes) {
        // Unsigned, so that bytes from 0x80 on aren't widened with ones. The first byte becomes
        // the lowest: 01 02 03 04 gives the block 0x04030201.
        for (const unsigned char byte : bytes) {
            block |= static_cast<std::uint32_t>(byte) << bits;
            bits += 8;
            if (bits < 32) continue;
            block *= multiplier;
            block ^= block >> 24;
            hash = (hash * multiplier) ^ (block * multiplier);
            block = bits = 0;
        }
    });
    // One to three bytes were left over. Without any, this multiplication must be left out too, or
    // the result changes.
    if (bits > 0) hash = (hash ^ block) * multiplier;
    hash = (hash ^ (hash >> 13)) * multiplier;
    return hash ^ (hash >> 15);
}

} // namespace

// "mods\a.jar" and "mods/a.jar/." both give "a.jar", and "mods/" gives "mods"; "a/.." gives
// nothing. A zero byte is refused because system calls would end the name there.
std::optional<std::string> last_path_part(std::string_view path) {
    const std::string with_slashes = replace_all(path, "\\", "/");
    std::string_view last;
    for (const std::string_view part : split(with_slashes, '/')) {
        if (!part.empty() && part != ".") last = part;
    }
    if (last.empty() || last == ".." || last.find('\0') != last.npos) return std::nullopt;
    return std::string(last);
}

// Two hex digits stand for a byte, so 40 digits are the 20 bytes of a SHA-1. Only the length
// counts here; wrong characters show up later, in the comparison.
WantedDigests digest_kind_of(std::string_view expected) {
    const std::size_t digits = trim(expected).size();
    return {digits == 40, digits == 64, digits == 128};
}

// made must hold the digest of the kind that digest_kind_of finds for expected, since no other one
// is looked at.
bool checksum_matches(const Digests& made, std::string_view expected) {
    const WantedDigests kind = digest_kind_of(expected);
    if (!kind.any()) return true;
    return equal_ignoring_ascii_case(trim(expected), kind.sha1     ? made.sha1
                                                     : kind.sha256 ? made.sha256
                                                                   : made.sha512);
}

bool file_matches_checksum(FileDigests& digests, const fs::path& file,
                           const std::optional<std::string>& expected, std::stop_token stop) {
    if (!expected || trim(*expected).empty()) return path_exists(file, Links::followed);
    try {
        return checksum_matches(digests.of(file, digest_kind_of(*expected), stop), *expected);
    } catch (const SystemError&) {
        return false;
    }
}

// "A.JAR" counts, but "a.jar.disabled" doesn't: its extension is ".disabled", so check_content
// takes that ending off first.
bool is_jar_or_zip(const fs::path& name) {
    const std::string extension = to_lower_ascii(name.extension().native());
    return extension == ".jar" || extension == ".zip";
}

void check_content(const fs::path& file, const fs::path& name) {
    const fs::path plain_name = without_disabled(name.native());
    const std::string extension = to_lower_ascii(plain_name.extension().native());
    if (extension == ".html" || extension == ".htm") return;
    if (is_jar_or_zip(plain_name) || extension == ".mrpack") {
        if (!opens_as_zip(file)) throw WrongContent("keine vollständige JAR/ZIP-Datei");
        return;
    }
    std::string beginning(256, '\0');
    // A short file gives fewer than 256 bytes and an empty one none, which passes as no web page.
    beginning.resize(read_some(open_for_reading(file).number(), beginning.data(), beginning.size()));
    std::string_view text = beginning;
    if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
    const std::string lower = to_lower_ascii(trim(text));
    if (lower.starts_with("<!doctype html") || lower.starts_with("<html"))
        throw WrongContent("eine Webseite statt der Datei");
}

std::uint32_t Fingerprints::curseforge_fingerprint(const fs::path& file, std::stop_token stop) {
    constexpr std::size_t most_known = 20'000;
    // Taken before the reading and compared again after it, so that a file changed in between
    // gives EBUSY and no wrong number is remembered.
    const FileState state = file_state(file);
    {
        // Held for the lookup only, as the reading may take long. Two threads may therefore read
        // the same file at once; the later one just stores its result over the other's.
        const std::lock_guard lock(mutex_);
        const auto known = known_.find(file);
        if (known != known_.end() && known->second.first == state) return known->second.second;
    }
    const std::uint32_t fingerprint = read_fingerprint(file, stop);
    if (file_state(file) != state) throw SystemError(EBUSY);
    const std::lock_guard lock(mutex_);
    // At 20,000 entries all are dropped at once, which costs new readings but keeps the map
    // bounded.
    if (known_.size() >= most_known) known_.clear();
    known_[file] = {state, fingerprint};
    return fingerprint;
}

} // namespace content
