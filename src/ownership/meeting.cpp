/*
 * Judges what becomes of a file that is to come into a game directory, and answers whose a file
 * there is. A question goes first to the file itself and to the notes of earlier replacements;
 * where these have no answer, the other versions of its project are gathered and each is judged by
 * who brings the file. A single one that stands takes the place. Names of files and ids of mods
 * are read once and then kept, under a mutex that is not recursive: fate_by_name, yields_at_home
 * and updates_modpack lock it themselves, while meet, others_of and owed_by need it held already.
 */
#include "ownership/meeting.h"

#include "core/archive/zip_directory.h"
#include "core/files/folders.h"
#include "core/tasks/tasks.h"
#include "ownership/mod_ids.h"
#include "platform/foundation.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace ownership {
namespace {

using Kind = Bringer::Kind;

enum class Verdict { is_replaced, stands };

} // namespace

// For these kinds a file that lies there with the ending for switched-off files counts as there.
// For the others only the switched-on name does, so they go on to the notes and the other
// versions.
bool leaves_switched_off(Kind kind) {
    return kind == Kind::modpack || kind == Kind::pack || kind == Kind::pack_at_launch ||
           kind == Kind::recommended;
}

// The ending is taken off first, so that a record's name with ".disabled" behind it is kept out as
// well.
bool is_kept_out(const Bringer& bringer, std::string_view path) {
    return bringer.kind != Kind::undo && is_a_record(without_disabled(path));
}

// A note that was made for one pack at launch holds for that pack alone, and one of the maker's
// holds for both of his kinds. Whoever else brings a file shares the common tag.
std::string tag_of(const Bringer& bringer) {
    if (bringer.kind == Kind::pack_at_launch) return for_pack(bringer.pack_id);
    return bringer.kind == Kind::mandatory || bringer.kind == Kind::recommended ? for_the_mandatory
                                                                                : for_everybody;
}

bool GameFiles::Other::has_owner(Owner::Kind kind) const {
    return std::ranges::count(owners, kind, &Owner::kind) > 0;
}

// The file itself -------------------------------------------------------------------------------------------

