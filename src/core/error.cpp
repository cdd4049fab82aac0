#include "core/error.h"

#include <system_error>

SystemError::SystemError(int error_number)
    : Error(std::generic_category().message(error_number) + " (os error " + std::to_string(error_number) +
            ")"),
      number_(error_number) {}
