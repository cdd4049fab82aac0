#include "loaders/loader_services.h"

#include "core/services.h"

std::string loader_address(ModLoader loader) {
    return services_section("loaders").text_at(loader_name(loader));
}

http::Response ask_loader_service(http::Web& web, ModLoader loader, const std::string& path,
                                  std::stop_token stop) {
    http::Request request;
    request.url = loader_address(loader) + path;
    // One file lists a loader's versions for all games, so that two questions can be one request.
    return web.send_guarded_request({}, request, stop, http::Admission::awaited);
}

std::string fetch_loader_text(http::Web& web, ModLoader loader, const std::string& path,
                              std::stop_token stop) {
    http::Response response = ask_loader_service(web, loader, path, stop);
    response.fail_unless_ok();
    return response.text();
}