/// Nothing when neither the file's name nor a replacement tells. Reads no other file than that of its name.
std::optional<Fate> GameFiles::fate_by_name(const Bringer& bringer, const Wanted& wanted,
                                            const std::stop_token& stop) const {
    if (is_kept_out(bringer, wanted.path)) return Fate::place_taken;
    const std::string name = name_of(wanted.path), off = switched_off(name);
    // Without any known digest there is nothing to compare, and a file of that name is enough.
    const WantedDigests kinds = wanted.digests.kinds();
    const auto lies_at = [&](const std::string& path) {
        if (!path_exists(game_dir / path, Links::followed)) return false;
        if (!kinds.any()) return true;
        try {
            // are_equal may have no answer when the two share no kind of digest. That counts as
            // another file here, for only a sure match may spare the fetching.
            return are_equal(base_.digests.of(game_dir / path, kinds, stop), wanted.digests) == true;
        } catch (const SystemError&) {
            // A file that can't be read is treated as if it were not there, and the notes and
            // other versions decide.
            return false;
        }
    };
    // Has to stand before the lock below, since yields_at_home takes the same mutex. The digests
    // are read without it too, so a large file holds up nobody else.
    if (lies_at(name) || (leaves_switched_off(bringer.kind) && lies_at(off)))
        return yields_at_home(bringer, wanted) ? Fate::place_taken : Fate::is_there;
    if (bringer.kind == Kind::player) return std::nullopt; // he takes the place of any other

    const std::string tag = tag_of(bringer);
    const bool yields = bringer.kind == Kind::modpack || bringer.kind == Kind::pack_at_launch;
    std::set<std::string> servers; // asked about once each: a stranger's record may repeat them
    const std::lock_guard lock(mutex_);
    for (const Replacement& replaced : replacements().all()) {
        // When the digests give no answer, the note counts only if the wanted file has none at
        // all. One that is wanted by name alone meets each note of that name; one with a digest of
        // a kind that the note lacks passes it over.
        if (replaced.path != name || !are_equal(replaced.digests(), wanted.digests).value_or(!kinds.any()))
            continue;
        if (lie_side_by_side(replaced.by, name)) continue;
        // A server's goes with the next one, and then nothing would be there.
        if (replaced.onlyFor == for_everybody && records_.is_a_servers(replaced.by) &&
            (!servers.insert(replaced.by).second || std::ranges::count(owed_by(replaced.by), replaced) == 0))
            continue;
        // With a.jar first and b.jar second in one list, a note that a.jar has replaced b.jar
        // holds against b.jar whatever its tag, and even though a.jar is this pack's own.
        const bool is_second = comes_first(replaced.by, name);
        // Else the maker and a pack, who have two files of one name, would replace each other's at each
        // launch.
        const bool yields_to_owner = (bringer.kind == Kind::mandatory || bringer.kind == Kind::recommended) &&
                                     belongs_to_another(bringer, replaced.by);
        // A common note holds back a modpack and a pack at launch, and the maker's mods only where
        // the other file is somebody else's. A server, an applied pack and an undo pass it, unless
        // the list's order speaks against them. A note with another tag holds for the bringer with
        // the same tag alone.
        const bool holds = is_second || (replaced.onlyFor == for_everybody ? yields || yields_to_owner
                                                                           : replaced.onlyFor == tag);
        // What is mandatory comes again when the player has switched the other off.
        const bool stands = bringer.kind == Kind::mandatory
                                ? path_exists(game_dir / replaced.by, Links::followed)
                                : is_present(replaced.by);
        // A pack may go back from its own next version.
        if (holds && stands && (is_second || !is_only_for(bringer, replaced.by))) return Fate::place_taken;
    }
    return std::nullopt;
}

/// Whether a server has brought this very file, and at home another version stands for it.
bool GameFiles::yields_at_home(const Bringer& bringer, const Wanted& wanted) const {
    const std::string name = name_of(wanted.path);
    if (!records_.is_a_servers(name)) return false;
    const std::lock_guard lock(mutex_);
    const std::vector<Replacement> owed = owed_by(name);
    const std::string update = replacements().successor_of(name, wanted.digests);
    // What the server's file owes a place to goes before an update of it, and of several the last
    // counts, as it has stood there most recently.
    const std::string at_home = owed.empty() ? update : owed.back().path;
    if (at_home.empty() || is_only_for(bringer, at_home)) return false;
    // If mods/b.jar is owed and there is no update, a pack at launch yields and a modpack does
    // not: for it the server's file is simply there.
    return bringer.kind == Kind::pack_at_launch || (bringer.kind == Kind::modpack && !update.empty());
}

// No mod ids are handed to meet, so jars are not asked for theirs. Another version that only its
// ids would give away is found when the file itself has come and can tell its own.
Fate GameFiles::fate_of(const Bringer& bringer, const Wanted& wanted, std::stop_token stop) const {
    if (const std::optional<Fate> fate = fate_by_name(bringer, wanted, stop)) return *fate;
    // Only now, because fate_by_name has locked and released the same mutex.
    const std::lock_guard lock(mutex_);
    return meet(bringer, wanted, {}, stop).fate;
}

bool GameFiles::was_replaced(const std::string& path, const Digests& digests) const {
    const std::lock_guard lock(mutex_);
    return std::ranges::any_of(replacements().all(), [&](const Replacement& replaced) {
        // A note for one pack or for the maker doesn't count, nor does one whose digests can't be
        // compared. The successor may be switched off.
        return replaced.onlyFor == for_everybody && replaced.path == name_of(path) &&
               are_equal(replaced.digests(), digests) == true && is_present(replaced.by);
    });
}

