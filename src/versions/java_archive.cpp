/*
 * Unpacks a zip or tar archive of a Java runtime into a folder. Folders and files are written as
 * their entries are read; links are collected and made at the end. An entry whose path leads out
 * ends the unpacking with an error, while a link whose target may lead out is just left out.
 */
#include "versions/java_archive.h"

#include "core/archive/archive.h"
#include "core/error.h"
#include "core/files/folders.h"
#include "core/files/names.h"

#include <algorithm>
#include <vector>

namespace fs = std::filesystem;

namespace {

// This bounds each file, not the whole archive. The cast precedes the shift because 2 << 30
// overflows a 32-bit int.
constexpr std::uint64_t largest_file = std::uint64_t(2) << 30;

/// Whether a link in `parent`, a real folder below `root`, leads to something in there. Leading ".." are
/// counted; one after a name might follow another link out.
bool leads_inside(const fs::path& root, const fs::path& parent, const fs::path& target) {
    if (target.empty() || target.is_absolute()) return false;
    const fs::path below = parent.lexically_relative(root);
    auto part = target.begin();
    // The depth below root: in lib/a it is 2, so "../../bin" ends at 0 and passes, while
    // "../../../bin" ends at -1. The root itself is ".", one element but no depth.
    auto left = below == "." ? 0 : std::distance(below.begin(), below.end());
    for (; part != target.end() && *part == ".."; ++part) --left;
    return left >= 0 && std::find(part, target.end(), "..") == target.end();
}

} // namespace

void unpack_java_runtime(const fs::path& archive, const fs::path& folder, std::stop_token stop) {
    struct Link {
        fs::path path, target;
    };
    std::vector<Link> links;
    create_folders(folder);
    // The folder must exist by now, or canonical throws. The check of the links' parents needs a
    // root free of links.
    const fs::path root = fs::canonical(folder);

    ArchiveReader reader = ArchiveReader::zip_or_tar(archive, stop);
    while (std::optional<ArchiveEntry> entry = reader.next()) {
        const std::optional<fs::path> path = path_inside(root, entry->name);
        if (!path) throw Error("Ungültiger Pfad im Java-Archiv: " + entry->name);
        if (entry->kind == ArchiveEntry::Kind::folder) {
            create_folders(*path);
        } else if (entry->kind == ArchiveEntry::Kind::link) {
            links.push_back({*path, entry->link_target});
        } else if (entry->kind == ArchiveEntry::Kind::file) {
            create_folders(path->parent_path());
            reader.extract_to(*path, largest_file, stop);
            if (entry->executable) {
                using fs::perms;
                fs::permissions(*path, perms::owner_exec | perms::group_exec | perms::others_exec,
                                fs::perm_options::add);
            }
        }
    }
    // They come last, so that nothing is written through them.
    for (const Link& link : links) {
        const fs::path parent = link.path.parent_path();
        create_folders(parent);
        // When an earlier link stands in the parent's path, canonical differs and this link is
        // skipped: counting ".." holds only for real folders.
        if (fs::canonical(parent) != parent || !leads_inside(root, parent, link.target)) continue;
        fs::create_symlink(link.target, link.path);
    }
}
