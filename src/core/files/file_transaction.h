// Many files are put in place, or none. All new content is first written beside its target and flushed, so
// that a full disk is met while nothing has changed;
// then come only renames, which are taken back when one fails.
//
// A killed launcher leaves each file whole, but some old and some new. With a journal, the rest of the
// changes is made later (ChangeJournals::finish_in).
#pragma once

#include "core/error.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <variant>
#include <vector>

class ChangeJournals;

struct FileChange {
    struct Removal {};
    struct CopyOf {
        std::filesystem::path source; // stays, and shares no name with the target
        bool with_time = false;       // of its last change
    };
    struct MoveOf {
        std::filesystem::path source; // gone afterwards, whatever comes of it
    };
    struct Bytes {
        std::string bytes;
    };

    std::filesystem::path target;
    std::variant<Removal, CopyOf, MoveOf, Bytes> content;
    /// Where the file that stands at the target is moved to, on the same disk; the target is missing for a
    /// moment then. When this is empty, that file goes once all changes are made.
    std::filesystem::path keep_as = {};
};

/// Its text is that of the cause.
class FileChangeFailed : public Error {
public:
    enum class Step { make_folder, write, make_keep_folder, move_away };
    FileChangeFailed(const Error& cause, std::size_t change_index, Step failed_step)
        : Error(cause), index(change_index), step(failed_step) {}

    std::size_t index; // in the list of changes
    Step step;
    /// Why not all was taken back. The earlier files then lie at their `keep_as`, or beside their targets.
    std::optional<std::string> rollback_error;
};

struct ChangeOptions {
    const ChangeJournals* journals = nullptr;
    /// For the journal, by the places of the changes: in which folder's turn each is finished.
    std::vector<std::filesystem::path> folders = {};
    /// Called when all content is written and nothing has changed. It may throw; what it gives is held until
    /// the changes are made.
    std::function<std::shared_ptr<void>()> guard = {};
    /// Whether the content has to outlast a loss of power. Else that is for the caller to see to.
    bool flush = true;
};

/// Makes the changes in their order; each target stands once in the list. Missing folders are made, and stay.
/// Removing what isn't there is no failure. Links are the caller's to refuse. Throws FileChangeFailed, or
/// Stopped while nothing has changed yet.
void change_files(const std::vector<FileChange>& changes, std::stop_token stop = {},
                  const ChangeOptions& options = {});
