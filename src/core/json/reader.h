// The two sources that records are read from: JSON text and a value parsed before. Both hand out the same
// tokens, so that one set of rules reads records from either.
#pragma once

#include "core/error.h"
#include "core/json/value.h"

#include <string>
#include <string_view>
#include <vector>

namespace json {

/// A failed read. Over text the message ends with the line and column where the reading stopped.
class ReadError : public Error {
public:
    using Error::Error;
};

/// Whether an error text may quote what it met. Readers of tokens and passwords leave it out.
enum class Quotes { shown, left_out };

struct Token {
    enum class Kind { null, boolean, natural, negative, floating, string, array, object };
    Kind kind = Kind::null;
    bool boolean = false;
    std::uint64_t natural = 0;
    std::int64_t negative = 0;
    double floating = 0;
    std::string_view text; // a string, or the digits of a text's integer; valid until the next token is taken
};

class Reader {
public:
    virtual ~Reader() = default;

    /// Takes the next value: whole when it is a scalar; an array or object is entered.
    virtual Token next() = 0;
    /// Takes the next value when it is null, and says whether it did.
    virtual bool take_null() = 0;
    /// Inside an array: whether another element follows. After the last one the array is left.
    virtual bool element() = 0;
    /// Inside an object: whether another member follows, and its key (valid until the next token is taken).
    virtual bool member(std::string_view& key) = 0;
    /// Passes over the next value, whatever it is.
    virtual void skip() = 0;
    /// Just inside an object: the text under this key, wherever it stands; the object is then read from its
    /// beginning. `count` tells how often the key was there.
    virtual std::string look_ahead(std::string_view key, int& count) = 0;
    /// The number of elements of the array just entered, when it is known beforehand; else 0.
    virtual std::size_t known_length() const = 0;
    /// Some failures are worded as the text's syntax where a parsed value would name its kind.
    virtual bool over_text() const = 0;

    [[noreturn]] void fail(const std::string& message) const;
    /// "invalid type: integer `5`, expected a string"
    [[noreturn]] void fail_type(const Token& found, std::string_view expected) const;
    [[noreturn]] void fail_value(const Token& found, std::string_view expected) const;
    /// "unknown variant `x`, expected `a` or `b`"
    [[noreturn]] void fail_unknown(std::string_view what, std::string_view name,
                                   const std::vector<std::string_view>& known) const;

protected:
    explicit Reader(Quotes quotes) : quotes_(quotes) {}
    /// " at line 3 column 14", when there is a text to point at.
    virtual std::string position() const { return {}; }

private:
    std::string found_text(const Token& found) const;
    Quotes quotes_;
};

/// How a text is read.
struct TextRules {
    Quotes quotes = Quotes::shown;
    /// More are refused while reading: what takes a few bytes in a packed text may take a hundred in memory.
    std::size_t most_values = SIZE_MAX;
    /// Half an emoji or a number out of range is no error, for who looks for something beside it.
    bool passes_over_faults = false;
};

/// For the manifests in strangers' archives.
inline constexpr TextRules from_a_stranger{.most_values = 1'000'000};

/// Reads the one value that a text holds. The text must stay alive as long as the reader.
class TextReader final : public Reader {
public:
    explicit TextReader(std::string_view text, const TextRules& rules = {});

    Token next() override;
    bool take_null() override;
    bool element() override;
    bool member(std::string_view& key) override;
    void skip() override;
    std::string look_ahead(std::string_view key, int& count) override;
    std::size_t known_length() const override { return 0; }
    bool over_text() const override { return true; }

    /// Only white space may follow the value.
    void finish();

private:
    std::string position() const override;
    /// Fails, unless faults are passed over.
    void fault(const char* message) const;
    void count_value();
    void skip_white_space();
    void enter();
    void take_word(std::string_view word);
    std::string_view take_string();
    std::string_view take_escaped_string(const char* begin);
    void take_escape();
    unsigned take_hex_digits();
    Token take_number();

    const TextRules rules_;
    const char* begin_;
    const char* at_;
    const char* end_;
    int depth_ = 0;
    std::size_t values_ = 0;
    bool first_ = false;  // nothing of the array or object just entered has been taken
    std::string scratch_; // the last string, when it held escapes
};

/// Reads a value that was parsed before. Errors carry no position.
class ValueReader final : public Reader {
public:
    explicit ValueReader(const Value& value, Quotes quotes = Quotes::shown);

    Token next() override;
    bool take_null() override;
    bool element() override;
    bool member(std::string_view& key) override;
    void skip() override {}
    std::string look_ahead(std::string_view key, int& count) override;
    std::size_t known_length() const override { return length_; }
    bool over_text() const override { return false; }

private:
    struct Open {
        const Array* array = nullptr;
        const Object* object = nullptr;
        std::size_t position = 0;
        Object::const_iterator member = {};
    };
    const Value* value_;
    std::size_t length_ = 0;
    std::vector<Open> open_;
};

} // namespace json
