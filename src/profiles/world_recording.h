// A recording of a world, as the game writes it (".treplay"): "TRPL", version and length as big-endian
// numbers, a header in JSON, and then frames in one gzip stream.
#pragma once

#include "core/files/descriptor.h"

#include <cstdint>
#include <optional>
#include <string>

class WorldRecording {
public:
    /// Reads the header. Throws when the file has none that is whole.
    explicit WorldRecording(const std::filesystem::path& file);

    std::string name, minecraft, loader;
    std::optional<std::uint64_t> created_at; // Unix milliseconds

    /// Goes through all frames. Throws when one is damaged or the last is missing.
    std::uint64_t read_duration(std::stop_token stop = {}) const;

private:
    Descriptor file_;
    std::uint64_t frames_start_ = 0;
};
