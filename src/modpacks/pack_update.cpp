/*
 * Compares a profile's modpack with what its source offers, searches for that source again, and
 * brings the profile to the newest version. A directory with the maker's own record is handled by
 * that record first; otherwise the external record names platform, project and version. An update
 * takes the profile's turn, downloads the newest archive and hands it to Update, which lists the
 * files, fetches those that have to come, and plans arrivals and departures against the paths that
 * the old version managed. The new record is written in the same change as the files.
 */
#include "modpacks/pack_update.h"

#include "content/room.h"
#include "core/text/text.h"
#include "modpacks/maker_packs.h"
#include "modpacks/managed_files.h"
#include "modpacks/mod_archives.h"
#include "modpacks/modpack_source.h"
#include "modpacks/pack_placement.h"
#include "modpacks/pack_releases.h"
#include "modpacks/pack_search.h"
#include "modpacks/pack_state.h"
#include "profiles/whole_copies.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace modpacks {
namespace {

// Checks the platform's name too, so that callers may dereference platform_named for the result
// without a test.
ExternalPackState source_to_update(const Context& context, const fs::path& game_dir) {
    std::optional<ExternalPackState> source = load_external_pack_state(context.base, game_dir);
    if (!source) throw Error("Dieses Profil besitzt keine aktualisierbare Modpack-Herkunft");
    if (!platform_named(source->source)) throw Error("Unbekannte Modpack-Quelle");
    return std::move(*source);
}

// The known paths are collected before anything is appended: {a, b} with {b, c} becomes {a, b, c}.
// A path that stands twice in "more" and is new is appended twice. Both arguments must be
// different vectors, since appending can move the elements being read.
void add_missing(std::vector<std::string>& paths, const std::vector<std::string>& more) {
    const std::set<std::string> known(paths.begin(), paths.end());
    std::copy_if(more.begin(), more.end(), std::back_inserter(paths),
                 [&](const std::string& path) { return !known.contains(path); });
}

/// One update, from the moment at which the new version's archive is there. It happens whole or not at all.
class Update {
public:
    // source_ is declared before managed_, so managedPaths is there when managed_ is built from
    // it. Context, turn, game and pack are held by reference and must outlive the update.
    Update(const Context& context, const Profiles::AtWork& work, ownership::GameFiles& game,
           ExternalPackState installed, const PlatformPack& pack)
        : context_(context), work_(work), game_(game), source_(std::move(installed)), pack_(pack),
          from_modrinth_(pack.platform == Platform::modrinth), managed_(work.game_dir, source_.managedPaths),
          progress_(context.base.events, install_event, work.profile.id) {}

    // The order matters. What makes the pack unusable is found before anything is fetched, the
    // list of what belongs together is told before the first fate is asked, and the record changes
    // its version when all files are there.
    ModpackInstallResult run(const PackRelease& release, std::stop_token stop) {
        const std::vector<ListedFile> files = list_files(stop);
        std::vector<Override> overrides = list_overrides();
        remove_empty_worlds(files, overrides);
        // What would land on a file of the user's is taken out before the placement gets the
        // overrides, and keeps_the_users notes it for the count of kept files.
        std::erase_if(overrides, [&](const Override& each) { return keeps_the_users(*each.target); });
        PackPlacement placement(context_, pack_.archive, std::move(overrides), work_.game_dir);
        game_.belong_together(placement.targets_with(files), ownership::Listed::as_it_is);
        // Stands before fetch, so that a required file which the player has to get by hand ends
        // the update before the others are downloaded.
        find_addresses(files, stop);
        progress_.total = files.size();
        fetch(placement, files, stop);

        // Up to here source_ names the installed version. The stored record changes in
        // replace_files, so an error before that leaves the old version recorded.
        source_.projectId = release.project_id;
        source_.versionId = release.id;
        source_.versionDate = release.date;
        std::vector<ownership::Arrival> files_to_come = arrivals(placement);
        context_.content.lookup.find_origins(files_to_come, stop);
        replace_files(std::move(files_to_come), stop);
        progress_.done();
        // written_ and kept_ get their final values in replace_files, so the result can't be put
        // together earlier.
        return {work_.profile.id, work_.profile.name, 0, written_, static_cast<std::uint32_t>(kept_.size()),
                failures_};
    }

private:
    /// An optional file that CurseForge withholds is no reason to stay with the old version.
    bool may_fail(const ListedFile& file) const { return file.optional && !from_modrinth_; }

