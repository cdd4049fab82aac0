// The server's side of one HTTP/1.1 connection: plain at first, under TLS once that is started.
#pragma once

#include "stand_ins/pretended_authority.h"
#include "stand_ins/pretended_internet.h"

#include <array>
#include <istream>
#include <optional>
#include <streambuf>
#include <string>
#include <string_view>

class ServedConnection : private std::streambuf {
public:
    /// Takes the socket over.
    explicit ServedConnection(int socket);
    ServedConnection(const ServedConnection&) = delete;
    ~ServedConnection() override;

    /// False when the client doesn't trust the certificate or is gone.
    bool start_tls(const std::string& host);

    /// The next request with its whole body; its `path` is the target as it was sent, its `host` is empty.
    /// Nothing when the client is gone.
    std::optional<PretendedRequest> read_request();
    /// False when the client is gone.
    bool write(std::string_view bytes);
    /// False when the client is gone or was cut off.
    bool write_answer(const PretendedAnswer& answer, bool with_body);

    /// Ends reading and writing at once, from any thread.
    void cut();

private:
    int_type underflow() override;
    bool read_body(PretendedRequest& request);

    int socket_;
    TlsSession tls_;
    std::array<char, 16 << 10> received_;
    std::istream input_;
};
