// A display that nobody sees, for programs with windows, and a user who looks at them and closes them.
#pragma once

#include "core/environment.h"
#include "core/process.h"

#include <string>
#include <vector>

class PretendedDesktop {
public:
    PretendedDesktop();
    ~PretendedDesktop();

    struct Window {
        std::string title;
        int width = 0, height = 0;
        unsigned long number = 0;
    };
    /// Those that are to be seen.
    std::vector<Window> windows() const;
    /// As with the button in its title bar.
    void close(const Window& window) const;

    /// DISPLAY, added to these variables.
    Environment environment(Environment base = {}) const;

private:
    Process server_;
    std::string display_;
};
