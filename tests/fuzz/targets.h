// The readers of what strangers send, each as a function that takes any bytes. ./fuzz calls them with
// libFuzzer; corpus_test.cpp calls them with the files of corpus/<name>/.
#pragma once

#include <span>
#include <string_view>

namespace fuzz {

struct Target {
    std::string_view name;
    /// Throws Error when it refuses the input. Every other exception is a finding.
    void (*read)(std::string_view input);
};

std::span<const Target> targets();

} // namespace fuzz
