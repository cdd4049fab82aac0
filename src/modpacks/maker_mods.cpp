/*
 * Brings the mods of a plan into a game directory's "mods" folder and then tells what the
 * directory holds of the pack. The constructor finds where missing mods come from, place() settles
 * a fate for each mod, several side by side, and installed_count(), lacks_needed() and settle()
 * only read those fates, so they mean something only after place(). The vectors beside the plan
 * share its indexes, called places, and a worker writes only to the elements of its own place,
 * which is why they need no lock.
 */
#include "modpacks/maker_mods.h"

#include "content/file_checks.h"
#include "content/room.h"
#include "core/text/text.h"
#include "modpacks/mod_archives.h"
#include "modpacks/pack_paths.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace modpacks {

using content::TorvaneModpackMod;

// The last three vectors take their length from plan_, not from the parameter that was moved away,
// so plan_ must stay declared before them in the class. Each fate starts as failed, and a mod that
// place() never gets to counts as such.
MakerMods::MakerMods(const Context& context, ownership::GameFiles& game,
                     std::vector<TorvaneModpackMod> recorded, ModPlan plan, std::stop_token stop)
    : context_(context), game_(game), folder_(game.game_dir / "mods"), fetched_(staging_dir(game.game_dir)),
      recorded_(std::move(recorded)), plan_(std::move(plan)), origins_(plan_.mods.size()),
      fates_(plan_.mods.size(), Fate::failed), may_pass_(plan_.mods.size()) {
    for (const TorvaneModpackMod& mod : recorded_) recorded_names_.emplace(trim(mod.fileName));
    find_origins(std::move(stop));
}

/// Only when something new comes.
void MakerMods::find_origins(std::stop_token stop) {
    // The set asks once for a project that several mods share. Mods that are already there, or
    // whose project isn't known, don't call for a lookup.
    std::set<content::ProjectKey> projects;
    for (std::size_t place = 0; place < plan_.mods.size(); ++place) {
        const std::optional<std::string> name = modpack_file_name(plan_.mods[place].fileName);
        if (name && plan_.projects[place] && !is_there(*name)) projects.insert(*plan_.projects[place]);
    }
    if (projects.empty()) return;
    const auto titles = context_.content.lookup.titles_of(projects, stop);
    // This goes over the whole plan again, so a mod that is already there gets an origin too when
    // a missing one is of the same project.
    for (std::size_t place = 0; place < plan_.mods.size(); ++place) {
        const std::optional<content::ProjectKey>& project = plan_.projects[place];
        if (project && projects.contains(*project))
            origins_[place] = content::index_entry_for("mods/", *project, titles);
    }
}

/// Switched on or off.
bool MakerMods::is_there(const std::string& name) const {
    return path_exists(folder_ / name, Links::not_followed) ||
           path_exists(game_.game_dir / ownership::switched_off("mods/" + name), Links::not_followed);
}

// Must be asked before place(): afterwards the new files are there and would no longer be counted.
// A file that is already there under an unrecorded name is left out, since place_mod() has yet to
// find out whose it is.
std::vector<TorvaneModpackMod> MakerMods::newcomers() const {
    std::vector<TorvaneModpackMod> mods;
    for (const TorvaneModpackMod& mod : plan_.mods) {
        const std::optional<std::string> name = modpack_file_name(mod.fileName);
        if (name && !recorded_names_.contains(*name) && !is_there(*name)) mods.push_back(mod);
    }
    return mods;
}

// An Error ends only the mod that it belongs to, and the others go on. Its text waits in the slot
// of its place until the workers are done, so the failures come out in the order of the plan,
// whichever finished first.
Placed MakerMods::place(Progress& progress, std::stop_token stop) {
    std::vector<std::string> names, errors(plan_.mods.size());
    for (const TorvaneModpackMod& mod : plan_.mods) names.emplace_back(trim(mod.fileName));
    const auto work = [&](std::size_t place, std::stop_token inner) {
        const TorvaneModpackMod& mod = plan_.mods[place];
        try {
            fates_[place] = place_mod(place, inner);
        } catch (const Error& error) {
            // The fate was never assigned and so is still failed. Such a mod isn't counted in the
            // progress either.
            errors[place] = error.what();
            return;
        }
        // Indexed by Fate, so the texts must keep the order of that enum. The empty one stands for
        // failed, which place_mod() never returns.
        constexpr const char* texts[] = {"", "Deaktiviert beibehalten: ", "Eigene Mod beibehalten: ",
                                         "Bereits vorhanden: ", "Heruntergeladen: "};
        progress.count("mods", texts[static_cast<std::size_t>(fates_[place])] + mod.fileName);
    };
    place_side_by_side(names, context_.content.access.write_concurrency_limit(12), stop, work);

    Placed placed{.failures = plan_.failures};
    for (std::size_t place = 0; place < fates_.size(); ++place) {
        // The comparisons add 0 or 1. With the fates downloaded, own and failed, written and
        // kept_own each become 1 and one failure joins those of the plan.
        placed.written += fates_[place] == Fate::downloaded;
        placed.kept_own += fates_[place] == Fate::own;
        if (fates_[place] != Fate::failed) continue;
        placed.failures.push_back(errors[place]);
        if (may_pass_[place] && plan_.needed[place] && placed.not_yet.empty()) placed.not_yet = errors[place];
    }
    return placed;
}