    // A fault ends the update unless may_fail allows it; then its text goes into the failures and
    // the file out of the list. The files returned therefore have no fault, which find_addresses
    // relies on when it dereferences on_curseforge.
    std::vector<ListedFile> list_files(std::stop_token stop) {
        std::vector<ListedFile> files;
        for (ListedFile& file : pack_.list_files(context_.content.curseforge, stop)) {
            if (file.fault && !may_fail(file)) throw Error(file.fault->of_update);
            if (file.fault)
                failures_.push_back(file.fault->of_update);
            else
                files.push_back(std::move(file));
        }
        find_origins_on_modrinth(context_.content.lookup, files, stop);
        return files;
    }

    // One override without a target stops the whole update. After this the targets are
    // dereferenced without another test.
    std::vector<Override> list_overrides() const {
        std::vector<Override> overrides = pack_.overrides();
        for (const Override& each : overrides) {
            if (!each.target) throw Error("Ungültiger Modpack-Dateipfad");
        }
        return overrides;
    }

    // Looks at the worlds that the new version brings files for, whether listed or as overrides.
    // It runs before the first question to may_write, which then finds the directory without the
    // empty worlds.
    void remove_empty_worlds(const std::vector<ListedFile>& files,
                             const std::vector<Override>& overrides) const {
        std::set<std::string> worlds;
        for (const ListedFile& file : files) worlds.insert(ownership::world_of(file.target));
        for (const Override& each : overrides) worlds.insert(ownership::world_of(*each.target));
        worlds.erase(""); // of what lies in none
        for (const std::string& world : worlds) managed_.remove_empty_world(world);
    }

    /// Whether a file of the user's lies there, which stays. From one thread.
    bool keeps_the_users(const std::string& path) {
        if (managed_.may_write(path)) return false;
        kept_.insert(path);
        return true;
    }

    // Runs on several threads at once, so it asks may_write itself and not keeps_the_users, which
    // would change kept_. The files that stay are noted later, in arrivals.
    bool has_to_come(const ListedFile& file, const std::stop_token& stop) const {
        if (!managed_.may_write(file.target)) return false;
        // Without a digest, only its content tells whether the file is there.
        return !is_known_digest(file.digest) ||
               game_.fate_of(the_modpack, file.wanted(), stop) == ownership::Fate::comes;
    }

    /// Throws for a required file that has to come and that the player has to fetch by hand.
    void find_addresses(const std::vector<ListedFile>& files, std::stop_token stop) {
        if (from_modrinth_) return; // its index has them all
        std::vector<std::string> targets;
        for (const ListedFile& file : files) targets.push_back(file.target);
        const auto find_address = [&](std::size_t index, std::stop_token inner) {
            const ListedFile& file = files[index];
            // Past the return above the pack is from CurseForge, so may_fail means that the file
            // is optional; its failure is dealt with in fetch. An address of blanks counts as
            // none.
            if (may_fail(file) || !trim(file.on_curseforge->downloadUrl.value_or("")).empty()) return;
            // A file that is there already, or that the user keeps, needs no address, so nobody is
            // asked to download it by hand.
            if (!has_to_come(file, inner)) return;
            const content::CurseForgeFiles& curseforge = context_.content.curseforge_files;
            try {
                curseforge.ensure_obtainable(*file.on_curseforge, inner);
            } catch (const content::NoDownloadUrl&) {
                // The error's text is a marker that carries what the player needs for the manual
                // download. Other errors pass through unchanged.
                throw Error(content::curseforge_manual_download_marker(
                    curseforge.build_curseforge_manual_download(*file.on_curseforge, inner)));
            }
        };
        place_side_by_side(targets, context_.content.access.download_concurrency_limit(16), stop,
                           find_address);
    }

