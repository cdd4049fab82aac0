// For failures whose cause the reader isn't to see.
#pragma once

#include "core/error.h"

/// Runs the body and puts this text in the place of that of its error.
template <class Body>
auto with_text(std::string_view text, Body body) {
    try {
        return body();
    } catch (const Error&) {
        throw Error(std::string(text));
    }
}
