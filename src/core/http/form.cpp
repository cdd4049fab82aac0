/*
 * Writes and reads keys and values as form text, keeping their order and repeated keys.
 */
#include "core/http/form.h"

#include "core/text/text.h"

#include <algorithm>

namespace http {
namespace {

std::string encode(std::string_view text) { return replace_all(percent_encode(text), "%20", "+"); }
// The repair follows the decoding, as one character may be spread over several escapes, like
// "%C3%A9".
std::string decode(std::string_view text) { return to_valid_utf8(percent_decode(text, true)); }

} // namespace

std::string write_form(const Form& form) {
    std::string text;
    for (const auto& [key, value] : form) {
        if (!text.empty()) text += '&';
        text += encode(key) + "=" + encode(value);
    }
    return text;
}

Form read_form(std::string_view text) {
    Form form;
    for (const std::string_view part : split(text, '&')) {
        if (part.empty()) continue;
        // Only the first "=" divides, so "a=b=c" has the value "b=c". Without one the whole part
        // is the key, and the second min keeps substr within the text.
        const std::size_t equals = std::min(part.find('='), part.size());
        form.emplace_back(decode(part.substr(0, equals)),
                          decode(part.substr(std::min(equals + 1, part.size()))));
    }
    return form;
}

std::vector<std::string> form_values(const Form& form, std::string_view key) {
    std::vector<std::string> values;
    for (const auto& [name, value] : form) {
        if (name == key) values.push_back(value);
    }
    return values;
}

} // namespace http
