// What goes wrong, for tests that compare it.
#pragma once

#include "core/error.h"

#include <string>

/// The text of the error that the body throws; empty when it throws none.
template <class Body>
std::string error_of(Body body) {
    try {
        body();
        return {};
    } catch (const Error& error) {
        return error.what();
    }
}
