/*
 * Brings one offered file into a profile's game directory. `place` first looks whether the file is
 * there already, downloads it into a folder of its own if not, and only then takes the directory's
 * turn, in which the change is planned and carried out. So a slow download holds nobody up, but
 * whatever was found out before the turn may be outdated in it and is asked again. `fetch_again`
 * is the way for a caller who has the turn already and wants a damaged file replaced.
 */
#include "content/receiver.h"

#include "content/content_lookup.h"
#include "core/files/folders.h"
#include "core/files/names.h"
#include "ownership/game_files.h"

#include <unistd.h>

#include <algorithm>

namespace fs = std::filesystem;

namespace content {
namespace {

using Kind = ownership::Bringer::Kind;

const char* const not_there = "Profil nicht gefunden";

ownership::Wanted wanted_by(const Offer& offer) {
    // The path is relative to the game directory and written with "/": folder "mods" and file
    // "a.jar" give "mods/a.jar".
    ownership::Wanted wanted{
        offer.entry.folder + "/" + offer.entry.filename, ownership::published_digest(offer.digest), {}};
    // Without a project id there is no origin to record, and so nothing that ties the file to
    // other versions.
    if (!offer.entry.projectId.empty()) wanted.origin = offer.entry;
    return wanted;
}

/// The file, lying in the folder under its own name.
ownership::Arrival fetch(const Offer& offer, const FolderInMaking& folder, std::stop_token stop) {
    // The arrival only names this file as the one to move. The folder must therefore live until
    // the change has been carried out.
    const fs::path file = folder.path() / offer.entry.filename;
    ownership::Arrival arrival{wanted_by(offer), FileChange::MoveOf{file}};
    arrival.digests = offer.download(file, stop).keep();
    return arrival;
}

} // namespace

Receiver::Receiver(Foundation& base, Profiles& profiles, ContentLookup& lookup, const std::string& profile_id)
    : id(profile_id), was_there(profiles.load_profile_store().find(profile_id) != nullptr),
      content(base, profiles, profile_id), base_(base), profiles_(profiles), lookup_(lookup) {}

Placed Receiver::place(const Offer& offer, std::stop_token stop, const Check& check) const {
    const ContentIndexEntry& entry = offer.entry;
    // The name comes from the offer. One that would lead out of the folder is refused before
    // anything is fetched.
    if (!child_inside(content.game_dir / entry.folder, entry.filename))
        throw Error("Ungültiger Dateiname: " + entry.filename);
    if (check) check(content.game_dir);
    try {
        if (was_there) profiles_.ensure_played_folder_is_there(profiles_.find_profile(id));
        // Declared out here so that the folder with the download outlasts the branch below and is
        // still there when the change is carried out.
        std::optional<FolderInMaking> fetched;
        ownership::Arrival arrival{wanted_by(offer), {}};
        if (is_there_already(arrival, stop)) {
            // The file's own path serves as the source, so nothing is downloaded. It is the path
            // from the beginning, which still holds if the profile plays elsewhere by now.
            arrival.content = FileChange::CopyOf{content.game_dir / arrival.path};
        } else {
            fetched.emplace(content.game_dir / ".torvane");
            arrival = fetch(offer, *fetched, stop);
        }
        // From here on `game_dir` counts, not `content.game_dir`: the profile may have moved to
        // another directory during the download.
        auto [game_dir, turn] = take_turn(stop);
        if (check) check(game_dir);
        ownership::GameFiles files(base_, game_dir, profiles_.playing_in(game_dir), turn);
        ownership::Change change = files.plan({Kind::player}, {arrival}, {}, stop);
        ownership::carry_out({&change}, stop);
        const fs::path path = game_dir / change.paths.front();
        // The size is read while the turn is still held here. The turn then goes to the caller, so
        // nobody else changes the file before `Placed` is gone.
        return {game_dir, path, file_state(path).size, std::move(turn)};
    } catch (const std::runtime_error&) {
        // Any such error may just be the result of the profile's deletion. If it is deleted, the
        // player gets that reason instead; otherwise the error goes on as it was.
        if (!is_deleted()) throw;
    }
    remove_empty_folders();
    throw Error(not_there);
}

/// By its digest. Throws when the player may not replace what is there.
bool Receiver::is_there_already(const ownership::Wanted& wanted, std::stop_token stop) const {
    const std::string filename = fs::path(wanted.path).filename(),
                      folder = fs::path(wanted.path).parent_path();
    const ContentType& type = content_type(type_of_folder(folder));
    // Without one, any file of that name would do.
    const bool has_digest = ownership::are_equal(wanted.digests, wanted.digests).has_value();
    // At most two rounds. The first goes by what is known already. If the file isn't found and the
    // lookup can identify more files, the second judges again with that knowledge, and then ends
    // either way.
    for (bool all_are_known = false;; all_are_known = true) {
        const ownership::GameFiles files(base_, content.game_dir, profiles_.playing_in(content.game_dir));
        const ownership::Fate fate = files.fate_of({Kind::player}, wanted, stop);
        if (!is_listed_as(type, filename)) {
            // Both types are the same here and the name isn't listed, so the first other version
            // found makes this throw. Where there is none, the file replaces nothing and may come.
            for (const std::string& other : files.other_versions_of(wanted, stop))
                refuse_other_folder(fs::path(other).filename(), type, filename, type);
        }
        if (fate == ownership::Fate::is_there && has_digest) return true;
        if (all_are_known || !lookup_.identify_files(files, stop)) return false;
    }
}

bool Receiver::is_deleted() const { return was_there && profiles_.load_profile_store().find(id) == nullptr; }

/// The download has made them again. They go when nobody else plays there.
void Receiver::remove_empty_folders() const {
    if (!profiles_.playing_in(content.game_dir).empty()) return;
    // `rmdir` removes only empty folders, so a directory with files in it stays. The inner folder
    // has to go first, or the outer one would never be empty.
    for (const fs::path& folder : {content.game_dir / ".torvane", content.game_dir}) rmdir(folder.c_str());
}

std::pair<fs::path, OneAtATime::Turn> Receiver::take_turn(std::stop_token stop) const {
    // An id without a profile can't be looked up, so the turn is taken for the directory itself.
    if (!was_there) return {content.game_dir, profiles_.take_turns({content.game_dir}, stop)};
    Profiles::AtWork work = profiles_.take_turn(id, stop);
    return {std::move(work.game_dir), std::move(work.turn)};
}

bool fetch_again(Foundation& base, Profiles& profiles, const Profiles::AtWork& work, const Offer& offer,
                 std::stop_token stop) {
    const FolderInMaking fetched(work.game_dir / ".torvane");
    const ownership::Arrival arrival = fetch(offer, fetched, stop);
    // The digests are those of the file as it lies there now, damage included, so that the plan
    // gives up exactly this content.
    const ownership::Departure damaged{arrival.path,
                                       base.digests.of(work.game_dir / arrival.path, all_digests, stop)};
    ownership::GameFiles files(base, work.game_dir, profiles.playing_in(work.game_dir), work.turn);
    // It comes back as by an undo, which takes no other version's place: the player may have fetched one
    // since.
    ownership::Change change = files.plan({Kind::undo}, {arrival}, {damaged}, stop);
    // The plan has changed nothing yet, so leaving here keeps the other version in its place.
    if (change.fates.front() == ownership::Fate::place_taken) return false;
    ownership::carry_out({&change}, stop);
    return true;
}

void refuse_other_folder(const std::string& old, const ContentType& old_type, const std::string& filename,
                         const ContentType& type) {
    // The same folder isn't enough: the old type must also list a file of the new name, or the new
    // file would lie there unseen.
    if (type.folder == old_type.folder && is_listed_as(old_type, filename)) return;
    throw Error(filename + " gehört in einen anderen Ordner und kann " + old + " nicht ersetzen.");
}

} // namespace content
