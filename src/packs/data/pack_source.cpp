/*
 * Brings files from a profile, a chosen folder or a single path into a pack. A choice is first
 * turned into a game directory, which can be scanned for candidates or from which given paths are
 * added. Paths that belong to a catalogue project go into the prepared pack as that project, the
 * others pass through an Addition. It notes the files' states when made, checks each file in
 * take() and copies them in store(), in that order. The manifest is saved last, so that it names
 * no file that the pack doesn't hold yet.
 */
#include "packs/data/pack_source.h"

#include "content/curseforge_records.h"
#include "content/installed_content.h"
#include "content/room.h"
#include "core/files/folders.h"
#include "core/text/text.h"
#include "packs/data/capped_file.h"
#include "packs/data/data_paths.h"
#include "packs/data/data_validation.h"
#include "packs/store/pack_store.h"
#include "packs/work_ahead.h"
#include "profiles/file_tree.h"
#include "profiles/running_games.h"
#include "profiles/token_files.h"
#include "profiles/worlds.h"

namespace fs = std::filesystem;

namespace packs {
namespace {

// Looks like a profile's id but is in no profile store, so it has to be compared before an id is
// looked up there.
constexpr std::string_view launcher_outfits = "@launcher-outfits";

// The profile wins over a directory. For a directory, a version or loader that isn't given becomes
// an empty string, and the callers tell by the empty version that the files come from no profile.
PackSource source_of(const Context& context, const SourceChoice& choice) {
    if (choice.profile_id) return resolve_pack_source(context, *choice.profile_id);
    if (!choice.directory) throw Error("Quellordner fehlt");
    context.base.folders.ensure_path_not_linked(*choice.directory);
    return {*choice.directory, choice.game_version.value_or(""), choice.loader.value_or("")};
}

/// By path: the entries that stand for the files which a profile has from a catalogue.
std::map<std::string, PackMod> catalogue_projects(const Context& context, const SourceChoice& choice) {
    std::map<std::string, PackMod> projects;
    if (!choice.profile_id || *choice.profile_id == launcher_outfits) return projects;
    const content::InstalledContent installed(context.base, context.profiles, *choice.profile_id);
    for (const content::ProfileContentItem& item : installed.list_installed_content()) {
        // What has no valid reference to a project is left out of the map, so its file is later
        // stored in the pack like any other.
        if (!item.source || !item.projectId || !is_valid_content_ref(*item.source, *item.projectId)) continue;
        // The key has to be spelled like the paths of the file tree, folder and name with a slash
        // between them, or the lookups by path find nothing. Of two items with one path the first
        // stays.
        projects.emplace(
            item.folder + "/" + item.filename,
            PackMod::of_project(*item.source, *item.projectId, item.displayName, item.contentType));
    }
    return projects;
}

/// A resource pack or shader pack that the player has edited isn't its project's any more: the platform
/// doesn't know it. Without an answer it counts as unchanged.
void leave_out_edited(const Context& context, const fs::path& game_dir, const std::vector<std::string>& paths,
                      std::map<std::string, PackMod>& projects, const std::stop_token& stop) {
    std::map<std::string, std::string> on_modrinth; // SHA-512 by path
    std::map<std::string, std::uint32_t> on_curseforge;
    content::Fingerprints fingerprints;
    for (const std::string& path : paths) {
        const auto project = projects.find(path);
        // Mods keep their project without a look at their contents; only the other content types
        // are compared.
        if (project == projects.end() || project->second.contentType == "mod") continue;
        const std::string& source = project->second.source;
        // A file that can't be read gets no digest. It is then not asked about and keeps its
        // project.
        pass_over_errors([&] {
            if (source == "modrinth")
                on_modrinth[path] = context.base.digests.of(game_dir / path, {.sha512 = true}, stop).sha512;
            if (source == "curseforge")
                on_curseforge[path] = fingerprints.curseforge_fingerprint(game_dir / path, stop);
        });
    }
    // Erases the paths whose digest the platform doesn't know. With digests a and b and an answer
    // that has only a, the path of b leaves the map, and add_pack_data stores that file itself.
    // The answer is complete before the first path is erased, so a failed request leaves the map
    // as it was.
    const auto ask = [&](const char* platform, const auto& digests, const auto& find_known) {
        if (digests.empty()) return;
        context.content.lookup.short_patience().ask(platform, stop, [&](std::stop_token inner) {
            const auto known = find_known(inner);
            for (const auto& [path, digest] : digests) {
                if (!known.contains(digest)) projects.erase(path);
            }
        });
    };
    ask("modrinth", on_modrinth, [&](std::stop_token inner) {
        std::vector<std::string> sha512s;
        for (const auto& [path, sha512] : on_modrinth) sha512s.push_back(sha512);
        return context.content.modrinth.find_versions_of_files(sha512s, inner);
    });
    ask("curseforge", on_curseforge, [&](std::stop_token inner) {
        std::vector<std::uint32_t> numbers;
        for (const auto& [path, number] : on_curseforge) numbers.push_back(number);
        std::set<std::uint64_t> known;
        // The answer is a list of files, while ask() needs something that it can search by
        // fingerprint.
        for (const auto& file : context.content.curseforge.find_files_by_fingerprint(numbers, inner))
            known.insert(file.fileFingerprint);
        return known;
    });
}

std::vector<ProfileTreeEntry> outfits_file_in(const fs::path& game_dir) {
    const fs::path file = game_dir / shared_outfits_path;
    std::error_code missing;
    // This test follows links, so a link to a regular file gets past it and is refused by the next
    // one. A missing file is no error but gives an empty list.
    if (!fs::is_regular_file(file, missing)) return {};
    if (fs::is_symlink(file, missing)) throw Error("Quelle ist keine reguläre Datei");
    return {{std::string(shared_outfits_path), false, file_state(file).size, true, {}}};
}

/// Files that enter a pack together, as they all were at one time. All are tested before the first is stored.
class Addition {
public:
    /// Made before anybody reads one of them.
    Addition(const Context& context, const PackFolder& folder, const std::vector<fs::path>& files)
        : context_(context), folder_(folder), tokens_(context.profiles) {
        // A state that can't be read doesn't end the construction. The file then has no entry
        // here, and store() compares it with an empty FileState.
        for (const fs::path& file : files) pass_over_errors([&] { before_[file] = file_state(file); });
    }

