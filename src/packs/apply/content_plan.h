// From a pack's entries to the files that one game directory is to get: a release is chosen for each entry,
// fixed dependencies are settled, and all files are brought into the pack's store. Profiles and free
// directories go the same way and differ in how it is told.
#pragma once

#include "packs/apply/plan.h"
#include "packs/resolve/last_choices.h"
#include "packs/store/pack_store.h"

namespace packs {

/// Hears of each step in the order of the entries, on the caller's thread, and has the words for what fails.
class Narrator {
public:
    enum class Fault {
        invalid_template,
        template_hash_in_capitals,
        damaged_template,
        required_unavailable, // of an entry's name
        two_versions,         // of a project
        two_files             // at a path
    };

    virtual ~Narrator() = default;

    /// Twice for each entry: before the dependencies are settled, and before its files are planned.
    virtual void next_entry(const PackMod&) {}
    virtual void settling_dependencies() {}
    virtual void pinned(const std::string& /*project_name*/, const std::string& /*version_id*/) {}
    virtual void found(const PackMod& entry, const PackVersionChoice& choice) = 0;
    virtual void unavailable(const PackMod& entry) = 0;
    /// The entry comes without this project, which it requires.
    virtual void missing(const PackMod& entry, const std::string& title) = 0;

    virtual std::string text_of(Fault fault, const std::string& subject) const = 0;
    /// For a step that needs the web.
    virtual std::string text_of_failure(const std::string& /*entry_name*/, const std::string& /*step*/,
                                        const std::string& cause) const {
        return cause;
    }
};

struct ContentPlan {
    PackFileHashes files;
    /// Of entries that have no release any more. What the pack has placed of these stays.
    PackFileHashes unavailable_files;
    Origins origins;

    /// Adds all files to a plan that was just begun.
    void add_to(ProfileApplyPlan& plan) const;
};

/// Serves all directories of one application, so that nothing is asked for or fetched twice.
class ContentPlanner {
public:
    ContentPlanner(const Context& context, const OpenPack& pack, Platforms& platforms);

    const std::vector<PackMod>& entries() const { return entries_; }

    /// A preview fetches nothing, and plans only the templates.
    ContentPlan plan(const std::filesystem::path& game_dir, const Game& game, Narrator& narrator,
                     bool is_preview, std::stop_token stop);

private:
    PinnedVersions settle_dependencies(const WorkAhead<Choice>& choices, const Target& target,
                                       Narrator& narrator, const std::stop_token& stop) const;
    Choice take_choice(const WorkAhead<Choice>& choices, std::size_t index, const Narrator& narrator,
                       const std::stop_token& stop) const;
    void check_template(const PackMod& entry, const Narrator& narrator, const std::stop_token& stop) const;

    const Context& context_;
    const OpenPack& pack_;
    const std::vector<PackMod> entries_;
    Platforms& platforms_;
    Downloads downloads_;
    const std::filesystem::path chosen_file_;
    Chosen chosen_;
};

} // namespace packs
