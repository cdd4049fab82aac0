#include "core/error.h"

#include <cstdio>
#include <system_error>

SystemError::SystemError(int error_number)
    : Error(std::generic_category().message(error_number) + " (os error " + std::to_string(error_number) +
            ")"),
      number_(error_number) {}

void report_lost_exception(std::string_view where) noexcept {
    const int length = static_cast<int>(where.size());
    try {
        throw;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%.*s failed: %s\n", length, where.data(), error.what());
    } catch (...) {
        std::fprintf(stderr, "%.*s failed\n", length, where.data());
    }
}
