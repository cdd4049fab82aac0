#include "servers/pack/staging_folder.h"

#include "bridge/launch_mods.h"
#include "core/files/file_transaction.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/text/text.h"
#include "core/with_text.h"
#include "modpacks/pack_state.h"
#include "servers/pack/server_pack_checks.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

template <>
struct json::Describe<servers::InstallJournalEntry> {
    using R = servers::InstallJournalEntry;
    static constexpr Field fields[] = {field<&R::target>(), field<&R::movedExisting>(), field<&R::hash>()};
    static constexpr Info info{"InstallJournalEntry", fields};
};

namespace servers {
namespace {

const std::string name_begins = "server-sync-";
constexpr std::string_view journal_file = "journal.json", backup_folder = "backup";
constexpr std::uint64_t largest_journal = 32 << 20; // twice what the largest pack needs

bool is_binding_file(std::string_view target) {
    return is_one_of(target, stored_manifest_file, modpacks::torvane_pack_state_name);
}

/// Waits unless `how` has LOCK_NB. A disk that knows no locks is no failure.
Descriptor lock_folder(const fs::path& folder, int how = LOCK_EX) {
    Descriptor opened = open_file(folder, O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
    if (flock(opened.number(), how) != 0 && errno == EWOULDBLOCK) throw SystemError(errno);
    return opened;
}

/// The folder may have come with a stranger's profile: a journal that we can't have written tells nothing.
std::vector<InstallJournalEntry> read_journal(const fs::path& file) {
    std::error_code error;
    if (!fs::is_regular_file(fs::symlink_status(file, error)) || fs::file_size(file, error) > largest_journal)
        return {};
    try {
        return json::read_record_text<std::vector<InstallJournalEntry>>(read_file(file));
    } catch (const json::ReadError&) {
        return {};
    }
}

bool holds_files(const fs::path& folder) {
    std::error_code error;
    if (!fs::is_directory(fs::symlink_status(folder, error))) return false;
    for (fs::recursive_directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
        if (!entry->is_directory(error)) return true;
    }
    return error != std::error_code();
}

} // namespace

StagingFolder::StagingFolder(const fs::path& game_dir)
    : game_dir_(game_dir), path_(path_without_links(game_dir, ".torvane") / (name_begins + random_uuid())) {
    with_text("Pack kann nicht vorbereitet werden", [&] {
        create_folders(path_.parent_path());
        // Else it could be taken for left over before it is locked.
        const Descriptor all = lock_folder(path_.parent_path());
        create_folders(path_);
        lock_ = lock_folder(path_);
    });
}

StagingFolder::StagingFolder(fs::path game_dir, fs::path path, Descriptor lock)
    : game_dir_(std::move(game_dir)), path_(std::move(path)), lock_(std::move(lock)) {}

StagingFolder::~StagingFolder() {
    // What stays is tried again at the profile's next launch.
    pass_over_errors([&] { clear_away(); });
}

void StagingFolder::clear_away() const {
    path_without_links(game_dir_, ".torvane/" + path_.filename().native());
    if (!holds_files(path_ / backup_folder) && !path_exists(path_ / journal_file, Links::followed))
        return remove_folder(path_);
    for (const FolderEntry& entry : list_folder(path_)) {
        if (!is_one_of(entry.name, backup_folder, journal_file, "manifest.json"))
            remove_folder(path_ / entry.name);
    }
}

fs::path StagingFolder::backup_of(std::string_view target) const {
    if (is_binding_file(target))
        return path_without_links(path_ / backup_folder, fs::path(target).filename().native());
    return resolve_pack_file_path(path_ / backup_folder, target);
}

void StagingFolder::begin_installation(const std::vector<InstallJournalEntry>& journal) const {
    with_text("Sicherung kann nicht erstellt werden", [&] {
        if (mkdir((path_ / backup_folder).c_str(), 0777) != 0) throw SystemError(errno);
        write_file_atomic(path_ / journal_file, json::write_compact_json(journal));
    });
}

void StagingFolder::finish_installation() const {
    if (unlink((path_ / journal_file).c_str()) != 0)
        throw Error("Pack-Zuordnung kann nicht gespeichert werden");
    flush_folder(path_);
}

void StagingFolder::undo_installation(FileDigests& digests) const {
    with_text("Rücknahme fehlgeschlagen; Sicherung im Server-Sync-Ordner erhalten", [&] {
        const std::vector<InstallJournalEntry> journal = read_journal(path_ / journal_file);
        for (auto entry = journal.rbegin(); entry != journal.rend(); ++entry) undo(*entry, digests);
        remove_folder(path_ / journal_file);
    });
}

void StagingFolder::undo(const InstallJournalEntry& entry, FileDigests& digests) const {
    fs::path target, backup;
    try {
        backup = backup_of(entry.target);
        target = path_without_links(game_dir_, entry.target);
    } catch (const Error&) {
        return; // no place that a pack writes to, or a link by now
    }
    remove_left_beside(target);
    std::error_code error;
    const bool is_the_packs =
        entry.hash && fs::is_regular_file(target, error) &&
        bridge::digest_string_matches(bridge::compute_file_digests(target, digests, {}), *entry.hash);
    if (!entry.movedExisting) {
        if (is_the_packs && unlink(target.c_str()) != 0) throw SystemError(errno);
    } else if (fs::is_regular_file(backup, error) &&
               (is_the_packs || !path_exists(target, Links::followed))) {
        create_folders(target.parent_path());
        if (rename(backup.c_str(), target.c_str()) != 0) throw SystemError(errno);
    }
}

void StagingFolder::recover_all(const fs::path& game_dir, FileDigests& digests) {
    std::vector<std::unique_ptr<StagingFolder>> left_over;
    pass_over_errors([&] {
        const fs::path parent = path_without_links(game_dir, ".torvane");
        const Descriptor all = lock_folder(parent);
        for (const FolderEntry& entry : list_folder(parent)) {
            if (!entry.name.starts_with(name_begins)) continue;
            // One that is locked belongs to the game of another profile in this directory.
            pass_over_errors([&] {
                Descriptor lock = lock_folder(parent / entry.name, LOCK_EX | LOCK_NB);
                std::unique_ptr<StagingFolder> folder(
                    new StagingFolder(game_dir, parent / entry.name, std::move(lock)));
                if (path_exists(folder->path_ / journal_file, Links::followed))
                    left_over.push_back(std::move(folder));
            });
        }
    });
    for (const auto& folder : left_over) folder->undo_installation(digests);
}

} // namespace servers
