/*
 * Makes a list of file changes, and tries to put the earlier files back when one fails. New
 * content is first written beside the targets, several files at a time; only then is the guard
 * taken, the journal note completed and one file after the other swapped in by renames. Each swap
 * records in its Progress where the earlier file went, which is what the way back relies on. A
 * single move to a free place can skip all this and be one rename.
 */
#include "core/files/file_transaction.h"

#include "core/files/change_journals.h"
#include "core/files/descriptor.h"
#include "core/files/folders.h"
#include "core/tasks/tasks.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <map>
#include <set>

namespace fs = std::filesystem;

namespace {

using Step = FileChangeFailed::Step;

constexpr std::size_t files_at_once = 8;

bool is_removal(const FileChange& change) {
    return std::holds_alternative<FileChange::Removal>(change.content);
}

template <class Body>
void as_step(std::size_t index, Step step, Body body) {
    try {
        body();
    } catch (const SystemError& error) {
        throw FileChangeFailed(error, index, step);
    }
}

/// It is waited for once all files are written.
void let_disk_begin(const Descriptor& file) { sync_file_range(file.number(), 0, 0, SYNC_FILE_RANGE_WRITE); }

void write_beside(const FileChange& change, const std::stop_token& stop) {
    // Something left under the same name by a killed run would make O_EXCL fail below.
    remove_left_beside(change.target);
    const fs::path fresh = new_beside(change.target);
    const auto* move = std::get_if<FileChange::MoveOf>(&change.content);
    // A rename can't cross disks: EXDEV leads to a copy, any other error ends the change. A moved
    // file is opened read-only, which is enough to set its mode.
    const bool has_moved = move != nullptr && rename(move->source.c_str(), fresh.c_str()) == 0;
    if (move != nullptr && !has_moved && errno != EXDEV) throw SystemError(errno);
    const Descriptor file = open_file(fresh, has_moved ? O_RDONLY : O_WRONLY | O_CREAT | O_EXCL);
    const auto* copy = std::get_if<FileChange::CopyOf>(&change.content);
    if (copy != nullptr)
        copy_content(copy->source, file.number(), stop);
    else if (const auto* bytes = std::get_if<FileChange::Bytes>(&change.content))
        write_all(file.number(), bytes->bytes);
    else if (!has_moved)
        copy_content(move->source, file.number(), stop);
    if (copy != nullptr && copy->with_time) copy_modification_time(copy->source, file.number());
    // The new file takes over the permission bits of the one it replaces, such as 0755 of a
    // program.
    if (struct stat replaced{}; stat(change.target.c_str(), &replaced) == 0 && S_ISREG(replaced.st_mode))
        fchmod(file.number(), replaced.st_mode & 0777);
    let_disk_begin(file);
}

void write_all_beside(const std::vector<FileChange>& changes, bool flush, const std::stop_token& stop) {
    run_parallel(changes.size(), files_at_once, stop, [&](std::size_t index, std::stop_token inner) {
        const FileChange& change = changes[index];
        if (is_removal(change)) return;
        as_step(index, Step::make_folder, [&] { create_folders(change.target.parent_path()); });
        as_step(index, Step::write, [&] { write_beside(change, inner); });
    });
    const auto first = std::ranges::find_if_not(changes, is_removal);
    if (!flush || first == changes.end()) return;
    std::vector<fs::path> written;
    for (const FileChange& change : changes) {
        if (!is_removal(change)) written.push_back(new_beside(change.target));
    }
    // The files are flushed together, so a failure can't be told to belong to one; it is reported
    // on the first change that writes a file.
    const auto index = static_cast<std::size_t>(first - changes.begin());
    as_step(index, Step::write, [&] { flush_together(written, stop); });
}

/// How far one change has come.
struct Progress {
    fs::path earlier; // where the file lies that stood at the target
    bool placed = false;
};

/// Needs no journal, and nothing can fail after it.
bool is_one_step(const std::vector<FileChange>& changes) {
    // Keeping the earlier file takes a second rename, so even a lone change then needs the journal
    // and a way back.
    return changes.size() == 1 && changes.front().keep_as.empty();
}

void swap_in(const FileChange& change, std::size_t index, Progress& progress, bool is_only_one) {
    const fs::path fresh = new_beside(change.target);
    // lstat, so that a link is itself replaced or removed, not the file it leads to. With nothing
    // at the target, only the last move remains to be done.
    if (struct stat status{}; lstat(change.target.c_str(), &status) == 0) {
        if (S_ISDIR(status.st_mode)) throw FileChangeFailed(SystemError(EISDIR), index, Step::move_away);
        const bool is_kept = !change.keep_as.empty();
        if (is_only_one) {
            as_step(index, Step::write, [&] {
                if (!is_removal(change))
                    move_file(fresh, change.target);
                else if (unlink(change.target.c_str()) != 0)
                    throw SystemError(errno);
            });
            return;
        }
        // In one step where the disk can, so that the target is never missing.
        if (!is_kept && !is_removal(change) &&
            renameat2(AT_FDCWD, fresh.c_str(), AT_FDCWD, change.target.c_str(), RENAME_EXCHANGE) == 0) {
            // The exchange has left the earlier file under the fresh name, from where take_back
            // can move it back.
            progress = {fresh, true};
            return;
        }
        const fs::path earlier = is_kept ? change.keep_as : old_beside(change.target);
        if (is_kept) as_step(index, Step::make_keep_folder, [&] { create_folders(earlier.parent_path()); });
        as_step(index, Step::move_away, [&] { move_file(change.target, earlier); });
        // Set only after the move has succeeded; else take_back would look for a file that never
        // left its target.
        progress.earlier = earlier;
    }
    if (is_removal(change)) return;
    as_step(index, Step::write, [&] { move_file(fresh, change.target); });
    progress.placed = true;
}

/// Goes on after a failure, and gives the text of the first one.
std::optional<std::string> take_back(const std::vector<FileChange>& changes,
                                     const std::vector<Progress>& progress) {
    std::optional<std::string> failure;
    // Undoes the swaps in reverse order. An earlier file is moved over the new one; where there
    // was none, the new one is deleted. A change that wasn't reached has neither, and only loses
    // what was written beside its target.
    for (std::size_t index = changes.size(); index-- > 0;) {
        const fs::path& target = changes[index].target;
        try {
            if (!progress[index].earlier.empty())
                move_file(progress[index].earlier, target);
            else if (progress[index].placed && unlink(target.c_str()) != 0)
                throw SystemError(errno);
            remove_left_beside(target);
        } catch (const SystemError& error) {
            if (!failure) failure = error.what();
        }
    }
    return failure;
}

void flush_folders(const std::vector<FileChange>& changes) {
    std::set<fs::path> folders;
    // A rename is sure to outlast a power cut only once its folder is flushed. The changes already
    // stand, so errors no longer count.
    for (const FileChange& change : changes) folders.insert(change.target.parent_path());
    std::erase_if(folders, [](const fs::path& folder) { return !is_folder(folder); });
    pass_over_errors([&] { flush_together({folders.begin(), folders.end()}); });
}

/// Of a moved file that had to be copied, the source is still there.
void remove_sources(const std::vector<FileChange>& changes) {
    for (const FileChange& change : changes) {
        if (const auto* move = std::get_if<FileChange::MoveOf>(&change.content)) unlink(move->source.c_str());
    }
}

/// A file whose place is free needs one rename. Else nothing has happened.
bool moves_at_once(const FileChange& change, const ChangeOptions& options) {
    const auto* move = std::get_if<FileChange::MoveOf>(&change.content);
    if (move == nullptr || options.flush) return false;
    as_step(0, Step::make_folder, [&] { create_folders(change.target.parent_path()); });
    // Held for this rename only: on false it is released before the long writing begins, and
    // change_files takes it anew.
    const std::shared_ptr<void> guard = options.guard ? options.guard() : nullptr;
    // Fails when the target exists or lies on another disk; the longer way then deals with both.
    if (renameat2(AT_FDCWD, move->source.c_str(), AT_FDCWD, change.target.c_str(), RENAME_NOREPLACE) != 0)
        return false;
    constexpr off_t large = 1 << 16;
    if (struct stat status{}; stat(change.target.c_str(), &status) == 0 && status.st_size >= large)
        pass_over_errors([&] { let_disk_begin(open_file(change.target, O_RDONLY)); });
    return true;
}

/// A file that replaces another is told from it by its size and time, so these differ.
std::optional<KnownFile> look_at_new(const FileChange& change, const std::optional<KnownFile>& before) {
    if (is_removal(change)) return std::nullopt;
    const fs::path fresh = new_beside(change.target);
    const std::optional<KnownFile> after = look_at(fresh);
    // With equal size and time, the note couldn't tell the new file from the old. Its time is
    // moved on by two seconds, from 100.5 s to 102.5 s, and read again, since the disk may round
    // it.
    if (!after || after != before) return after;
    constexpr std::int64_t second = 1'000'000'000, coarsest = 2; // some disks count every other second
    const timespec times[] = {{0, UTIME_OMIT},
                              {after->modifiedAt / second + coarsest, after->modifiedAt % second}};
    utimensat(AT_FDCWD, fresh.c_str(), times, AT_SYMLINK_NOFOLLOW);
    return look_at(fresh);
}

// Written twice: first with paths only, so that unfinished files can be cleared away, then with
// the state before and after each change, so that the swaps can be completed.
void write_note(const ChangeJournals::Note& note, const std::vector<FileChange>& changes,
                const ChangeOptions& options, bool is_written) {
    NotedChanges noted{is_written, {}};
    std::map<fs::path, std::size_t> places;
    for (std::size_t index = 0; index < changes.size(); ++index) {
        const fs::path& folder = options.folders.at(index);
        // Groups the changes by folder in order of first appearance: with folders A, B, A, the
        // third change joins part 0.
        const auto [place, is_new] = places.try_emplace(folder, noted.parts.size());
        if (is_new) noted.parts.push_back({note.text_of(folder), {}});
        const FileChange& change = changes[index];
        NotedChange& entry = noted.parts[place->second].changes.emplace_back();
        entry.path = note.text_of(change.target);
        if (!is_written) continue;
        entry.before = look_at(change.target);
        entry.after = look_at_new(change, entry.before);
        if (!change.keep_as.empty()) entry.keepAs = note.text_of(change.keep_as);
    }
    note.write(noted, is_written && options.flush);
}

} // namespace

