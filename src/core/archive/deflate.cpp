/*
 * Unpacks raw deflate and gzip with ISA-L, and packs gzip. DeflateStream pulls packed bytes from
 * another ByteStream into its buffer and inflates straight into the caller's memory; the library's
 * state lives on between reads. pack_gzip goes the other way and drains a stream into a
 * descriptor, piece by piece.
 */
#include "core/archive/byte_stream.h"

#include "core/error.h"
#include "core/files/descriptor.h"

#include <isa-l/igzip_lib.h>

#include <algorithm>
#include <array>

namespace {

class DeflateStream : public ByteStream {
public:
    DeflateStream(std::unique_ptr<ByteStream> packed, bool gzip) : packed_(std::move(packed)), gzip_(gzip) {
        isal_inflate_init(&state_);
        state_.crc_flag = gzip ? ISAL_GZIP : ISAL_DEFLATE;
    }

    std::size_t read(char* into, std::size_t size) override {
        if (failure_) throw Error(failure_);
        if (size == 0) return 0;
        // The library counts in 32 bits. A larger request is merely answered with fewer bytes.
        const auto wanted = static_cast<std::uint32_t>(std::min<std::size_t>(size, 1 << 30));
        state_.next_out = reinterpret_cast<std::uint8_t*>(into);
        state_.avail_out = wanted;
        // Goes on until there is at least one byte, because 0 would mean the end, and a call may
        // use up input without giving any output.
        while (state_.avail_out == wanted) {
            // Comes before the check for the end, so that the first byte of a following part is in
            // view even when the last part ended exactly with the buffer.
            if (state_.avail_in == 0) refill();
            if (state_.block_state == ISAL_BLOCK_FINISH) {
                // A .gz file may hold several parts, which read as one, and padding after them.
                constexpr std::uint8_t begin_of_part = 0x1f;
                if (!gzip_ || state_.avail_in == 0 || *state_.next_in != begin_of_part) return 0;
                isal_inflate_reset(&state_);
            }
            // Still empty after refill(), so the source is at its end. The library may yet hold
            // output, so it is called once more, and only when that brings nothing is the stream
            // cut off.
            const bool nothing_left = state_.avail_in == 0;
            const int result = isal_inflate(&state_);
            if (result != ISAL_DECOMP_OK) {
                failure_ = result == ISAL_INCORRECT_CHECKSUM ? "i/o error: Invalid checksum"
                                                             : "i/o error: corrupt deflate stream";
                // If 500 good bytes came before the damage, this read returns them and the next
                // one throws.
                if (state_.avail_out == wanted) throw Error(failure_);
            }
            const bool stuck = nothing_left && state_.avail_out == wanted;
            if (stuck && state_.block_state != ISAL_BLOCK_FINISH) {
                throw Error("i/o error: unexpected end of file");
            }
        }
        return wanted - state_.avail_out;
    }

private:
    void refill() {
        state_.next_in = reinterpret_cast<std::uint8_t*>(buffer_.data());
        state_.avail_in = static_cast<std::uint32_t>(packed_->read(buffer_.data(), buffer_.size()));
    }

    std::unique_ptr<ByteStream> packed_;
    bool gzip_;
    const char* failure_ = nullptr; // thrown once the bytes before it are handed out
    inflate_state state_;
    std::array<char, 64 * 1024> buffer_;
};

} // namespace

std::unique_ptr<ByteStream> unpack_deflate(std::unique_ptr<ByteStream> packed) {
    return std::make_unique<DeflateStream>(std::move(packed), false);
}

std::unique_ptr<ByteStream> unpack_gzip(std::unique_ptr<ByteStream> packed) {
    return std::make_unique<DeflateStream>(std::move(packed), true);
}

void pack_gzip(ByteStream& from, int into) {
    constexpr std::size_t piece = 1 << 20;
    // One allocation for three areas: 1 MiB of plain bytes, 1 MiB of packed ones, then the
    // library's working memory.
    const auto room = std::make_unique_for_overwrite<std::uint8_t[]>(2 * piece + ISAL_DEF_LVL1_DEFAULT);
    std::uint8_t *const plain = room.get(), *const packed = plain + piece;
    isal_zstream stream;
    isal_deflate_init(&stream);
    stream.gzip_flag = IGZIP_GZIP;
    stream.level = 1;
    stream.level_buf = packed + piece;
    stream.level_buf_size = ISAL_DEF_LVL1_DEFAULT;
    do {
        const std::size_t count = from.read(reinterpret_cast<char*>(plain), piece);
        stream.next_in = plain;
        stream.avail_in = static_cast<std::uint32_t>(count);
        // Set by an empty read, so the last round has no input and just writes out what is pending
        // and the trailer. An empty source thus still gives a complete .gz file.
        stream.end_of_stream = count == 0;
        do {
            // A completely filled output may mean that more is waiting, so the same input is
            // continued until some room stays free.
            stream.next_out = packed;
            stream.avail_out = piece;
            if (isal_deflate(&stream) != COMP_OK) throw Error("i/o error: deflate failed");
            write_all(into, std::string_view(reinterpret_cast<char*>(packed), piece - stream.avail_out));
        } while (stream.avail_out == 0);
    } while (!stream.end_of_stream);
}
