// Where the maker's services are, and as whom the launcher asks there.
#pragma once

#include "core/json/records.h"
#include "core/services.h"

#include <string>

struct TorvaneServices {
    std::string clientId;       // also the scope of every request to the social backend
    std::string signInRedirect; // where the browser returns to after the sign-in
    std::string site;           // news, partner servers, modpacks
    std::string social;         // the social backend, which also signs the user in
    std::string content;        // the catalogue, cosmetics, updates

    static const TorvaneServices& get();

    std::string social_api() const { return social + "/api"; }
    std::string content_api() const { return content + "/api"; }
};

template <>
struct json::Describe<TorvaneServices> {
    using R = TorvaneServices;
    static constexpr Field fields[] = {
        field<&R::clientId>(), field<&R::signInRedirect>(), field<&R::site>(),
        field<&R::social>(),   field<&R::content>(),
    };
    static constexpr Info info{"TorvaneServices", fields};
};

inline const TorvaneServices& TorvaneServices::get() {
    static const TorvaneServices services = read_services<TorvaneServices>("torvane");
    return services;
}
