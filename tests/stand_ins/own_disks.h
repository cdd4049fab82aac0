// Disks that a test mounts for itself: a small one, or a layered one as live systems and containers have.
//
//     in_a_world_of_own_disks([&] {
//         mount_disk("tmpfs", folder, "size=256k");
//         EXPECT_...
//     });
#pragma once

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <stdexcept>
#include <string>

/// Thrown where the system doesn't let us mount.
struct NoDisk : std::runtime_error {
    using std::runtime_error::runtime_error;
};

inline void mount_disk(const char* kind, const std::filesystem::path& folder, const std::string& options) {
    if (mount(kind, folder.c_str(), kind, 0, options.c_str()) != 0) throw NoDisk(kind);
}

/// Runs the body in a child process, whose disks nobody else sees and which end with it. Its failures are the
/// test's. Skips the test where a user may not mount anything. The body has none of the threads from before,
/// so it can't start programs once another test has.
inline void in_a_world_of_own_disks(const std::function<void()>& body) {
    constexpr int failed = 1, skipped = 77;
    const std::string user = std::to_string(getuid());
    const pid_t child = fork();
    if (child == 0) {
        int result = skipped;
        if (unshare(CLONE_NEWNS) != 0 && unshare(CLONE_NEWUSER | CLONE_NEWNS) == 0) {
            const int map = open("/proc/self/uid_map", O_WRONLY | O_CLOEXEC);
            const std::string line = "0 " + user + " 1";
            if (write(map, line.data(), line.size()) < 0) _exit(skipped);
            close(map);
        }
        try {
            if (mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0) throw NoDisk("/");
            body();
            result = testing::Test::HasFailure() ? failed : 0;
        } catch (const NoDisk&) {
        } catch (const std::exception& error) {
            ADD_FAILURE() << error.what();
            result = failed;
        }
        fflush(nullptr);
        _exit(result);
    }
    int status = 0;
    waitpid(child, &status, 0);
    if (WIFEXITED(status) && WEXITSTATUS(status) == skipped) GTEST_SKIP() << "no disks of our own here";
    EXPECT_EQ(status, 0);
}
