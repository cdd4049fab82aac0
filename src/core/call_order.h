// Calls that set the same thing take effect in the order in which the page sent them (Command::in_order).
#pragma once

#include "core/commands.h"

#include <future>

/// For the body of a command that is in_order, when it has set its thing and goes on with something slow: the
/// next call may begin.
void call_has_taken_effect();

/// Hands the calls of the page their places in line. For one thread, which reads the calls.
class CallOrder {
public:
    using Run = std::function<std::string(const json::Value& arguments, std::stop_token stop)>;
    /// The command's `run` for this call: it waits for the calls before it. The calls after it wait until it
    /// has run or is dropped.
    Run admit(const Command& command, const json::Object& arguments);

private:
    std::map<std::string, std::shared_future<void>> last_; // by topic and values
};
