#include "core/files/file_transaction.h"

#include "core/files/folders.h"
#include "core/tasks/tasks.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <set>

namespace fs = std::filesystem;

namespace {

using Step = FileChangeFailed::Step;

constexpr std::size_t files_at_once = 8;

fs::path new_beside(const fs::path& target) { return target.native() + ".torvane-tmp"; }
fs::path old_beside(const fs::path& target) { return target.native() + ".torvane-old"; }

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

void write_beside(const FileChange& change, const std::stop_token& stop) {
    remove_left_beside(change.target);
    const Descriptor file = open_file(new_beside(change.target), O_WRONLY | O_CREAT | O_EXCL);
    if (const auto* copy = std::get_if<FileChange::CopyOf>(&change.content))
        copy_content(copy->source, file.number(), stop);
    else
        write_all(file.number(), std::get<FileChange::Bytes>(change.content).bytes);
    if (struct stat replaced{}; stat(change.target.c_str(), &replaced) == 0 && S_ISREG(replaced.st_mode))
        fchmod(file.number(), replaced.st_mode & 0777);
    // The disk begins now, and is waited for once all files are written.
    sync_file_range(file.number(), 0, 0, SYNC_FILE_RANGE_WRITE);
}

void write_all_beside(const std::vector<FileChange>& changes, const std::stop_token& stop) {
    run_parallel(changes.size(), files_at_once, stop, [&](std::size_t index, std::stop_token inner) {
        const FileChange& change = changes[index];
        if (is_removal(change)) return;
        as_step(index, Step::make_folder, [&] { create_folders(change.target.parent_path()); });
        as_step(index, Step::write, [&] { write_beside(change, inner); });
    });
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

} // namespace

void change_files(const std::vector<FileChange>& changes, std::stop_token stop) {
    std::vector<Progress> progress(changes.size());
    try {
        write_all_beside(changes, stop);
        for (std::size_t index = 0; index < changes.size(); ++index)
            swap_in(changes[index], index, progress[index]);
    } catch (FileChangeFailed& failure) {
        failure.rollback_error = take_back(changes, progress);
        throw;
    } catch (...) {
        take_back(changes, progress);
        throw;
    }
    for (const FileChange& change : changes) remove_left_beside(change.target);
    flush_folders(changes);
}

void remove_left_beside(const fs::path& target) {
    unlink(new_beside(target).c_str());
    unlink(old_beside(target).c_str());
}
