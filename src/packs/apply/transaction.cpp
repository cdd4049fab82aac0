#include "packs/apply/transaction.h"

#include "core/files/file_transaction.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/text/text.h"
#include "packs/data/capped_file.h"
#include "packs/data/data_paths.h"
#include "packs/store/pack_store.h"
#include "packs/work_ahead.h"
#include "platform/foundation.h"
#include "profiles/profiles.h"

namespace fs = std::filesystem;

namespace {

struct UndoTarget {
    fs::path game;
    fs::path ownership;
    std::optional<std::vector<std::uint8_t>> previous_ownership; // that file's bytes
    packs::TargetStates before, after;                           // of the same paths
};

struct Undo {
    std::vector<UndoTarget> targets;
};

} // namespace

template <>
struct json::Describe<UndoTarget> {
    using R = UndoTarget;
    static constexpr Field fields[] = {
        field<&R::game>(),   field<&R::ownership>(), field<&R::previous_ownership>(),
        field<&R::before>(), field<&R::after>(),
    };
    static constexpr Info info{"UndoTarget", fields};
};

template <>
struct json::Describe<Undo> {
    static constexpr Field fields[] = {field<&Undo::targets>()};
    static constexpr Info info{"Undo", fields};
};

namespace packs {
namespace {

constexpr const char *undo_file = "undo.json", *unfinished_mark = "unfinished";

TargetState hash_in(const PackFileHashes& hashes, const std::string& path) {
    const auto found = hashes.find(path);
    return found == hashes.end() ? TargetState() : found->second;
}

[[noreturn]] void fail_changed_locally(const std::string& path) {
    throw Error("Lokale Mod-Datei weicht ab: " + path + ". Bitte zuerst sichern oder entfernen.");
}

/// Looks at the paths side by side, and has `check` judge them in their order.
TargetStates states_of(const Context& context, const fs::path& game_dir,
                       const std::vector<std::string>& paths, const std::stop_token& stop,
                       const std::function<void(const std::string& path, const TargetState&)>& check) {
    const WorkAhead<TargetState> found(paths.size(), files_at_once,
                                       [&](std::size_t index, std::stop_token inner) {
                                           return state_of_target(context, game_dir, paths[index], inner);
                                       });
    TargetStates states;
    for (std::size_t index = 0; index < paths.size(); ++index)
        check(paths[index], states[paths[index]] = found.take(index, stop));
    return states;
}

/// The changes that take game directories from one state to another. What is as it should be is left alone.
class Changes {
public:
    /// Each content lies in `contents` under its hash.
    explicit Changes(fs::path contents) : contents_(std::move(contents)) {}

    void add_files(const fs::path& game_dir, const TargetStates& current, const TargetStates& wanted) {
        for (const auto& [path, hash] : wanted) {
            const fs::path target = game_dir / path;
            remove_left_beside(target);
            if (current.at(path) == hash) continue;
            if (hash)
                changes_.push_back({target, FileChange::CopyOf{contents_ / *hash}});
            else
                changes_.push_back({target, FileChange::Removal{}});
        }
    }

    void add(FileChange change) { changes_.push_back(std::move(change)); }

