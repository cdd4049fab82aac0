#include "core/standard_error.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <iostream>
#include <mutex>
#include <streambuf>

namespace {

/// The stream stays one that blocks: others may share it.
class DroppingBuffer : public std::streambuf {
protected:
    std::streamsize xsputn(const char* text, std::streamsize size) override {
        std::lock_guard lock(mutex_);
        for (std::streamsize written = 0; written < size && has_room();) {
            // Fits when a pipe takes anything.
            const auto piece = static_cast<std::size_t>(std::min<std::streamsize>(size - written, PIPE_BUF));
            const ssize_t count = write(STDERR_FILENO, text + written, piece);
            if (count < 0 && errno != EINTR) break;
            written += std::max<ssize_t>(count, 0);
        }
        return size; // else the stream would take nothing any more
    }
    int_type overflow(int_type character) override {
        const char text = traits_type::to_char_type(character);
        if (!traits_type::eq_int_type(character, traits_type::eof())) xsputn(&text, 1);
        return traits_type::not_eof(character);
    }

private:
    bool has_room() {
        pollfd stream{STDERR_FILENO, POLLOUT, 0};
        const bool has_room = poll(&stream, 1, patience_) > 0;
        patience_ = has_room ? 1000 : 0;
        return has_room;
    }

    std::mutex mutex_;    // held while a text is written, so that what was room stays room
    int patience_ = 1000; // in milliseconds
};

} // namespace

void drop_unread_errors() {
    // Never destroyed: std::cerr is used to the very end.
    std::cerr.rdbuf(new DroppingBuffer);
}
