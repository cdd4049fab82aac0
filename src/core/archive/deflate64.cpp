/*
 * Unpacks deflate64 as a state machine that makes one byte at a time. Bits turns the packed stream
 * into bits, Code turns bits into symbols, and Deflate64Stream turns symbols into literal bytes or
 * into matches, which copy earlier output. What is unfinished stays in its fields, so a read can
 * stop in the middle of a match or block and the next one resumes there. Output passes through
 * keep(), which also records it in the window that matches copy from.
 */
#include "core/archive/byte_stream.h"

#include "core/error.h"

#include <algorithm>
#include <array>
#include <span>
#include <vector>

namespace {

[[noreturn]] void corrupt() { throw Error("i/o error: corrupt deflate64 stream"); }

/// The packed bytes as a row of bits, lowest first.
class Bits {
public:
    explicit Bits(std::unique_ptr<ByteStream> packed) : packed_(std::move(packed)) {}

    /// The next bits without taking them; zeros past the end. At most 32.
    std::uint32_t peek(unsigned count) {
        // Fetches whole bytes while fewer than `count` bits are held. With at most 32 asked for,
        // that is never more than 31 + 8 = 39, which fits bits_.
        while (count_ < count && fetch()) {
        }
        return static_cast<std::uint32_t>(bits_ & ((std::uint64_t{1} << count) - 1));
    }
    void drop(unsigned count) {
        // The end is noticed here and not in peek(), because Code::read looks at 9 bits even if
        // the last code is shorter. With 4 bits left, a code of 3 is fine and one of 5 throws.
        if (count > count_) throw Error("i/o error: unexpected end of file");
        bits_ >>= count;
        count_ -= count;
    }
    std::uint32_t take(unsigned count) {
        const std::uint32_t value = peek(count);
        drop(count);
        return value;
    }
    // Bytes are fetched whole, so the remainder is what is left of the current one: of 13 bits
    // held, 5 go.
    void skip_to_byte() { drop(count_ % 8); }

private:
    bool fetch() {
        if (next_ == end_) {
            next_ = 0;
            end_ = packed_->read(buffer_.data(), buffer_.size());
            if (end_ == 0) return false;
        }
        bits_ |= std::uint64_t{static_cast<unsigned char>(buffer_[next_++])} << count_;
        count_ += 8;
        return true;
    }

    std::unique_ptr<ByteStream> packed_;
    std::array<char, 64 * 1024> buffer_;
    std::size_t next_ = 0, end_ = 0;
    std::uint64_t bits_ = 0;
    unsigned count_ = 0;
};

/// A Huffman code. Each block brings its own and may be a few bytes long, so it has to be quick to make: a
/// small table tells the short codes, and the rare long ones are counted out bit by bit.
class Code {
public:
    Code() = default;
    // Gives out codes by length and, within a length, by symbol. Lengths 1, 3, 2, 3 give symbol 0
    // the code 0, symbol 2 the code 10, and symbols 1 and 3 the codes 110 and 111; by_code_ then
    // holds 0, 2, 1, 3. Needs lengths of at most 15 and at most 288 symbols. Length 0 means that
    // the symbol isn't used.
    explicit Code(std::span<const std::uint8_t> lengths) {
        for (const std::uint8_t length : lengths) ++counts_[length];
        std::array<unsigned, longest + 1> next_code{}, next_place{};
        for (unsigned length = 1, code = 0, place = 0; length <= longest; ++length) {
            next_code[length] = code;
            next_place[length] = place;
            // More codes than the length has room for, such as three of length 1. Too few are let
            // through, and read() throws if the bits hit such a gap.
            if (code + counts_[length] > 1u << length) corrupt();
            code = (code + counts_[length]) << 1;
            place += counts_[length];
        }
        for (std::uint16_t symbol = 0; symbol < lengths.size(); ++symbol) {
            const std::uint16_t length = lengths[symbol];
            if (length == 0) continue;
            by_code_[next_place[length]++] = symbol;
            if (length > table_bits) continue;
            // The first bit of a code is the lowest one in peek(), so the code is stored reversed,
            // once for each value of the bits after it: 110 becomes 3 and fills places 3, 11, 19
            // and so on.
            for (unsigned at = reversed(next_code[length]++, length); at < table_.size(); at += 1 << length)
                table_[at] = {symbol, length};
        }
    }