    void fetch(PackPlacement& placement, const std::vector<ListedFile>& files, std::stop_token stop) {
        // Both lists get their full size before the threads start. Each thread then writes to its
        // own index, and no element moves meanwhile.
        std::vector<std::string> errors(files.size());
        listed_.resize(files.size());
        const auto fetch_file = [&](std::size_t index, std::stop_token inner) {
            const ListedFile& file = files[index];
            // Entered without content first. A file that needn't come remains part of the new
            // version this way, and replace_files keeps it among the managed paths instead of
            // dropping it.
            listed_[index] = {file.wanted(), {}};
            if (!has_to_come(file, inner)) return;
            try {
                listed_[index] = placement.fetch_file(index, file, inner);
            } catch (const Error& error) {
                // For a required file the error ends the update. For one that may fail, the text
                // waits in its slot until the callback below collects it.
                if (!may_fail(file)) throw;
                errors[index] = error.what();
            }
        };
        // The last callback changes failures_, missing_ and the progress without a lock, so it has
        // to be run by one thread at a time.
        placement.for_each_file(files, stop, fetch_file, [&](std::size_t index) {
            if (!errors[index].empty()) {
                failures_.push_back(errors[index]);
                missing_.insert(ownership::name_of(files[index].target));
            }
            // A CurseForge file is counted under its first folder: "mods/a.jar" under "mods".
            progress_.count(from_modrinth_ ? "files" : split(files[index].target, '/').front(),
                            files[index].name);
        });
    }

    /// One for each path. An override wins over a listed file, and of equals the later one.
    std::vector<ownership::Arrival> arrivals(const PackPlacement& placement) {
        // Keyed by name_of, so that two spellings which it makes equal share one entry. Listed
        // files go in first and overrides after them, each replacing what is there: if both bring
        // "config/a.toml", the override's content stays. Files that failed are left out, since
        // they would arrive without content. The contents of listed_ are moved away, so this can
        // run once per update.
        std::map<std::string, ownership::Arrival> by_name;
        for (ownership::Arrival& file : listed_) {
            const std::string name = ownership::name_of(file.path);
            if (!missing_.contains(name) && !keeps_the_users(file.path))
                by_name.insert_or_assign(name, std::move(file));
        }
        for (std::size_t index = 0; index < placement.overrides().size(); ++index) {
            ownership::Arrival file = placement.unpacked_override(index);
            if (!keeps_the_users(file.path))
                by_name.insert_or_assign(ownership::name_of(file.path), std::move(file));
        }
        std::vector<ownership::Arrival> all;
        for (auto& [name, arrival] : by_name) all.push_back(std::move(arrival));
        return all;
    }