    /// The backup counts as unfinished until this has succeeded.
    void make(FileDigests& digests, const fs::path& backup, const std::stop_token& stop) const {
        change_files(changes_, stop);
        std::error_code ignored;
        fs::remove(backup / unfinished_mark, ignored);
        // The next launch needn't read what was just copied.
        for (const FileChange& change : changes_) {
            if (const auto* copy = std::get_if<FileChange::CopyOf>(&change.content))
                pass_over_errors(
                    [&] { digests.remember(change.target, digests.of(copy->source, {.sha256 = true})); });
        }
    }

private:
    const fs::path contents_;
    std::vector<FileChange> changes_;
};

UndoTarget describe_change(const Context& context, const ContentStore& store, const ProfileApplyPlan& plan,
                           const std::stop_token& stop) {
    UndoTarget target{plan.game, plan.ownership, {}, check_profile_targets(context, plan, stop), {}};
    for (const auto& [path, before] : target.before) {
        const TargetState& after = target.after[path] = hash_in(plan.files, path);
        if (after && after != before && !store.holds(*after, stop))
            throw Error("Vorbereitete Datei fehlt oder ist beschädigt; keine Profile verändert");
    }
    context.base.folders.ensure_path_not_linked(plan.ownership);
    if (path_exists(plan.ownership, Links::followed)) {
        const std::string bytes = read_file_capped(plan.ownership, largest_list);
        target.previous_ownership.emplace(bytes.begin(), bytes.end());
    }
    return target;
}

/// Earlier contents go through the pack's store, so that all backups share them.
void write_backup(const ContentStore& store, const Undo& undo, const fs::path& backup,
                  const std::stop_token& stop) {
    struct Place {
        fs::path game_dir;
        std::string path;
    };
    std::map<std::string, Place> places;
    std::vector<std::string> hashes;
    for (const UndoTarget& target : undo.targets) {
        for (const auto& [path, hash] : target.before) {
            if (hash && places.emplace(*hash, Place{target.game, path}).second) hashes.push_back(*hash);
        }
    }
    create_folders(backup);
    for_each_parallel(hashes, files_at_once, stop, [&](const std::string& hash, std::stop_token inner) {
        const Place& place = places.at(hash);
        if (!store.holds(hash, inner) && store.add_file(place.game_dir / place.path, inner).sha256 != hash)
            fail_changed_locally(place.path);
        store.share(hash, backup / hash, inner);
    });
    store.flush(hashes, stop);
    write_file_atomic(backup / unfinished_mark, "");
    write_json_atomic(backup / undo_file, undo);
}

/// The states that the target's paths have now.
TargetStates check_unchanged_since(const Context& context, const UndoTarget& target, bool was_cut_short,
                                   const std::stop_token& stop) {
    std::vector<std::string> paths;
    for (const auto& [path, hash] : target.before) paths.push_back(path);
    context.base.folders.ensure_path_not_linked(target.ownership);
    return states_of(context, target.game, paths, stop,
                     [&](const std::string& path, const TargetState& state) {
                         const auto after = target.after.find(path);
                         if (after != target.after.end() && state == after->second) return;
                         if (was_cut_short && state == target.before.at(path)) return;
                         throw Error(to_valid_utf8((target.game / path).native()) +
                                     " wurde seit der Anwendung verändert; Rücknahme abgebrochen");
                     });
}

void check_copies(const Context& context, const UndoTarget& target, const fs::path& backup,
                  const std::stop_token& stop) {
    for (const auto& [path, hash] : target.before) {
        if (hash && (!is_sha256_hex(*hash) ||
                     digest_capped(context.base.digests, backup / *hash, stop).sha256 != *hash))
            throw Error("Beschädigte Sicherung; keine Dateien wiederhergestellt");
    }
}

} // namespace

TargetState state_of_target(const Context& context, const fs::path& game_dir, const std::string& path,
                            std::stop_token stop) {
    check_content_entry_path(path);
    const fs::path target = game_dir / path;
    context.base.folders.ensure_path_not_linked(target);
    if (!path_exists(target, Links::followed)) return std::nullopt;
    return digest_capped(context.base.digests, target, std::move(stop)).sha256;
}

bool may_replace(const ProfileApplyPlan& plan, const std::string& path, const TargetState& state) {
    return !state || state == hash_in(plan.owned, path) || state == hash_in(plan.files, path);
}

TargetStates check_profile_targets(const Context& context, const ProfileApplyPlan& plan,
                                   std::stop_token stop) {
    std::vector<std::string> paths;
    for (const auto& [path, hash] : plan.owned) paths.push_back(path);
    for (const auto& [path, hash] : plan.files) {
        if (!plan.owned.contains(path)) paths.push_back(path);
    }
    return states_of(context, plan.game, paths, stop, [&](const std::string& path, const TargetState& state) {
        if (!may_replace(plan, path, state)) fail_changed_locally(path);
    });
}

bool changes_anything(const Context& context, const ProfileApplyPlan& plan, std::stop_token stop) {
    if (plan.recorded != plan.files) return true;
    return std::ranges::any_of(check_profile_targets(context, plan, std::move(stop)), [&](const auto& state) {
        return state.second != hash_in(plan.files, state.first);
    });
}

fs::path apply_pack_files_to_profiles(const Context& context, const PackFolder& folder,
                                      const std::vector<ProfileApplyPlan>& plans, std::stop_token stop) {
    Undo undo;
    Changes changes(folder.files.folder());
    for (const ProfileApplyPlan& plan : plans) {
        const UndoTarget& target =
            undo.targets.emplace_back(describe_change(context, folder.files, plan, stop));
        changes.add_files(plan.game, target.before, target.after);
        changes.add({plan.ownership, FileChange::Bytes{json::write_pretty_json(plan.files)}});
    }

    const fs::path backup = folder.backups() / random_uuid();
    try {
        write_backup(folder.files, undo, backup, stop);
    } catch (...) {
        pass_over_errors([&] { remove_folder(backup); });
        throw;
    }
    try {
        changes.make(context.base.digests, backup, stop);
    } catch (const FileChangeFailed& failure) {
        const std::string rollback = failure.rollback_error
                                         ? "Err(" + json::write_compact_json(*failure.rollback_error) + ")"
                                         : "Ok(())";
        throw Error(failure.what() + (". Rücknahme aller Profile: " + rollback) +
                    ". Sicherung: " + to_valid_utf8(backup.native()));
    }
    return backup;
}

std::vector<std::string> list_prepared_backups(const PackFolder& folder) {
    std::vector<std::string> ids;
    if (!path_exists(folder.backups(), Links::followed)) return ids;
    for (const FolderEntry& entry : list_folder(folder.backups())) {
        if (std::error_code missing; fs::is_regular_file(folder.backups() / entry.name / undo_file, missing))
            ids.push_back(to_valid_utf8(entry.name));
    }
    std::ranges::sort(ids);
    return ids;
}

void restore_prepared_backup(const Context& context, const std::string& pack_id, const std::string& backup_id,
                             std::stop_token stop) {
    if (!is_uuid(backup_id)) throw Error("Ungültige Sicherung");
    const OpenPack pack = context.store.open(pack_id, stop);
    const fs::path backup = pack.folder.backups() / backup_id;
    // It is as long as the application was large.
    const auto undo = json::read_record_text<Undo>(read_file_capped(backup / undo_file, UINT64_MAX));

    std::vector<fs::path> game_dirs;
    for (const UndoTarget& target : undo.targets) game_dirs.push_back(target.game);
    const OneAtATime::Turn turns = take_turns_between_games(context, game_dirs, stop);

    const bool was_cut_short = path_exists(backup / unfinished_mark, Links::followed);
    std::vector<TargetStates> current;
    for (const UndoTarget& target : undo.targets)
        current.push_back(check_unchanged_since(context, target, was_cut_short, stop));
    for (const UndoTarget& target : undo.targets) check_copies(context, target, backup, stop);

    Changes changes(backup);
    for (std::size_t index = undo.targets.size(); index-- > 0;) {
        const UndoTarget& target = undo.targets[index];
        changes.add_files(target.game, current[index], target.before);
        if (const auto& bytes = target.previous_ownership)
            changes.add({target.ownership, FileChange::Bytes{{bytes->begin(), bytes->end()}}});
        else
            changes.add({target.ownership, FileChange::Removal{}});
    }
    write_file_atomic(backup / unfinished_mark, "");
    changes.make(context.base.digests, backup, stop);
}

} // namespace packs
