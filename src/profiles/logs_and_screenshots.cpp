#include "profiles/logs_and_screenshots.h"

#include "core/archive/byte_stream.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/names.h"
#include "core/text/text.h"
#include "profiles/token_files.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>

namespace {

constexpr std::size_t most_lines = 5000;

template <class Rule>
std::vector<ProfileFileEntry> list_files(const std::filesystem::path& folder, Rule belongs) {
    std::error_code missing;
    if (!std::filesystem::is_directory(folder, missing)) return {};
    std::vector<ProfileFileEntry> files;
    for (const FolderEntry& found : list_folder(folder)) {
        if (found.kind != FolderEntry::Kind::file || !belongs(found.name)) continue;
        files.push_back({to_valid_utf8(found.name), to_valid_utf8((folder / found.name).native()), found.size,
                         found.modified_at});
    }
    std::stable_sort(files.begin(), files.end(),
                     [](const auto& left, const auto& right) { return left.modifiedAt > right.modifiedAt; });
    return files;
}

std::string unpack_log(const std::filesystem::path& path) {
    const Descriptor file = open_file(path, O_RDONLY);
    std::string text;
    try {
        auto stream =
            unpack_gzip(std::make_unique<FileStretch>(file.number(), 0, file_length(file.number())));
        std::vector<char> buffer(64 * 1024);
        while (const std::size_t count = stream->read(buffer.data(), buffer.size())) {
            text.append(buffer.data(), count);
        }
    } catch (const Error&) {
        // The beginning of a damaged log is worth reading, too.
    }
    return is_valid_utf8(text) ? text : std::string();
}

} // namespace

std::vector<ProfileFileEntry> list_profile_logs(Profiles& profiles, const std::string& profile_id) {
    return list_files(
        profiles.find_profile_with_game_dir(profile_id).game_dir / "logs",
        [](const std::string& name) { return name.ends_with(".log") || name.ends_with(".log.gz"); });
}

std::vector<ProfileFileEntry> list_profile_screenshots(Profiles& profiles, const std::string& profile_id) {
    return list_files(profiles.find_profile_with_game_dir(profile_id).game_dir / "screenshots",
                      [](const std::string& name) {
                          const std::string ending =
                              to_lower_ascii(std::filesystem::path(name).extension().native());
                          return ending == ".png" || ending == ".jpg" || ending == ".jpeg";
                      });
}

void delete_screenshot_file(Profiles& profiles, const std::string& profile_id, const std::string& filename) {
    check_file_name(filename);
    const std::filesystem::path game_dir = profiles.find_profile_with_game_dir(profile_id).game_dir;
    if (unlink((game_dir / "screenshots" / filename).c_str()) != 0) throw SystemError(errno);
}

std::vector<std::string> read_profile_log_lines(Profiles& profiles, const std::string& profile_id,
                                                const std::string& filename,
                                                const std::optional<std::string>& text_filter,
                                                const std::optional<std::string>& level_filter) {
    check_file_name(filename);
    const std::filesystem::path game_dir = profiles.find_profile_with_game_dir(profile_id).game_dir;
    const std::string text = read_log_text(profiles, game_dir / "logs" / filename);
    const std::string wanted_text = to_lower(text_filter.value_or(""));
    const std::string wanted_level = to_lower(level_filter.value_or(""));

    std::vector<std::string> lines;
    for (std::string_view line : split_lines(text)) {
        if (lines.size() == most_lines) break;
        if (!wanted_text.empty() || !wanted_level.empty()) {
            const std::string lower = to_lower(line);
            if (lower.find(wanted_text) == std::string::npos) continue;
            if (lower.find(wanted_level) == std::string::npos) continue;
        }
        lines.emplace_back(line);
    }
    return lines;
}

std::string read_log_text(Profiles& profiles, const std::filesystem::path& path) {
    TokenFiles(profiles).refuse(path);
    if (path.native().ends_with(".gz")) return unpack_log(path);
    std::string text = read_file(path);
    if (!is_valid_utf8(text)) throw Error("stream did not contain valid UTF-8");
    return text;
}
