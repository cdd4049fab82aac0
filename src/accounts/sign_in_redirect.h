// Where the sign-in window may go, and what its way back to the launcher says.
#pragma once

#include <optional>
#include <string>
#include <variant>

/// Throws unless the address is a page of Microsoft's sign-in.
void check_sign_in_address(const std::string& address);

struct SignInRedirect {
    std::string code;    // empty when it failed
    std::string failure; // the text for the user
};

/// What the address says when it is the one where the sign-in ends; nothing for every other page. `state`
/// tells this sign-in from all others.
std::optional<SignInRedirect> check_sign_in_redirect(const std::string& address, const std::string& state);

/// Whether the window may show the page.
bool is_secure_page(const std::string& address);
