#include "core/http/network_settings.h"

#include <openssl/ssl.h>

namespace http {
namespace {

/// Either case is in use.
std::string either_case(const Environment& environment, const std::string& lower, const std::string& upper) {
    std::string value = environment.get(lower);
    return value.empty() ? environment.get(upper) : value;
}

} // namespace

NetworkSettings::NetworkSettings(const Environment& environment)
    : http_proxy_(either_case(environment, "http_proxy", "HTTP_PROXY")),
      https_proxy_(either_case(environment, "https_proxy", "HTTPS_PROXY")),
      no_proxy_(either_case(environment, "no_proxy", "NO_PROXY")),
      further_certificates_(environment.get("SSL_CERT_FILE")) {
    std::string for_all = either_case(environment, "all_proxy", "ALL_PROXY");
    if (http_proxy_.empty()) http_proxy_ = for_all;
    if (https_proxy_.empty()) https_proxy_ = for_all;
}

void NetworkSettings::apply(CURL* handle, std::string_view url) const {
    // An empty text keeps libcurl from asking the process's environment.
    curl_easy_setopt(handle, CURLOPT_PROXY, (url.starts_with("https:") ? https_proxy_ : http_proxy_).c_str());
    curl_easy_setopt(handle, CURLOPT_NOPROXY, no_proxy_.c_str());
    // libcurl would read the system's whole bundle again for each connection, which takes 30 ms.
    curl_easy_setopt(handle, CURLOPT_CAINFO, nullptr);
    curl_easy_setopt(handle, CURLOPT_CAPATH, nullptr);
    curl_easy_setopt(handle, CURLOPT_SSL_CTX_FUNCTION, &set_trusted_certificates);
    curl_easy_setopt(handle, CURLOPT_SSL_CTX_DATA, this);
}

CURLcode NetworkSettings::set_trusted_certificates(CURL*, void* context, void* settings) {
    const auto& self = *static_cast<const NetworkSettings*>(settings);
    std::call_once(self.loaded_, [&] { self.load_trusted_certificates(); });
    SSL_CTX_set1_cert_store(static_cast<SSL_CTX*>(context), self.trusted_.get());
    return CURLE_OK;
}

void NetworkSettings::load_trusted_certificates() const {
    trusted_.reset(X509_STORE_new());
    // A server may leave out the root when an intermediate certificate is trusted itself.
    X509_STORE_set_flags(trusted_.get(), X509_V_FLAG_PARTIAL_CHAIN);
    const curl_version_info_data* built_with = curl_version_info(CURLVERSION_NOW);
    // The folder is looked into for just the certificate that is needed; the bundle has to be read whole.
    if (built_with->capath != nullptr)
        X509_STORE_load_path(trusted_.get(), built_with->capath);
    else if (built_with->cainfo != nullptr)
        X509_STORE_load_file(trusted_.get(), built_with->cainfo);
    if (!further_certificates_.empty()) X509_STORE_load_file(trusted_.get(), further_certificates_.c_str());
}

} // namespace http
