// The certificate authority of the pretended internet. It vouches for every host that is asked for.
#pragma once

#include "core/freed_by.h"

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include <openssl/ssl.h>

using TlsSession = std::unique_ptr<SSL, FreedBy<SSL_free>>;

class PretendedAuthority {
public:
    /// One serves the whole process, so that keys are made once.
    static PretendedAuthority& of_process();

    /// The certificate to trust, as PEM.
    std::string certificate() const;
    /// The server's side of a TLS connection to this host, to be accepted on a socket.
    TlsSession session_for(const std::string& host);

private:
    using Key = std::unique_ptr<EVP_PKEY, FreedBy<EVP_PKEY_free>>;
    using Certificate = std::unique_ptr<X509, FreedBy<X509_free>>;

    PretendedAuthority();
    Certificate issue(const std::string& name, const Key& key, const std::map<int, std::string>& extensions);

    Key own_key_, host_key_; // all hosts share theirs
    std::unique_ptr<SSL_CTX, FreedBy<SSL_CTX_free>> settings_;
    Certificate own_certificate_;
    std::mutex mutex_; // guards what follows
    long issued_ = 0;
    std::map<std::string, Certificate> host_certificates_;
};