    /// Completes the entry of a file, but for the hash of one that needn't be looked into. The folder may be
    /// a link, but nothing on the path in it.
    DataEntry take(const fs::path& folder, const fs::path& path, DataEntry entry) {
        const fs::path file = folder / path;
        // The path is rewritten first, because the category, the choice of the stored form and the
        // key in sources_ all have to follow the path that the pack will use.
        entry.path = underscore_hud_config_path(entry.path);
        entry.category = classify_pack_data_path(entry.path);
        // Links and token files are refused before anything of the file is read for its size.
        context_.base.folders.ensure_path_not_linked(file, folder);
        tokens_.refuse_to_pack(file);
        entry.size = check_file_capped(file, largest_file);
        // Only holds the place: store() overwrites it with the SHA-256 of what it has stored. An
        // entry mustn't be saved before that.
        entry.hash = std::string(64, '0');
        // Such a file may be stored in another form than it has on disk, so the size has to be
        // that of the stored form.
        if (needs_content_validation(entry.path, entry.size))
            entry.size = stored_form(file, entry.path).size();
        sources_[entry.path] = file;
        return entry;
    }

    /// Stores the files of those entries that are still in the manifest, and notes what was stored. All of
    /// them or none.
    void store(DataManifest& manifest, const std::stop_token& stop) {
        validate_data_manifest(manifest);
        ensure_worlds_not_played(); // rather than after all is read
        // All is copied into a store in a folder of its own first. If a copy fails, a file has
        // changed or a world is being played, the pack's own store hasn't been touched yet.
        const FolderInMaking making(context_.store.prepared_packs_dir());
        const ContentStore incoming = folder_.files.another(making.path());
        std::vector<DataEntry*> added;
        for (DataEntry& entry : manifest.entries) {
            // sources_ may also name files whose entries the caller has since dropped from the
            // manifest; those aren't copied. The pointers lead into manifest.entries, which
            // mustn't grow or shrink until the end of this method.
            if (sources_.contains(entry.path)) added.push_back(&entry);
        }
        // Each task writes only to its own entry and merely reads sources_, so the tasks need no
        // lock.
        run_parallel(added.size(), files_at_once, stop, [&](std::size_t index, std::stop_token inner) {
            DataEntry& entry = *added[index];
            const fs::path& file = sources_.at(entry.path);
            const Digests stored = needs_content_validation(entry.path, entry.size)
                                       ? incoming.add_bytes(stored_form(file, entry.path), inner)
                                       : incoming.add_file(file, inner);
            entry.size = stored.size;
            entry.hash = stored.sha256;
        });
        ensure_worlds_not_played();
        // Comes after the last copy, so that it covers the whole time since the constructor ran.
        // One changed file ends the whole addition.
        for (const auto& [path, file] : sources_) ensure_unchanged(file, before_[file], path);

        create_folders(folder_.files.folder());
        std::vector<std::string> hashes;
        for (const DataEntry* entry : added) {
            hashes.push_back(entry->hash);
            // From here on the pack's store changes. The files go by their hashes, so entries must
            // have theirs from the tasks above.
            folder_.files.take_over(incoming.path_of(entry->hash),
                                    {.size = entry->size, .sha256 = entry->hash});
        }
        // Done before this method returns, as the callers save the manifest right afterwards.
        folder_.files.flush(hashes, stop);
    }

private:
    /// Wherever they lie: another launcher's or a server's count, too.
    void ensure_worlds_not_played() const {
        // Walks from each file up to the root and stops at a folder that an earlier walk has seen,
        // since all above it was tested then. After saves/A/region/r.mca, the file
        // saves/A/level.dat ends at once at saves/A. At the root parent_path() gives the root
        // again, which ends the first walk.
        std::set<fs::path> folders;
        for (const auto& [path, file] : sources_) {
            for (fs::path folder = file.parent_path(); folders.insert(folder).second;
                 folder = folder.parent_path())
                ensure_world_not_played(folder);
        }
    }