std::vector<Replacement> GameFiles::owed_for(const std::string& path) const {
    const std::lock_guard lock(mutex_);
    return owed_by(path);
}

// Expects the mutex to be held; owed_for is the way in for others.
std::vector<Replacement> GameFiles::owed_by(const std::string& path) const {
    std::vector<Replacement> owed = replacements().replaced_by(name_of(path));
    // And what has stood for that since.
    const auto first = std::ranges::find_if(owed, [&](const Replacement& replaced) {
        return !records_.owners_of(replaced.path, replaced.digests()).empty() ||
               records_.is_still_played(replaced.playersGame);
    });
    // Cuts off the front up to the first that a record names with its content or whose game is
    // still played. Of a, b and c with only b named, b and c remain; if none qualifies, the list
    // becomes empty.
    owed.erase(owed.begin(), first);
    return owed;
}

// Other versions --------------------------------------------------------------------------------------------

GameFiles::Meeting GameFiles::meet(const Bringer& bringer, const Wanted& wanted,
                                   const std::set<std::string>& mod_ids, const std::stop_token& stop,
                                   const std::function<bool(const std::string& path)>& passes_over) const {
    // Starts with the fate "comes" and with all others as replaced, which is the result if nobody
    // objects below.
    Meeting meeting{.replaced = others_of(wanted, mod_ids, stop)};
    // Those passed over are out of it altogether: they neither hold the place nor are they
    // replaced.
    if (passes_over)
        std::erase_if(meeting.replaced, [&](const Other& other) { return passes_over(other.path); });
    const auto is_of_this_pack = [&](const Other& other) {
        return std::ranges::count(other.owners, Owner{Owner::Kind::pack, bringer.pack_id}) > 0;
    };
    // One that is merely recommended has no owner in the records and is known by being offered.
    const auto is_the_makers = [](const Other& other) {
        return other.has_owner(Owner::Kind::mandatory) || (other.owners.empty() && other.is_offered);
    };
    // Once the player has let a pack's version take the place of his build, that goes on being updated.
    const bool has_replaced_builds =
        bringer.kind == Kind::undo || std::ranges::any_of(meeting.replaced, is_of_this_pack);
    const auto verdict_on = [&](const Other& other) {
        // Comes before the kinds, so that within one list the earlier file stays whoever brings
        // it, and the player's error below isn't reached.
        if (comes_first(name_of(other.path), name_of(wanted.path))) return Verdict::stands;
        if (other.is_own_build && !other.is_on() && has_replaced_builds) return Verdict::is_replaced;
        switch (bringer.kind) {
        case Kind::player:
            if (other.has_owner(Owner::Kind::mandatory))
                throw Error("Pflicht-Mods werden vom Pack aktualisiert, nicht einzeln.");
            return Verdict::is_replaced;
        case Kind::modpack:
        case Kind::server:
        case Kind::pack: return Verdict::is_replaced;
        case Kind::pack_at_launch: {
            const auto has_precedence = [&](const Owner& owner) {
                return owner.kind == Owner::Kind::modpack ||
                       (owner.kind == Owner::Kind::pack &&
                        records_.comes_before(owner.pack_id, bringer.pack_id));
            };
            // A server's goes, and then what it stands for is there again.
            std::vector<Owner> owners = other.owners;
            if (other.is_a_servers) {
                // Each round overwrites the owners, so those of the last one owed decide. If
                // nothing is owed, the server's file is judged by its own owners.
                for (const Replacement& replaced : owed_by(other.path))
                    owners = records_.owners_of(replaced.path, replaced.digests());
            }
            return other.is_own_build || std::ranges::any_of(owners, has_precedence) ? Verdict::stands
                                                                                     : Verdict::is_replaced;
        }
        case Kind::mandatory:
            // What is switched off doesn't hold back a mandatory mod: mods/a.jar of the player's
            // stands, mods/a.jar.disabled is replaced.
            return other.is_on() && !is_the_makers(other) ? Verdict::stands : Verdict::is_replaced;
        // Unlike a mandatory mod, one that is only offered also yields to a version that is
        // switched off.
        case Kind::recommended: return is_the_makers(other) ? Verdict::is_replaced : Verdict::stands;
        case Kind::undo: return Verdict::stands;
        }
        return Verdict::stands;
    };
    for (const Other& other : meeting.replaced) {
        if (verdict_on(other) == Verdict::is_replaced) continue;
        // The list of replaced files is left empty on purpose: if one of two others stands, the
        // file doesn't come, and so the other may not go either.
        return {Fate::place_taken, {}, other.path};
    }
    return meeting;
}

