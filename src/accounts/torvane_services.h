// Where the maker's services are, and as whom the launcher asks there.
#pragma once

#include "core/json/records.h"
#include "core/services.h"

#include <string>

struct TorvaneServices {
    std::string clientId;       // also the scope of every request to the social backend
    std::string signInRedirect; // where the browser returns to after the sign-in
    std::string social;         // the social backend, which also signs the user in

    static const TorvaneServices& get();

    std::string social_api() const { return social + "/api"; }
};

template <>
struct json::Describe<TorvaneServices> {
    using R = TorvaneServices;
    static constexpr Field fields[] = {
        field<&R::clientId>("clientId"),
        field<&R::signInRedirect>("signInRedirect"),
        field<&R::social>("social"),
    };
    static constexpr Info info{"TorvaneServices", fields};
};

inline const TorvaneServices& TorvaneServices::get() {
    static const TorvaneServices services = read_services<TorvaneServices>("torvane");
    return services;
}
