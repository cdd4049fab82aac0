/*
 * Turns a pack's entries into the files, by path and hash, that a game directory should get.
 * Planning resolves a release for each entry, settles fixed dependency versions across the whole
 * pack, and only then sets up the fetching, whose results the main loop takes in entry order.
 * Gathering collects the files, rejects contradictions and yields the ContentPlan, which add_to
 * puts into a profile's plan. The files chosen for a game are remembered on disk, so that an
 * optional entry whose release has vanished can keep the files it had.
 */
#include "packs/apply/content_plan.h"

#include "content/room.h"
#include "core/files/json_store.h"
#include "core/text/text.h"
#include "modpacks/forgified_api.h"
#include "packs/data/data_paths.h"

namespace fs = std::filesystem;

namespace packs {
namespace {

using Fault = Narrator::Fault;

template <class Body>
auto as_step(const Narrator& narrator, const std::string& entry_name, const std::string& step, Body body) {
    try {
        return body();
    } catch (const Error& error) {
        throw Error(narrator.text_of_failure(entry_name, step, error.what()));
    }
}

/// Gathers the files of all entries, and refuses those that contradict each other.
class Gathering {
public:
    explicit Gathering(const Narrator& narrator) : narrator_(narrator) {}

    void add_template(const PackMod& entry) {
        plan_.files[entry.template_path()] = by_lower_path_[to_lower_ascii(entry.template_path())] =
            entry.hash;
    }

    void add(const PackMod& entry, const std::vector<FetchedPackFile>& files) {
        // A resource pack may bring a mod along, for instance. Such a file of another type waits
        // in beside_ until finish, when the versions of the entries' own files are known.
        for (const FetchedPackFile& file : files)
            file.content_type == entry.contentType ? add(file) : beside_.push_back(file);
    }

    /// For an entry that has no release any more.
    void add_unavailable(const std::vector<FetchedPackFile>& files) {
        unavailable_.insert(unavailable_.end(), files.begin(), files.end());
    }

    ContentPlan finish() {
        // What mods there are is decided by the entries for mods.
        for (const FetchedPackFile& file : beside_) {
            // A project that already has a version is skipped, so a file brought along never
            // causes a version conflict; among such files the first of a project wins.
            if (!versions_.contains(file.project())) add(file);
        }
        for (const FetchedPackFile& file : unavailable_) {
            if (!versions_.contains(file.project()) &&
                !by_lower_path_.contains(to_lower_ascii(path_of(file))))
                plan_.unavailable_files[path_of(file)] = file.hash;
        }
        return std::move(plan_);
    }

private:
    static std::string path_of(const FetchedPackFile& file) {
        return content_type_folder(file.content_type) + "/" + file.file_name;
    }

    void add(const FetchedPackFile& file) {
        // emplace returns the element already there when the project is known. A project first
        // seen at version A thus passes again with A and fails with B.
        if (versions_.emplace(file.project(), file.version_id).first->second != file.version_id)
            throw Error(narrator_.text_of(Fault::two_versions, file.project()));
        check_content_entry_path(file.file_name);
        const std::string path = path_of(file);
        // mods/Foo.jar and mods/foo.jar count as one path, since some file systems don't tell them
        // apart; they are accepted only with equal hashes.
        if (by_lower_path_.emplace(to_lower_ascii(path), file.hash).first->second != file.hash)
            throw Error(narrator_.text_of(Fault::two_files, path));
        plan_.files[path] = file.hash;
        if (file.source != "legacy")
            plan_.origins[path] = {file.file_name,
                                   content_type_folder(file.content_type),
                                   file.source,
                                   file.project_id,
                                   file.title,
                                   {},
                                   {},
                                   file.content_type};
    }