std::vector<GameFiles::Other> GameFiles::others_of(const Wanted& wanted, const std::set<std::string>& mod_ids,
                                                   const std::stop_token& stop) const {
    const std::string folder = project_folder(wanted.path), name = name_of(wanted.path);
    // Outside the project folders there are no versions to look for, so such a file meets nobody.
    if (folder.empty()) return {};
    const auto is_of_the_project = [&](const std::string& path) {
        if (!wanted.origin || wanted.origin->projectId.empty()) return false;
        const auto entry = index_.find(name_of(path));
        // The source has to agree too, as an id means something only on its own platform.
        // is_indexed comes last because it may have to read the whole file.
        return entry != index_.end() && entry->second.projectId == wanted.origin->projectId &&
               entry->second.source == wanted.origin->source && is_indexed(path, stop);
    };
    // Whether he has put a build of his own in the place of his pack's file. A modpack's is repaired instead.
    const auto is_in_a_packs_place = [&](const std::string& path, const Other& other) {
        const auto is_a_packs = [](const Owner& owner) { return owner.kind == Owner::Kind::pack; };
        // all_of is true for an empty list, hence the question for owners before it. What has come
        // through this object is left out, since the records may still name the content before it.
        if (other.owners.empty() || !std::ranges::all_of(other.owners, is_a_packs) || other.is_a_servers ||
            other.is_offered || brought_.contains(name_of(path)))
            return false;
        try {
            // The records name the path but not this content, so somebody has put another file
            // there. It must also open as an archive, or a damaged download would pass for a build
            // of the player's.
            return records_.owners_of(path, base_.digests.of(game_dir / path, all_digests, stop)).empty() &&
                   opens_as_zip(game_dir / path, ZipDirectory::BehindAnother::accepted);
        } catch (const SystemError&) {
            return false;
        }
    };
    // Has to come before the loop, which looks the ids up and would find an empty set for a jar
    // not yet read.
    if (!mod_ids.empty()) learn_mod_ids(folder, stop);

    std::vector<Other> others;
    for (const std::string& file : names_in(folder)) {
        const std::string path = folder + "/" + file;
        // For two files of one list the index is not asked. Both may come from one project and
        // still be different mods, so only an equal name or a shared mod id makes them versions of
        // each other.
        const bool is_listed_too = together_.contains(name) && together_.contains(name_of(path));
        const bool is_same_project =
            name_of(path) == name || (!is_listed_too && is_of_the_project(path)) ||
            std::ranges::any_of(mod_ids, [&](const std::string& id) { return mod_ids_[path].contains(id); });
        if (!is_same_project || lie_side_by_side(name, name_of(path))) continue;
        // The remaining flags start as false and are filled in below, where is_in_a_packs_place
        // already reads the first four members. The reference holds only until the next
        // emplace_back, which may move the elements.
        Other& other = others.emplace_back(path, records_.owners_of(path), records_.is_a_servers(path),
                                           records_.is_offered(path));
        other.was_laid_there = !other.owners.empty() && !records_.is_only_the_makers(path) &&
                               std::ranges::all_of(other.owners, [](const Owner& owner) {
                                   return owner.kind == Owner::Kind::mandatory;
                               });
        other.is_nobodys = records_.is_nobodys(path) && !brought_.contains(name_of(path));
        other.is_own_build =
            (other.is_nobodys || is_in_a_packs_place(path, other)) && !is_indexed(path, stop);
    }
    return others;
}