void change_files(const std::vector<FileChange>& changes, std::stop_token stop,
                  const ChangeOptions& options) {
    if (changes.empty()) return;
    std::vector<Progress> progress(changes.size());
    std::shared_ptr<void> guard;
    std::optional<ChangeJournals::Note> note;
    try {
        if (changes.size() == 1 && moves_at_once(changes.front(), options)) return;
        if (options.journals != nullptr) {
            note.emplace(*options.journals);
            // Without it, something may be left beside the targets: no reason to fail.
            pass_over_errors([&] { write_note(*note, changes, options, false); });
        }
        write_all_beside(changes, options.flush, stop);
        // Taken only after the slow writing, so that others are held up just for the swaps.
        if (options.guard) guard = options.guard();
        // Must follow the writing, as it states that all new content is there, and precede the
        // first swap. An error here is not passed over: without this note, a kill between two
        // swaps would leave only some files changed.
        if (note && !is_one_step(changes)) write_note(*note, changes, options, true);
        for (std::size_t index = 0; index < changes.size(); ++index)
            swap_in(changes[index], index, progress[index], is_one_step(changes));
    } catch (FileChangeFailed& failure) {
        // Guard and note both outlive this call, so the files are put back under the same
        // protection as they were swapped.
        failure.rollback_error = take_back(changes, progress);
        remove_sources(changes);
        throw;
    } catch (...) {
        take_back(changes, progress);
        remove_sources(changes);
        throw;
    }
    guard.reset();
    // The note, if there is one, lasts until the function returns, so a launcher killed during
    // this clearing still knows what to finish.
    for (const FileChange& change : changes) remove_left_beside(change.target);
    remove_sources(changes);
    if (options.flush) flush_folders(changes);
}
