// TOML documents, read into the same values as JSON.
#pragma once

#include "core/json/value.h"

namespace json {

/// Tables become objects; dates and times become null. Throws Error with the reader's text.
Value parse_toml(std::string_view text);

} // namespace json
