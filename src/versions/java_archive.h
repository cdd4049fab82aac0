// The archives that Java runtimes come in.
#pragma once

#include <filesystem>
#include <stop_token>

/// Unpacks a runtime into a new folder, with the rights to run its programs. Links stay when they lead to
/// something in the folder. Throws when a name leaves the folder or the archive is damaged.
void unpack_java_runtime(const std::filesystem::path& archive, const std::filesystem::path& folder,
                         std::stop_token stop);
