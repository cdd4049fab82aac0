// An address on the web, taken apart.
#pragma once

#include <string>

namespace http {

struct Address {
    std::string text;   // whole, in its usual form: what may not stand in an address is escaped
    std::string scheme; // in lower case
    std::string user;   // with the password after a ":"; empty when there is neither
    std::string host;   // in lower case, without a port; empty when there is none
    std::string port;   // empty when it is the scheme's usual one
    std::string origin; // scheme, host and port
    std::string path;
    std::string query; // as it stands in the address; read_form takes it apart

    /// Throws Failure.
    static Address parse(const std::string& text);
    /// Where a redirect leads; its target may be relative.
    Address redirected_to(const std::string& location) const;
};

} // namespace http
