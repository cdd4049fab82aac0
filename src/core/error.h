// What goes wrong, as the text that the user reads.
#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

/// Thrown wherever something fails; its text reaches the page unchanged.
class Error : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

/// The task was asked to stop while it waited.
/// It is no Error: whoever notes a failure and goes on lets it pass.
class Stopped : public std::runtime_error {
public:
    Stopped() : std::runtime_error("Vorgang abgebrochen") {}
};

/// A failure that the operating system reports: "No such file or directory (os error 2)".
class SystemError : public Error {
public:
    explicit SystemError(int error_number);
    int number() const { return number_; }

private:
    int number_;
};

/// Runs the body and puts this text before that of its error.
template <class Body>
auto with_prefix(std::string_view text, Body body) {
    try {
        return body();
    } catch (const Error& error) {
        throw Error(std::string(text) + error.what());
    }
}

/// Runs what may fail without harm.
template <class Body>
void pass_over_errors(Body body) {
    try {
        body();
    } catch (const Error&) {
    }
}

/// Inside a catch block where nobody is left to hear of it: tells the exception on standard error.
void report_lost_exception(std::string_view where) noexcept;