    unsigned read(Bits& bits) const {
        // Length 0 marks bits that begin a longer code or none. Nothing has been dropped by then,
        // so the loop below starts again at the first bit.
        const Entry entry = table_[bits.peek(table_bits)];
        if (entry.length != 0) {
            bits.drop(entry.length);
            return entry.symbol;
        }
        // The codes of one length are consecutive numbers from `first` on.
        for (unsigned length = 1, code = 0, first = 0, place = 0; length <= longest; ++length) {
            code = code << 1 | bits.take(1);
            // With the codes 0, 10, 110 and 111, the bits 111 fail at lengths 1 and 2; at length 3
            // `code` is 7, `first` 6 and `place` 2, which gives by_code_[3].
            if (code - first < counts_[length]) return by_code_[place + code - first];
            first = (first + counts_[length]) << 1;
            place += counts_[length];
        }
        corrupt();
    }

private:
    static constexpr unsigned longest = 15, table_bits = 9, most_symbols = 288;
    struct Entry {
        std::uint16_t symbol = 0, length = 0;
    };

    static unsigned reversed(unsigned code, unsigned length) {
        unsigned result = 0;
        for (; length > 0; --length, code >>= 1) result = result << 1 | (code & 1);
        return result;
    }

    std::array<Entry, 1 << table_bits> table_{};
    std::array<std::uint16_t, longest + 1> counts_{}; // of the codes of each length
    std::array<std::uint16_t, most_symbols> by_code_{};
};

struct BlockCodes {
    Code literals, distances;
};

/// For blocks that bring none.
const BlockCodes& fixed_codes() {
    static const BlockCodes codes = [] {
        // Each fill starts from 8 bits and changes a range: 144 to 255 get 9, 256 to 279 get 7.
        // That makes a full code without gaps: 24/128 + 152/256 + 112/512 = 1.
        std::vector<std::uint8_t> lengths(288, 8);
        std::fill_n(lengths.begin() + 144, 112, 9);
        std::fill_n(lengths.begin() + 256, 24, 7);
        return BlockCodes{Code(lengths), Code(std::vector<std::uint8_t>(32, 5))};
    }();
    return codes;
}

/// What a symbol stands for: its smallest value, and how many bits tell what to add.
struct Range {
    std::uint32_t base;
    std::uint8_t bits;
};
// Indexed by the symbol less 257. The last entry differs from plain deflate, where it is a fixed
// 258: here 16 more bits allow 3 to 65538.
constexpr Range match_lengths[] = {
    {3, 0},  {4, 0},  {5, 0},  {6, 0},   {7, 0},   {8, 0},   {9, 0},   {10, 0},  {11, 1}, {13, 1},
    {15, 1}, {17, 1}, {19, 2}, {23, 2},  {27, 2},  {31, 2},  {35, 3},  {43, 3},  {51, 3}, {59, 3},
    {67, 4}, {83, 4}, {99, 4}, {115, 4}, {131, 5}, {163, 5}, {195, 5}, {227, 5}, {3, 16}};
// The last two entries go beyond plain deflate. The largest distance is 49153 + 16383 = 65536,
// exactly the size of window_.
constexpr Range distances[] = {
    {1, 0},     {2, 0},     {3, 0},     {4, 0},      {5, 1},      {7, 1},      {9, 2},      {13, 2},
    {17, 3},    {25, 3},    {33, 4},    {49, 4},     {65, 5},     {97, 5},     {129, 6},    {193, 6},
    {257, 7},   {385, 7},   {513, 8},   {769, 8},    {1025, 9},   {1537, 9},   {2049, 10},  {3073, 10},
    {4097, 11}, {6145, 11}, {8193, 12}, {12289, 12}, {16385, 13}, {24577, 13}, {32769, 14}, {49153, 14}};

class Deflate64Stream : public ByteStream {
public:
    explicit Deflate64Stream(std::unique_ptr<ByteStream> packed) : bits_(std::move(packed)) {}

    std::size_t read(char* into, std::size_t size) override {
        std::size_t done = 0;
        while (done < size) {
            // The order of these branches matters: a begun match is finished before another symbol
            // is read, and the contents of a block before the next header. A match can be longer
            // than the caller's buffer.
            if (match_length_ > 0) {
                --match_length_;
                // Copied byte by byte, since a match may overlap its own output: distance 1 and
                // length 5 repeat the last byte five times.
                into[done++] = keep(window_[(position_ - match_distance_) % window_.size()]);
            } else if (stored_left_ > 0) {
                --stored_left_;
                into[done++] = keep(static_cast<char>(bits_.take(8)));
            } else if (in_codes_) {
                const unsigned symbol = codes_->literals.read(bits_);
                if (symbol < end_of_block)
                    into[done++] = keep(static_cast<char>(symbol));
                else if (symbol == end_of_block)
                    in_codes_ = false;
                else
                    begin_match(symbol - end_of_block - 1);
            } else if (!last_block_) {
                begin_block();
            } else {
                break;
            }
        }
        return done;
    }

private:
    static constexpr unsigned end_of_block = 256;