    // Collects the names that must not be dropped: those that failed, those that arrive and those
    // that the user keeps. What managed_ reports beyond them was in the old version alone. The
    // departures are then planned together with the arrivals, and the record is added to that
    // change.
    void replace_files(std::vector<ownership::Arrival> arrivals, std::stop_token stop) {
        std::set<std::string> names = missing_; // of an optional file that couldn't be had the old one stays
        for (const ownership::Arrival& arrival : arrivals) names.insert(ownership::name_of(arrival.path));
        names.insert(kept_.begin(), kept_.end());
        std::vector<ownership::Departure> in_the_way, dropped;
        for (const std::string& path : managed_.dropped(names)) {
            // Finds out whether a dropped file's path is a folder of the new version. For
            // "config/foo" it looks up "config/foo/" and may meet "config/foo/bar.toml". The slash
            // is needed in the search: without it "config/foo.txt" would be met first, as '.'
            // sorts before '/'.
            const auto below = names.lower_bound(path + "/");
            const bool becomes_a_folder = below != names.end() && below->starts_with(path + "/");
            (becomes_a_folder ? in_the_way : dropped).push_back({path, {}});
        }
        if (!in_the_way.empty()) {
            // Carried out on its own, before the main change is planned, because a folder can't be
            // made where a file still lies.
            ownership::Change room = game_.plan(the_modpack, {}, in_the_way, stop);
            ownership::carry_out({&room}, stop);
        }

        // A copy, as the plan takes the arrivals over while the loop below still needs path and
        // content. The fates stand in the order of these arrivals.
        const std::vector<ownership::Arrival> wanted = arrivals;
        ownership::Change change = game_.plan(the_modpack, std::move(arrivals), dropped, stop);
        std::set<std::string> managed;
        // The old file of an optional one that failed stays managed under its recorded spelling,
        // so a later update can still replace or drop it.
        for (const std::string& path : missing_) {
            if (const std::string* recorded = managed_.recorded(path)) managed.insert(*recorded);
        }
        for (std::size_t index = 0; index < wanted.size(); ++index) {
            const std::string& path = wanted[index].path;
            const ownership::Fate fate = change.fates[index];
            const bool is_taken = fate == ownership::Fate::place_taken;
            // What the player has updated goes with the pack's own version, when a later release drops that.
            const bool is_named = game_.becomes_theirs(the_modpack, path, fate) ||
                                  (is_taken && managed_.recorded(path) != nullptr);
            if (is_named) managed.insert(path); // as the pack names it, whatever the player makes of it
            // Counted as kept and not as written. With its place taken, a path can still have been
            // put among the managed ones above.
            if (is_taken || !is_named) {
                kept_.insert(path);
                continue;
            }
            // Fetch left this file without content because it was in place then. If it has to come
            // now, it was changed in between, and there is nothing to write. The main change
            // hasn't been carried out at this point.
            if (fate == ownership::Fate::comes &&
                std::holds_alternative<FileChange::Removal>(wanted[index].content))
                throw Error(path + " wurde inzwischen geändert. Bitte erneut versuchen.");
            // Counts the pack's files that are in effect, including those that were in place and
            // needed no writing.
            ++written_;
        }
        // managed_ was built from the old paths and has been asked for the last time above, so
        // they can be replaced now.
        source_.managedPaths = {managed.begin(), managed.end()};
        // The record travels in the same change as the files, so that its version and paths match
        // what lies in the directory.
        change.files.push_back({pack_source_store(context_.base, work_.game_dir).file(),
                                FileChange::Bytes{json::write_pretty_json(source_)}});
        ownership::carry_out({&change}, stop);
    }

    const Context& context_;
    const Profiles::AtWork& work_;
    ownership::GameFiles& game_;
    ExternalPackState source_;
    const PlatformPack& pack_;
    const bool from_modrinth_;
    // The old version's paths, against which the new files are judged.
    const ManagedFiles managed_;
    Progress progress_;
    std::vector<ownership::Arrival> listed_; // without content where nothing has to come
    std::set<std::string> missing_, kept_;   // optional files that couldn't be had; the user's
    std::uint32_t written_ = 0;
    std::vector<std::string> failures_;
};

} // namespace

std::optional<ModpackUpdateStatus> check_modpack_update(const Context& context, const std::string& profile_id,
                                                        std::stop_token stop) {
    // The maker's record is looked at first. Where it exists, an external record isn't consulted.
    if (const std::optional<TorvanePackState> state =
            load_torvane_pack_state(context.game_dir_of(profile_id))) {
        const auto detail = context.content.catalog.fetch_torvane_modpack_detail(state->packId, stop);
        return {{profile_id, "torvane", detail.modpack.name, state->packVersion, detail.modpack.version,
                 pack_has_changed(*state, detail)}};
    }

    const auto [profile, game_dir] = context.profiles.find_profile_with_game_dir(profile_id);
    std::optional<ExternalPackState> source = load_external_pack_state(context.base, game_dir);
    if (!source) {
        const std::optional<ExternalPackState> found = find_imported_pack_source(context, profile, stop);
        if (!found) return std::nullopt;
        // An import that has ended meanwhile knows better.
        source = pack_source_store(context.base, game_dir).change([&](ExternalPackState& stored) {
            if (stored.source.empty()) stored = *found;
        });
    }
    // An unknown source gives no status here, whereas source_to_update throws for it.
    const std::optional<Platform> platform = platform_named(source->source);
    if (!platform) return std::nullopt;
    const std::string& installed = source->versionId;
    const auto releases =
        fetch_pack_updates(context, *platform, *source, content::GameFilter::of(profile), stop);
    // The first release counts as the newest. Its label is what gets shown, but its id decides
    // whether there is an update. With no suitable release the installed version stands for the
    // newest too, and no update is reported.
    return {{profile_id, source->source, source->packName, installed,
             releases.empty() ? installed : releases.front().label,
             !releases.empty() && releases.front().id != installed}};
}

