/*
 * Turns a loader and a path into a request to that loader's service, with the address taken from
 * the "loaders" section of the services.
 */
#include "loaders/loader_services.h"

#include "core/services.h"

std::string loader_address(ModLoader loader) {
    return services_section("loaders").text_at(loader_name(loader));
}

std::string fetch_loader_text(http::Web& web, ModLoader loader, const std::string& path,
                              std::chrono::seconds time_limit, std::stop_token stop) {
    // This reader throws for an error status; a caller that wants to accept one passes a reader of
    // its own to the other overload.
    return fetch_loader_text(web, loader, path, time_limit, std::move(stop), [](http::Response& response) {
        response.fail_unless_ok();
        return response.text();
    });
}

std::string fetch_loader_text(http::Web& web, ModLoader loader, const std::string& path,
                              std::chrono::seconds time_limit, std::stop_token stop,
                              const http::ReadAnswer& read) {
    // One file lists a loader's versions for all games, so that two questions can be one request.
    return web.ask_together({.time_limit = time_limit}, loader_address(loader) + path, std::move(stop), read);
}
