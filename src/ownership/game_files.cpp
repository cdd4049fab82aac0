/*
 * Carries planned changes to a game directory through to the disk and keeps what is remembered of
 * that directory in step with it. A Change notes the state of the files that it was planned on;
 * carry_out locks the directories, compares those states, changes the files and only then lets
 * each GameFiles note the result. Index entries are collected in memory meanwhile and written
 * together, at the latest when the object ends. mutex_ guards the remembered state, while
 * bringing_ keeps one call of bring apart from the next.
 */
#include "ownership/game_files.h"

#include "core/text/text.h"
#include "ownership/meeting.h"
#include "platform/foundation.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace ownership {

// None stands for a file that is missing or can't be read. Two such results are equal, so a plan
// can also rely on a file being absent.
std::optional<FileState> state_of(const fs::path& path) {
    try {
        FileState state = file_state(path);
        state.changed_at = 0; // a copy of its name moves it
        return state;
    } catch (const SystemError&) {
        return std::nullopt;
    }
}

ChangedMeanwhile::ChangedMeanwhile(const fs::path& file)
    : Error(to_valid_utf8(file.filename().native()) + " wurde inzwischen geändert. Bitte erneut versuchen.") {
}

// Call this before the plan draws conclusions from the file: carry_out compares against the state
// taken here.
void Change::rely_on(const fs::path& file) { seen.emplace_back(file, state_of(file)); }

// its_game_dir is moved from at once, so the initializers after it use the member game_dir.
GameFiles::GameFiles(Foundation& base, fs::path its_game_dir, const std::vector<std::string>& profile_ids)
    : game_dir(std::move(its_game_dir)), base_(base), records_(base.data_dir, game_dir, profile_ids),
      index_(ContentIndex(game_dir, base.clock, base.log).load_content_index()) {}

/// Read when it is first needed, since most questions do without. Hold the mutex.
const Replacements& GameFiles::replacements() const {
    if (!replacements_) {
        auto stored = read_json_if_whole<std::vector<Replacement>>(game_dir / replacements_file, in_game_dir)
                          .value_or(std::vector<Replacement>());
        // Counted before the list is moved away. If fewer are left afterwards, some notes were
        // dropped, and has_old_notes_ records that the file still holds them.
        const std::size_t count = stored.size();
        replacements_.emplace(std::move(stored), [&](const std::string& name) { return is_present(name); });
        has_old_notes_ = replacements_->all().size() < count;
    }
    return *replacements_;
}

// The turn itself isn't used; the parameter makes the caller have one at hand.
GameFiles::GameFiles(Foundation& base, fs::path its_game_dir, const std::vector<std::string>& profile_ids,
                     const OneAtATime::Turn&)
    : GameFiles(base, std::move(its_game_dir), profile_ids) {}

GameFiles::~GameFiles() {
    // A destructor must not throw, so an index that can't be written is passed over here.
    pass_over_errors([&] { enter_into_index(); });
}

void GameFiles::belong_together(const std::vector<std::string>& paths, Listed how) {
    const std::lock_guard lock(mutex_);
    // The size before the insertion serves as the running number, and a name that is already there
    // keeps its first place: a, b, a gives a 0 and b 1.
    for (const std::string& path : paths) together_.emplace(name_of(path), Place{together_.size(), how});
}

void GameFiles::expect_game(const std::string& profile_id, const std::string& version,
                            std::string_view loader) {
    records_.expect_game(profile_id, version, loader);
}

Fate GameFiles::bring(const Bringer& bringer, Arrival arrival, std::stop_token stop) {
    // Held from the planning to the end of the change, so that a second call plans on what this
    // one has left behind.
    const std::lock_guard lock(bringing_);
    std::vector<Arrival> arrivals;
    arrivals.push_back(std::move(arrival));
    Change change = plan(bringer, std::move(arrivals), {}, stop);
    carry_out({&change}, stop, false);
    return change.fates.front();
}

// Call this only after the files have been changed, as it reads their sizes from the disk. It
// takes mutex_, so the caller must not hold it.
void GameFiles::note_changes(const Change& change) {
    const std::lock_guard lock(mutex_);
    replacements_ = change.replacements;
    has_old_notes_ = false;
    for (const FileChange& file : change.files) {
        const std::string path = file.target.lexically_relative(game_dir).native();
        const auto names = names_.find(project_folder(path));
        // The names in this folder haven't been gathered, so there is nothing to correct.
        if (names == names_.end()) continue;
        mod_ids_.erase(path);
        if (std::holds_alternative<FileChange::Removal>(file.content))
            names->second.erase(file.target.filename());
        else
            names->second.insert(file.target.filename());
    }
    for (ContentIndexEntry entry : change.entries) {
        const std::string name = index_key(entry.folder, entry.filename);
        // The file may lie there switched on or off, so both names are tried. One that can't be
        // read leaves the size as it was.
        for (const std::string& path : {name, switched_off(name)})
            pass_over_errors([&] { entry.size = file_state(game_dir / path).size; });
        index_[name] = entry;
        not_indexed_.push_back(std::move(entry));
    }
    // The pairs are copies, so setting the size here leaves the Change as it was planned.
    for (auto [path, digests] : change.placed) {
        brought_.insert(name_of(path.lexically_relative(game_dir).native()));
        pass_over_errors([&] { digests.size = file_state(path).size; });
        base_.digests.remember(path, digests);
    }
}

void GameFiles::enter_into_index() {
    std::vector<ContentIndexEntry> entries;
    {
        const std::lock_guard lock(mutex_);
        // Swapped out under the mutex, so that it isn't held while the index is locked and
        // written. With nothing collected, the recording returns at once.
        entries.swap(not_indexed_);
    }
    ContentIndex(game_dir, base_.clock, base_.log).record_content_index_entries(entries);
}

// Several changes, even of different game directories, go through one call of change_files. If
// that throws, nothing is noted in any GameFiles.
void carry_out(const std::vector<Change*>& changes, std::stop_token stop, bool flush) {
    std::vector<FileChange> files;
    // A set, so that a directory shared by several changes is locked once, and so that every call
    // takes its locks in the same order and two can't wait for each other.
    std::set<fs::path> game_dirs;
    ChangeOptions options{.flush = flush};
    for (const Change* change : changes) {
        files.insert(files.end(), change->files.begin(), change->files.end());
        // Only the new places are filled, which keeps folders parallel to files. With two files
        // from the first change and three from the second, places 0 and 1 get the first directory
        // and 2 to 4 the second.
        options.folders.resize(files.size(), change->in->game_dir);
        options.journals = &change->in->base_.journals;
        game_dirs.insert(change->in->game_dir);
    }
    // From here on the player can't switch a file on or off, so no second version appears beside a new one.
    options.guard = [&] {
        auto locks = std::make_shared<std::vector<std::unique_ptr<StoreLock>>>();
        for (const fs::path& game_dir : game_dirs) locks->push_back(std::make_unique<StoreLock>(game_dir));
        for (const Change* change : changes) {
            // The states are compared only once all locks are held; before that, a file could
            // still be switched between the comparison and the change.
            for (const auto& [path, state] : change->seen) {
                if (state_of(path) == state) continue;
                // A world's lock stands for the world.
                throw ChangedMeanwhile(path.filename() == "session.lock" ? path.parent_path() : path);
            }
        }
        // The locks last as long as somebody keeps this pointer, so they go on protecting the
        // files after the guard has returned.
        return locks;
    };
    change_files(files, stop, options);
    for (const Change* change : changes) change->in->note_changes(*change);
}

} // namespace ownership
