/*
 * Reads files whole, and puts new ones in place whole through TemporaryFile. Its constructor
 * settles the real target and opens a fresh file in the same folder, without a name where that
 * works; then come the bytes, a flush if wanted, and last the rename. A flush has to come before
 * replace_target or take_free_name, because both close the descriptor. Two functions tidy up: one
 * moves an unreadable store aside, the other deletes temporary files that were left behind.
 */
#include "core/files/files.h"

#include "core/crypto/crypto.h"
#include "core/files/flush_count.h"
#include "core/files/folders.h"
#include "core/text/text.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace fs = std::filesystem;

namespace {

/// Where a linked file really lies, so that replacing it leaves the user's link in place.
fs::path behind_links(fs::path path) {
    constexpr int most_links = 40; // as the system has it
    std::error_code no_link;
    for (int followed = 0; followed < most_links; ++followed) {
        const fs::path next = fs::read_symlink(path, no_link);
        if (no_link) return path;
        // A relative link counts from the folder that holds it: /a/b with the content c gives
        // /a/c. An absolute one replaces the whole path, as operator/ does by itself.
        path = path.parent_path() / next;
    }
    throw SystemError(ELOOP);
}

fs::path temporary_path(const fs::path& target) {
    // Together with the id and the ending, a long name would go past what a folder takes.
    constexpr std::size_t longest_name = 255;
    // With an id of 36 characters the ending has 41, so at most 214 bytes of the stem stay.
    // remove_left_temporary_files relies on this form.
    const std::string ending = "." + random_uuid() + ".tmp";
    return target.parent_path() / (target.stem().native().substr(0, longest_name - ending.size()) + ending);
}

} // namespace

void write_file_atomic(const fs::path& target, std::string_view bytes, Access access) {
    TemporaryFile file(target, access);
    file.write(bytes);
    file.flush_to_disk();
    file.replace_target();
}

std::string read_file(const fs::path& path) {
    const Descriptor file = open_file(path, O_RDONLY);
    struct stat status {};
    if (fstat(file.number(), &status) != 0) throw SystemError(errno);

    // One byte more than expected, so that the second read finds the end without growing the text.
    std::string content(static_cast<std::size_t>(status.st_size) + 1, '\0');
    std::size_t length = 0;
    // The reported size is only a first guess. For 10 bytes the text has 11: the first read brings
    // 10, the second finds room for one more and gets 0, the end.
    while (const std::size_t count =
               read_some(file.number(), content.data() + length, content.size() - length)) {
        length += count;
        // A full text has to grow before the next read, since a read into no room gives 0 and
        // would pass for the end.
        if (length == content.size()) content.resize(2 * length + 4096);
    }
    content.resize(length);
    return content;
}

std::optional<std::string> read_file_if_present(const fs::path& path) {
    try {
        return read_file(path);
    } catch (const SystemError& error) {
        if (error.number() == ENOENT || error.number() == ENOTDIR) return std::nullopt;
        throw;
    }
}

fs::path set_aside_damaged(const fs::path& store, const Clock& clock, DiagnosticLog& log, AtLink at_link) {
    const fs::path damaged = at_link == AtLink::followed ? behind_links(store) : store;
    const std::string name = damaged.stem().native() + ".damaged-" + std::to_string(clock.unix_seconds());
    fs::path aside = damaged.parent_path() / (name + damaged.extension().native());
    // rename would silently replace an earlier damaged store, so a second one within the same
    // second gets "-2" after the time. A link that leads nowhere also counts as taken.
    for (int number = 2; path_exists(aside, Links::not_followed); ++number) {
        aside.replace_filename(name + "-" + std::to_string(number) + damaged.extension().native());
    }
    if (rename(damaged.c_str(), aside.c_str()) != 0) throw SystemError(errno);
    log.write_diagnostic_log("storage",
                             store.filename().native() + " ist beschädigt, aufbewahrt als " + aside.native());
    return aside;
}

