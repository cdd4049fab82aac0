// The window in which the user signs in at Microsoft. A small program of its own shows it, so that the
// launcher links no desktop toolkit.
#pragma once

#include "core/environment.h"

#include <filesystem>
#include <functional>
#include <stop_token>
#include <string>

enum class Navigation {
    allowed,
    blocked, // the window stays where it is
    last     // blocked too, and the window closes
};

/// Decides on each address before the window, or a frame in its page, goes there.
/// Called on the thread that shows the window.
using NavigationCheck = std::function<Navigation(const std::string& address)>;

/// Shows the page at this address until a navigation is the last one, and keeps nothing of it. However this
/// ends, the window is closed then. Throws Stopped, or Error with the text for the user: when the window
/// can't be opened, when the user closes it, and when it breaks off.
/// Tests put a function of their own in its place.
using SignInWindow =
    std::function<void(const std::string& address, const NavigationCheck& check, std::stop_token stop)>;

/// The real window. Its program lies beside the launcher's own.
SignInWindow sign_in_window(const Environment& environment, const std::filesystem::path& launcher_program);
