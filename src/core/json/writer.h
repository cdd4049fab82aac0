// Writes JSON text into a growing buffer:
// compact for the page and the web, or indented by two spaces for files.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace json {

enum class Layout { compact, pretty };

class Writer {
public:
    explicit Writer(std::string& into, Layout layout = Layout::compact) : out_(into), layout_(layout) {}

    void begin_object() { begin('{'); }
    void end_object() { end('{', '}'); }
    void begin_array() { begin('['); }
    void end_array() { end('[', ']'); }
    /// Before each member of an object; its value follows.
    void key(std::string_view key);
    /// Before each element of an array.
    void element() { separate(); }

    void null() { out_ += "null"; }
    void boolean(bool value) { out_ += value ? "true" : "false"; }
    void natural(std::uint64_t value);
    void digits(std::string_view digits) { out_ += digits; }
    void integer(std::int64_t value);
    /// The shortest digits that read back to the same number; null when it is infinite or none.
    void floating(double value);
    /// Bytes that are no Unicode become U+FFFD, so that every text is valid JSON.
    void string(std::string_view text);

private:
    void begin(char bracket);
    void end(char opening, char closing);
    void separate();
    void break_line();

    std::string& out_;
    Layout layout_;
    unsigned level_ = 0;
};

} // namespace json
