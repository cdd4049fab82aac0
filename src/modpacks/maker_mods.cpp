#include "modpacks/maker_mods.h"

#include "content/file_checks.h"
#include "content/room.h"
#include "core/text/text.h"
#include "modpacks/mod_archives.h"
#include "modpacks/pack_paths.h"

#include <unistd.h>

#include <algorithm>

namespace fs = std::filesystem;

namespace modpacks {

using content::TorvaneModpackMod;

MakerMods::MakerMods(const Context& context, const fs::path& game_dir,
                     std::vector<TorvaneModpackMod> recorded, ModPlan plan)
    : context_(context), folder_(game_dir / "mods"), recorded_(std::move(recorded)), plan_(std::move(plan)),
      fates_(plan_.mods.size(), Fate::failed) {
    for (const TorvaneModpackMod& mod : recorded_) recorded_names_.emplace(trim(mod.fileName));
}

bool MakerMods::is_users_own(const std::string& name) const {
    return !recorded_names_.contains(name) && path_exists(folder_ / name, Links::not_followed);
}

std::vector<TorvaneModpackMod> MakerMods::newcomers() const {
    std::vector<TorvaneModpackMod> mods;
    for (const TorvaneModpackMod& mod : plan_.mods) {
        const std::optional<std::string> name = modpack_file_name(mod.fileName);
        if (name && !recorded_names_.contains(*name) && !is_users_own(*name)) mods.push_back(mod);
    }
    return mods;
}

Placed MakerMods::place(Progress& progress, std::stop_token stop) {
    std::vector<std::string> names, errors(plan_.mods.size());
    for (const TorvaneModpackMod& mod : plan_.mods) names.emplace_back(trim(mod.fileName));
    const auto work = [&](std::size_t place, std::stop_token inner) {
        const TorvaneModpackMod& mod = plan_.mods[place];
        try {
            fates_[place] = place_mod(mod, inner);
        } catch (const Error& error) {
            errors[place] = error.what();
            return;
        }
        constexpr const char* texts[] = {"", "Deaktiviert beibehalten: ", "Eigene Mod beibehalten: ",
                                         "Bereits vorhanden: ", "Heruntergeladen: "};
        progress.count("mods", texts[static_cast<std::size_t>(fates_[place])] + mod.fileName);
    };
    place_side_by_side(names, context_.content.access.write_concurrency_limit(12), stop, work);

    Placed placed{.failures = plan_.failures};
    for (std::size_t place = 0; place < fates_.size(); ++place) {
        placed.written += fates_[place] == Fate::downloaded;
        placed.kept_own += fates_[place] == Fate::own;
        if (fates_[place] == Fate::failed) placed.failures.push_back(errors[place]);
    }
    return placed;
}

MakerMods::Fate MakerMods::place_mod(const TorvaneModpackMod& mod, std::stop_token stop) {
    const std::optional<std::string> name = modpack_file_name(mod.fileName);
    if (!name) throw Error("Ungültiger Datei-Zielpfad im Modpack.");
    const fs::path target = folder_ / *name;
    // Asked first: otherwise a ".disabled" copy would get the user's file recorded as the pack's.
    if (is_users_own(*name)) return Fate::own;
    if (path_exists(disabled_variant_path(target), Links::not_followed)) return Fate::switched_off;
    const std::string digest = mod.fileHash.value_or("");
    if (is_known_digest(digest)
            ? has_digest(context_.base.digests, target, digest, stop)
            : path_exists(target, Links::not_followed) && soundness_of(target) != Soundness::broken)
        return Fate::present;

    try {
        http::Destination destination{target, http::expected_digest(digest)};
        destination.check = [&](const fs::path& file) { content::check_content(file, target); };
        http::ReceivedFile file = receive(mod, destination, stop);
        context_.base.digests.remember(target, file.keep());
    } catch (const content::WrongContent& wrong) {
        throw Error("Archivprüfung fehlgeschlagen: " + mod.fileName + " ist " + wrong.what());
    } catch (const http::WrongFile&) {
        throw Error("Hash-Prüfung fehlgeschlagen: " + mod.fileName);
    } catch (const SystemError& error) {
        throw Error(mod.fileName + " konnte nicht gespeichert werden: " + error.what());
    } catch (const http::Failure& error) {
        throw Error(mod.fileName + " konnte nicht heruntergeladen werden: " + error.what());
    } catch (const http::Refused& error) {
        throw Error(mod.fileName + " konnte nicht heruntergeladen werden: " + error.what());
    }
    return Fate::downloaded;
}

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
    with_prefix("Manuell importierte Datei " + mod.fileName + " fehlt: ", [&] { file_state(copy); });
    return {copy, destination, stop};
}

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

std::vector<TorvaneModpackMod> MakerMods::remove_dropped(const std::set<std::string>& spared) const {
    std::vector<TorvaneModpackMod> the_packs, failed = plan_.unresolved;
    std::set<std::string> names, failed_ids, failed_names;
    for (std::size_t place = 0; place < fates_.size(); ++place) {
        const TorvaneModpackMod& mod = plan_.mods[place];
        if (fates_[place] == Fate::failed) {
            failed.push_back(mod);
            continue;
        }
        names.emplace(trim(mod.fileName));
        if (fates_[place] != Fate::own) the_packs.push_back(mod);
    }
    for (const TorvaneModpackMod& mod : failed) {
        failed_ids.insert(mod.id);
        failed_names.insert(mod.fileName);
    }
    // After a failure we can't tell which libraries are still needed, so all of them stay.
    const bool anything_failed = !failed.empty() || !plan_.failures.empty();

    for (const TorvaneModpackMod& old : recorded_) {
        const std::optional<std::string> name = content::last_path_part(trim(old.fileName));
        if (!name || names.contains(*name)) continue;
        const fs::path file = folder_ / *name;
        const bool stays = failed_ids.contains(old.id) || failed_names.contains(old.fileName) ||
                           (anything_failed && old.id.starts_with(added_dependency));
        if (!stays && !spared.contains(*name)) unlink(file.c_str());
        if (stays && modpack_file_name(old.fileName) &&
            (path_exists(file, Links::not_followed) ||
             path_exists(disabled_variant_path(file), Links::not_followed))) {
            the_packs.push_back(old);
            names.insert(*name);
        }
    }
    return the_packs;
}

} // namespace modpacks
