// Thousands of small files from one server, as when a game is first installed: with us, and with curl.
#include "benchmarks/measures.h"

#include "core/files/file_digests.h"
#include "core/files/files.h"
#include "core/http/web.h"
#include "core/process.h"
#include "core/tasks/tasks.h"
#include "core/text/text.h"
#include "stand_ins/temporary_folder.h"

#include <arpa/inet.h>
#include <sys/socket.h>

#include <random>
#include <stdexcept>
#include <thread>

namespace fs = std::filesystem;

namespace {

constexpr std::size_t file_count = 4000, callers = 16;
constexpr int rounds = 9;

struct File {
    std::string path; // "0f/0f8c…": named like the game's assets by its digest
    std::string sha1;
    std::size_t size;
};

std::vector<File> make_files(const fs::path& folder) {
    std::mt19937 random(1);
    std::uniform_int_distribution<std::size_t> size(1 << 10, 30 << 10);
    std::vector<File> files;
    for (std::size_t i = 0; i < file_count; ++i) {
        const std::string content = random_bytes(size(random));
        const std::string sha1 = digest_hex(DigestKind::sha1, content);
        files.push_back({sha1.substr(0, 2) + "/" + sha1, sha1, content.size()});
        TemporaryFile file(folder / files.back().path);
        file.write(content);
        file.replace_target();
    }
    return files;
}

std::string free_port() {
    const Descriptor made(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    auto* general = reinterpret_cast<sockaddr*>(&address);
    if (bind(made.number(), general, size) != 0 || getsockname(made.number(), general, &size) != 0) {
        throw SystemError(errno);
    }
    return std::to_string(ntohs(address.sin_port));
}

/// A server of our own on the loopback, gone with the measure.
class Server {
public:
    explicit Server(const fs::path& folder) : folder_(folder) {
        run_program({"openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-days", "2", "-subj",
                     "/CN=localhost", "-addext", "subjectAltName=IP:127.0.0.1", "-keyout",
                     (folder / "key.pem").string(), "-out", certificate()});
        std::string settings = R"(daemon off; pid @/pid; error_log @/errors; worker_processes 4;
            events { worker_connections 1024; }
            http {
                access_log off; sendfile on; tcp_nopush on; keepalive_requests 1000000;
                client_body_temp_path @/body; proxy_temp_path @/proxy; fastcgi_temp_path @/fastcgi;
                uwsgi_temp_path @/uwsgi; scgi_temp_path @/scgi; root @/files;
                server { listen 127.0.0.1:PLAIN; }
                server { listen 127.0.0.1:ENCRYPTED ssl http2; ssl_certificate @/cert.pem; ssl_certificate_key @/key.pem; }
            })";
        settings = replace_all(replace_all(settings, "PLAIN", plain_port_), "ENCRYPTED", encrypted_port_);
        write_file_atomic(folder / "nginx.conf", replace_all(settings, "@", folder.string()));
        process_.emplace(Process::Options{.arguments = {"nginx", "-c", (folder / "nginx.conf").string()},
                                          .folder = {},
                                          .variables = Environment::of_process().variables});
        while (!fs::exists(folder / "pid")) {
            if (process_->wait({}, std::chrono::milliseconds(10)))
                throw std::runtime_error("nginx doesn't start");
        }
    }
    ~Server() {
        process_->terminate();
        process_->wait();
    }

    std::string plain() const { return "http://127.0.0.1:" + plain_port_ + "/"; }
    std::string encrypted() const { return "https://127.0.0.1:" + encrypted_port_ + "/"; }
    std::string certificate() const { return (folder_ / "cert.pem").string(); }

private:
    const fs::path folder_;
    const std::string plain_port_ = free_port(), encrypted_port_ = free_port();
    std::optional<Process> process_;
};

void fetch_with_us(const std::string& server, const std::string& certificate, const std::vector<File>& files,
                   const fs::path& into) {
    Clock clock;
    DiagnosticLog log(into, clock);
    Environment environment;
    environment.variables["SSL_CERT_FILE"] = certificate;
    http::Web web(environment, clock, log, into / "pauses.json");
    run_parallel(files.size(), callers, {}, [&](std::size_t i, std::stop_token stop) {
        web.download({}, {.url = server + files[i].path}, into / files[i].path,
                     {.size = files[i].size, .sha1 = files[i].sha1}, stop);
    });
}

void check(const std::vector<File>& files, const fs::path& folder) {
    for (const File& file : files) {
        if (read_digests(folder / file.path, {.sha1 = true}).sha1 != file.sha1)
            throw std::runtime_error("damaged: " + file.path);
    }
}

} // namespace

void measure_downloads() {
    TemporaryFolder folder;
    fs::permissions(folder, fs::perms(0755)); // nginx reads as another user when root starts it
    const std::vector<File> files = make_files(folder / "files");
    const Server server(folder);
    for (const std::string& address : {server.plain(), server.encrypted()}) {
        int round = 0, curl_round = 0;
        auto target = [&](const char* whose, int number) { return folder / whose / std::to_string(number); };
        // curl reads its addresses and targets from a file, written beforehand.
        for (int i = 0; i < rounds; ++i) {
            std::string list;
            for (const File& file : files)
                list += "url=" + address + file.path +
                        "\noutput=" + (target("curl", i) / file.path).string() + "\n";
            write_file_atomic(folder / ("list" + std::to_string(i)), list);
        }
        compare(
            "4,000 files from " + address.substr(0, address.find(':')), "curl", rounds,
            [&] { fetch_with_us(address, server.certificate(), files, target("us", round++)); },
            [&] {
                run_program({"curl", "--silent", "--parallel", "--parallel-max", std::to_string(callers),
                             "--create-dirs", "--cacert", server.certificate(), "--config",
                             (folder / ("list" + std::to_string(curl_round++))).string()});
            });
        for (int i = 0; i < rounds; ++i) {
            check(files, target("us", i));
            check(files, target("curl", i));
        }
        fs::remove_all(folder / "us");
        fs::remove_all(folder / "curl");
    }
}
