/*
 * Keeps journals of file changes and finishes those that a program left behind. A Note writes one
 * journal and removes it when it is destroyed; the constructor of ChangeJournals collects what
 * still lies in the folder. finish_in then completes the changes of one folder and shortens or
 * removes their journals. With isWritten set a change is carried through, otherwise only the
 * temporary neighbours go. The mutex guards the list left_, but isn't held while the changes are
 * carried out.
 */
#include "core/files/change_journals.h"

#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/json_store.h"
#include "core/text/text.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <set>

namespace fs = std::filesystem;

template <>
struct json::Describe<KnownFile> {
    static constexpr Field fields[] = {field<&KnownFile::size>(), field<&KnownFile::modifiedAt>()};
    static constexpr Info info{"KnownFile", fields};
};

template <>
struct json::Describe<NotedChange> {
    using R = NotedChange;
    static constexpr Field fields[] = {field<&R::path>(), field<&R::before>(), field<&R::after>(),
                                       field<&R::keepAs>()};
    static constexpr Info info{"NotedChange", fields};
};

template <>
struct json::Describe<NotedPart> {
    static constexpr Field fields[] = {field<&NotedPart::folder>(), field<&NotedPart::changes>()};
    static constexpr Info info{"NotedPart", fields};
};

template <>
struct json::Describe<NotedChanges> {
    static constexpr Field fields[] = {field<&NotedChanges::isWritten>(), field<&NotedChanges::parts>()};
    static constexpr Info info{"NotedChanges", fields};
};

namespace {

fs::path journals_in(const fs::path& data_dir) { return data_dir / "unfinished-changes"; }

void write_journal(const fs::path& file, const NotedChanges& changes, bool flush) {
    TemporaryFile journal(file);
    journal.write(json::write_compact_json(changes));
    if (flush) journal.flush_to_disk();
    journal.replace_target();
}

/// A name that would be too long for the disk is told by its digest.
fs::path beside(const fs::path& target, const char* ending) {
    constexpr std::size_t longest_name = 255;
    // The ending counts too: a name of 250 bytes with ".torvane-tmp" would have 262, so it becomes
    // 64 digits and the ending. The result depends on the target alone, so a later run finds the
    // same file.
    const std::string name = target.filename().native() + ending;
    if (name.size() <= longest_name) return target.native() + ending;
    return target.parent_path() / (sha256_hex(target.filename().native()) + ending);
}

} // namespace

fs::path new_beside(const fs::path& target) { return beside(target, ".torvane-tmp"); }
fs::path old_beside(const fs::path& target) { return beside(target, ".torvane-old"); }

void remove_left_beside(const fs::path& target) {
    // Results are ignored, since often neither file exists.
    unlink(new_beside(target).c_str());
    unlink(old_beside(target).c_str());
}

void move_file(const fs::path& from, const fs::path& to) {
    // rename replaces an existing file in one step, but only within one file system.
    if (rename(from.c_str(), to.c_str()) != 0) throw SystemError(errno);
}

std::optional<KnownFile> look_at(const fs::path& path) {
    struct stat status {};
    // lstat looks at a symbolic link itself, not at what it points to. Any failure counts as
    // nothing being there.
    if (lstat(path.c_str(), &status) != 0) return std::nullopt;
    // Nanoseconds since 1970: 1 second and 5 nanoseconds are 1000000005.
    return KnownFile{static_cast<std::uint64_t>(status.st_size),
                     status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec};
}

ChangeJournals::ChangeJournals(fs::path data_dir) : data_dir_(std::move(data_dir)) {
    const fs::path journals = journals_in(data_dir_);
    remove_left_temporary_files(journals);
    std::error_code missing;
    // A folder that doesn't exist sets the error code and gives an empty loop.
    for (const fs::directory_entry& journal : fs::directory_iterator(journals, missing)) {
        if (auto changes = read_json_if_whole<NotedChanges>(journal.path()))
            left_.push_back({journal.path(), std::move(*changes)});
        else
            unlink(journal.path().c_str()); // cut off by a loss of power: nothing had changed yet
    }
}

std::vector<fs::path> ChangeJournals::unfinished_folders() const {
    const std::lock_guard lock(mutex_);
    // Several journals may name the same folder; the set lists it once.
    std::set<fs::path> folders;
    for (const Left& left : left_) {
        for (const NotedPart& part : left.changes.parts) folders.insert(path_of(part.folder));
    }
    return {folders.begin(), folders.end()};
}

