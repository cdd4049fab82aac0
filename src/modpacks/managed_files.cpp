#include "modpacks/managed_files.h"

#include "modpacks/pack_paths.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace modpacks {
namespace {

std::vector<std::string> united(const std::set<std::string>& left, const std::set<std::string>& right) {
    std::vector<std::string> both;
    std::set_union(left.begin(), left.end(), right.begin(), right.end(), std::back_inserter(both));
    return both;
}

} // namespace

ManagedFiles::ManagedFiles(fs::path game_dir, const std::vector<std::string>& old_paths)
    : game_dir_(std::move(game_dir)) {
    for (const std::string& path : old_paths) {
        if (std::optional<std::string> plain = plain_relative_path(path)) old_.insert(std::move(*plain));
    }
}

bool ManagedFiles::is_the_packs(const std::string& path) const {
    std::error_code missing;
    return old_.contains(path) && !lies_in_world(path) &&
           fs::is_regular_file(fs::symlink_status(game_dir_ / path, missing));
}

bool ManagedFiles::claim(const std::string& path) {
    const bool is_free = is_the_packs(path) || !path_exists(game_dir_ / path, Links::not_followed);
    (is_free ? claimed_ : kept_).insert(path);
    return is_free;
}

bool ManagedFiles::may_write(const std::string& path) {
    const std::lock_guard lock(mutex_);
    if (!claimed_.contains(path)) return false;
    if (written_.contains(path) || is_the_packs(path) || !path_exists(game_dir_ / path, Links::not_followed))
        return true;
    claimed_.erase(path);
    kept_.insert(path);
    return false;
}

void ManagedFiles::note_written(const std::string& path) {
    const std::lock_guard lock(mutex_);
    written_.insert(path);
    ++times_written_;
}

void ManagedFiles::clear_the_way() const {
    for (const std::string& path : old_) {
        const auto below = claimed_.lower_bound(path + "/");
        if (below != claimed_.end() && below->starts_with(path + "/")) remove_if_stale(path);
    }
}

void ManagedFiles::remove_stale_files() const {
    for (const std::string& path : old_) remove_if_stale(path);
}

void ManagedFiles::remove_if_stale(const std::string& path) const {
    std::error_code ignored;
    if (!claimed_.contains(path) && is_the_packs(path)) fs::remove(game_dir_ / path, ignored);
}

std::vector<std::string> ManagedFiles::old_and_claimed() const { return united(old_, claimed_); }

std::vector<std::string> ManagedFiles::old_and_written() const { return united(old_, written_); }

std::vector<std::string> ManagedFiles::new_paths() const {
    std::vector<std::string> paths;
    // Where an optional file couldn't be had, that of the old version still lies.
    std::copy_if(claimed_.begin(), claimed_.end(), std::back_inserter(paths),
                 [&](const std::string& path) { return written_.contains(path) || is_the_packs(path); });
    return paths;
}

} // namespace modpacks
