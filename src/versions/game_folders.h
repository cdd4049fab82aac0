// Where a game's files lie below the folder that all profiles share. The names come from records and
// services, so whatever would leave its folder is refused here, and nowhere else.
#pragma once

#include <filesystem>
#include <string_view>

class GameFolders {
public:
    explicit GameFolders(std::filesystem::path shared) : shared_(std::move(shared)) {}

    std::filesystem::path libraries() const { return shared_ / "libraries"; }
    std::filesystem::path assets() const { return shared_ / "assets"; }

    // All these throw Error for a name that is no name of a single file or folder, and `library` for a path
    // that leaves its folder.
    std::filesystem::path version_record(std::string_view id) const;
    std::filesystem::path client_jar(std::string_view id) const;
    /// The libraries' own system libraries, unpacked.
    std::filesystem::path natives(std::string_view id) const;
    std::filesystem::path library(std::string_view path) const;
    std::filesystem::path asset_index(std::string_view id) const;
    std::filesystem::path logging_file(std::string_view id) const;
    /// `hash` has 40 hexadecimal digits.
    std::filesystem::path asset_object(std::string_view hash) const;

private:
    std::filesystem::path version(std::string_view id) const;

    std::filesystem::path shared_;
};

/// The file or folder of this name directly in the folder. Throws Error when the name leads anywhere else.
std::filesystem::path child_of(const std::filesystem::path& folder, std::string_view name);
