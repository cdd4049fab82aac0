// How often this program has waited for a disk. A hard disk takes some ten milliseconds each time, which a
// fast one hides: tests and measurements count.
#pragma once

#include <atomic>
#include <cstdint>

inline std::atomic<std::uint64_t> flush_count = 0;