    ContentPlan plan_;
    std::vector<FetchedPackFile> beside_, unavailable_;
    const Narrator& narrator_;
    std::map<std::string, std::string> versions_; // by project
    PackFileHashes by_lower_path_;
};

} // namespace

void ContentPlan::add_to(ProfileApplyPlan& plan) const {
    plan.files = files;
    plan.origins = origins;
    for (const auto& [path, hash] : unavailable_files) {
        // plan.recorded must be filled before this call. A file without a release enters the plan
        // only when the same path is recorded with the same hash, so it is kept but never newly
        // placed.
        const auto placed = plan.recorded.find(path);
        if (placed != plan.recorded.end() && placed->second == hash) plan.files[path] = hash;
    }
}

// Members are initialised in the order the class declares them, so chosen_file_ has to be declared
// before chosen_, which is read from it.
ContentPlanner::ContentPlanner(const Context& context, const OpenPack& pack, Platforms& platforms)
    : context_(context), pack_(pack), entries_(pack.folder.load_prepared_pack().mods), platforms_(platforms),
      downloads_(context, pack.folder), chosen_file_(pack.folder.chosen()),
      chosen_(read_json_if_whole<Chosen>(chosen_file_).value_or(Chosen())) {}

ContentPlan ContentPlanner::plan(const fs::path& game_dir, const Game& game, Narrator& narrator,
                                 bool is_preview, std::stop_token stop) {
    const Target target{game, modpacks::forgified_fabric_api_installed(game_dir, pack_.record.id)};
    const WorkAhead<Choice> choices = resolve_pack_entries(context_, platforms_, entries_, game);
    const PinnedVersions pinned = settle_dependencies(choices, target, narrator, stop);

    const Fetching fetching{platforms_, downloads_, game_dir, target, pinned};
    // The work refers to choices and fetching, which must be declared earlier so that they are
    // destroyed later.
    const WorkAhead<EntryFiles> fetched(
        entries_.size(), context_.content.access.write_concurrency_limit(16),
        [&](std::size_t index, std::stop_token inner) {
            const Choice choice = choices.take(index, inner);
            // A preview gets empty EntryFiles, so its plan holds templates and remembered files
            // but nothing fetched, and it reports neither missing dependencies nor clashes between
            // fetched files.
            return choice && !is_preview ? fetch_entry_files(fetching, entries_[index], *choice, inner)
                                         : EntryFiles();
        });

    Gathering gathering(narrator);
    std::map<std::string, std::vector<FetchedPackFile>>& chosen_before = chosen_[describe(game)];
    std::map<std::string, std::vector<FetchedPackFile>> chosen_now;
    for (std::size_t index = 0; index < entries_.size(); ++index) {
        const PackMod& entry = entries_[index];
        narrator.next_entry(entry);
        if (!entry.takes_part()) continue;
        if (entry.is_template()) {
            check_template(entry, narrator, stop);
            gathering.add_template(entry);
        } else if (const Choice choice = take_choice(choices, index, narrator, stop)) {
            narrator.found(entry, *choice);
            const EntryFiles found = as_step(narrator, entry.name, "Abhängigkeiten prüfen und Dateien laden",
                                             [&] { return fetched.take(index, stop); });
            for (const std::string& title : found.missing) narrator.missing(entry, title);
            gathering.add(entry, found.files);
            chosen_now[entry.key] = found.files;
        } else if (entry.required) {
            throw Error(narrator.text_of(Fault::required_unavailable, entry.name));
        } else {
            narrator.unavailable(entry);
            // The remembered files are carried over to chosen_now, too, so they survive repeated
            // applications without a release.
            if (chosen_before.contains(entry.key))
                gathering.add_unavailable(chosen_now[entry.key] = chosen_before[entry.key]);
        }
    }
    // exchange stores the new choice in chosen_, to which chosen_before refers, and returns the
    // old one; the file is written only when the two differ. A preview must not get this far,
    // because its lists for resolved entries are empty and would replace the remembered ones.
    if (!is_preview && std::exchange(chosen_before, chosen_now) != chosen_now)
        pass_over_errors([&] { write_json_atomic(chosen_file_, chosen_); });
    return gathering.finish();
}

PinnedVersions ContentPlanner::settle_dependencies(const WorkAhead<Choice>& choices, const Target& target,
                                                   Narrator& narrator, const std::stop_token& stop) const {
    std::vector<std::string> version_ids;
    for (std::size_t index = 0; index < entries_.size(); ++index) {
        const PackMod& entry = entries_[index];
        narrator.next_entry(entry);
        if (entry.legacy) continue;
        // Errors in resolving an entry surface here, before plan sets up the fetching, so no
        // entry's files are fetched for a pack that can't be resolved.
        const Choice choice = take_choice(choices, index, narrator, stop);
        if (choice && choice->source == "modrinth" && entry.contentType == "mod")
            version_ids.push_back(choice->version_id);
    }

    narrator.settling_dependencies();
    const PinnedVersions pinned =
        as_step(narrator, "Gesamtes Pack", "Feste Abhängigkeitsversionen abstimmen",
                [&] { return check_fixed_dependency_constraints(platforms_, version_ids, target, stop); });
    for (const auto& [project_id, version_id] : pinned) {
        // A pinned project may be a mere dependency without an entry; then its id stands in for
        // the name.
        const auto entry = std::ranges::find(entries_, "modrinth:" + project_id, &PackMod::key);
        narrator.pinned(entry == entries_.end() ? project_id : entry->name, version_id);
    }
    return pinned;
}

Choice ContentPlanner::take_choice(const WorkAhead<Choice>& choices, std::size_t index,
                                   const Narrator& narrator, const std::stop_token& stop) const {
    return as_step(narrator, entries_[index].name, "Passende Version ermitteln",
                   [&] { return choices.take(index, stop); });
}

void ContentPlanner::check_template(const PackMod& entry, const Narrator& narrator,
                                    const std::stop_token& stop) const {
    const auto fail = [&](Fault fault) { throw Error(narrator.text_of(fault, entry.name)); };
    if (entry.contentType != "config" || !is_sha256_hex(to_lower_ascii(entry.hash)))
        fail(Fault::invalid_template);
    // The hash is compared below as text with a digest in lower case, so one with capitals could
    // never match; it gets its own fault instead of being reported as damaged.
    if (!is_sha256_hex(entry.hash)) fail(Fault::template_hash_in_capitals);
    check_content_entry_path(entry.template_path());
    if (digest_capped(context_.base.digests, pack_.folder.files.path_of(entry.hash), stop).sha256 !=
        entry.hash)
        fail(Fault::damaged_template);
}

} // namespace packs
