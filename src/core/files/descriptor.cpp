/*
 * Opens, reads and writes again when a signal has interrupted the call, and turns other failures
 * into SystemError. Both forms of waiting share one poll loop, which a stop token wakes through an
 * eventfd that is polled beside the caller's descriptors.
 */
#include "core/files/descriptor.h"

#include "core/error.h"

#include <fcntl.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <vector>

int Descriptor::close() noexcept {
    const int number = std::exchange(number_, -1);
    // The number is free again even when the call was interrupted.
    return number < 0 || ::close(number) == 0 || errno == EINTR ? 0 : errno;
}

Descriptor open_file(const std::filesystem::path& path, int flags, unsigned mode) {
    for (;;) {
        Descriptor file(open(path.c_str(), flags | O_CLOEXEC, mode));
        if (file.number() >= 0) return file;
        if (errno != EINTR) throw SystemError(errno);
    }
}

std::size_t read_some(int descriptor, char* into, std::size_t size) {
    for (;;) {
        const ssize_t count = read(descriptor, into, size);
        if (count >= 0) return static_cast<std::size_t>(count);
        if (errno != EINTR) throw SystemError(errno);
    }
}

void write_all(int descriptor, std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t count = write(descriptor, bytes.data(), bytes.size());
        if (count >= 0)
            bytes.remove_prefix(static_cast<std::size_t>(count));
        else if (errno != EINTR)
            throw SystemError(errno);
    }
}

bool wait_readable(int descriptor, std::stop_token stop, std::optional<std::chrono::milliseconds> limit) {
    pollfd one{descriptor, POLLIN, 0};
    return wait_readable(std::span(&one, 1), std::move(stop), limit);
}

bool wait_readable(std::span<pollfd> any, std::stop_token stop,
                   std::optional<std::chrono::milliseconds> limit) {
    using std::chrono::steady_clock;
    const steady_clock::time_point start = steady_clock::now();

    // A copy, since the wake descriptor joins the list; the caller's entries get their `revents`
    // only on success.
    std::vector<pollfd> watched(any.begin(), any.end());
    Descriptor wake;
    if (stop.stop_possible()) {
        wake = Descriptor(eventfd(0, EFD_CLOEXEC));
        if (wake.number() < 0) throw SystemError(errno);
        watched.push_back({wake.number(), POLLIN, 0});
    }
    // Runs at once if the stop was requested before, so the first poll already returns. Declared
    // after `wake`, it is gone before that number is closed.
    std::stop_callback on_stop(stop, [&] { eventfd_write(wake.number(), 1); });

    for (;;) {
        int pause = -1;
        if (limit) {
            // Rounded down, so that the pause never ends early: with 40.7 of 100 ms passed, 60 are
            // left, not 59.
            const auto passed = std::chrono::floor<std::chrono::milliseconds>(steady_clock::now() - start);
            pause = static_cast<int>(std::clamp<std::int64_t>((*limit - passed).count(), 0, INT_MAX));
        }
        const int ready = poll(watched.data(), watched.size(), pause);
        if (ready < 0 && errno != EINTR) throw SystemError(errno);
        // Comes before the result is looked at: a stop wins over data that arrived together with
        // it.
        if (stop.stop_requested()) throw Stopped();
        if (ready > 0) break;
        // A pause cut to INT_MAX may end before the limit does, so the loop goes on.
        if (ready == 0 && pause < INT_MAX) return false;
    }
    std::copy_n(watched.begin(), any.size(), any.begin());
    return true;
}
