/*
 * Reads a recording in two steps. The constructor checks the fixed start, parses the JSON header
 * and notes where the frames begin. read_duration then unpacks the frames from there, checks each
 * head, skips the payloads and gives the time of the end frame. It keeps no position between
 * calls, so each call goes through the whole stream again.
 */
#include "profiles/world_recording.h"

#include "core/archive/byte_stream.h"
#include "core/error.h"
#include "core/json/records.h"

#include <fcntl.h>

#include <algorithm>
#include <array>

namespace {

// 4 bytes of mark, 4 of version and 4 of header length.
constexpr std::size_t start_size = 12, longest_header = 1 << 20;
// 8 bytes of time, 1 of type and 4 of payload length.
constexpr std::size_t frame_head_size = 13, longest_payload = 16 << 20;
constexpr int end_frame = 0, last_frame_type = 9;

std::uint64_t big_endian(std::string_view bytes) {
    std::uint64_t number = 0;
    // The bytes 00 00 01 02 give 1 * 256 + 2 = 258. Without the cast a byte from 80 up could be
    // negative and set all the higher bits.
    for (const char byte : bytes) number = number << 8 | static_cast<unsigned char>(byte);
    return number;
}

/// Takes small pieces from a stream that is better read in large ones.
class Pieces {
public:
    explicit Pieces(std::unique_ptr<ByteStream> stream) : stream_(std::move(stream)) {}

    /// False when the stream ends before that.
    bool skip(std::size_t size, char* copy = nullptr) {
        while (size > 0) {
            // Refilled only when used up; a read that gives nothing is the end of the stream.
            if (left_.empty()) left_ = {buffer_.data(), stream_->read(buffer_.data(), buffer_.size())};
            if (left_.empty()) return false;
            const std::string_view piece = left_.substr(0, size);
            if (copy) copy = std::copy(piece.begin(), piece.end(), copy);
            left_.remove_prefix(piece.size());
            size -= piece.size();
        }
        return true;
    }

private:
    std::unique_ptr<ByteStream> stream_;
    std::array<char, 64 * 1024> buffer_;
    // Points into buffer_ of this same object, so a moved or copied one would look into the wrong
    // buffer.
    std::string_view left_;
};

bool read_frame_head(Pieces& frames, std::array<char, frame_head_size>& head) {
    try {
        return frames.skip(head.size(), head.data());
    } catch (const Error&) {
        return false; // the stream is cut off
    }
}

} // namespace

WorldRecording::WorldRecording(const std::filesystem::path& file) : file_(open_file(file, O_RDONLY)) {
    const std::string start = read_stretch(file_.number(), 0, start_size);
    const std::string_view version(start.data() + 4, 4), length(start.data() + 8, 4);
    const std::uint64_t header_size = big_endian(length);
    // Two bytes hold the shortest JSON object, "{}". The upper limit is tested before the header
    // is read into memory.
    if (!start.starts_with("TRPL") || big_endian(version) != 1 || header_size < 2 ||
        header_size > longest_header) {
        throw Error("Unbekanntes Aufnahmeformat.");
    }
    const json::Value header = json::parse(read_stretch(file_.number(), start_size, header_size));
    auto take_text = [&](const char* key, std::string& into) {
        const std::string* text = header.find<std::string>(key);
        if (text == nullptr) throw Error("Aufnahmeheader unvollständig.");
        into = *text;
    };
    take_text("name", name);
    take_text("minecraft", minecraft);
    take_text("loader", loader);
    // Unlike the three texts, the time may be missing; created_at then stays empty.
    if (const auto* time = header.find<std::uint64_t>("createdAt")) created_at = *time;
    frames_start_ = start_size + header_size;
}

std::uint64_t WorldRecording::read_duration(std::stop_token stop) const {
    const std::uint64_t size = file_length(file_.number()) - frames_start_;
    Pieces frames(unpack_gzip(std::make_unique<FileStretch>(file_.number(), frames_start_, size)));
    std::int64_t latest = 0;
    for (std::array<char, frame_head_size> head;;) {
        if (stop.stop_requested()) throw Stopped();
        // Only an end frame leads out of the loop, so a stream that stops neatly between two
        // frames is incomplete too.
        if (!read_frame_head(frames, head)) throw Error("Aufnahme ist unvollständig.");
        const auto time = static_cast<std::int64_t>(big_endian({head.data(), 8}));
        const int type = static_cast<unsigned char>(head[8]);
        const std::uint64_t payload = big_endian({head.data() + 9, 4});
        // Equal times may follow each other, but 500 after 700 is damage. A time with its highest
        // bit set turns negative and fails here as well, since `latest` begins at 0.
        if (payload > longest_payload || time < latest || type > last_frame_type) {
            throw Error("Aufnahme ist beschädigt.");
        }
        latest = time;
        if (type == end_frame) {
            if (payload != 0) throw Error("Ungültiges Aufnahmeende.");
            // Here success is the error: one more byte could be read after the end frame.
            if (frames.skip(1)) throw Error("Daten nach Aufnahmeende.");
            return static_cast<std::uint64_t>(latest);
        }
        if (!frames.skip(payload)) throw Error("Aufnahme ist unvollständig.");
    }
}
