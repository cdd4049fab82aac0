// What an application changes in one game directory, where GameFiles decide what each file meets.
#pragma once

#include "ownership/game_files.h"
#include "packs/apply/backup.h"
#include "packs/store/pack_store.h"

namespace packs {

class DirectoryChange {
public:
    /// The plan must outlive it.
    DirectoryChange(const Context& context, const OpenPack& pack, const ProfileApplyPlan& plan,
                    const OneAtATime::Turn& turn, ownership::Bringer::Kind kind);

    /// Reads only what isn't known yet, so that a launch that finds all in place touches no jar.
    bool is_due(const std::stop_token& stop) const;

    /// Finds out what will change, and what undoes it. Changes nothing.
    UndoTarget prepare(const std::stop_token& stop);
    /// For ownership::carry_out, after `prepare`.
    ownership::Change& change() { return *change_; }
    /// Throws when the content index can't be written.
    void enter_into_index() { files_.enter_into_index(); }

private:
    ownership::Wanted wanted(const std::string& path, const std::string& hash) const;
    TargetState state_after(const FileChange& change, const std::stop_token& stop) const;

    const Context& context_;
    const ContentStore& store_;
    const ProfileApplyPlan& plan_;
    const ownership::Bringer bringer_;
    ownership::GameFiles files_;
    std::optional<ownership::Change> change_;
};

} // namespace packs
