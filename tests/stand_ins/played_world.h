// A world that is being played, as the game of another launcher holds it.
#pragma once

#include "core/files/files.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include <chrono>
#include <csignal>
#include <future>
#include <thread>

/// As long as the result is held.
inline Descriptor play(const std::filesystem::path& world) {
    write_file_atomic(world / "session.lock", "☃");
    Descriptor file = open_file(world / "session.lock", O_RDWR);
    struct flock lock {};
    lock.l_type = F_WRLCK;
    EXPECT_EQ(fcntl(file.number(), F_OFD_SETLK, &lock), 0);
    return file;
}

/// The game begins when somebody has begun to copy the world, who waits for that.
inline std::future<Descriptor> play_once_copied(const std::filesystem::path& world) {
    std::signal(SIGIO, SIG_IGN); // tells of whoever opens a file that has a lease
    Descriptor copied = open_file(world / "level.dat", O_RDWR);
    EXPECT_EQ(fcntl(copied.number(), F_SETLEASE, F_WRLCK), 0);
    return std::async(std::launch::async, [world, copied = std::move(copied)] {
        for (int i = 0; i < 10'000 && fcntl(copied.number(), F_GETLEASE) == F_WRLCK; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        Descriptor game = play(world);
        fcntl(copied.number(), F_SETLEASE, F_UNLCK);
        return game;
    });
}