// Throws for a name that can't be a file in the folder. As place_mod() asks this first, nothing is
// fetched for such a mod.
ownership::Wanted MakerMods::wanted(std::size_t place) const {
    const TorvaneModpackMod& mod = plan_.mods[place];
    const std::optional<std::string> name = modpack_file_name(mod.fileName);
    if (!name) throw Error("Ungültiger Datei-Zielpfad im Modpack.");
    return {"mods/" + *name, ownership::published_digest(mod.fileHash.value_or("")), origins_[place]};
}

// Asks for the file's fate first and fetches only what has to come. Both the early answer and that
// of bring() go through `told`, which turns them into the fates of this class.
MakerMods::Fate MakerMods::place_mod(std::size_t place, std::stop_token stop) {
    const TorvaneModpackMod& mod = plan_.mods[place];
    const ownership::Wanted file = wanted(place);
    const std::string name = file.path.substr(std::string_view("mods/").size());
    const auto told = [&](ownership::Fate fate) {
        if (fate == ownership::Fate::comes) return Fate::downloaded;
        if (fate == ownership::Fate::place_taken ||
            (!recorded_names_.contains(name) && !game_.becomes_theirs(the_modpack, file.path, fate)))
            return Fate::own;
        return path_exists(folder_ / name, Links::followed) ? Fate::present : Fate::switched_off;
    };
    // Without a digest, a damaged file passes for the mod.
    const bool is_damaged = !is_known_digest(mod.fileHash.value_or("")) &&
                            soundness_of(game_.game_dir / file.path) == Soundness::broken;
    // A broken file without a known digest is replaced without asking, since fate_of() would have
    // nothing to compare it with.
    const ownership::Fate fate = is_damaged ? ownership::Fate::comes : game_.fate_of(the_modpack, file, stop);
    if (fate != ownership::Fate::comes) return told(fate);
    ownership::Arrival arrival = fetch(place, stop);
    // The download has succeeded, so what fails from here on is the storing, and another run may
    // get past that.
    may_pass_[place] = true;
    return with_prefix(mod.fileName + not_stored,
                       [&] { return told(game_.bring(the_modpack, std::move(arrival), stop)); });
}

// The file is first received under the number of its place, such as "3" for the fourth mod, so
// workers can't get in each other's way even when two mods have the same file name. The failures
// caught here become errors that name the mod. Those of the disk, and a host that gave no answer,
// also set may_pass_, by which place() fills not_yet; wrong content, a wrong digest or a refusal
// doesn't.
ownership::Arrival MakerMods::fetch(std::size_t place, std::stop_token stop) {
    const TorvaneModpackMod& mod = plan_.mods[place];
    ownership::Arrival arrival{wanted(place), FileChange::MoveOf{fetched_.path() / std::to_string(place)}};
    try {
        http::Destination destination{fetched_.path() / std::to_string(place),
                                      http::expected_digest(mod.fileHash.value_or(""))};
        destination.expected.also.sha1 =
            true; // where none is published, it tells the file from a damaged one
        // The received file is named by a number only, so the check is also given the path that it
        // will have.
        destination.check = [&](const fs::path& file) { content::check_content(file, arrival.path); };
        arrival.digests = receive(mod, destination, stop).keep();
    } catch (const content::WrongContent& wrong) {
        throw Error("Archivprüfung fehlgeschlagen: " + mod.fileName + " ist " + wrong.what());
    } catch (const http::WrongFile&) {
        throw Error("Hash-Prüfung fehlgeschlagen: " + mod.fileName);
    } catch (const SystemError& error) {
        may_pass_[place] = true;
        throw Error(mod.fileName + not_stored + error.what());
    } catch (const http::Failure& error) {
        may_pass_[place] = is_no_answer(error);
        throw Error(mod.fileName + " konnte nicht heruntergeladen werden: " + error.what());
    } catch (const http::Refused& error) {
        throw Error(mod.fileName + " konnte nicht heruntergeladen werden: " + error.what());
    }
    return arrival;
}