void remove_left_temporary_files(const fs::path& folder) {
    std::error_code error;
    fs::directory_iterator entry(folder, error);
    for (const fs::directory_iterator end; !error && entry != end; entry.increment(error)) {
        const fs::path& path = entry->path();
        // For "profiles.<id>.tmp" the stem is "profiles.<id>" and its extension ".<id>". The check
        // for an empty one must come first, because substr(1) would throw on it.
        const std::string id = path.stem().extension();
        std::error_code ignored;
        if (path.extension() == ".tmp" && !id.empty() && is_uuid(id.substr(1))) fs::remove(path, ignored);
    }
}

/// None where the file system or the system can't do it.
static Descriptor open_nameless(const fs::path& folder, mode_t mode) {
    // take_name reaches a nameless file only through this folder. Without it the content could
    // never get a name, so a named file is made instead.
    static const bool can_be_named = access("/proc/self/fd", X_OK) == 0;
    return Descriptor(can_be_named ? open(folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, mode) : -1);
}

TemporaryFile::TemporaryFile(const fs::path& target, Access access, AtLink at_link)
    : target_(at_link == AtLink::followed ? behind_links(target) : target) {
    if (!target_.has_filename()) throw Error("Ungültiger Pfad");
    if (target_.has_parent_path()) create_folders(target_.parent_path());

    struct stat replaced {};
    const bool exists = lstat(target_.c_str(), &replaced) == 0 && !S_ISLNK(replaced.st_mode);
    // A link may lead to a folder or to /dev/null, and root could replace even that.
    if (exists && !S_ISREG(replaced.st_mode)) throw SystemError(EEXIST);
    const bool keeps_mode = exists && access == Access::everybody;
    // A replaced file with 0640 passes that on, a new one gets 0666 less the user's mask, and
    // owner_only gives 0600 even where the old file was open to more.
    const mode_t mode = access == Access::owner_only ? 0600 : keeps_mode ? replaced.st_mode & 0777 : 0666;
    path_ = temporary_path(target_);
    file_ = open_nameless(target_.has_parent_path() ? target_.parent_path() : ".", mode);
    if (file_.number() < 0) {
        file_ = open_file(path_, O_RDWR | O_CREAT | O_EXCL, mode);
        named_ = true;
    }
    // The user's mask may have taken bits that the replaced file has.
    if (keeps_mode) fchmod(file_.number(), mode);
}

TemporaryFile::~TemporaryFile() {
    // A nameless file vanishes with its descriptor; only a name that wasn't renamed away has to be
    // removed.
    if (named_ && !kept_) unlink(path_.c_str());
}

fs::path TemporaryFile::readable_path() const {
    return named_ ? path_ : fs::path("/proc/self/fd") / std::to_string(file_.number());
}

void TemporaryFile::take_name() {
    if (named_) return;
    // The entry under /proc/self/fd is itself a link, hence AT_SYMLINK_FOLLOW. This must happen
    // while the descriptor is open.
    if (linkat(AT_FDCWD, readable_path().c_str(), AT_FDCWD, path_.c_str(), AT_SYMLINK_FOLLOW) != 0)
        throw SystemError(errno);
    named_ = true;
}

void TemporaryFile::write(std::string_view bytes) { write_all(file_.number(), bytes); }

void TemporaryFile::flush_to_disk() {
    ++flush_count;
    if (fsync(file_.number()) != 0) throw SystemError(errno);
    flushed_ = true;
}

void TemporaryFile::take_free_name() {
    take_name();
    if (const int error = file_.close()) throw SystemError(error);
    if (renameat2(AT_FDCWD, path_.c_str(), AT_FDCWD, target_.c_str(), RENAME_NOREPLACE) == 0) {
        kept_ = true;
        return;
    }
    // Network disks don't know this, but they know second names; the first one goes with this object.
    if (errno != EINVAL || link(path_.c_str(), target_.c_str()) != 0) throw SystemError(errno);
}

void TemporaryFile::replace_target() {
    take_name();
    if (const int error = file_.close()) throw SystemError(error);
    if (rename(path_.c_str(), target_.c_str()) != 0) throw SystemError(errno);
    kept_ = true;
    // The rename is a change to the folder, which flushing the file doesn't cover.
    if (flushed_) flush_folder(target_.has_parent_path() ? target_.parent_path() : ".");
}