// For the maker's packs the search is skipped. For others the search runs without the turn, which
// is then taken for storing alone and released at the end of the block, before the status is
// looked up.
std::optional<ModpackUpdateStatus>
relink_profile_modpack(const Context& context, const std::string& profile_id, std::stop_token stop) {
    const Context patient = context.patient();
    if (!load_torvane_pack_state(context.game_dir_of(profile_id))) {
        const auto [profile, game_dir] = context.profiles.find_profile_with_game_dir(profile_id);
        // Read before the long search, so that a record which somebody else has written meanwhile
        // can be told from the one that is to be replaced.
        const std::optional<ExternalPackState> before = load_external_pack_state(context.base, game_dir);
        // Without a turn, because this downloads archives and a launch mustn't wait for that.
        std::optional<ExternalPackState> found = relink_modpack_source(patient, profile, stop);
        if (!found) return std::nullopt;
        const Profiles::AtWork work = context.profiles.take_turn(profile_id, stop);
        pack_source_store(context.base, work.game_dir).change([&](ExternalPackState& stored) {
            // An import or update that has ended meanwhile knows better.
            if (!stored.source.empty() && stored != before) return;
            // An update may have written what the version that was found doesn't have.
            if (stored.source == found->source && stored.projectId == found->projectId)
                add_missing(found->managedPaths, stored.managedPaths);
            stored = std::move(*found);
        });
    }
    return check_modpack_update(patient, profile_id, stop);
}

ModpackInstallResult update_profile_modpack(const Context& context, const std::string& profile_id,
                                            std::stop_token stop) {
    const fs::path game_dir = context.game_dir_of(profile_id);
    if (load_torvane_pack_state(game_dir)) return refresh_torvane_modpack(context, profile_id, stop);
    if (context.profiles.load_profile_store().find(profile_id) == nullptr) {
        // Throws when nothing in the unknown profile's folder can be updated.
        source_to_update(context, game_dir);
        // Throws that there is no such profile.
        context.profiles.find_profile_with_game_dir(profile_id);
    }

    const Profiles::AtWork work = context.profiles.take_turn(profile_id, stop);
    // Read under the turn, as the record may have changed while this waited for it.
    ExternalPackState source = source_to_update(context, work.game_dir);
    const Platform platform = *platform_named(source.source);
    const auto releases =
        fetch_pack_updates(context.patient(), platform, source, content::GameFilter::of(work.profile), stop);
    if (releases.empty()) {
        throw Error(platform == Platform::modrinth ? "Keine kompatible Modrinth-Modpack-Version gefunden"
                                                   : "Keine kompatible CurseForge-Modpack-Version gefunden");
    }
    // The newest release isn't compared with the installed one, so updating to the same version
    // runs through all steps again and brings what is missing.
    const DownloadedPack newest(context, releases.front(), stop);
    // Comes after the download, so the waiting stands directly before the work on the directory.
    wait_for_copies(context.profiles, work, stop);
    // What the index doesn't know may be of the same project as what comes.
    context.content.lookup.identify_files(work.game_dir, stop);
    ownership::GameFiles game = game_files_of(context, work);
    // The turn, the game files and the downloaded pack are locals here, since Update refers to
    // them until run has returned.
    return Update(context, work, game, std::move(source), newest.pack).run(releases.front(), stop);
}

} // namespace modpacks
