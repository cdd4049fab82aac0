// How packs read a file: never through a link, never from a pipe, and never more than a limit.
#pragma once

#include "core/files/file_digests.h"

#include <functional>
#include <string_view>

namespace packs {

/// The size of a file that the readers below would take; else their refusal.
std::uint64_t check_file_capped(const std::filesystem::path& path, std::uint64_t limit);

std::string read_file_capped(const std::filesystem::path& path, std::uint64_t limit);

/// The same in pieces, for what may be large.
void stream_file_capped(const std::filesystem::path& path, std::uint64_t limit, const std::stop_token& stop,
                        const std::function<void(std::string_view piece)>& seen);

/// For files that are read one after another and have to fit together. Throws "Datei wurde während der
/// Vorbereitung geändert: <path>" unless this one is still as it was.
void ensure_unchanged(const std::filesystem::path& file, const FileState& before, const std::string& path);

} // namespace packs