// An address that begins with the manual prefix isn't downloaded. What follows the prefix must be
// a number, so the prefix with 123 after it means the imported file with the id 123.
http::ReceivedFile MakerMods::receive(const TorvaneModpackMod& mod, const http::Destination& destination,
                                      std::stop_token stop) {
    if (!mod.fileUrl) throw Error("Keine Download-URL für " + mod.fileName);
    const std::string& url = *mod.fileUrl;
    if (!url.starts_with(content::manual_curseforge_url))
        return silent_.download(context_.content.access, url, destination, stop);

    const std::optional<std::uint64_t> file_id =
        parse_number(url.substr(content::manual_curseforge_url.size()));
    if (!file_id) throw Error("Ungültiger manueller CurseForge-Cache für " + mod.fileName);
    const fs::path copy =
        context_.content.curseforge_files.manual_curseforge_file_path(*file_id, mod.fileName);
    // Called only for its exception when the copy is missing, which then carries a text for the
    // user.
    with_prefix("Manuell importierte Datei " + mod.fileName + " fehlt: ", [&] { file_state(copy); });
    return {copy, destination, stop};
}

// Counts what is there as the pack's, switched off or not.
std::size_t MakerMods::installed_count() const {
    return std::count_if(fates_.begin(), fates_.end(),
                         [](Fate fate) { return fate != Fate::failed && fate != Fate::own; });
}

bool MakerMods::lacks_needed() const {
    for (std::size_t place = 0; place < fates_.size(); ++place) {
        if (fates_[place] == Fate::failed && plan_.needed[place]) return true;
    }
    return plan_.lacks_needed;
}

// Changes nothing itself: the caller records the mods and carries out the drops. The first loop
// sorts the plan's mods by fate, the second decides on what was recorded earlier.
Settled MakerMods::settle(const std::set<std::string>& spared) const {
    Settled settled;
    std::vector<TorvaneModpackMod> failed = plan_.unresolved;
    std::set<std::string> names, failed_ids, failed_names;
    for (std::size_t place = 0; place < fates_.size(); ++place) {
        const TorvaneModpackMod& mod = plan_.mods[place];
        if (fates_[place] == Fate::failed) {
            failed.push_back(mod);
            continue;
        }
        const std::string name(trim(mod.fileName));
        names.insert(name);
        // One whose place another version has taken stays recorded, and comes again when that goes.
        if (is_there(name)) settled.in_place.push_back({{"mods/" + name, {}, origins_[place]}, {}});
        // Leaves out only a file of the user's that is there under a name the pack never recorded.
        if (fates_[place] != Fate::own || !is_there(name) || recorded_names_.contains(name))
            settled.mods.push_back(mod);
    }
    // Most loaders don't start with what is for another game, so only that stays which a world may need.
    if (plan_.changes_game) std::erase_if(failed, [](const TorvaneModpackMod& mod) { return !mod.required; });
    // An old version is found by its id or its name, as either may have changed. If a-2.jar fails
    // and a-1.jar was recorded with the same id, a-1.jar stays.
    for (const TorvaneModpackMod& mod : failed) {
        failed_ids.insert(mod.id);
        failed_names.insert(mod.fileName);
    }
    // After a failure we can't tell which libraries are still needed, so all of them stay.
    const bool anything_failed = !failed.empty() || (!plan_.changes_game && !plan_.failures.empty());

    for (const TorvaneModpackMod& old : recorded_) {
        const std::optional<std::string> name = content::last_path_part(trim(old.fileName));
        if (!name || names.contains(*name)) continue;
        const bool stays = failed_ids.contains(old.id) || failed_names.contains(old.fileName) ||
                           (anything_failed && was_added(old) && (old.required || !plan_.changes_game));
        if (!stays && !spared.contains(*name))
            settled.dropped.push_back(
                {"mods/" + *name, ownership::published_digest(old.fileHash.value_or(""))});
        // What stays is recorded again only while it is there. Adding its name keeps a second
        // record of the same file out.
        if (stays && modpack_file_name(old.fileName) && is_there(*name)) {
            settled.mods.push_back(old);
            names.insert(*name);
        }
    }
    return settled;
}

} // namespace modpacks
