#include "core/png.h"

#include "core/crypto/crypto.h"

std::optional<ImageSize> png_size(std::string_view bytes) {
    // The first chunk: its length and name, 13 bytes that begin with width and height, and a checksum.
    constexpr std::size_t length_at = 8, name_at = 12, width_at = 16, height_at = 20, end = 33;
    if (bytes.size() < end || !bytes.starts_with(png_signature)) return std::nullopt;
    const auto number = [&](std::size_t at) {
        std::uint32_t value = 0;
        for (const unsigned char byte : bytes.substr(at, 4)) value = value << 8 | byte;
        return value;
    };
    if (number(length_at) != 13 || bytes.substr(name_at, 4) != "IHDR") return std::nullopt;
    return ImageSize{number(width_at), number(height_at)};
}

std::string png_data_url(std::string_view bytes) { return "data:image/png;base64," + to_base64(bytes); }
