// An address on the web, taken apart.
#pragma once

#include <string>

namespace http {

struct Address {
    std::string text;   // whole, in its usual form: what may not stand in an address is escaped
    std::string host;   // in lower case, without a port; empty when there is none
    std::string origin; // scheme, host and port
    std::string path;

    /// Throws Failure.
    static Address parse(const std::string& text);
    /// Where a redirect leads; its target may be relative.
    Address redirected_to(const std::string& location) const;
};

} // namespace http
