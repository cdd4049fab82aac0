#include "core/files/file_transaction.h"

#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/json_store.h"
#include "core/tasks/tasks.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <set>

namespace fs = std::filesystem;

namespace {

/// By which a journal knows a file again. A new name changes none of it.
struct KnownFile {
    std::uint64_t inode = 0, size = 0; // inode 0: there is none
    std::int64_t modified_at = 0;
    bool operator==(const KnownFile&) const = default;
};

struct JournalEntry {
    std::string path; // below the journal's folder
    KnownFile before, after;
    std::string keepAs;
};

} // namespace

template <>
struct json::Describe<KnownFile> {
    static constexpr Field fields[] = {field<&KnownFile::inode>(), field<&KnownFile::size>(),
                                       field<&KnownFile::modified_at>("modifiedAt")};
    static constexpr Info info{"KnownFile", fields};
};

template <>
struct json::Describe<JournalEntry> {
    static constexpr Field fields[] = {field<&JournalEntry::path>(), field<&JournalEntry::before>(),
                                       field<&JournalEntry::after>(), field<&JournalEntry::keepAs>()};
    static constexpr Info info{"JournalEntry", fields};
};

namespace {

using Step = FileChangeFailed::Step;

constexpr std::size_t files_at_once = 8;

/// A name that would be too long for the disk is told by its digest.
fs::path beside(const fs::path& target, const char* ending) {
    constexpr std::size_t longest_name = 255;
    const std::string name = target.filename().native() + ending;
    if (name.size() <= longest_name) return target.native() + ending;
    return target.parent_path() / (sha256_hex(target.filename().native()) + ending);
}

constexpr const char *new_ending = ".torvane-tmp", *old_ending = ".torvane-old";

fs::path new_beside(const fs::path& target) { return beside(target, new_ending); }
fs::path old_beside(const fs::path& target) { return beside(target, old_ending); }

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

void move_file(const fs::path& from, const fs::path& to) {
    if (rename(from.c_str(), to.c_str()) != 0) throw SystemError(errno);
}

/// It is waited for once all files are written.
void let_disk_begin(const Descriptor& file) { sync_file_range(file.number(), 0, 0, SYNC_FILE_RANGE_WRITE); }

void write_beside(const FileChange& change, const std::stop_token& stop) {
    remove_left_beside(change.target);
    const fs::path fresh = new_beside(change.target);
    const auto* move = std::get_if<FileChange::MoveOf>(&change.content);
    const bool has_moved = move != nullptr && rename(move->source.c_str(), fresh.c_str()) == 0;
    if (move != nullptr && !has_moved && errno != EXDEV) throw SystemError(errno);
    const Descriptor file = open_file(fresh, has_moved ? O_RDONLY : O_WRONLY | O_CREAT | O_EXCL);
    if (const auto* copy = std::get_if<FileChange::CopyOf>(&change.content))
        copy_content(copy->source, file.number(), stop);
    else if (const auto* bytes = std::get_if<FileChange::Bytes>(&change.content))
        write_all(file.number(), bytes->bytes);
    else if (!has_moved)
        copy_content(move->source, file.number(), stop);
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
    if (!flush) return;
    run_parallel(changes.size(), files_at_once, stop, [&](std::size_t index, std::stop_token) {
        if (is_removal(changes[index])) return;
        as_step(index, Step::write, [&] {
            const Descriptor file = open_file(new_beside(changes[index].target), O_RDONLY);
            if (fdatasync(file.number()) != 0) throw SystemError(errno);
        });
    });
}

/// How far one change has come.
struct Progress {
    fs::path earlier; // where the file lies that stood at the target
    bool placed = false;
};

void swap_in(const FileChange& change, std::size_t index, Progress& progress) {
    const fs::path fresh = new_beside(change.target);
    if (struct stat status{}; lstat(change.target.c_str(), &status) == 0) {
        if (S_ISDIR(status.st_mode)) throw FileChangeFailed(SystemError(EISDIR), index, Step::move_away);
        const bool is_kept = !change.keep_as.empty();
        // In one step where the disk can, so that the target is never missing.
        if (!is_kept && !is_removal(change) &&
            renameat2(AT_FDCWD, fresh.c_str(), AT_FDCWD, change.target.c_str(), RENAME_EXCHANGE) == 0) {
            progress = {fresh, true};
            return;
        }
        const fs::path earlier = is_kept ? change.keep_as : old_beside(change.target);
        if (is_kept) as_step(index, Step::make_keep_folder, [&] { create_folders(earlier.parent_path()); });
        as_step(index, Step::move_away, [&] { move_file(change.target, earlier); });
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
    for (const FileChange& change : changes) folders.insert(change.target.parent_path());
    for (const fs::path& folder : folders) flush_folder(folder);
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
    const std::shared_ptr<void> guard = options.guard ? options.guard() : nullptr;
    if (renameat2(AT_FDCWD, move->source.c_str(), AT_FDCWD, change.target.c_str(), RENAME_NOREPLACE) != 0)
        return false;
    constexpr off_t large = 1 << 16;
    if (struct stat status{}; stat(change.target.c_str(), &status) == 0 && status.st_size >= large)
        pass_over_errors([&] { let_disk_begin(open_file(change.target, O_RDONLY)); });
    return true;
}

KnownFile look_at(const fs::path& path) {
    struct stat status {};
    if (lstat(path.c_str(), &status) != 0) return {};
    return {status.st_ino, static_cast<std::uint64_t>(status.st_size),
            status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec};
}

/// Before the content `is_written`, the journal only tells what may have been left beside the targets.
void write_journal(const ChangeJournal& journal, const std::vector<FileChange>& changes, bool is_written) {
    constexpr KnownFile unfinished{UINT64_MAX};
    std::vector<JournalEntry> entries;
    for (const FileChange& change : changes) {
        if (!lies_in(change.target, journal.folder)) continue;
        entries.push_back({change.target.lexically_relative(journal.folder).native(), look_at(change.target),
                           !is_written          ? unfinished
                           : is_removal(change) ? KnownFile()
                                                : look_at(new_beside(change.target)),
                           change.keep_as.native()});
    }
    write_file_atomic(journal.file, json::write_compact_json(entries));
}

void remove_journals(const ChangeOptions& options) {
    for (const ChangeJournal& journal : options.journals) unlink(journal.file.c_str());
}

} // namespace

void change_files(const std::vector<FileChange>& changes, std::stop_token stop,
                  const ChangeOptions& options) {
    std::vector<Progress> progress(changes.size());
    std::shared_ptr<void> guard;
    try {
        if (changes.size() == 1 && moves_at_once(changes.front(), options)) return;
        if (changes.size() > 1 && options.flush) {
            pass_over_errors([&] {
                for (const ChangeJournal& journal : options.journals) write_journal(journal, changes, false);
            });
        }
        write_all_beside(changes, options.flush, stop);
        if (options.guard) guard = options.guard();
        if (changes.size() > 1) {
            for (const ChangeJournal& journal : options.journals) write_journal(journal, changes, true);
        }
        for (std::size_t index = 0; index < changes.size(); ++index)
            swap_in(changes[index], index, progress[index]);
    } catch (FileChangeFailed& failure) {
        failure.rollback_error = take_back(changes, progress);
        remove_sources(changes);
        remove_journals(options);
        throw;
    } catch (...) {
        take_back(changes, progress);
        remove_sources(changes);
        remove_journals(options);
        throw;
    }
    guard.reset();
    for (const FileChange& change : changes) remove_left_beside(change.target);
    remove_sources(changes);
    if (options.flush) flush_folders(changes);
    remove_journals(options);
}

void finish_changes(const ChangeJournal& journal) {
    const auto entries = read_json_if_whole<std::vector<JournalEntry>>(journal.file);
    if (!entries) return;
    std::vector<FileChange> made;
    for (std::size_t index = 0; index < entries->size(); ++index) {
        const JournalEntry& entry = (*entries)[index];
        const fs::path target = journal.folder / entry.path;
        FileChange change{target, FileChange::Removal{}, entry.keepAs};
        const bool is_removal = entry.after == KnownFile();
        if (!is_removal) change.content = FileChange::MoveOf{};
        Progress progress;
        // What is kept may have been moved away already.
        const KnownFile there = look_at(target);
        const bool is_open = there == entry.before || (there == KnownFile() && !is_removal);
        if (is_open && (is_removal || look_at(new_beside(target)) == entry.after))
            swap_in(change, index, progress);
        made.push_back(std::move(change));
    }
    for (const FileChange& change : made) remove_left_beside(change.target);
    flush_folders(made);
    unlink(journal.file.c_str());
}

void remove_left_beside(const fs::path& target) {
    unlink(new_beside(target).c_str());
    unlink(old_beside(target).c_str());
}

void remove_all_left_in(const fs::path& folder) {
    std::set<fs::path> targets;
    std::error_code missing;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder, missing)) {
        const std::string name = entry.path().native();
        for (const std::string_view ending : {new_ending, old_ending}) {
            if (name.ends_with(ending)) targets.insert(name.substr(0, name.size() - ending.size()));
        }
    }
    for (const fs::path& target : targets) {
        if (!path_exists(target, Links::not_followed) && path_exists(old_beside(target), Links::not_followed))
            rename(new_beside(target).c_str(), target.c_str());
        remove_left_beside(target);
    }
}
