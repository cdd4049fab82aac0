// A folder of a test's own, gone with the test.
#pragma once

#include <filesystem>
#include <string_view>

class TemporaryFolder {
public:
    /// "/dev/shm" is a disk of its own.
    explicit TemporaryFolder(const std::filesystem::path& parent = std::filesystem::temp_directory_path());
    TemporaryFolder(const TemporaryFolder&) = delete;
    ~TemporaryFolder();

    const std::filesystem::path& path() const { return path_; }
    operator std::filesystem::path() const { return path_; }
    std::filesystem::path operator/(std::string_view name) const { return path_ / name; }

private:
    std::filesystem::path path_;
};
