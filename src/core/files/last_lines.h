// The end of a long text file, such as a log.
#pragma once

#include <cstddef>
#include <filesystem>
#include <string>

/// The whole lines among the file's last `longest` bytes. Throws SystemError, also for what is no plain file:
/// a pipe would make us wait.
std::string read_last_lines(const std::filesystem::path& file, std::size_t longest);
