/*
 * Searches folders for instances of other launchers and gives them as one sorted list. The two
 * scan functions choose the folders, and a Scan object tries each one with
 * `read_external_instance` and gathers the hits. One Scan serves a whole search, so its record of
 * resolved paths keeps a folder from being listed twice, across different roots and kinds too.
 */
#include "sharing/external_scan.h"

#include "core/error.h"
#include "core/files/folders.h"
#include "core/text/text.h"
#include "sharing/external_formats.h"

#include <algorithm>
#include <set>

namespace fs = std::filesystem;

namespace sharing {
namespace {

using Kind = ExternalLauncherKind;

class Scan {
public:
    explicit Scan(std::stop_token stop) : stop_(std::move(stop)) {}

    /// False when the folder is no instance, or one that was found before.
    bool try_instance(Kind kind, const fs::path& folder) {
        if (stop_.stop_requested()) throw Stopped();
        std::optional<ExternalInstance> instance = read_external_instance(kind, folder);
        // The order matters: a folder is remembered once it has proved to be an instance, so one
        // that fails as one kind can still be tried as another. The resolved path is just for
        // comparing; the instance keeps the path it was found by.
        if (!instance || !seen_.insert(resolve_links(folder)).second) return false;
        found_.push_back(std::move(*instance));
        return true;
    }

    void try_folders_in(Kind kind, const fs::path& root) {
        // Guards each root by itself, so a default folder that doesn't exist adds nothing and the
        // next root still gets its turn.
        pass_over_errors([&] {
            for (const FolderEntry& entry : list_folder(root)) {
                if (entry.kind == FolderEntry::Kind::folder) try_instance(kind, root / entry.name);
            }
        });
    }

    void try_default_folders(const UserFolders& user, Kind kind) {
        for (const fs::path& root : default_instance_folders(user, kind)) try_folders_in(kind, root);
    }

    // Moves the list out, so it may be called just on a Scan that is done with, as the callers
    // show by `std::move(scan)`.
    std::vector<ExternalInstance> sorted() && {
        std::ranges::sort(found_, {}, [](const ExternalInstance& instance) {
            // Lower case puts "alpha" before "Beta"; the path settles the order of equal names.
            return std::pair(to_lower(instance.name), instance.instancePath);
        });
        return std::move(found_);
    }

private:
    const std::stop_token stop_;
    std::vector<ExternalInstance> found_;
    std::set<fs::path> seen_; // one default folder is often a link to another
};

} // namespace

std::vector<fs::path> default_instance_folders(const UserFolders& user, Kind kind) {
    const fs::path flatpaks = user.home / ".var/app";
    switch (kind) {
    case Kind::multimc: return {user.data / "multimc/instances"};
    case Kind::prism:
        return {user.data / "PrismLauncher/instances",
                flatpaks / "org.prismlauncher.PrismLauncher/data/PrismLauncher/instances"};
    case Kind::curseforge:
        return {user.home / "curseforge/minecraft/Instances",
                user.home / "Documents/curseforge/minecraft/Instances"};
    case Kind::modrinth:
        return {user.data / "ModrinthApp/profiles",
                flatpaks / "com.modrinth.ModrinthApp/data/ModrinthApp/profiles",
                user.data / "com.modrinth.theseus/profiles",
                user.home / ".config/com.modrinth.theseus/profiles"};
    }
    return {};
}

std::vector<ExternalInstance> scan_external_instances(const UserFolders& user, Kind kind,
                                                      const std::optional<std::string>& custom_folder,
                                                      std::stop_token stop) {
    Scan scan(std::move(stop));
    if (!custom_folder) {
        scan.try_default_folders(user, kind);
    } else if (!custom_folder->empty()) {
        fs::path folder = *custom_folder;
        // For "/games/pack/" the file name is empty, and the instance would lose the folder name
        // it falls back on; the parent path is "/games/pack".
        if (!folder.has_filename()) folder = folder.parent_path(); // it ends with "/"
        // The folder is tried as an instance first, and searched for instances just when it is
        // none. An empty custom folder finds nothing and doesn't lead back to the default ones.
        if (!scan.try_instance(kind, folder)) scan.try_folders_in(kind, folder);
    }
    return std::move(scan).sorted();
}

std::vector<ExternalInstance> scan_all_external_instances(const UserFolders& user, std::stop_token stop) {
    Scan scan(std::move(stop));
    // The order decides which kind is reported when a folder is reached under two of them: the
    // earlier one.
    for (const Kind kind : {Kind::multimc, Kind::prism, Kind::curseforge, Kind::modrinth}) {
        scan.try_default_folders(user, kind);
    }
    return std::move(scan).sorted();
}

} // namespace sharing
