// What can be said of a PNG image without decoding it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

inline constexpr std::string_view png_signature = "\x89PNG\r\n\x1a\n";

struct ImageSize {
    std::uint32_t width = 0, height = 0;
    bool operator==(const ImageSize&) const = default;
};

/// What its header claims; nothing when the bytes don't begin as a PNG does.
std::optional<ImageSize> png_size(std::string_view bytes);

/// The image as the page can show it: "data:image/png;base64,...".
std::string png_data_url(std::string_view bytes);