std::vector<std::string> GameFiles::other_versions_of(const Wanted& wanted, std::stop_token stop) const {
    const std::lock_guard lock(mutex_);
    std::vector<std::string> paths;
    for (const Other& other : others_of(wanted, {}, stop)) {
        // others_of also reports whatever has the wanted name, which is no other version in this
        // sense.
        if (name_of(other.path) != name_of(wanted.path)) paths.push_back(other.path);
    }
    return paths;
}

/// By this name and with this content: an entry outlives its file, and the player may have given the name to
/// another.
bool GameFiles::is_indexed(const std::string& path, const std::stop_token& stop) const {
    const auto entry = index_.find(name_of(path));
    if (entry == index_.end()) return false;
    const Digests noted = published_digest(entry->second.digest);
    // An entry without a usable digest gives no answer even when compared with itself. Then the
    // name has to do.
    if (!are_equal(noted, noted)) return true;
    try {
        return are_equal(base_.digests.of(game_dir / path, noted.kinds(), stop), noted) == true ||
               !opens_as_zip(game_dir / path,
                             ZipDirectory::BehindAnother::accepted); // damaged: no build of his
    } catch (const SystemError&) {
        // When in doubt the file counts as indexed, and so it isn't taken for a build of the
        // player's.
        return true;
    }
}

const std::set<std::string>& GameFiles::names_in(const std::string& folder) const {
    // The disk is asked at the first call for a folder only. A file that comes or goes later has
    // to be entered into names_ as well, or it stays unseen. A folder that doesn't exist gives an
    // empty set.
    const auto [names, is_new] = names_.try_emplace(folder);
    if (is_new && is_folder(game_dir / folder)) {
        for (std::string& name : list_files(game_dir / folder)) names->second.insert(std::move(name));
    }
    return names->second;
}

void GameFiles::learn_mod_ids(const std::string& folder, const std::stop_token& stop) const {
    std::vector<std::pair<const std::string, std::set<std::string>>*> unread;
    for (const std::string& name : names_in(folder)) {
        if (!without_disabled(name).ends_with(".jar")) continue;
        const auto [ids, is_new] = mod_ids_.try_emplace(folder + "/" + name);
        if (!is_new) continue;
        // Ids that are already known for a jar spare opening it.
        if (auto known = base_.digests.known_names_in(game_dir / ids->first))
            ids->second = std::move(*known);
        else
            unread.push_back(&*ids);
    }
    // The pointers stay valid because a std::map doesn't move its elements. Each task writes to
    // the set of its own jar and nobody changes the map meanwhile, so the tasks need no lock.
    for_each_parallel(unread, readings_at_once, stop, [&](auto* jar, std::stop_token) {
        jar->second = mod_ids_of(game_dir / jar->first, &base_.digests);
    });
}

bool GameFiles::is_present(const std::string& path) const {
    return path_exists(game_dir / path, Links::followed) ||
           path_exists(game_dir / switched_off(path), Links::followed);
}

/// Though both may be versions of one mod: somebody has listed them so.
bool GameFiles::lie_side_by_side(const std::string& name, const std::string& other) const {
    if (name == other) return false;
    const auto one = together_.find(name), two = together_.find(other);
    // The records are asked only if neither is in the list at hand. If just one is, they don't lie
    // side by side; if both are, the list must let both come.
    if (one == together_.end() && two == together_.end()) return records_.are_listed_together(name, other);
    return one != together_.end() && two != together_.end() && one->second.how == Listed::as_it_is &&
           two->second.how == Listed::as_it_is;
}

bool GameFiles::comes_first(const std::string& name, const std::string& other) const {
    const auto first = together_.find(name), second = together_.find(other);
    // False when either is unlisted, and for a name against itself, so a file never holds its own
    // place against itself.
    return first != together_.end() && second != together_.end() &&
           first->second.number < second->second.number;
}

