/*
 * Masks login data in log lines, picks the end of a log that is kept, and posts it as a form to
 * the configured paste service. normalize_line_endings runs redact_log_line on the lines it takes
 * apart; the upload masks through KnownTokens, sends the end of the text and turns the answer into
 * a link. The text functions share no state, and what end_that_is_kept returns is a view into its
 * argument, which must stay alive.
 */
#include "profiles/log_upload.h"

#include "core/http/decode.h"
#include "core/services.h"
#include "core/text/text.h"

#include <algorithm>

namespace {

struct LogPasteService {
    std::string name;
    std::string api;
    std::string view;
};

struct LogPasteResponse {
    bool success = false;
    std::optional<std::string> error;
    std::optional<std::string> id;
    std::optional<std::string> url;
};

/// Up to the next white space of any language.
std::size_t length_of_word(std::string_view text) {
    // Steps by whole characters, so a white space of several bytes ends a word just as " " does.
    std::size_t length = 0;
    while (length < text.size()) {
        const std::string_view character = first_characters(text.substr(length), 1);
        if (trim(character).empty()) break;
        length += character.size();
    }
    return length;
}

/// Old games print "(Session ID is token:<token>:<uuid>)".
std::string redact_session_ids(std::string line) {
    constexpr std::string_view before = "Session ID is ", mask = "[REDACTED]";
    // "(Session ID is token:abc:1)" becomes "(Session ID is [REDACTED])". The search goes on
    // behind the mask, and without a closing character the mask replaces the rest of the line.
    for (std::size_t at = 0; (at = line.find(before, at)) != line.npos; at += mask.size()) {
        at += before.size();
        line.replace(at, std::min(line.find_first_of(") \t", at), line.size()) - at, mask);
    }
    return line;
}

} // namespace

template <>
struct json::Describe<LogPasteService> {
    using R = LogPasteService;
    static constexpr Field fields[] = {
        field<&R::name>(),
        field<&R::api>(),
        field<&R::view>(),
    };
    static constexpr Info info{"LogPasteService", fields};
};

template <>
struct json::Describe<LogPasteResponse> {
    using R = LogPasteResponse;
    static constexpr Field fields[] = {
        field<&R::success>(),
        field<&R::error>(),
        field<&R::id>(),
        field<&R::url>(),
    };
    static constexpr Info info{"LogPasteResponse", fields};
};

std::string redact_log_line(std::string_view line) {
    auto ends_with_option = [](std::string_view text) {
        return text.ends_with("--accessToken") || text.ends_with("--session");
    };
    if (line.find("--accessToken ") == std::string_view::npos &&
        line.find("--session ") == std::string_view::npos) {
        return redact_session_ids(std::string(line));
    }
    std::string redacted;
    // "--accessToken abc --demo" becomes "--accessToken [REDACTED] --demo". Words and separators
    // are copied in turn, and since a round takes away at least the separator, the loop ends.
    for (bool is_secret = false;;) {
        const std::size_t end = length_of_word(line);
        const std::string_view word = line.substr(0, end);
        redacted += is_secret ? "[REDACTED]" : word;
        if (end == line.size()) return redact_session_ids(std::move(redacted));
        is_secret = ends_with_option(word) && line[end] == ' ';
        const std::size_t separator = first_characters(line.substr(end), 1).size();
        redacted += line.substr(end, separator);
        line.remove_prefix(end + separator);
    }
}

std::string normalize_line_endings(std::string_view text) {
    // Line by line: a list of the lines would take many times the memory of a text whose lines are short.
    std::string normal;
    normal.reserve(text.size());
    while (!text.empty()) {
        const std::size_t end = text.find('\n');
        std::string_view line = text.substr(0, end);
        // A last line without "\n" keeps its "\r".
        if (end != text.npos && line.ends_with('\r')) line.remove_suffix(1);
        normal += redact_log_line(line);
        text.remove_prefix(end == text.npos ? text.size() : end + 1);
        // The break is written when more text follows, so "a\r\nb\n" becomes "a\nb", without the
        // final one.
        if (!text.empty()) normal += '\n';
    }
    return normal;
}

std::string_view end_that_is_kept(std::string_view text, std::string_view beside) {
    constexpr std::size_t most_bytes = 10 << 20;
    constexpr std::ptrdiff_t most_lines = 25'000;
    std::size_t start = text.size(), line_end = text.size();
    // Goes backwards a line at a time, with the breaks and bytes of beside counted against the
    // same limits. Were two lines the most, "a\nb\nc" would move start to 4, then to 2, and give
    // "b\nc".
    for (auto breaks = std::ranges::count(beside, '\n'); breaks < most_lines && start > 0; ++breaks) {
        // At 0 the subtraction would wrap around, and rfind would search the whole text again.
        const std::size_t line_break = line_end == 0 ? text.npos : text.rfind('\n', line_end - 1);
        const std::size_t line = line_break == text.npos ? 0 : line_break + 1;
        if (text.size() - line + beside.size() > most_bytes) break;
        start = line;
        line_end = line_break;
    }
    return start == text.size() ? text : text.substr(start);
}

std::string upload_log_to_paste_service(http::Web& web, const KnownTokens& tokens, std::string text,
                                        std::stop_token stop) {
    const auto service = read_services<LogPasteService>("logPaste");
    // Masking comes before the cut, so the limits are measured on the text that is really sent.
    text = tokens.redact(std::move(text));
    auto request =
        http::Request::form(service.api + "/1/log", {{"content", std::string(end_that_is_kept(text))}});
    request.idle_limit = std::chrono::seconds(30);
    http::Response response = web.send_guarded_request({}, request, stop);
    response.fail_on_error_status();
    const auto answer = http::decode<LogPasteResponse>(response, http::BrokenBody::own_text);
    if (!answer.success) throw Error(answer.error.value_or("Upload fehlgeschlagen"));
    // A ready link is preferred; with an id alone it is put together from the service's view
    // address.
    if (answer.url) return *answer.url;
    if (answer.id) return service.view + "/" + *answer.id;
    throw Error(service.name + " gab keine URL zurück");
}
