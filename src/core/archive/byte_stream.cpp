/*
 * Reads a stretch of an open file by pread, which leaves the descriptor's own offset alone, so
 * several stretches can share one descriptor.
 */
#include "core/archive/byte_stream.h"

#include "core/error.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

std::size_t FileStretch::read(char* into, std::size_t size) {
    if (stop_.stop_requested()) throw Stopped();
    size = static_cast<std::size_t>(std::min<std::uint64_t>(size, left_));
    if (size == 0) return 0;
    ssize_t count = -1;
    do count = pread(descriptor_, into, size, static_cast<off_t>(position_));
    while (count < 0 && errno == EINTR);
    if (count < 0) throw SystemError(errno);
    // Bytes of the stretch are still due here, so the file is shorter than promised; returning 0
    // would pass that off as a proper end.
    if (count == 0) throw Error("i/o error: unexpected end of file");
    position_ += static_cast<std::size_t>(count);
    left_ -= static_cast<std::size_t>(count);
    return static_cast<std::size_t>(count);
}

std::uint64_t file_length(int descriptor) {
    struct stat status {};
    if (fstat(descriptor, &status) != 0) throw SystemError(errno);
    return static_cast<std::uint64_t>(status.st_size);
}

std::string read_stretch(int descriptor, std::uint64_t start, std::size_t size) {
    std::string bytes(size, '\0');
    FileStretch stretch(descriptor, start, size);
    // A read may bring less than asked. Once `done` equals `size`, the request is for 0 bytes,
    // which returns 0 and ends the loop.
    std::size_t done = 0;
    while (const std::size_t count = stretch.read(bytes.data() + done, size - done)) done += count;
    return bytes;
}
