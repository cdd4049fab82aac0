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
class Stopped : public Error {
public:
    Stopped() : Error("Vorgang abgebrochen") {}
};

/// A failure that the operating system reports: "No such file or directory (os error 2)".
class SystemError : public Error {
public:
    explicit SystemError(int error_number);
    int number() const { return number_; }

private:
    int number_;
};

/// Runs the body and puts this text before that of its error. Being stopped stays as it is.
template <class Body>
auto with_prefix(std::string_view text, Body body) {
    try {
        return body();
    } catch (const Stopped&) {
        throw;
    } catch (const Error& error) {
        throw Error(std::string(text) + error.what());
    }
}

/// Runs what may fail without harm. Being stopped is no such failure.
template <class Body>
void pass_over_errors(Body body) {
    try {
        body();
    } catch (const Stopped&) {
        throw;
    } catch (const Error&) {
    }
}

/// Inside a catch block where nobody is left to hear of it: tells the exception on standard error.
void report_lost_exception(std::string_view where) noexcept;
