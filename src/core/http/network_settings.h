// What the user's environment says about connections: proxies, and certificates to trust beside the system's.
#pragma once

#include "core/environment.h"
#include "core/freed_by.h"

#include <curl/curl.h>
#include <openssl/x509.h>

#include <memory>
#include <mutex>
#include <string>

namespace http {

class NetworkSettings {
public:
    explicit NetworkSettings(const Environment& environment);

    /// Prepares a handle of libcurl, which would look into the process's own environment.
    /// These settings must outlive the transfer.
    void apply(CURL* handle, std::string_view url) const;

private:
    static CURLcode set_trusted_certificates(CURL*, void* context, void* settings);
    void load_trusted_certificates() const;

    std::string http_proxy_, https_proxy_, no_proxy_;
    std::string further_certificates_;
    mutable std::once_flag loaded_;
    mutable std::unique_ptr<X509_STORE, FreedBy<X509_STORE_free>> trusted_;
};

} // namespace http
