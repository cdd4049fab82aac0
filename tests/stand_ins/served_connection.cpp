/*
 * Reads HTTP/1.1 requests from a socket and writes answers to it. The object is its own stream
 * buffer: `input_` parses lines and bodies, and `underflow` refills it from the plain socket or
 * from TLS, while `write` bypasses the stream. `start_tls` switches both directions; it needs the
 * buffer to be used up, because the handshake reads from the socket itself.
 */
#include "stand_ins/served_connection.h"

#include "core/text/text.h"

#include <algorithm>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

ServedConnection::ServedConnection(int socket) : socket_(socket), input_(this) {
    // Small answers go out at once instead of waiting for earlier data to be acknowledged.
    int on = 1;
    setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

ServedConnection::~ServedConnection() { close(socket_); }

// This wakes a thread that is blocked on the socket, but leaves the descriptor open until the
// destructor, so its number can't be given to another connection meanwhile.
void ServedConnection::cut() { shutdown(socket_, SHUT_RDWR); }

bool ServedConnection::start_tls(const std::string& host) {
    tls_ = PretendedAuthority::of_process().session_for(host);
    return SSL_set_fd(tls_.get(), socket_) == 1 && SSL_accept(tls_.get()) == 1;
}

ServedConnection::int_type ServedConnection::underflow() {
    std::size_t count = 0;
    if (tls_) {
        if (SSL_read_ex(tls_.get(), received_.data(), received_.size(), &count) != 1) count = 0;
    } else {
        // An error gives -1, which without the `max` would become a huge count and put the
        // buffer's end far outside the array.
        count = static_cast<std::size_t>(
            std::max<ssize_t>(0, recv(socket_, received_.data(), received_.size(), 0)));
    }
    setg(received_.data(), received_.data(), received_.data() + count);
    // `to_int_type` keeps a byte 0xFF apart from the end of the stream.
    return count == 0 ? traits_type::eof() : traits_type::to_int_type(received_[0]);
}

bool ServedConnection::write(std::string_view bytes) {
    while (!bytes.empty()) {
        std::size_t count = 0;
        if (tls_) {
            if (SSL_write_ex(tls_.get(), bytes.data(), bytes.size(), &count) != 1) return false;
        } else {
            ssize_t sent = send(socket_, bytes.data(), bytes.size(), 0);
            if (sent <= 0) return false;
            count = static_cast<std::size_t>(sent);
        }
        bytes.remove_prefix(count);
    }
    return true;
}

std::optional<PretendedRequest> ServedConnection::read_request() {
    PretendedRequest request;
    std::string version, line;
    if (!(input_ >> request.method >> request.path >> version) || !std::getline(input_, line)) return {};
    while (std::getline(input_, line) && line != "\r") {
        // Without a colon the line's last character, the "\r", takes its place: the whole line
        // becomes the name and the value is empty.
        std::size_t colon = std::min(line.find(':'), line.size() - 1);
        request.headers.emplace(to_lower_ascii(line.substr(0, colon)),
                                trim(std::string_view(line).substr(colon + 1)));
    }
    if (!input_ || !read_body(request)) return {};
    return request;
}

bool ServedConnection::read_body(PretendedRequest& request) {
    // Such a client may hold its body back until it gets this line.
    if (!request.header("expect").empty() && !write("HTTP/1.1 100 Continue\r\n\r\n")) return false;

    auto read_piece = [&](std::size_t size) {
        std::size_t before = request.body.size();
        request.body.resize(before + size);
        return static_cast<bool>(
            input_.read(request.body.data() + before, static_cast<std::streamsize>(size)));
    };
    if (request.header("transfer-encoding").empty()) {
        return read_piece(parse_number(request.header("content-length")).value_or(0));
    }
    std::string line;
    while (std::getline(input_, line)) {
        // The size is hexadecimal and parsing stops at the "\r" or at an extension: "1a\r" is 26.
        // The second `getline` eats the line end after the data, and after size 0 the empty line
        // that closes the body.
        std::size_t size = std::strtoull(line.c_str(), nullptr, 16);
        if (!read_piece(size) || !std::getline(input_, line)) return false;
        if (size == 0) return true;
    }
    return false;
}

bool ServedConnection::write_answer(const PretendedAnswer& answer, bool with_body) {
    // The reason is empty, but the space before it is part of the syntax.
    std::string start = "HTTP/1.1 " + std::to_string(answer.status) + " \r\n";
    bool is_bodiless = answer.status == 204 || answer.status == 304;
    bool has_length = is_bodiless;
    for (const auto& [name, value] : answer.headers) {
        start += name + ": " + value + "\r\n";
        has_length |= equal_ignoring_ascii_case(name, "Content-Length") ||
                      equal_ignoring_ascii_case(name, "Transfer-Encoding");
    }
    if (!answer.type.empty()) start += "Content-Type: " + answer.type + "\r\n";
    // The full length is stated even if the body is left out or cut off below, so the client can
    // tell that bytes are missing.
    if (!has_length) start += "Content-Length: " + std::to_string(answer.body.size()) + "\r\n";
    start += "\r\n";
    if (!with_body || is_bodiless) return write(start);

    std::string_view body = answer.body;
    // Zero means no cut. Any other value makes the result false, even if the body is shorter than
    // that.
    if (answer.cut_off_after != 0) body = body.substr(0, answer.cut_off_after);
    // A small answer goes out in one piece, a large one isn't copied.
    std::string_view first = body.substr(0, received_.size());
    start += first;
    return write(start) && write(body.substr(first.size())) && answer.cut_off_after == 0;
}
