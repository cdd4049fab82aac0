/*
 * Finds out which Modrinth or CurseForge project a content file came from and whether its platform
 * has a newer file for the profile's game. Each file becomes a candidate that points at the
 * caller's item; digests or fingerprints are read from disk, the platforms are asked by them, and
 * the answers are written back into the candidate. For identification Modrinth goes first and
 * CurseForge gets what is left. Origins found for files that lie in a profile are then written to
 * its content index under the store's lock. Files that neither platform knew are kept in a set
 * guarded by a mutex, so that the quiet lookups don't ask for them again.
 */
#include "content/content_lookup.h"

#include "content/curseforge_records.h"
#include "content/index_entries.h"
#include "content/installed_content.h"
#include "content/modrinth_records.h"
#include "core/files/folders.h"
#include "core/text/text.h"
#include "ownership/game_files.h"

#include <algorithm>
#include <deque>

namespace fs = std::filesystem;

namespace content {

/// A listed file that the platforms are asked about, and what comes of it.
struct ContentLookup::Candidate {
    // Refers into the caller's list, so that list must neither grow by reallocation nor be sorted
    // while the candidate is in use.
    ProfileContentItem& item;
    // Where the bytes are read. For an arrival this is the fetched file, not the place it will
    // get, and it isn't adjusted when the file is moved to another folder.
    fs::path path;
    // An empty SHA-512 means that the file hasn't been read or couldn't be.
    DigestedFile file = {};
    std::optional<ContentIndexEntry> origin = {}; // with the type and the folder that its project asks for
    // Stays empty until a platform's answer is worked into it; the check for updates then reports
    // the file as having none.
    std::optional<ModUpdateInfo> update = {};
};

namespace {

/// Half of what the request guard admits for one host, so that the user's search gets through meanwhile.
constexpr std::size_t lookups_at_once = 16;

// The standard library may answer 0 when it can't tell the number of cores, and with 0 nothing
// would be read.
std::size_t readings_at_once() { return std::max(std::thread::hardware_concurrency(), 1u); }

/// To recognise a file can wait until the next time.
template <class Ask>
void passing_over_no_answer(Ask ask) {
    // Only a missing answer is swallowed. Other errors reach the caller, who may still have
    // results to save.
    try {
        ask();
    } catch (const NoAnswer&) {
    }
}

/// Projects that can't be had tell nothing of the files that were found.
template <class Ask>
auto ask_for_projects(Ask ask) {
    // The conversion lets passing_over_no_answer() swallow failures here that it would otherwise
    // let through. The result is returned by value, so a range-based loop can run over it
    // directly.
    try {
        return ask();
    } catch (const Error& error) {
        throw NoAnswer(error.what());
    }
}

template <class Map>
std::vector<typename Map::key_type> keys_of(const Map& map) {
    std::vector<typename Map::key_type> keys;
    for (const auto& [key, value] : map) keys.push_back(key);
    return keys;
}

// Compares with the state taken when the digest was made. A file that can no longer be inspected
// counts as changed, so nothing is recorded for it.
bool is_unchanged(const fs::path& path, const FileState& state) {
    try {
        return file_state(path) == state;
    } catch (const SystemError&) {
        return false;
    }
}

/// Moves a file that lies in another type's folder to its own, unless it wouldn't be listed there.
/// Replaces nothing.
void relocate_misfiled_content(const fs::path& game_dir, ProfileContentItem& item,
                               const std::string& platform_type) {
    const ContentType* type = find_content_type(platform_type);
    if (type == nullptr || type->name == item.contentType || !is_listed_as(*type, item.filename)) return;
    const fs::path target = game_dir / type->folder / item.filename;
    // A rename can replace a file that is already there, hence the look beforehand. Links aren't
    // followed, so a link that leads nowhere also keeps its place.
    if (path_exists(target, Links::not_followed)) return;
    std::error_code error;
    // This error needs no check of its own: without the folder the rename fails too and sets the
    // code anew.
    fs::create_directories(target.parent_path(), error);
    fs::rename(game_dir / item.folder / item.filename, target, error);
    if (error) return;
    // Changed only after the move has succeeded, because the index entry takes its folder and type
    // from the item.
    item.folder = type->folder;
    item.contentType = type->name;
}

/// Only mods are made for a loader.
GameFilter filter_for(const ProfileContentItem& item, const GameFilter& game) {
    // The empty loader for other types also switches off the comparison of loaders in
    // is_made_for_another().
    return {game.game_version, item.contentType == "mod" ? game.loader : ""};
}

/// Of a file directly in one of the folders for content.
ProfileContentItem item_at(const fs::path& path) {
    // The path is relative to the game directory, so its parent is the bare folder name that
    // decides the type.
    const ContentType& type = content_type(type_of_folder(path.parent_path().native()));
    ProfileContentItem item;
    item.filename = path.filename();
    item.folder = type.folder;
    item.contentType = type.name;
    return item;
}

/// By its labels for other versions of the game or other loaders. Where it has none of a kind, its author may
/// have forgotten them.
bool is_made_for_another(const std::vector<std::string>& labels, const GameFilter& game) {
    // True if there are labels of the kind but none that suits. With 1.20.1 wanted, the labels
    // "1.19.4" and "fabric" give true for the version; "fabric" alone gives false, as no version
    // is named. An empty wish gives false as well.
    const auto names_only_others = [&](const std::string& wanted, auto is_of_the_kind) {
        const auto suits = [&](const std::string& label) {
            // Quilt also loads Fabric mods, so a profile for Quilt accepts that label. The reverse
            // doesn't hold.
            return equal_ignoring_ascii_case(label, wanted) ||
                   (wanted == "quilt" && equal_ignoring_ascii_case(label, "fabric"));
        };
        return !wanted.empty() && std::ranges::any_of(labels, is_of_the_kind) &&
               std::ranges::none_of(labels, suits);
    };
    // A label counts as a version if it begins with a digit, which takes in snapshots such as
    // "23w14a" too.
    const auto is_version = [](const std::string& label) { return label.find_first_of("0123456789") == 0; };
    const auto is_loader = [](const std::string& label) { return curseforge_mod_loader_type(label) != 0; };
    return names_only_others(game.game_version, is_version) || names_only_others(game.loader, is_loader);
}

// The same bytes under a new id are no update. An older file is one only if the installed file is
// labelled for another game version or loader: with a 1.21 file in a 1.20.1 profile, an earlier
// file for 1.20.1 is still offered.
bool is_update(const CurseForgeFile& offered, const CurseForgeFile& own, const GameFilter& game) {
    return offered.id != own.id && offered.fileFingerprint != own.fileFingerprint &&
           (offered.fileDate >= own.fileDate || is_made_for_another(own.gameVersions, game));
}

/// Authors publish one file as several versions.
bool is_update(const VersionOfFile& offered, const VersionOfFile& own, const std::string& sha512,
               const GameFilter& game) {
    // Without both ids there is nothing to compare, which is also the case for a file that
    // Modrinth doesn't know.
    if (!own.id || !offered.id || own.id == offered.id) return false;
    // Stays true if one of the records can't be read: the ids differ, and that is then enough to
    // offer the version.
    bool is_it = true;
    pass_over_errors([&] {
        const auto newest = json::read_record_value<ModrinthVersion>(offered.record);
        const auto current = json::read_record_value<ModrinthVersion>(own.record);
        // The hash is the installed file's. A version without a main file can't be shown to be the
        // same, so it goes on to the comparison of dates.
        is_it =
            (newest.main_file() == nullptr || newest.main_file()->hashes.sha512 != sha512) &&
            (newest.date_published >= current.date_published ||
             is_made_for_another(current.game_versions, game) || is_made_for_another(current.loaders, game));
    });
    return is_it;
}

// The answer that the checks start from and fill in where they find more.
ModUpdateInfo without_update(const ProfileContentItem& item) {
    return {item.filename, false, {}, {}, {}, {}};
}

} // namespace

std::optional<ProjectKey> project_named_in(const std::string& url) {
    // https://cdn.modrinth.com/data/AANobbMI/versions/b1/sodium.jar
    const std::vector<std::string_view> parts = split(url, '/');
    // The address in the example splits into eight parts, with an empty one between the two
    // slashes: part 2 is the host, 4 the project, 5 "versions". The size is tested first, so that
    // the other parts may be read.
    if (parts.size() < 8 || parts[2] != "cdn.modrinth.com" || parts[3] != "data" || parts[5] != "versions")
        return std::nullopt;
    return ProjectKey("modrinth", percent_decode(parts[4]));
}

// Telling files ---------------------------------------------------------------------------------------------

/// Those that can be read.
ContentLookup::Candidates ContentLookup::with_digests(Candidates candidates, std::stop_token stop) {
    // Each task writes only to its own candidate, so no lock is needed. One unreadable file
    // doesn't stop the others; its digest stays empty and it is dropped below.
    for_each_parallel(candidates, readings_at_once(), stop, [&](Candidate* candidate, std::stop_token inner) {
        pass_over_errors(
            [&] { candidate->file = base_.digests.of(candidate->path, {.sha512 = true}, inner); });
    });
    // Only this copy of the list shrinks. A caller that keeps its own list still has the
    // unreadable files in it, without an origin.
    std::erase_if(candidates, [](const Candidate* candidate) { return candidate->file.sha512.empty(); });
    return candidates;
}

ContentLookup::ByFingerprint ContentLookup::with_fingerprints(Candidates candidates, std::stop_token stop) {
    // Without a key CurseForge can't be asked, so the files aren't read for it either.
    if (!access_.has_curseforge_key()) return {};
    // What Modrinth has identified is left out, so its answer takes precedence over CurseForge's.
    std::erase_if(candidates, [](const Candidate* candidate) { return candidate->origin.has_value(); });
    // One slot for each candidate lets the tasks write side by side. The map is filled afterwards
    // by one thread, since it couldn't be changed from several.
    std::vector<std::optional<std::uint32_t>> fingerprints(candidates.size());
    run_parallel(candidates.size(), readings_at_once(), stop, [&](std::size_t i, std::stop_token inner) {
        pass_over_errors(
            [&] { fingerprints[i] = fingerprints_.curseforge_fingerprint(candidates[i]->path, inner); });
    });
    ByFingerprint files;
    for (std::size_t i = 0; i < candidates.size(); ++i) {
        // Equal files share a fingerprint and therefore one entry: two copies of a jar are asked
        // about once and both get the answer.
        if (fingerprints[i]) files[*fingerprints[i]].push_back(candidates[i]);
    }
    return files;
}

/// CurseForge's files, each with the candidates that are it.
/// Of several with one fingerprint the first counts.
std::vector<std::pair<CurseForgeFile, ContentLookup::Candidates>>
ContentLookup::match_on_curseforge(ByFingerprint unmatched, std::stop_token stop) const {
    std::vector<std::pair<CurseForgeFile, Candidates>> matches;
    for (CurseForgeFile& file : curseforge_.find_files_by_fingerprint(keys_of(unmatched), stop)) {
        // There is no project to look up behind a zero, and the candidates stay free for another
        // file with the same fingerprint.
        if (file.modId == 0) continue;
        // Taking the entry out is what makes the first file count: a second one with the same
        // fingerprint finds nothing. The keys were copied before the loop, so the map may shrink
        // during it.
        auto equal = unmatched.extract(static_cast<std::uint32_t>(file.fileFingerprint));
        if (equal) matches.emplace_back(std::move(file), std::move(equal.mapped()));
    }
    return matches;
}

// Which project a file belongs to ---------------------------------------------------------------------------

std::vector<ProfileContentItem>
ContentLookup::lookup_installed_content_metadata(const std::string& profile_id, std::stop_token stop) {
    const InstalledContent installed(base_, profiles_, profile_id);
    std::vector<ProfileContentItem> items = installed.list_installed_content();
    // A deque keeps its elements in place when it grows at the end, so the pointers in the other
    // list stay valid. A vector would move them.
    std::deque<Candidate> held;
    Candidates unknown;
    for (ProfileContentItem& item : items) {
        // Disabled files and those whose source is known already aren't asked about.
        if (item.enabled && !item.source)
            unknown.push_back(&held.emplace_back(Candidate{item, installed.path_of(item)}));
    }
    if (unknown.empty()) return items;

    unknown = with_digests(unknown, stop);
    passing_over_no_answer([&] { identify_on_modrinth(unknown, stop); });
    // An error other than a missing answer still goes to the caller, but what Modrinth has
    // identified by then is recorded first.
    try {
        passing_over_no_answer([&] { identify_on_curseforge(with_fingerprints(unknown, stop), stop); });
    } catch (const Error&) {
        record_identified(installed.game_dir, unknown, Misfiled::moves);
        throw;
    }
    record_identified(installed.game_dir, unknown, Misfiled::moves);
    // Only now, as the candidates refer to the items by reference and sorting would put other
    // items under them.
    sort_content(items);
    return items;
}

void ContentLookup::identify_files(const fs::path& game_dir, std::stop_token stop) {
    identify_files(ownership::GameFiles(base_, game_dir, {}), stop);
}

// The result tells whether files were left to ask about, not whether one was identified. Errors
// are passed over, and the files stay in the folder they were found in.
bool ContentLookup::identify_files(const ownership::GameFiles& files, std::stop_token stop) {
    std::deque<ProfileContentItem> items;
    std::deque<Candidate> held;
    Candidates unknown;
    pass_over_errors([&] {
        for (const fs::path path : files.unknown_files()) {
            const ContentType& type = content_type(type_of_folder(path.parent_path().native()));
            if (!is_valid_utf8(path.native()) || !is_listed_as(type, path.filename().native())) continue;
            unknown.push_back(
                &held.emplace_back(Candidate{items.emplace_back(item_at(path)), files.game_dir / path}));
        }
        unknown = ask_once(unknown, stop);
        record_identified(files.game_dir, unknown, Misfiled::stays);
    });
    return !unknown.empty();
}

// Works on files that are fetched but not yet in their place, so nothing is moved or recorded
// here; the origin is handed over with the arrival.
void ContentLookup::find_origins(std::vector<ownership::Arrival>& arrivals, std::stop_token stop) {
    std::deque<ProfileContentItem> items;
    std::deque<Candidate> held;
    std::vector<ownership::Arrival*> unknown;
    Candidates candidates;
    for (ownership::Arrival& arrival : arrivals) {
        const auto* fetched = std::get_if<FileChange::MoveOf>(&arrival.content);
        // Skips what isn't moved in from a fetched file, what has an origin already and what
        // doesn't go into a content folder.
        if (!fetched || arrival.origin || !ownership::is_content(arrival.path)) continue;
        // The arrival brings its digests along; they are stored under the path that with_digests()
        // will ask for.
        base_.digests.remember(fetched->source, arrival.digests);
        unknown.push_back(&arrival);
        candidates.push_back(
            &held.emplace_back(Candidate{items.emplace_back(item_at(arrival.path)), fetched->source}));
    }
    ask_once(candidates, stop);
    // Both lists were filled in step, so one index fits both. The filtering in ask_once() works on
    // a copy of the pointers and doesn't disturb that.
    for (std::size_t i = 0; i < unknown.size(); ++i) {
        std::optional<ContentIndexEntry>& origin = held[i].origin;
        if (!origin) continue;
        // The type of the folder it goes to replaces the one its project names, because the file
        // isn't rerouted.
        origin->contentType = held[i].item.contentType;
        unknown[i]->origin = std::move(origin);
    }
}

/// Gives those that were asked about: all but what no platform knew the last time.
ContentLookup::Candidates ContentLookup::ask_once(Candidates unknown, std::stop_token stop) {
    unknown = with_digests(unknown, stop);
    {
        // Held only to look into the set, not while the platforms are asked, which may take long.
        const std::lock_guard lock(mutex_);
        std::erase_if(unknown, [&](const Candidate* file) { return nobodys_.contains(file->file.sha512); });
    }
    if (unknown.empty()) return unknown;
    // What one platform doesn't answer, the other may tell, and a jar its mod.
    const bool modrinth_told = short_patience_.ask(
        "modrinth", stop, [&](std::stop_token inner) { identify_on_modrinth(unknown, inner); });
    const ByFingerprint left = with_fingerprints(unknown, stop);
    // Nothing left for CurseForge counts as an answer. That is so when Modrinth knew all the
    // files, and also when there is no key.
    const bool curseforge_told =
        left.empty() || short_patience_.ask("curseforge", stop, [&](std::stop_token inner) {
            identify_on_curseforge(left, inner);
        });
    // If one platform was silent, it may know the file, and remembering it as nobody's would keep
    // it from being asked about again. The digest is the key, so a renamed copy is passed over
    // too.
    if (modrinth_told && curseforge_told) {
        const std::lock_guard lock(mutex_);
        for (const Candidate* file : unknown) {
            if (!file->origin) nobodys_.insert(file->file.sha512);
        }
    }
    return unknown;
}

void ContentLookup::identify_on_modrinth(const Candidates& candidates, std::stop_token stop) const {
    std::set<std::string> sha512s;
    // The set asks once for equal files, however many copies there are.
    for (const Candidate* candidate : candidates) sha512s.insert(candidate->file.sha512);
    const auto versions = modrinth_.find_versions_of_files({sha512s.begin(), sha512s.end()}, stop);
    describe_by_projects(candidates, versions, stop);
}

// Needs the versions already found, so the check for updates can reuse its own answer here instead
// of asking again. Files without a version or a project id stay as they are.
void ContentLookup::describe_by_projects(const Candidates& candidates, const VersionsOfFiles& versions,
                                         std::stop_token stop) const {
    const auto project_of = [&](const Candidate* candidate) {
        const auto version = versions.find(candidate->file.sha512);
        return version == versions.end() ? std::nullopt : version->second.project_id;
    };
    // Grouped by project, so that several files of one project cost one lookup and all get its
    // description.
    std::map<std::string, Candidates> files;
    for (Candidate* candidate : candidates) {
        if (const auto id = project_of(candidate)) files[*id].push_back(candidate);
    }
    for (const ModrinthModDetail& project :
         ask_for_projects([&] { return modrinth_.fetch_modrinth_projects(keys_of(files), stop); })) {
        for (Candidate* candidate : files[project.id])
            candidate->origin = index_entry_for(candidate->item.filename, project, "mod");
    }
}

void ContentLookup::identify_on_curseforge(const ByFingerprint& files, std::stop_token stop) const {
    std::map<std::uint64_t, Candidates> by_project;
    for (const auto& [file, equal] : match_on_curseforge(files, stop)) {
        // One project may have matched with several different files, for instance two releases of
        // a mod; their candidates are joined under its id.
        Candidates& all = by_project[file.modId];
        all.insert(all.end(), equal.begin(), equal.end());
    }
    for (const CurseForgeMod& project :
         ask_for_projects([&] { return curseforge_.fetch_curseforge_mods(keys_of(by_project), stop); })) {
        for (Candidate* candidate : by_project[project.id])
            candidate->origin = index_entry_for(candidate->item.filename, project, "mod");
    }
}

/// The platforms have taken their time: a file that was replaced or recorded meanwhile is left alone.
void ContentLookup::record_identified(const fs::path& game_dir, const Candidates& candidates,
                                      Misfiled misfiled) const {
    if (candidates.empty()) return;
    // Held from the reading of the index to its writing, so that files and entries can't be
    // changed in between by others who take the lock.
    const StoreLock lock(game_dir);
    const ownership::ContentIndex index(game_dir, base_.clock, base_.log);
    const ownership::IndexEntries recorded = index.load_content_index();
    std::vector<ContentIndexEntry> entries;
    for (const Candidate* candidate : candidates) {
        if (!candidate->origin) continue;
        ProfileContentItem& item = candidate->item;
        // Comes before the tests below, so the caller's list shows the origin even where nothing
        // new is recorded.
        item.describe_by(*candidate->origin);
        const auto known = recorded.find(ownership::index_key(item.folder, item.filename));
        // An entry under the same name counts only if it was made for these very bytes; one left
        // from a replaced file is overwritten.
        const bool is_known = known != recorded.end() && known->second.is_made_for(candidate->file);
        if (is_known || !is_unchanged(candidate->path, candidate->file.state)) continue;
        // Has to come before the entry is filled, which then names the folder where the file
        // really lies, whether or not the move succeeded.
        if (misfiled == Misfiled::moves)
            relocate_misfiled_content(game_dir, item, candidate->origin->contentType);
        ContentIndexEntry& entry = entries.emplace_back(*candidate->origin);
        entry.folder = item.folder;
        entry.contentType = item.contentType;
        // Size and digest tie the entry to these bytes, which is how a later replacement under the
        // same name is noticed.
        entry.size = candidate->file.state.size;
        entry.digest = candidate->file.sha512;
    }
    // If the index can't be written, the items keep their descriptions and only the record is
    // missing.
    pass_over_errors([&] { index.record_content_index_entries(entries); });
}

std::map<ProjectKey, std::string> ContentLookup::titles_of(const std::set<ProjectKey>& projects,
                                                           std::stop_token stop) const {
    std::vector<std::string> on_modrinth;
    std::vector<std::uint64_t> on_curseforge;
    for (const auto& [source, id] : projects) {
        if (source == "modrinth") on_modrinth.push_back(id);
        // CurseForge's ids are numbers; one that can't be read as such is left out and gets no
        // title.
        if (const auto number = parse_number(id); source == "curseforge" && number)
            on_curseforge.push_back(*number);
    }
    // The two lookups run at the same time, so each fills a map of its own. A platform that
    // doesn't answer leaves its projects out of the result.
    std::map<ProjectKey, std::string> from_modrinth, from_curseforge;
    run_together(
        stop, {[&](std::stop_token inner) {
                   if (on_modrinth.empty()) return;
                   short_patience_.ask("modrinth", inner, [&](std::stop_token innermost) {
                       for (const auto& project : modrinth_.fetch_modrinth_projects(on_modrinth, innermost))
                           from_modrinth[{"modrinth", project.id}] = project.title;
                   });
               },
               [&](std::stop_token inner) {
                   if (on_curseforge.empty()) return;
                   short_patience_.ask("curseforge", inner, [&](std::stop_token innermost) {
                       for (const auto& project : curseforge_.fetch_curseforge_mods(on_curseforge, innermost))
                           from_curseforge[{"curseforge", std::to_string(project.id)}] = project.name;
                   });
               }});
    // No title can be lost here, as the keys carry the platform's name and so never collide.
    from_modrinth.merge(from_curseforge);
    return from_modrinth;
}

// Whether there is a newer one ------------------------------------------------------------------------------

std::vector<ModUpdateInfo>
ContentLookup::check_content_updates(const std::string& profile_id,
                                     const std::optional<std::vector<std::string>>& filenames,
                                     std::stop_token stop) {
    const InstalledContent installed(base_, profiles_, profile_id);
    std::vector<ProfileContentItem> items = installed.list_installed_content();
    // No list means all files, while an empty list means none.
    if (filenames)
        std::erase_if(items, [&](const ProfileContentItem& item) {
            return std::ranges::count(*filenames, item.filename) == 0;
        });
    // Puts the enabled files first and keeps the order otherwise. It must happen before the
    // candidates are made, since they refer to the items in place.
    std::ranges::stable_partition(items, &ProfileContentItem::enabled);
    GameFilter game;
    // If the profile can't be read, the filter stays empty and labels for other versions or
    // loaders no longer count against a file.
    pass_over_errors([&] { game = GameFilter::of(profiles_.find_profile(profile_id)); });

    std::deque<Candidate> all;
    Candidates on_modrinth, on_curseforge;
    for (ProfileContentItem& item : items) {
        Candidate& candidate = all.emplace_back(Candidate{item, installed.path_of(item)});
        // Files of unknown source go to Modrinth as well, which may identify them on the way.
        // Disabled ones are asked about nowhere but still get an answer at the end.
        if (item.enabled) (item.source == "curseforge" ? on_curseforge : on_modrinth).push_back(&candidate);
    }
    // The groups share no candidate, so both checks can write their results at the same time.
    run_together(stop, {[&](std::stop_token inner) {
                            check_on_modrinth(with_digests(on_modrinth, inner), game, inner);
                        },
                        [&](std::stop_token inner) { check_on_curseforge(on_curseforge, game, inner); }});

    // Else the update that is offered couldn't be installed.
    record_identified(installed.game_dir, on_modrinth, Misfiled::moves);

    // Modrinth's answers, CurseForge's, and then the files that neither has one for.
    std::vector<ModUpdateInfo> updates;
    for (const Candidates* group : {&on_modrinth, &on_curseforge}) {
        for (const Candidate* candidate : *group) {
            if (candidate->update) updates.push_back(*candidate->update);
        }
    }
    for (const Candidate& candidate : all) {
        // Reached for disabled and unreadable files, those that no platform matched, and the
        // further copies of a file on Modrinth. Each listed file thus has exactly one answer.
        if (!candidate.update) updates.push_back(without_update(candidate.item));
    }
    return updates;
}

void ContentLookup::check_on_modrinth(const Candidates& candidates, const GameFilter& game,
                                      std::stop_token stop) const {
    // Of equal files the last is checked: one update is enough for them.
    std::map<std::string, Candidate*> by_sha512;
    for (Candidate* candidate : candidates) by_sha512[candidate->file.sha512] = candidate;
    std::vector<std::string> mods, others;
    // Mods are searched with the loader, the rest by game version alone, so they need separate
    // requests.
    for (const auto& [sha512, candidate] : by_sha512)
        (candidate->item.contentType == "mod" ? mods : others).push_back(sha512);

    VersionsOfFiles current, newest;
    run_together(stop, {[&](std::stop_token inner) {
                            current = modrinth_.find_versions_of_files(keys_of(by_sha512), inner);
                        },
                        [&](std::stop_token inner) {
                            newest = modrinth_.find_newest_versions(mods, game, inner);
                            // The digests were divided between the two requests, so merging loses
                            // nothing.
                            newest.merge(modrinth_.find_newest_packs(others, game.game_version, inner));
                        }});

    for (const auto& [sha512, candidate] : by_sha512) {
        // A digest that Modrinth didn't answer for gets an empty version here, whose missing id
        // makes is_update() say no.
        const VersionOfFile &own = current[sha512], &offered = newest[sha512];
        ModUpdateInfo& update = candidate->update.emplace(without_update(candidate->item));
        update.currentHash = sha512;
        update.projectId = offered.project_id;
        update.hasUpdate = is_update(offered, own, sha512, filter_for(candidate->item, game));
        if (!update.hasUpdate) continue;
        update.updateVersionId = offered.id;
        update.updateVersionName = offered.name;
    }
    Candidates unknown = candidates;
    // The versions are at hand, so files without a source are identified along the way. If the
    // projects can't be had, the updates found above remain.
    std::erase_if(unknown, [](const Candidate* candidate) { return candidate->item.source.has_value(); });
    passing_over_no_answer([&] { describe_by_projects(unknown, current, stop); });
}

void ContentLookup::check_on_curseforge(const Candidates& candidates, const GameFilter& game,
                                        std::stop_token stop) {
    const auto matches = match_on_curseforge(with_fingerprints(candidates, stop), stop);
    for_each_parallel(matches, lookups_at_once, stop, [&](const auto& match, std::stop_token inner) {
        const CurseForgeFile& own = match.first;
        const Candidates& equal = match.second;
        // A group is only made when a file is put into it, so there is a first one. Its type
        // decides the filter for all its copies.
        const GameFilter filter = filter_for(equal.front()->item, game);
        std::vector<CurseForgeFile> offered;
        try {
            offered = curseforge_.fetch_curseforge_mod_files(own.modId, filter, inner);
        } catch (const http::Refused&) {
            throw;
        } catch (const http::ErrorStatus& error) {
            // Throwing on 429 ends the whole check. Another status, such as 404, leaves the list
            // empty, and the files are reported without an update.
            if (error.status == 429) throw; // it refuses all; else only this project can't be had
        } catch (const Error&) {
        }
        for (Candidate* candidate : equal) {
            ModUpdateInfo& update = candidate->update.emplace(without_update(candidate->item));
            update.projectId = std::to_string(own.modId);
            // The first file of the answer is the one that is offered, and equal files all get the
            // same result. The test for an empty list must come first.
            update.hasUpdate = !offered.empty() && is_update(offered.front(), own, filter);
            if (!update.hasUpdate) continue;
            update.updateVersionId = std::to_string(offered.front().id);
            update.updateVersionName = offered.front().displayName;
        }
    });
}

} // namespace content
