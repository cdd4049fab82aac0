// On some disks the case of letters doesn't count, and only the disk knows.
#pragma once

#include <filesystem>

/// Whether both paths name one file. Ask before a file's old name is removed.
bool is_same_file(const std::filesystem::path& left, const std::filesystem::path& right);