    // take() calls this for the size and store() again for the bytes, so the contents needn't be
    // kept in memory between them.
    static std::string stored_form(const fs::path& file, const std::string& path) {
        return stored_form_of(path, read_file_capped(file, largest_file));
    }

    // Both are held by reference and have to outlive the Addition.
    const Context& context_;
    const PackFolder& folder_;
    const TokenFiles tokens_;
    std::map<fs::path, FileState> before_;
    std::map<std::string, fs::path> sources_; // by the entries' paths
};

// Leaves size, category and hash open; scan_pack_source fills the first two, and take() and
// store() fill all three.
DataEntry entry_from(const PackSource& source, const std::string& path, const std::string& origin) {
    DataEntry entry;
    entry.path = path;
    entry.gameVersion = source.game_version;
    entry.loader = source.loader;
    entry.origin = origin;
    return entry;
}

/// A world that is taken again takes the earlier one's place in the pack, as regions of two don't fit
/// together. Files that it has, too, stay: they may have been taken one after another. To a pack, names that
/// differ only in their letters' case are one.
void forget_earlier_worlds(DataManifest& manifest, const fs::path& game_dir,
                           const std::vector<std::string>& taken) {
    for (const std::string& path : taken) {
        const std::string world = world_of(path);
        // Only level.dat makes it a world that is taken again; adding a single region file drops
        // nothing. The comparison needs world_of to give the folder with its slash at the end.
        if (world.empty() || path != world + "level.dat") continue;
        // If saves/Welt/ is taken, entries under saves/welt/ all go. Those under saves/Welt/ go
        // only if the game directory no longer has their file.
        std::erase_if(manifest.entries, [&](const DataEntry& entry) {
            const std::string other = world_of(entry.path);
            return equal_ignoring_ascii_case(other, world) &&
                   (other != world || !path_exists(game_dir / entry.path, Links::not_followed));
        });
    }
}

} // namespace

// The main game directory is answered before the profiles are loaded, with an empty version and no
// test for a running game. For a profile the game must be neither running nor starting, as it
// could write to the files while they are read.
PackSource resolve_pack_source(const Context& context, const std::string& profile_id) {
    if (profile_id == launcher_outfits) return {context.settings.resolve_game_dir(), "", ""};
    const ProfileStore profiles = context.profiles.load_profile_store();
    const Profile* profile = profiles.find(profile_id);
    if (!profile) throw Error("Profil fehlt");
    if (context.games.is_running_or_starting(profile_id)) throw Error("Profil zuerst beenden");
    return {context.profiles.resolve_profile_game_dir(*profile), profile->version,
            std::string(loader_name(profile->loader))};
}

std::vector<DataEntry> scan_pack_source(const Context& context, const SourceChoice& choice) {
    const PackSource source = source_of(context, choice);
    const std::map<std::string, PackMod> projects = catalogue_projects(context, choice);
    // Without a profile the comparison is false, so a chosen directory is read as a whole tree.
    const std::vector<ProfileTreeEntry> tree = choice.profile_id == launcher_outfits
                                                   ? outfits_file_in(source.game_dir)
                                                   : build_profile_tree_root(source.game_dir);
    const std::string origin = source.game_version.empty() ? "Eigener Spielordner" : "Profil";
    std::vector<DataEntry> candidates;
    for (const ProfileTreeEntry& file : tree) {
        if (file.directory || !file.selectable || ownership::is_a_record(file.path)) continue;
        // The path stays as the source has it, because add_pack_data looks paths up in the source
        // folder; take() does the rewriting.
        DataEntry& entry = candidates.emplace_back(
            entry_from(source, file.path, projects.contains(file.path) ? "Katalogprojekt" : origin));
        entry.category = classify_pack_data_path(file.path);
        entry.size = file.size;
    }
    return candidates;
}

DataManifest add_pack_data(const Context& context, const std::string& pack_id, const SourceChoice& choice,
                           const std::vector<std::string>& paths, std::stop_token stop) {
    const PackFolder folder = context.store.open(pack_id, stop).folder;
    DataManifest manifest = folder.load_data_manifest();
    PreparedPack pack = folder.load_prepared_pack();
    const PackSource source = source_of(context, choice);
    if (paths.size() > most_data_entries) throw Error("Zu viele Dateien");
    std::vector<fs::path> files;
    for (const std::string& path : paths) files.push_back(source.game_dir / path);
    // Has to be made before leave_out_edited computes digests. A file that is edited between its
    // digest and its copy is then noticed in store().
    Addition addition(context, folder, files);
    std::map<std::string, PackMod> projects = catalogue_projects(context, choice);
    leave_out_edited(context, source.game_dir, paths, projects, stop);

    const std::string origin = source.game_version.empty()
                                   ? "Eigene Dateien"
                                   : "Minecraft " + source.game_version + " / " + source.loader;
    std::vector<DataEntry> added;
    for (const std::string& path : paths) {
        if (stop.stop_requested()) throw Stopped();
        check_pack_data_path(path);
        if (ownership::is_a_record(path)) continue;
        if (const auto project = projects.find(path); project != projects.end()) {
            pack.add(project->second);
            // The project will bring this file, so an entry from an earlier addition would place
            // it a second time.
            manifest.remove(path);
        } else {
            added.push_back(addition.take(source.game_dir, path, entry_from(source, path, origin)));
        }
    }
    manifest.add(std::move(added));
    forget_earlier_worlds(manifest, source.game_dir, paths);
    // Fills in the hashes and final sizes in the manifest, so it has to come before the manifest
    // is saved.
    addition.store(manifest, stop);
    // The pack is opened again after the copying, and this time the whole OpenPack is kept until
    // both files are saved, not just its folder.
    const OpenPack open = context.store.open(pack_id, stop);
    open.folder.save_prepared_pack(pack);
    open.folder.save_data_manifest(manifest);
    return manifest;
}

DataManifest add_pack_file(const Context& context, const std::string& pack_id, const fs::path& file,
                           const std::string& target, const std::string& game_version,
                           const std::string& loader, std::stop_token stop) {
    const PackFolder folder = context.store.open(pack_id, stop).folder;
    Addition addition(context, folder, {file});
    // Split at the file's name, so that the folder above may be a link but the file itself may
    // not.
    const DataEntry entry = addition.take(file.parent_path(), file.filename(),
                                          entry_from({{}, game_version, loader}, target, "Eigene Datei"));
    DataManifest manifest = folder.load_data_manifest();
    manifest.add({entry});
    addition.store(manifest, stop);
    context.store.open(pack_id, stop).folder.save_data_manifest(manifest);
    return manifest;
}

} // namespace packs
