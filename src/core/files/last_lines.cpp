/*
 * Reads only the tail of a file: seeks to where it starts, fills a buffer until nothing more
 * comes, then drops the line that the start cut through.
 */
#include "core/files/last_lines.h"

#include "core/error.h"
#include "core/files/descriptor.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

std::string read_last_lines(const std::filesystem::path& file, std::size_t longest) {
    // Without O_NONBLOCK the open itself would wait for a pipe's writer, before fstat can refuse
    // the pipe.
    const Descriptor opened = open_file(file, O_RDONLY | O_NONBLOCK);
    struct stat status {};
    if (fstat(opened.number(), &status) != 0) throw SystemError(errno);
    if (!S_ISREG(status.st_mode)) throw SystemError(EINVAL);
    const auto size = static_cast<std::size_t>(status.st_size);
    // One byte more is read, to see whether the stretch begins at the start of a line.
    const bool is_cut = size > longest;
    const std::size_t start = is_cut ? size - longest - 1 : 0;
    if (lseek(opened.number(), static_cast<off_t>(start), SEEK_SET) < 0) throw SystemError(errno);

    std::string text(size - start, '\0');
    std::size_t filled = 0;
    while (const std::size_t count = read_some(opened.number(), text.data() + filled, text.size() - filled))
        filled += count;
    text.resize(filled);
    // Of 100 bytes with a longest of 10, those from 89 on are read: a line break at 89 goes alone
    // and ten bytes stay. Without any line break all goes.
    if (is_cut) text.erase(0, std::min(text.find('\n'), text.size() - 1) + 1);
    return text;
}
