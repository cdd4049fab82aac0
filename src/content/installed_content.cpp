/*
 * Lists, switches and deletes the content files in a profile's game directory. The files on disk
 * decide what is listed; the content index only adds titles, icons and origins, and the list of
 * required mods marks what must stay. Switching a file off is a rename that appends the disabled
 * ending, so the state lives in the name alone. Both changing methods take the StoreLock of the
 * game directory first and then go through existing_file, which refuses mandatory mods and paths
 * that lead out of the type's folder.
 */
#include "content/installed_content.h"

#include "core/files/folders.h"
#include "core/files/names.h"
#include "core/text/text.h"
#include "profiles/profiles.h"

#include <unistd.h>

#include <algorithm>

namespace fs = std::filesystem;

namespace content {
namespace {

fs::path own_folder_of(const Foundation& base, const std::string& profile_id) {
    const std::optional<fs::path> folder = child_inside(base.data_dir / "profiles", profile_id);
    if (!folder) throw Error("Ungültige Profil-ID");
    return *folder;
}

// For an id that the store doesn't have, the resolver is asked without a directory of the
// profile's own. profile points into store, so store has to live until the call is done.
fs::path profile_game_dir(Profiles& profiles, const std::string& profile_id) {
    const ProfileStore store = profiles.load_profile_store();
    const Profile* profile = store.find(profile_id);
    return profiles.resolve_profile_game_dir(profile_id,
                                             profile != nullptr ? profile->gameDir : std::nullopt);
}

// 0 stands for an empty file as well as for a size that can't be read; a file that vanishes during
// the listing thus doesn't end it.
std::uint64_t size_or_0(const fs::path& file) {
    std::error_code unknown;
    const std::uint64_t size = fs::file_size(file, unknown);
    return unknown ? 0 : size;
}

// Uses nothing but the name and size: "sodium.jar.disabled" is not enabled and is displayed as
// "sodium". A name without a dot is displayed whole.
ProfileContentItem item_for(const ContentType& type, const std::string& filename, std::uint64_t size) {
    ProfileContentItem item;
    item.filename = filename;
    item.enabled = !to_lower_ascii(filename).ends_with(disabled_ending);
    item.size = size;
    const std::string_view name = without_disabled(filename);
    item.displayName = name.substr(0, name.rfind('.'));
    item.contentType = type.name;
    item.folder = type.folder;
    return item;
}

} // namespace

// Replaces the display name made from the file name, so call it before sort_content, which orders
// by that name.
void ProfileContentItem::describe_by(const ContentIndexEntry& entry) {
    displayName = entry.title;
    source = entry.source;
    projectId = entry.projectId;
    title = entry.title;
    summary = entry.summary;
    iconUrl = entry.iconUrl;
}

// Required items come first because false sorts before true, then the names without regard to
// case: a required "Zoom" stands before an optional "apple". Items with equal keys keep their
// order, as a multimap inserts equals at the end of their range.
void sort_content(std::vector<ProfileContentItem>& items) {
    std::multimap<std::pair<bool, std::string>, ProfileContentItem> in_order;
    for (ProfileContentItem& item : items) {
        // Must be made before the item is moved away in the next statement.
        std::pair place(!item.required, to_lower(item.displayName));
        in_order.emplace(std::move(place), std::move(item));
    }
    items.clear();
    for (auto& [place, item] : in_order) items.push_back(std::move(item));
}

// The index is given the member game_dir, because the parameter has been moved from by then.
// Members are initialized in the order of their declaration, so game_dir has to be declared before
// index.
InstalledContent::InstalledContent(Foundation& base, const std::string& profile_id, fs::path its_game_dir)
    : own_folder(own_folder_of(base, profile_id)), game_dir(std::move(its_game_dir)),
      index(game_dir, base.clock, base.log) {}

InstalledContent::InstalledContent(Foundation& base, Profiles& profiles, const std::string& profile_id)
    : InstalledContent(base, profile_id, profile_game_dir(profiles, profile_id)) {}

// An empty filename lists everything, another one only the files of exactly that name, which may
// lie in several types' folders.
std::vector<ProfileContentItem> InstalledContent::list_installed_content(std::string_view filename) const {
    const std::set<std::string> required = load_required_mod_files();
    const ownership::IndexEntries entries = index.load_content_index();
    std::vector<ProfileContentItem> items;
    for (const ContentType& type : content_types) {
        const fs::path folder = game_dir / type.folder;
        if (!is_folder(folder)) continue;
        for (const std::string& name : list_files(folder)) {
            if (!is_valid_utf8(name) || !is_listed_as(type, name) || (!filename.empty() && name != filename))
                continue;
            ProfileContentItem item = item_for(type, name, size_or_0(folder / name));
            // The list holds bare file names, so the type is checked too: a resource pack of the
            // same name isn't marked.
            item.required = type.name == "mod" && required.contains(name);
            // An entry of size 0 fits any file. One of size 1000 doesn't describe a file of 1200
            // bytes, which then keeps the name made from its file name.
            const auto entry = entries.find(ownership::index_key(item.folder, item.filename));
            // The player may have given the name to another file.
            if (entry != entries.end() && (entry->second.size == 0 || entry->second.size == item.size))
                item.describe_by(entry->second);
            items.push_back(std::move(item));
        }
    }
    sort_content(items);
    return items;
}

// When the list can't be had, the set is empty and no file counts as mandatory.
std::set<std::string> InstalledContent::load_required_mod_files() const {
    const auto names = read_json_if_whole<std::vector<std::string>>(required_mods_path());
    return names ? std::set(names->begin(), names->end()) : std::set<std::string>();
}

/// A file of the type's folder that the user may change.
fs::path InstalledContent::existing_file(const std::string& filename, const std::string& type,
                                         const char* when_mandatory) const {
    // By the last part of its name: "./a.jar" is "a.jar", too.
    if (load_required_mod_files().contains(fs::path(filename).filename())) throw Error(when_mandatory);
    const fs::path folder = game_dir / content_type(type).folder, file = folder / filename;
    if (filename.find('\0') != filename.npos || !path_exists(file, Links::followed))
        throw Error("Inhalt nicht gefunden: " + filename);
    // Neither what a link leads to nor the link itself may lie elsewhere.
    const fs::path inside = resolve_links(folder);
    // The parent is checked besides the target because a link elsewhere could point back into the
    // folder. An absolute filename ends here as well: operator/ lets it replace the folder.
    if (!lies_in(resolve_links(file), inside) || !lies_in(resolve_links(file.parent_path()), inside))
        throw Error("Ungültiger Dateipfad");
    // The path is returned with its links unresolved, so that a rename or unlink acts on the link
    // and not on its target.
    return file;
}

// "a.jar" becomes "a.jar.disabled" and the other way round. The item returned is made from the new
// name and the size alone, without the index's title or the required mark.
ProfileContentItem InstalledContent::toggle_content_file(const std::string& filename,
                                                         const std::string& type) const {
    const StoreLock lock(game_dir);
    const fs::path file =
        existing_file(filename, type, "Torvane-Pflicht-Mods können nicht deaktiviert werden.");
    const ContentType& kind = content_type(type);
    const std::string on(kind.extension), off = on + std::string(disabled_ending);
    if (!filename.ends_with(on) && !filename.ends_with(off))
        throw Error("Ungültige Inhaltsdatei: muss " + on + " oder " + off + " sein");

    const std::string new_name = filename.ends_with(off) ? std::string(without_disabled(filename))
                                                         : filename + std::string(disabled_ending);
    const fs::path renamed = game_dir / kind.folder / new_name;
    // rename would silently replace a file of that name. Links aren't followed, so that even one
    // that leads nowhere counts as taken.
    if (path_exists(renamed, Links::not_followed))
        throw Error("Eine Datei mit diesem Namen existiert bereits: " + new_name);
    if (rename(file.c_str(), renamed.c_str()) != 0) throw SystemError(errno);
    return item_for(kind, new_name, size_or_0(renamed));
}

// Removes the file only; its entry in the content index isn't touched here.
void InstalledContent::delete_content_file(const std::string& filename, const std::string& type) const {
    const StoreLock lock(game_dir);
    const fs::path file = existing_file(filename, type, "Torvane-Pflicht-Mods können nicht gelöscht werden.");
    if (unlink(file.c_str()) != 0) throw SystemError(errno);
}

} // namespace content