void ChangeJournals::finish_in(const fs::path& folder) {
    // A disk that isn't there now may come back; what lay in the data folder won't.
    if (!is_folder(folder) && !lies_in(folder, data_dir_)) return;
    const auto is_there = [&](const NotedPart& part) { return is_same_folder(path_of(part.folder), folder); };
    // Others finish their folders side by side. A part stays noted until it is done.
    std::vector<Left> found;
    {
        const std::lock_guard lock(mutex_);
        for (const Left& left : left_) {
            Left part{left.file, {left.changes.isWritten, {}}};
            std::ranges::copy_if(left.changes.parts, std::back_inserter(part.changes.parts), is_there);
            if (!part.changes.parts.empty()) found.push_back(std::move(part));
        }
    }
    for (Left& left : found) {
        std::set<fs::path> changed;
        for (NotedPart& part : left.changes.parts) {
            // The predicate does the work: finish carries a change out, and those that it couldn't
            // complete stay in the part. The parent folder is noted either way, as a failed
            // attempt may have moved something.
            std::erase_if(part.changes, [&](const NotedChange& change) {
                changed.insert(path_of(change.path).parent_path());
                return finish(change, left.changes.isWritten);
            });
        }
        // Comes before the journal is shortened: after a loss of power a change must not be
        // missing from both the folder and the journal.
        for (const fs::path& each : changed) flush_folder(each);

        const std::lock_guard lock(mutex_);
        // Searched for again, because other threads may have erased entries while the lock was
        // free.
        const auto noted = std::ranges::find(left_, left.file, &Left::file);
        std::vector<NotedPart>& parts = noted->changes.parts;
        // This folder's parts are replaced by what is left of them: of three changes with one
        // failure, that one comes back. Parts of other folders stay as they are.
        std::erase_if(parts, is_there);
        std::ranges::copy_if(left.changes.parts, std::back_inserter(parts),
                             [](const NotedPart& part) { return !part.changes.empty(); });
        if (parts.empty()) {
            unlink(left.file.c_str());
            left_.erase(noted);
        } else {
            // If this fails, the longer journal remains. Repeating a finished change does little
            // harm to the order of things: a target that already has its new state is left alone.
            pass_over_errors([&] { write_journal(left.file, noted->changes, true); });
        }
    }
}

/// Whether nothing is left to do.
bool ChangeJournals::finish(const NotedChange& change, bool is_written) const {
    const fs::path target = path_of(change.path), fresh = new_beside(target);
    const fs::path earlier = change.keepAs.empty() ? old_beside(target) : path_of(change.keepAs);
    try {
        const std::optional<KnownFile> there = look_at(target);
        // The new file counts only when its size and time are those noted, so one that was cut off
        // while being written isn't moved into place.
        const bool is_whole = change.after && look_at(fresh) == change.after;
        if (!is_written) {
            // Nothing had changed yet.
        } else if (!there) {
            // The target is missing, as between moving the old file away and the new one in. The
            // new file completes the change; without it the earlier one returns. For a deletion
            // nothing is left to move.
            if (is_whole)
                move_file(fresh, target);
            else if (change.after && path_exists(earlier, Links::not_followed))
                move_file(earlier, target);
        } else if (there == change.before && (is_whole || !change.after)) {
            // The target is still the file noted before the change. Had it any other state, it
            // would be left untouched, be it the finished result or somebody's later edit.
            if (!change.keepAs.empty()) {
                create_folders(earlier.parent_path());
                move_file(target, earlier);
            }
            // Without a new file this can only be a deletion, by the condition above. With keepAs
            // the move has already emptied the place.
            if (is_whole)
                move_file(fresh, target);
            else if (change.keepAs.empty() && unlink(target.c_str()) != 0)
                throw SystemError(errno);
        }
        // Reached only when nothing was thrown, so a failed attempt keeps the files that the next
        // one needs.
        remove_left_beside(target);
        return true;
    } catch (const SystemError&) {
        return false;
    }
}

// Joining with an absolute path yields that path alone, so both forms that text_of writes are read
// back here.
fs::path ChangeJournals::path_of(const std::string& text) const { return data_dir_ / percent_decode(text); }

ChangeJournals::Note::Note(const ChangeJournals& journals)
    : data_dir_(journals.data_dir_), file_(journals_in(data_dir_) / (random_uuid() + ".json")) {}

// Also runs when an exception ends the change, so a journal stays behind only if the program stops
// before this. The file may never have been written, which unlink merely reports.
ChangeJournals::Note::~Note() { unlink(file_.c_str()); }

void ChangeJournals::Note::write(const NotedChanges& changes, bool flush) const {
    write_journal(file_, changes, flush);
}

std::string ChangeJournals::Note::text_of(const fs::path& path) const {
    // Names on the disk need be no text.
    return percent_encode((lies_in(path, data_dir_) ? path.lexically_relative(data_dir_) : path).native());
}