// Whose it is -----------------------------------------------------------------------------------------------

bool GameFiles::is_named_by(Owner::Kind kind, const std::string& path) const {
    return records_.is_named_by(kind, path);
}

bool GameFiles::becomes_theirs(const Bringer& bringer, const std::string& path, Fate fate) const {
    if (fate == Fate::place_taken) {
        const std::string name = name_of(path);
        // Held for this branch alone, since updates_modpack further down locks the mutex too.
        const std::lock_guard lock(mutex_);
        // Empty digests ask by name alone, whichever version of the file was meant.
        return records_.is_a_servers(replacements().successor_of(name, {})) &&
               !replacements().was_the_players(name, {});
    }
    if (fate == Fate::comes) return true;
    if (records_.is_a_servers(path) || (bringer.kind == Kind::modpack && updates_modpack(path))) return true;
    // A pack's data is applied anew, whoever had the same.
    const bool is_packs_data = bringer.kind != Kind::modpack && !is_content(path);
    // A mod that was there already and that no record names is not taken over, while a config file
    // of a pack is. For a modpack even such data needs an owner in the records.
    return is_packs_data || !records_.owners_of(path).empty();
}

bool GameFiles::updates_modpack(const std::string& path) const {
    const std::string name = name_of(path);
    const std::lock_guard lock(mutex_);
    // The new file must have no player's game noted for it, and must have replaced, by the
    // player's doing, a path that the modpack's record still names.
    return replacements().players_game_of(name).empty() &&
           std::ranges::any_of(replacements().replaced_by(name), [&](const Replacement& replaced) {
               return replaced.isPlayers && is_named_by(Owner::Kind::modpack, replaced.path);
           });
}

// One foreign owner is enough, and a file without owners belongs to nobody else. For the player
// each record is another's; a server counts the modpack's as its own only if it has made the
// profile.
bool GameFiles::belongs_to_another(const Bringer& bringer, const std::string& path,
                                   const Digests& content) const {
    return std::ranges::any_of(records_.owners_of(path, content), [&](const Owner& owner) {
        switch (bringer.kind) {
        case Kind::modpack: return owner.kind != Owner::Kind::modpack;
        case Kind::pack:
        case Kind::pack_at_launch:
        case Kind::undo: return owner != Owner{Owner::Kind::pack, bringer.pack_id};
        case Kind::mandatory:
        case Kind::recommended: return owner.kind != Owner::Kind::mandatory;
        case Kind::server: return owner.kind != Owner::Kind::modpack || !bringer.has_made_the_profile;
        case Kind::player: return true;
        }
        return true;
    });
}

/// Whether records name the file, and all of them are this one's.
bool GameFiles::is_only_for(const Bringer& bringer, const std::string& path) const {
    // The first test is needed because belongs_to_another also says no when no record names the
    // file.
    return !records_.owners_of(path).empty() && !belongs_to_another(bringer, path);
}

std::vector<std::string> GameFiles::unknown_files() const {
    const std::lock_guard lock(mutex_);
    std::vector<std::string> unknown;
    for (const char* folder : {"mods", "resourcepacks", "shaderpacks"}) {
        for (const std::string& name : names_in(folder)) {
            const std::string path = std::string(folder) + "/" + name;
            if (!is_content(path)) continue;
            const auto entry = index_.find(name_of(path));
            std::error_code gone;
            // A noted size of 0 tells nothing, and the name suffices. With 500 noted and 700 on
            // the disk the entry is another file's. When the size can't be read, file_size returns
            // a huge number that would differ from any noted one, so the error is asked about
            // afterwards.
            if (entry == index_.end() ||
                (entry->second.size != 0 && entry->second.size != fs::file_size(game_dir / path, gone) &&
                 !gone))
                unknown.push_back(path);
        }
    }
    return unknown;
}

} // namespace ownership
