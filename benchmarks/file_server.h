// A web server of our own on the loopback, gone with the measure.
#pragma once

#include "benchmarks/measures.h"
#include "core/environment.h"
#include "core/files/files.h"
#include "core/process.h"
#include "core/text/text.h"
#include "stand_ins/pretended_browser.h"

/// Serves the folder "files" in this one, which others must be able to enter.
class FileServer {
public:
    // Makes a key and a certificate, writes the settings, starts nginx and returns when it can be
    // asked. A failure on the way throws.
    explicit FileServer(const std::filesystem::path& folder) : folder_(folder) {
        run_program({"openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-days", "2", "-subj",
                     "/CN=localhost", "-addext", "subjectAltName=IP:127.0.0.1", "-keyout",
                     (folder / "key.pem").string(), "-out", certificate()});
        // @, PLAIN and ENCRYPTED are filled in below. "daemon off" keeps nginx in the foreground,
        // so that process_ is the server itself and the destructor can end it.
        std::string settings = R"(daemon off; pid @/pid; error_log @/errors; worker_processes 4;
            events { worker_connections 1024; }
            http {
                access_log off; sendfile on; tcp_nopush on; keepalive_requests 1000000;
                client_body_temp_path @/body; proxy_temp_path @/proxy; fastcgi_temp_path @/fastcgi;
                uwsgi_temp_path @/uwsgi; scgi_temp_path @/scgi; root @/files;
                server { listen 127.0.0.1:PLAIN; }
                server { listen 127.0.0.1:ENCRYPTED ssl http2; ssl_certificate @/cert.pem; ssl_certificate_key @/key.pem; }
            })";
        // The folder goes in last, so that a path which happens to contain PLAIN or ENCRYPTED
        // isn't changed.
        settings = replace_all(replace_all(settings, "PLAIN", plain_port_), "ENCRYPTED", encrypted_port_);
        write_file_atomic(folder / "nginx.conf", replace_all(settings, "@", folder.string()));
        process_.emplace(Process::Options{.arguments = {"nginx", "-c", (folder / "nginx.conf").string()},
                                          .folder = {},
                                          .variables = Environment::of_process().variables});
        // nginx opens its ports before it writes its pid file, so the file's presence means that
        // connections are accepted. Looking at the process every 10 ms ends the loop also when
        // nginx has given up.
        while (!std::filesystem::exists(folder / "pid")) {
            if (process_->wait({}, std::chrono::milliseconds(10)))
                throw std::runtime_error("nginx doesn't start");
        }
    }
    // Waiting makes sure that nginx is gone before the owner of the folder removes it.
    ~FileServer() {
        process_->terminate();
        process_->wait();
    }

    // Both addresses end in a slash, as callers append a relative path to them.
    std::string plain() const { return "http://127.0.0.1:" + plain_port_ + "/"; }
    std::string encrypted() const { return "https://127.0.0.1:" + encrypted_port_ + "/"; }
    std::string certificate() const { return (folder_ / "cert.pem").string(); }

private:
    const std::filesystem::path folder_;
    // The ports are chosen before the constructor's body runs, which writes them into the
    // settings.
    const std::string plain_port_ = std::to_string(free_port()),
                      encrypted_port_ = std::to_string(free_port());
    std::optional<Process> process_;
};
