// What an application leaves behind so that it can be undone:
//
//     backups/order.json         the ids of all applications, the oldest first
//     backups/<id>/undo.json     the state of every path before and after
//     backups/<id>/<sha-256>     each earlier content
//     backups/<id>/undone        there when the application isn't in effect any more: what the undo has left
#pragma once

#include "packs/apply/plan.h"

#include <set>

namespace packs {

/// The SHA-256 of the file at a path; nothing when there is none.
using TargetState = std::optional<std::string>;
using TargetStates = std::map<std::string, TargetState>;

struct UndoTarget {
    std::filesystem::path game;
    std::filesystem::path ownership;
    std::optional<std::vector<std::uint8_t>> previous_ownership; // that file's bytes
    TargetStates before, after;                                  // of the same paths
};

struct Undo {
    std::vector<UndoTarget> targets;
};

/// What is still to be undone in each target, by path. The ownership file stands for the pack's record.
using Remainder = std::vector<std::set<std::string>>;

/// Made where it is needed. The caller holds the pack's lock.
class Backup {
public:
    Backup(const PackFolder& folder, std::string its_id)
        : id(std::move(its_id)), path(folder.backups() / id), folder_(folder) {}

    const std::string id;
    const std::filesystem::path path;

    /// Keeps each earlier content. The application counts as in effect from now on.
    void write(const Undo& undo, std::stop_token stop) const;

    struct Place {
        std::filesystem::path game_dir;
        std::string path;
    };
    /// Contents from game directories, by hash. Only what the pack has anyway is shared with it: all else
    /// goes with the backup.
    void keep(const std::map<std::string, Place>& contents, std::stop_token stop) const;
    /// With the directories where they are now: the data folder may have moved with all its profiles.
    Undo load(const Context& context) const;

    /// The newest of the later applications that have changed one of these directories and are in effect.
    std::optional<std::string> find_newer(const Context& context,
                                          const std::vector<std::filesystem::path>& game_dirs) const;
    /// All of it at first, and also when an older launcher has undone it, which didn't note what it left.
    Remainder still_to_undo(const Undo& undo) const;
    void mark_as_undone(const Remainder& left = {}) const;

private:
    const PackFolder& folder_;
};

/// A file isn't what the pack has placed or may replace.
[[noreturn]] void fail_changed_locally(const std::string& path);

/// Their ids, sorted as texts.
std::vector<std::string> list_prepared_backups(const PackFolder& folder);

} // namespace packs

template <>
struct json::Describe<packs::UndoTarget> {
    using R = packs::UndoTarget;
    static constexpr Field fields[] = {
        field<&R::game>(),   field<&R::ownership>(), field<&R::previous_ownership>(),
        field<&R::before>(), field<&R::after>(),
    };
    static constexpr Info info{"UndoTarget", fields};
};

template <>
struct json::Describe<packs::Undo> {
    static constexpr Field fields[] = {field<&packs::Undo::targets>()};
    static constexpr Info info{"Undo", fields};
};
