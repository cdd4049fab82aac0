/*
 * Makes TLS certificates at run time, so that the pretended servers can speak HTTPS with clients
 * that trust certificate(). The constructor creates the keys and a self-signed authority, and
 * session_for() then issues a certificate for a host when it is first asked for and keeps it for
 * later sessions. All certificates come from issue(), which takes the authority's certificate as
 * issuer once there is one.
 */
#include "stand_ins/pretended_authority.h"

#include <stdexcept>

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

namespace {

void require(bool done) {
    if (!done)
        throw std::runtime_error(std::string("OpenSSL: ") + ERR_error_string(ERR_get_error(), nullptr));
}

bool is_ip_address(const std::string& host) {
    return host.find_first_not_of("0123456789.") == std::string::npos;
}

} // namespace

PretendedAuthority& PretendedAuthority::of_process() {
    static PretendedAuthority authority;
    return authority;
}

PretendedAuthority::PretendedAuthority()
    : own_key_(EVP_EC_gen("P-256")), host_key_(EVP_EC_gen("P-256")),
      settings_(SSL_CTX_new(TLS_server_method())) {
    require(own_key_ && host_key_ && settings_);
    // own_certificate_ is still empty during this call, which makes issue() name the new
    // certificate as its own issuer.
    own_certificate_ = issue("Pretended authority", own_key_,
                             {{NID_basic_constraints, "critical,CA:TRUE"},
                              {NID_key_usage, "critical,keyCertSign"},
                              {NID_subject_key_identifier, "hash"}});
}

std::string PretendedAuthority::certificate() const {
    std::unique_ptr<BIO, FreedBy<BIO_free_all>> memory(BIO_new(BIO_s_mem()));
    require(memory && PEM_write_bio_X509(memory.get(), own_certificate_.get()));
    char* text = nullptr;
    long size = BIO_get_mem_data(memory.get(), &text);
    // Copied, because text points into the memory that goes with the BIO.
    return std::string(text, static_cast<std::size_t>(size));
}

TlsSession PretendedAuthority::session_for(const std::string& host) {
    std::lock_guard lock(mutex_);
    // Inserts an empty entry for a new host. If issue() throws, it stays empty and the next call
    // tries again.
    Certificate& certificate = host_certificates_[host];
    if (!certificate) {
        certificate = issue("Pretended host", host_key_,
                            {{NID_subject_alt_name, (is_ip_address(host) ? "IP:" : "DNS:") + host},
                             {NID_authority_key_identifier, "keyid"}});
    }
    TlsSession session(SSL_new(settings_.get()));
    require(session && SSL_use_certificate(session.get(), certificate.get()) == 1 &&
            SSL_use_PrivateKey(session.get(), host_key_.get()) == 1);
    return session;
}

PretendedAuthority::Certificate PretendedAuthority::issue(const std::string& name, const Key& key,
                                                          const std::map<int, std::string>& extensions) {
    constexpr long day = 24 * 60 * 60;
    Certificate certificate(X509_new());
    X509* made = certificate.get();
    X509* issuer = own_certificate_ ? own_certificate_.get() : made;
    // The serial numbers count up from 1, the authority's own, so no two certificates of this
    // issuer share one. Validity begins a day back, which tolerates a clock that is somewhat slow.
    require(made && X509_set_version(made, X509_VERSION_3) &&
            ASN1_INTEGER_set(X509_get_serialNumber(made), ++issued_) &&
            X509_gmtime_adj(X509_getm_notBefore(made), -day) &&
            X509_gmtime_adj(X509_getm_notAfter(made), 30 * day) &&
            X509_NAME_add_entry_by_txt(X509_get_subject_name(made), "CN", MBSTRING_UTF8,
                                       reinterpret_cast<const unsigned char*>(name.c_str()), -1, -1, 0) &&
            X509_set_issuer_name(made, X509_get_subject_name(issuer)) && X509_set_pubkey(made, key.get()));

    X509V3_CTX context;
    // The extensions read from these certificates: "hash" needs the subject's public key, set
    // above, and "keyid" the issuer's key identifier.
    X509V3_set_ctx(&context, issuer, made, nullptr, nullptr, 0);
    for (const auto& [kind, value] : extensions) {
        std::unique_ptr<X509_EXTENSION, FreedBy<X509_EXTENSION_free>> extension(
            X509V3_EXT_conf_nid(nullptr, &context, kind, value.c_str()));
        require(extension && X509_add_ext(made, extension.get(), -1));
    }
    // Signing comes last, since the signature covers the extensions too.
    require(X509_sign(made, own_key_.get(), EVP_sha256()) > 0);
    return certificate;
}
