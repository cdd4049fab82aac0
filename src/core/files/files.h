// Files on the disk: read whole and replaced whole.
#pragma once

#include "core/diagnostic_log.h"
#include "core/files/descriptor.h"
#include "core/json/records.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

/// Who may read a file that is written.
enum class Access { everybody, owner_only };

/// Replaces the file in one step: a fresh temporary file beside it, flushed to the disk, renamed over it.
/// Missing folders are made. Whoever opens the file finds the old content or the new one, whole. Throws
/// SystemError, or "Ungültiger Pfad" for a path without a folder; the temporary file is gone then and the
/// target as it was.
void write_file_atomic(const std::filesystem::path& target, std::string_view bytes,
                       Access access = Access::everybody);

/// Writes a record as indented JSON through write_file_atomic.
template <class T>
void write_json_atomic(const std::filesystem::path& target, const T& value,
                       Access access = Access::everybody) {
    write_file_atomic(target, json::write_pretty_json(value), access);
}

/// The whole file. Throws SystemError.
std::string read_file(const std::filesystem::path& path);
/// Nothing when there is no such file; throws when it is there and can't be read.
std::optional<std::string> read_file_if_present(const std::filesystem::path& path);

/// What becomes of a target that is a link.
enum class AtLink {
    followed, // it stays one: what it points to is replaced
    replaced  // nothing is written outside the target's folder
};

/// Moves a store that can't be read out of the way, under a name that says so
/// ("profiles.damaged-1767000000.json"), and names it in the diagnostic log.
std::filesystem::path set_aside_damaged(const std::filesystem::path& store, const Clock& clock,
                                        DiagnosticLog& log, AtLink at_link = AtLink::followed);

/// A temporary file beside its target, gone again unless it is renamed into place. Where the file system can,
/// it has no name until then, so that a killed writer leaves nothing behind.
class TemporaryFile {
public:
    /// Makes a new, empty file, and missing folders. Its name is the target's with a fresh id and "tmp" as
    /// its extension. The new file has the mode of the one that it replaces.
    explicit TemporaryFile(const std::filesystem::path& target, Access access = Access::everybody,
                           AtLink at_link = AtLink::followed);
    TemporaryFile(const TemporaryFile&) = delete;
    ~TemporaryFile();

    const std::filesystem::path& path() const { return path_; }
    /// Under which it can be opened for reading, as long as it hasn't been renamed.
    std::filesystem::path readable_path() const;
    int descriptor() const { return file_.number(); }
    void write(std::string_view bytes);
    void flush_to_disk();
    /// Closes the file and renames it over the target. When it was flushed, so is its new name.
    void replace_target();
    /// The same where nothing has the target's name yet; throws SystemError (EEXIST) otherwise.
    void take_free_name();

private:
    void take_name();

    std::filesystem::path target_, path_;
    Descriptor file_;
    bool named_ = false;
    bool flushed_ = false;
    bool kept_ = false;
};

/// Removes the temporary files that killed writers have left in a folder. Nobody may write there meanwhile.
void remove_left_temporary_files(const std::filesystem::path& folder);
