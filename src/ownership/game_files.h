// The way of every file into a game directory that a room brings there, and out of it again. All records are
// asked here, so that a project has one file in its folder, but where a modpack or server lists two; nothing
// goes that is somebody else's, and a killed launcher leaves all of a change or nothing of it.
//
//     GameFiles files(base, game_dir, profiles.playing_in(game_dir), turn);
//     if (files.fate_of(bringer, wanted, stop) != Fate::comes) return;
//     ... fetch it ...
//     Change change = files.plan(bringer, {{wanted, FileChange::MoveOf{fetched}}}, {}, stop);
//     carry_out({&change}, stop);
#pragma once

#include "core/files/file_digests.h"
#include "core/files/file_transaction.h"
#include "ownership/content_index.h"
#include "ownership/records.h"
#include "ownership/replacements.h"

#include <mutex>
#include <set>

struct Foundation;

namespace ownership {

/// Who brings a file decides what becomes of another version of its project.
struct Bringer {
    enum class Kind {
        player,         // from the search or the list, or fetched by hand
        modpack,        // when it is installed, repaired or updated
        server,         // the pack of a server or of a friend's world
        pack,           // one of the player's packs when he applies it, or a snapshot that he restores
        pack_at_launch, // one that is applied before each launch
        mandatory,      // a mod that the maker demands
        recommended,    // one that he only offers
        undo            // brings back what an application had replaced
    };
    Kind kind;
    std::string pack_id = {};          // of one of the player's packs
    bool has_made_the_profile = false; // a server, whose pack is the profile's modpack
};

struct Wanted {
    std::string path;     // in the game directory; that of an optional file may end with ".disabled"
    Digests digests = {}; // as far as they are known
    std::optional<ContentIndexEntry> origin = {}; // of a file whose project is known
};

struct Arrival : Wanted {
    decltype(FileChange::content) content;
    bool comes_back = false; // to where it had lain before somebody replaced it; takes no other's place
};

/// What a record names and its owner no longer wants.
struct Departure {
    std::string path;
    Digests digests = {}; // with another content it is the player's, and stays
};

enum class Fate {
    comes,
    is_there,   // this very file, switched on or off
    place_taken // another version stands for it
};

/// What becomes of two versions of one mod that stand in one list.
enum class Listed {
    as_it_is,        // both come: a modpack's and a server's list is its author's matter
    once_each,       // one of the player's packs: the first stays where a loader would take both for one mod
    if_no_other_does // what the launcher itself adds to a list
};

class GameFiles;

/// Thrown instead of carrying out a change whose files somebody has changed since it was planned. Nothing has
/// happened then, so it can be planned again.
class ChangedMeanwhile : public Error {
public:
    using Error::Error;
    explicit ChangedMeanwhile(const std::filesystem::path& file);
};

/// What is to change in one directory. It is carried out before the next is planned there.
struct Change {
    /// From now on nobody else may touch this file, or make one there. For what is about to be read.
    void rely_on(const std::filesystem::path& file);

    std::vector<Fate> fates = {};        // by the places of the arrivals
    std::vector<std::string> paths = {}; // where each lies afterwards; empty where its place is taken
    std::vector<FileChange> files = {};  // more may be added, such as the bringer's own record

    // For carry_out.
    GameFiles* in = nullptr;
    std::vector<std::pair<std::filesystem::path, std::optional<FileState>>> seen =
        {}; // what the plan relies on
    std::vector<std::pair<std::filesystem::path, Digests>> placed = {};
    std::vector<ContentIndexEntry> entries = {};
    Replacements replacements = {};
};

class GameFiles {
public:
    /// For questions alone. `profile_ids` are those of all profiles that play in the directory.
    GameFiles(Foundation& base, std::filesystem::path its_game_dir,
              const std::vector<std::string>& profile_ids);
    /// For whoever has the directory's turn.
    GameFiles(Foundation& base, std::filesystem::path its_game_dir,
              const std::vector<std::string>& profile_ids, const OneAtATime::Turn& turn);
    GameFiles(const GameFiles&) = delete;
    /// The content index learns of what has come.
    ~GameFiles();

    const std::filesystem::path game_dir;

    /// What one pack brings, before it asks about any of it. What is listed first comes before what is listed
    /// later.
    void belong_together(const std::vector<std::string>& paths, Listed how);

    /// The profile gets another game once its mods have come, which are for that one.
    void expect_game(const std::string& profile_id, const std::string& version, std::string_view loader);

