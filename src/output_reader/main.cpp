// Reads on what a program prints when the launcher no longer does, and throws it away: a closed pipe would
// end the program at its next line. Each game and hook has one. It links nothing but the C library, so that
// it takes neither time nor memory.
//
// Its input ends when the launcher stops reading, however that comes. In the places of its own output and
// errors it has the reading ends of the program's. It ends when nobody can write to these any more.
#include <poll.h>
#include <unistd.h>

#include <csignal>

int main() {
    // The launcher waits for the first process only, so the other never stays listed when it has ended.
    if (fork() != 0) return 0;
    // The program may have more to say than the desktop, which asks all to end at once.
    std::signal(SIGHUP, SIG_IGN);
    std::signal(SIGINT, SIG_IGN);
    std::signal(SIGTERM, SIG_IGN);

    // Without an event to wait for, poll tells the end alone. What has ended gets a negative number, which
    // isn't watched.
    pollfd watched[] = {{STDIN_FILENO, 0, 0}, {STDOUT_FILENO, 0, 0}, {STDERR_FILENO, 0, 0}};
    static char piece[65536]; // all that a pipe holds
    while (watched[1].fd >= 0 || watched[2].fd >= 0) {
        if (poll(watched, 3, -1) < 0) continue;
        for (pollfd& each : watched) {
            if (each.revents == 0) continue;
            if ((each.revents & POLLIN) && read(each.fd, piece, sizeof piece) > 0) continue;
            if (each.fd == STDIN_FILENO) watched[1].events = watched[2].events = POLLIN;
            each.fd = -1;
        }
    }
    return 0;
}
