/*
 * Takes addresses apart with libcurl's own parser, so that they are read here as they are in a
 * transfer. An address is set on a handle, which checks and escapes it, and the parts are then
 * read back one by one.
 */
#include "core/http/address.h"

#include "core/freed_by.h"
#include "core/http/web.h"
#include "core/text/text.h"

#include <curl/curl.h>

#include <memory>

namespace http {
namespace {

using Url = std::unique_ptr<CURLU, FreedBy<curl_url_cleanup>>;

void set(const Url& url, const std::string& text) {
    constexpr unsigned lenient = CURLU_URLENCODE | CURLU_ALLOW_SPACE | CURLU_NON_SUPPORT_SCHEME;
    const CURLUcode result = curl_url_set(url.get(), CURLUPART_URL, text.c_str(), lenient);
    if (result != CURLUE_OK) throw Failure(std::string("invalid address: ") + curl_url_strerror(result));
}

std::string part(const Url& url, CURLUPart which, unsigned flags = 0) {
    char* text = nullptr;
    // A part that the address lacks is an error to libcurl and an empty string here.
    if (curl_url_get(url.get(), which, &text, flags) != CURLUE_OK) return {};
    // The text is libcurl's to free; the returned string is copied from it before the owner goes.
    std::unique_ptr<char, FreedBy<curl_free>> owner(text);
    return text;
}

Address taken_apart(const Url& url) {
    Address address;
    address.text = part(url, CURLUPART_URL);
    address.scheme = part(url, CURLUPART_SCHEME);
    address.user = part(url, CURLUPART_USER);
    const std::string password = part(url, CURLUPART_PASSWORD);
    if (!password.empty()) address.user += ":" + password;
    address.host = to_lower_ascii(part(url, CURLUPART_HOST));
    address.port = part(url, CURLUPART_PORT, CURLU_NO_DEFAULT_PORT);
    // The port is always written out here, so an https address with ":443" and one without have
    // the same origin, while both leave the port field empty.
    address.origin =
        address.scheme + "://" + address.host + ":" + part(url, CURLUPART_PORT, CURLU_DEFAULT_PORT);
    address.path = part(url, CURLUPART_PATH);
    address.query = part(url, CURLUPART_QUERY);
    return address;
}

} // namespace

Address Address::parse(const std::string& text) {
    Url url(curl_url());
    set(url, text);
    return taken_apart(url);
}

Address Address::redirected_to(const std::string& location) const {
    // A second address set on the same handle is resolved against the first: from "/a/b" the
    // target "c" leads to "/a/c".
    Url url(curl_url());
    set(url, text);
    set(url, location);
    return taken_apart(url);
}

} // namespace http
