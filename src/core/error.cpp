#include "core/error.h"

#include <iostream>
#include <system_error>

SystemError::SystemError(int error_number)
    : Error(std::generic_category().message(error_number) + " (os error " + std::to_string(error_number) +
            ")"),
      number_(error_number) {}

void report_lost_exception(std::string_view where) noexcept {
    try {
        throw;
    } catch (const std::exception& error) {
        std::cerr << where << " failed: " << error.what() << '\n';
    } catch (...) {
        std::cerr << where << " failed\n";
    }
}

#ifdef __SANITIZE_THREAD__
/// Threads that wait for one outcome share its exception. The standard library counts who holds it, but out
/// of the sanitizer's sight, which then takes the last holder's deletion for a race, also at a catch's end.
/// OpenSSL isn't instrumented either. What it makes once for all threads, it publishes by atomic operations
/// that the sanitizer can't see: a certificate's cache of extensions and, from 3.5 on, the algorithms' names.
/// Whoever reads them is taken for a racer.
extern "C" const char* __tsan_default_suppressions() {
    return "race:exception_ptr::_M_release\nrace:Error::~\nrace:libcrypto.so\n";
}
#endif
