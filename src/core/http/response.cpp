/*
 * Presents an answer to callers on top of the Transfer that a Response owns. Status, head and
 * address come straight from the Transfer, whose constructor has waited for the head. The body is
 * fetched only as read or text asks for it, and can be read once: text after a read gives just the
 * rest. The two fail methods turn a status into an ErrorStatus, worded by error_text.
 */
#include "core/http/transfer.h"
#include "core/text/text.h"

#include <unordered_map>

namespace http {
namespace {

// The views point to literals and stay valid. A number that isn't listed, such as 599, gets the
// placeholder instead of an error.
std::string_view standard_phrase(int status) {
    static const std::unordered_map<int, std::string_view> phrases = {
        {200, "OK"},
        {201, "Created"},
        {202, "Accepted"},
        {203, "Non Authoritative Information"},
        {204, "No Content"},
        {205, "Reset Content"},
        {206, "Partial Content"},
        {207, "Multi-Status"},
        {208, "Already Reported"},
        {226, "IM Used"},
        {300, "Multiple Choices"},
        {301, "Moved Permanently"},
        {302, "Found"},
        {303, "See Other"},
        {304, "Not Modified"},
        {305, "Use Proxy"},
        {307, "Temporary Redirect"},
        {308, "Permanent Redirect"},
        {400, "Bad Request"},
        {401, "Unauthorized"},
        {402, "Payment Required"},
        {403, "Forbidden"},
        {404, "Not Found"},
        {405, "Method Not Allowed"},
        {406, "Not Acceptable"},
        {407, "Proxy Authentication Required"},
        {408, "Request Timeout"},
        {409, "Conflict"},
        {410, "Gone"},
        {411, "Length Required"},
        {412, "Precondition Failed"},
        {413, "Payload Too Large"},
        {414, "URI Too Long"},
        {415, "Unsupported Media Type"},
        {416, "Range Not Satisfiable"},
        {417, "Expectation Failed"},
        {418, "I'm a teapot"},
        {421, "Misdirected Request"},
        {422, "Unprocessable Entity"},
        {423, "Locked"},
        {424, "Failed Dependency"},
        {425, "Too Early"},
        {426, "Upgrade Required"},
        {428, "Precondition Required"},
        {429, "Too Many Requests"},
        {431, "Request Header Fields Too Large"},
        {451, "Unavailable For Legal Reasons"},
        {500, "Internal Server Error"},
        {501, "Not Implemented"},
        {502, "Bad Gateway"},
        {503, "Service Unavailable"},
        {504, "Gateway Timeout"},
        {505, "HTTP Version Not Supported"},
        {506, "Variant Also Negotiates"},
        {507, "Insufficient Storage"},
        {508, "Loop Detected"},
        {510, "Not Extended"},
        {511, "Network Authentication Required"},
    };
    auto found = phrases.find(status);
    return found == phrases.end() ? "<unknown status code>" : found->second;
}

// For a 404 the brief wording is "HTTP 404 Not Found"; the long one is "HTTP status client error
// (404 Not Found) for url (...)". "unexpected" is for statuses under 400, which
// fail_on_error_status lets through.
std::string error_text(const Response& response, Wording wording) {
    if (wording == Wording::brief) return "HTTP " + response.status_text();
    const char* kind = response.status() >= 500   ? "server error"
                       : response.status() >= 400 ? "client error"
                                                  : "unexpected";
    return std::string("HTTP status ") + kind + " (" + response.status_text() + ") for url (" +
           response.url() + ")";
}

} // namespace

ErrorStatus::ErrorStatus(const Response& response, Wording wording)
    : Failure(error_text(response, wording)), status(response.status()) {}

Response::Response(std::unique_ptr<Transfer> transfer) : transfer_(std::move(transfer)) {}
// A response that was moved from has no Transfer left, and its methods would follow a null
// pointer: it may only be assigned to or destroyed.
Response::Response(Response&&) noexcept = default;
Response& Response::operator=(Response&&) noexcept = default;
Response::~Response() = default;

// Never 0 or an interim 1xx: the Transfer's constructor returns only once a status of 200 or more
// is there, and throws otherwise.
int Response::status() const { return transfer_->status(); }

std::string Response::status_text() const {
    return std::to_string(status()) + " " + std::string(standard_phrase(status()));
}

void Response::fail_on_error_status(Wording wording) const {
    if (status() >= 400) throw ErrorStatus(*this, wording);
}

void Response::fail_unless_ok(Wording wording) const {
    if (!ok()) throw ErrorStatus(*this, wording);
}

// The name is matched without regard to case and the first match wins; later lines of the same
// name aren't seen. A header that is there but empty gives an empty string, not nothing.
std::optional<std::string> Response::header(std::string_view name) const {
    for (std::string_view line : split_lines(transfer_->head())) {
        std::size_t colon = line.find(':');
        if (colon == line.npos || !equal_ignoring_ascii_case(line.substr(0, colon), name)) continue;
        std::string_view value = line.substr(colon + 1);
        while (!value.empty() && (value.front() == ' ' || value.front() == '\t')) value.remove_prefix(1);
        while (!value.empty() && (value.back() == ' ' || value.back() == '\t')) value.remove_suffix(1);
        return std::string(value);
    }
    return {};
}

std::optional<std::chrono::system_clock::time_point> Response::date() const {
    using std::chrono::system_clock;
    // The clock ends in the year 2262.
    static const std::time_t latest = system_clock::to_time_t(system_clock::time_point::max());
    const std::time_t seconds = curl_getdate(header("Date").value_or("").c_str(), nullptr);
    // curl_getdate gives -1 for what it can't read, so that and dates before 1970 give nothing. A
    // later time than the latest would overflow in from_time_t.
    if (seconds < 0 || seconds > latest) return {};
    return system_clock::from_time_t(seconds);
}

std::string Response::url() const { return transfer_->url(); }

// For a size above 0, a count of 0 means that the body is complete. A transfer that broke off
// hands out what it had received, then throws.
std::size_t Response::read(char* into, std::size_t size) { return transfer_->read(into, size); }

std::string Response::text(std::size_t limit) {
    std::string text;
    char piece[16384];
    while (std::size_t count = read(piece, sizeof piece)) {
        // Checked before the piece is added, so the text never grows past the limit. With a limit
        // of 20000, 16384 bytes and then 3616 pass; one more byte throws, and what was read is
        // lost.
        if (text.size() + count > limit)
            throw Failure("the answer is longer than " + std::to_string(limit) + " bytes");
        text.append(piece, count);
    }
    return text;
}

} // namespace http