    // position_ counts all output and is never wrapped itself, so begin_match() can tell how much
    // there is to copy from.
    char keep(char byte) { return window_[position_++ % window_.size()] = byte; }

    std::uint32_t read_value(std::span<const Range> ranges, unsigned symbol) {
        // The fixed code has symbols 286 and 287, which stand for no length: 286 arrives here as
        // 29, one past the table.
        if (symbol >= ranges.size()) corrupt();
        return ranges[symbol].base + bits_.take(ranges[symbol].bits);
    }

    void begin_match(unsigned length_symbol) {
        match_length_ = read_value(match_lengths, length_symbol);
        match_distance_ = read_value(distances, codes_->distances.read(bits_));
        // After 3 bytes of output a distance of 4 would reach before the start, into window bytes
        // that were never written.
        if (match_distance_ > position_) corrupt();
    }

    void begin_block() {
        // Set while the last block is still to be read, which is why read() looks at it after the
        // block's contents.
        last_block_ = bits_.take(1);
        switch (bits_.take(2)) {
        case 0: {
            bits_.skip_to_byte();
            stored_left_ = bits_.take(16);
            // The length is followed by its complement: 5 by 0xfffa. A length of 0 is valid, and
            // read() then goes on to the next header.
            if (bits_.take(16) != (~stored_left_ & 0xffff)) corrupt();
            return;
        }
        case 1: codes_ = &fixed_codes(); break;
        case 2: read_codes(); break;
        default: corrupt();
        }
        in_codes_ = true;
    }

    // The lengths of both codes come as one list, itself packed with a small third code, whose own
    // lengths come first, in a fixed order. Those not sent stay 0.
    void read_codes() {
        const unsigned literal_count = 257 + bits_.take(5);
        const unsigned distance_count = 1 + bits_.take(5);
        const unsigned length_count = 4 + bits_.take(4);
        constexpr std::uint8_t order[] = {16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};
        std::array<std::uint8_t, std::size(order)> length_lengths{};
        for (unsigned at = 0; at < length_count; ++at) {
            length_lengths[order[at]] = static_cast<std::uint8_t>(bits_.take(3));
        }

        const Code code(length_lengths);
        std::vector<std::uint8_t> lengths;
        // Symbols below 16 are lengths, 16 repeats the last one 3 to 6 times, and the other two
        // add runs of 3 to 10 or 11 to 138 zeros. A run may cross from the literals into the
        // distances, so the list is split only afterwards.
        while (lengths.size() < literal_count + distance_count) {
            const unsigned symbol = code.read(bits_);
            if (symbol < 16) {
                lengths.push_back(static_cast<std::uint8_t>(symbol));
            } else if (symbol == 16) {
                if (lengths.empty()) corrupt();
                lengths.insert(lengths.end(), 3 + bits_.take(2), std::uint8_t{lengths.back()});
            } else {
                lengths.insert(lengths.end(), symbol == 17 ? 3 + bits_.take(3) : 11 + bits_.take(7), 0);
            }
        }
        // The last run went past the announced number of lengths.
        if (lengths.size() > literal_count + distance_count) corrupt();
        own_codes_ = {Code(std::span(lengths).first(literal_count)),
                      Code(std::span(lengths).subspan(literal_count))};
        // Points into this very object, so the stream must stay where it was made.
        codes_ = &own_codes_;
    }

    Bits bits_;
    BlockCodes own_codes_;
    const BlockCodes* codes_ = nullptr; // of the block that is being read
    bool in_codes_ = false, last_block_ = false;
    std::uint32_t stored_left_ = 0, match_length_ = 0, match_distance_ = 0;
    std::vector<char> window_ = std::vector<char>(64 * 1024);
    std::uint64_t position_ = 0;
};

} // namespace

std::unique_ptr<ByteStream> unpack_deflate64(std::unique_ptr<ByteStream> packed) {
    return std::make_unique<Deflate64Stream>(std::move(packed));
}
