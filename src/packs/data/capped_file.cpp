/*
 * Looks at a file by its path and hands out its bytes under a limit. The reading happens in
 * stream_file_capped, which tests the path first and then counts what really arrives;
 * read_file_capped only gathers its pieces into one string. ensure_unchanged is for callers that
 * noted a file's state before their work and compare it afterwards.
 */
#include "packs/data/capped_file.h"

#include "core/error.h"
#include "core/files/descriptor.h"
#include "core/text/text.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <array>

namespace fs = std::filesystem;

namespace packs {
namespace {

std::string in_mebibytes(std::uint64_t bytes) {
    char text[32];
    std::snprintf(text, sizeof text, "%.2f MiB", static_cast<double>(bytes) / (1 << 20));
    return text;
}

void check_size(const fs::path& path, std::uint64_t size, std::uint64_t limit) {
    if (size <= limit) return;
    throw Error(to_valid_utf8(path.filename().native()) + ": Datei ist " + in_mebibytes(size) +
                " groß; erlaubt sind " + in_mebibytes(limit) +
                ". Wähle diese Datei ab oder nutze für Mods, Resourcepacks und Shader den Inhaltsbrowser "
                "statt einer festen Dateikopie.");
}

} // namespace

std::uint64_t check_file_capped(const fs::path& path, std::uint64_t limit) {
    struct stat status {};
    // lstat looks at the link itself, where stat would report the file behind it and the next test
    // could never hit.
    if (lstat(path.c_str(), &status) != 0) throw SystemError(errno);
    if (S_ISLNK(status.st_mode)) throw Error("Verknüpfte Dateien werden nicht übernommen");
    if (!S_ISREG(status.st_mode)) throw SystemError(S_ISDIR(status.st_mode) ? EISDIR : EINVAL);
    const auto size = static_cast<std::uint64_t>(status.st_size);
    check_size(path, size, limit);
    return size;
}

void stream_file_capped(const fs::path& path, std::uint64_t limit, const std::stop_token& stop,
                        const std::function<void(std::string_view piece)>& seen) {
    check_file_capped(path, limit);
    // What lies at the path may have been exchanged since the check. O_NOFOLLOW makes opening a
    // link fail, and O_NONBLOCK keeps the opening of a pipe from waiting for a writer.
    const Descriptor file = open_file(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
    std::array<char, 128 << 10> buffer;
    std::uint64_t size = 0;
    while (const std::size_t count = read_some(file.number(), buffer.data(), buffer.size())) {
        if (stop.stop_requested()) throw Stopped();
        size += count;
        // Tested before the piece is handed on, so the receiver gets at most the limit in bytes.
        check_size(path, size, limit); // it may grow meanwhile
        seen({buffer.data(), count});
    }
}

std::string read_file_capped(const fs::path& path, std::uint64_t limit) {
    std::string bytes;
    stream_file_capped(path, limit, {}, [&](std::string_view piece) { bytes += piece; });
    return bytes;
}

void ensure_unchanged(const fs::path& file, const FileState& before, const std::string& path) {
    std::optional<FileState> now;
    // A file that can't be looked at leaves this empty, which differs from the known state: a
    // vanished file counts as changed.
    pass_over_errors([&] { now = file_state(file); });
    if (now != before) throw Error("Datei wurde während der Vorbereitung geändert: " + path);
}

} // namespace packs
