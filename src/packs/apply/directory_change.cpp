/*
 * Turns a finished plan into the file changes for one game directory and into the states needed to
 * undo them. is_due tells whether an application would alter anything; prepare gathers the changes
 * in change_ and returns the state of each path before and after. Both ask files_ for the fate of
 * a file and use becomes_theirs to decide what is recorded. They have to agree on that: otherwise
 * is_due could report a difference that applying doesn't remove.
 */
#include "packs/apply/directory_change.h"

#include "core/files/folders.h"
#include "packs/apply/transaction.h"
#include "packs/data/capped_file.h"
#include "packs/data/data_paths.h"
#include "platform/foundation.h"
#include "profiles/profiles.h"

#include <ranges>

namespace fs = std::filesystem;

namespace packs {

using ownership::Arrival, ownership::Departure, ownership::Fate, ownership::Wanted;

DirectoryChange::DirectoryChange(const Context& context, const OpenPack& pack, const ProfileApplyPlan& plan,
                                 const OneAtATime::Turn& turn, ownership::Bringer::Kind kind)
    : context_(context), store_(pack.folder.files), plan_(plan), bringer_{kind, pack.record.id},
      files_(context.base, plan.game_dir, context.profiles.playing_in(plan.game_dir), turn) {
    const auto paths = std::views::keys(plan.files);
    files_.belong_together({paths.begin(), paths.end()}, ownership::Listed::once_each);
}

Wanted DirectoryChange::wanted(const std::string& path, const std::string& hash) const {
    Wanted file{path, {.sha256 = hash}, {}};
    if (const auto origin = plan_.origins.find(path); origin != plan_.origins.end())
        file.origin = origin->second;
    return file;
}

// Builds the record that prepare would write and compares it with the present one in both
// directions. One file that comes is enough for an early return; so is, at the end, one owned file
// that has left the plan but still exists.
bool DirectoryChange::is_due(const std::stop_token& stop) const {
    PackFileHashes recorded;
    for (const auto& [path, hash] : plan_.files) {
        const Fate fate = files_.fate_of(bringer_, wanted(path, hash), stop);
        if (fate == Fate::comes) return true;
        if (files_.becomes_theirs(bringer_, path, fate)) recorded[path] = hash;
    }
    // Games write data in their own form, and what the pack leaves to the player is his: neither is a change.
    const auto tells = [](const PackFileHashes& record, const auto& file) {
        // For content the hash has to agree, for other files being listed is enough. A mod
        // recorded as A and now planned as B is a difference, an options.txt isn't.
        const auto known = record.find(file.first);
        return known != record.end() && (known->second == file.second || !ownership::is_content(file.first));
    };
    // A launch that had to leave the worlds as they were has none of them in its record.
    return std::ranges::any_of(recorded,
                               [&](const auto& file) {
                                   return world_of(file.first).empty() && !tells(plan_.recorded, file);
                               }) ||
           std::ranges::any_of(plan_.recorded,
                               [&](const auto& file) {
                                   // Only content counts in this direction: data that drops out of
                                   // the record has been left to the player.
                                   return ownership::is_content(file.first) && !tells(recorded, file);
                               }) ||
           std::ranges::any_of(plan_.owned, [&](const auto& owned) {
               return !plan_.files.contains(owned.first) &&
                      path_exists(plan_.game_dir / owned.first, Links::followed);
           });
}

UndoTarget DirectoryChange::prepare(const std::stop_token& stop) {
    // Follows the order of plan_.files; the fates and paths of the change are matched to it by
    // position further down.
    std::vector<Arrival> arrivals;
    for (const auto& [path, hash] : plan_.files)
        arrivals.push_back({wanted(path, hash), FileChange::CopyOf{store_.path_of(hash)}});
    std::vector<Departure> departures;
    std::vector<fs::path> of_worlds;
    for (const auto& [path, hash] : plan_.owned) {
        if (plan_.files.contains(path)) continue;
        if (world_of(path).empty())
            departures.push_back({path, {.sha256 = hash}});
        else
            of_worlds.push_back(plan_.game_dir / path); // a world goes whole, whoever has brought it
    }
    change_ = files_.plan(bringer_, std::move(arrivals), departures, stop);
    // Added after files_.plan, which judges departures by their bringer, but before the loop
    // below, so that these removals get their states for undoing too.
    for (const fs::path& file : of_worlds) change_->files.push_back({file, FileChange::Removal{}});
    rely_on_present_files(*change_);

    UndoTarget target{plan_.game_dir, plan_.ownership, {}, {}, {}};
    for (const FileChange& file : change_->files) {
        if (std::holds_alternative<FileChange::Bytes>(file.content)) continue; // a record
        const std::string path = file.target.lexically_relative(plan_.game_dir);
        // Read afresh, as time has passed since the planning. If a game has rewritten options.txt
        // from H1 to H2 since then, the check below stops the application instead of losing H2.
        const TargetState& before = target.before[path] =
            state_of_target(context_, plan_.game_dir, path, stop);
        if (!ownership::is_content(path) && !may_replace(plan_, path, before))
            throw ownership::ChangedMeanwhile(file.target);
        target.after[path] = state_after(file, stop);
    }
    PackFileHashes recorded;
    // Runs in step with plan_.files. Both loops over that map and the arrivals must keep the same
    // order, or a file would get the fate of another.
    std::size_t place = 0;
    for (const auto& [path, hash] : plan_.files) {
        const Fate fate = change_->fates[place];
        if (files_.becomes_theirs(bringer_, path, fate)) recorded[path] = hash;
        const std::string& there = change_->paths[place++];
        // A file that needs no change gets the same state before and after, so the target covers
        // it as well.
        if (fate == Fate::is_there && !target.after.contains(there)) // else it has been switched on or off
            target.before[there] = target.after[there] = hash;
    }

    context_.base.folders.ensure_path_not_linked(plan_.ownership, plan_.game_dir);
    // The old record is kept byte for byte for undoing; if there is none, previous_ownership stays
    // empty.
    if (path_exists(plan_.ownership, Links::followed)) {
        const std::string bytes = read_file_capped(plan_.ownership, largest_list);
        target.previous_ownership.emplace(bytes.begin(), bytes.end());
    }
    // Appended after the loop over the changes, so the record gets no entry among the states, and
    // only now is recorded complete.
    change_->files.push_back({plan_.ownership, FileChange::Bytes{json::write_pretty_json(recorded)}});
    return target;
}

// Gives no state for a removal. For a copy it is the hash that the target will have.
TargetState DirectoryChange::state_after(const FileChange& change, const std::stop_token& stop) const {
    const auto* copy = std::get_if<FileChange::CopyOf>(&change.content);
    if (!copy) return std::nullopt;
    // The store names its files by their hash. Only if the path built from that name is the source
    // itself does the file lie in the store; otherwise the name proves nothing and the bytes are
    // hashed.
    const std::string hash = copy->source.filename();
    if (copy->source != store_.path_of(hash)) // the player's own build, under its new name
        return digest_capped(context_.base.digests, copy->source, stop).sha256;
    // Checked while the changes are still being gathered, so a missing or damaged file ends the
    // application before the directory is touched.
    if (!store_.holds(hash, stop))
        throw Error("Vorbereitete Datei fehlt oder ist beschädigt; keine Profile verändert");
    return hash;
}

} // namespace packs