    /// Whether a file has to be fetched. Reads no other jar. Throws when the player may not replace what is
    /// there. A mod tells its ids only when it has come, so its place may still turn out to be taken.
    Fate fate_of(const Bringer& bringer, const Wanted& wanted, std::stop_token stop) const;

    /// Finds out what has to change for these to come and go. Changes nothing.
    Change plan(const Bringer& bringer, std::vector<Arrival> arrivals,
                const std::vector<Departure>& departures, std::stop_token stop);

    /// Plans and carries out one arrival among many that come side by side, without waiting for the disk.
    /// From any thread.
    Fate bring(const Bringer& bringer, Arrival arrival, std::stop_token stop);

    /// Records where the files came from that have come so far. Throws when it can't.
    void enter_into_index();

    /// The files that lie there and are other versions of its project, as far as names and the index tell.
    std::vector<std::string> other_versions_of(const Wanted& wanted, std::stop_token stop) const;

    /// Whether a record of somebody else names the file, and not with another content than this.
    bool belongs_to_another(const Bringer& bringer, const std::string& path,
                            const Digests& content = {}) const;
    bool is_named_by(Owner::Kind kind, const std::string& path) const;
    /// Whether a modpack's or pack's own record is to name the file that it wanted, once it has met this
    /// fate. What lay there and no record names is the player's, and stays when the bringer drops it. One
    /// whose place a server's has taken comes when that goes.
    bool becomes_theirs(const Bringer& bringer, const std::string& path, Fate fate) const;
    /// Whether by this file the player has only updated one of the modpack's, which it still is.
    bool updates_modpack(const std::string& path) const;
    /// The player's, and those that a record still names, whose place this file has taken. When a server no
    /// longer wants it, they come back, or it stays.
    std::vector<Replacement> owed_for(const std::string& path) const;
    /// Whether this file was replaced by another, which is still there.
    bool was_replaced(const std::string& path, const Digests& digests) const;
    /// Those in the three folders that the index doesn't know: a platform may tell their projects.
    std::vector<std::string> unknown_files() const;

private:
    friend void carry_out(const std::vector<Change*>& changes, std::stop_token stop, bool flush);

    struct Other;
    struct Meeting;
    class Planning;

    // meeting.cpp. Hold the mutex, but for the first three.
    bool is_only_for(const Bringer& bringer, const std::string& path) const;
    std::optional<Fate> fate_by_name(const Bringer& bringer, const Wanted& wanted,
                                     const std::stop_token& stop) const;
    bool yields_at_home(const Bringer& bringer, const Wanted& wanted) const;
    Meeting meet(const Bringer& bringer, const Wanted& wanted, const std::set<std::string>& mod_ids,
                 const std::stop_token& stop,
                 const std::function<bool(const std::string& path)>& passes_over = {}) const;
    std::vector<Other> others_of(const Wanted& wanted, const std::set<std::string>& mod_ids,
                                 const std::stop_token& stop) const;
    const std::set<std::string>& names_in(const std::string& folder) const;
    void learn_mod_ids(const std::string& folder, const std::stop_token& stop) const;
    bool is_indexed(const std::string& path, const std::stop_token& stop) const;
    bool is_present(const std::string& path) const;
    bool lie_side_by_side(const std::string& name, const std::string& other) const;
    bool comes_first(const std::string& name, const std::string& other) const;

    const Replacements& replacements() const;
    std::vector<Replacement> owed_by(const std::string& path) const; // see owed_for
    void note_changes(const Change& change);

    Foundation& base_;
    Records records_;
    std::mutex bringing_;      // held by bring(), before the next
    mutable std::mutex mutex_; // guards what follows; held for moments, and while jars tell their ids
    mutable std::optional<Replacements> replacements_;
    mutable bool has_old_notes_ = false; // on the disk, whose successors have gone
    IndexEntries index_;
    std::vector<ContentIndexEntry> not_indexed_;
    struct Place {
        std::size_t number;
        Listed how;
    };
    std::map<std::string, Place> together_; // by name: where it stands in the pack's list
    std::set<std::string> brought_;         // since this was made, by name; records don't tell of them yet
    mutable std::map<std::string, std::set<std::string>> names_;   // by folder
    mutable std::map<std::string, std::set<std::string>> mod_ids_; // by path
};

/// Makes all changes of several directories, or none. Throws ChangedMeanwhile. Without `flush`, the caller
/// sees to it that the disk has all.
void carry_out(const std::vector<Change*>& changes, std::stop_token stop, bool flush = true);

} // namespace ownership
