/*
 * Checks that HOME is known as an absolute path even when the variable is unset or empty, and that
 * a set one is taken as it is.
 */
#include "core/environment.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace {

TEST(Environment, KnowsTheUsersHomeWithoutBeingTold) {
    const std::string home = Environment::of_process().get("HOME");
    for (const char* missing : {static_cast<const char*>(nullptr), ""}) {
        if (missing != nullptr)
            setenv("HOME", missing, 1);
        else
            unsetenv("HOME");
        EXPECT_TRUE(Environment::of_process().get("HOME").starts_with('/'));
    }
    setenv("HOME", "/somewhere", 1);
    EXPECT_EQ(Environment::of_process().get("HOME"), "/somewhere");
    // Puts the old value back for whatever runs next in this process.
    setenv("HOME", home.c_str(), 1);
}

} // namespace
