#include "accounts/sign_in_redirect.h"

#include "accounts/microsoft_services.h"
#include "core/http/address.h"
#include "core/http/form.h"
#include "core/http/web.h"

#include <algorithm>

namespace {

std::optional<http::Address> parse(const std::string& text) {
    try {
        return http::Address::parse(text);
    } catch (const http::Failure&) {
        return std::nullopt;
    }
}

} // namespace

void check_sign_in_address(const std::string& text) {
    const std::optional<http::Address> address = parse(text);
    if (!address) throw Error("Ungültige Microsoft-Anmeldeadresse.");
    const std::vector<std::string>& hosts = MicrosoftServices::get().signInHosts;
    const bool expected = address->scheme == "https" && address->user.empty() && address->port.empty() &&
                          std::find(hosts.begin(), hosts.end(), address->host) != hosts.end();
    if (!expected) throw Error("Unerwartete Microsoft-Anmeldeadresse.");
}

std::optional<SignInRedirect> check_sign_in_redirect(const std::string& text, const std::string& state) {
    static const http::Address end = http::Address::parse(MicrosoftServices::get().redirect);
    const std::optional<http::Address> address = parse(text);
    if (!address || address->origin != end.origin || address->path != end.path || !address->user.empty()) {
        return std::nullopt;
    }
    const http::Form answer = http::read_form(address->query);
    if (http::form_values(answer, "state") != std::vector{state}) {
        return SignInRedirect{"", "Anmeldeantwort gehört nicht zu diesem Versuch."};
    }
    if (!http::form_values(answer, "error").empty()) {
        return SignInRedirect{"", "Microsoft-Anmeldung abgebrochen oder abgelehnt."};
    }
    const std::vector<std::string> codes = http::form_values(answer, "code");
    if (codes.size() != 1 || codes.front().empty()) {
        return SignInRedirect{"", "Anmeldeantwort enthält keinen eindeutigen Code."};
    }
    return SignInRedirect{codes.front(), ""};
}

bool is_secure_page(const std::string& text) {
    const std::optional<http::Address> address = parse(text);
    return address && address->scheme == "https";
}
