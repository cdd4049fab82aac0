/*
 * Walks from one chosen release through what it requires and downloads the files on the way. A
 * Gatherer holds the state of that walk: releases still to take, the release accepted for each
 * project, and the files found so far. Mods put what they require on their own stack, so a
 * required release that doesn't exist ends the whole entry. Other content hands it to a second
 * Gatherer of the required project's type, where NotAvailable merely adds a title to the missing
 * ones. Releases from the catalogue and the old list are fetched alone, without this walk.
 */
#include "packs/resolve/entry_files.h"

#include "content/content_types.h"
#include "content/curseforge_files.h"
#include "content/torvane_catalog.h"
#include "core/text/text.h"

namespace fs = std::filesystem;

namespace packs {
namespace {

using content::CurseForgeFile;
using content::ModrinthVersion;

// Counts projects, the entry's own included: the 100th is still accepted, the 101st throws. Nested
// gatherers start from a copy of accepted_, so they count on from there.
constexpr std::size_t most_files = 100;
constexpr std::uint32_t required_on_curseforge = 3;

/// A release that needs another project.
struct Need {
    std::string platform;
    std::string release_word; // what the platform calls a release
    std::string by_name, by_id;
    std::string project_id;
};

/// No release of a required project fits. Everything else that goes wrong is another Error.
class NotAvailable : public Error {
public:
    using Error::Error;
};

/// Gathers files of one content type, with all that they require.
class Gatherer : Fetching {
public:
    Gatherer(const Fetching& fetching, std::string content_type, std::stop_token stop)
        : Fetching(fetching), type_(std::move(content_type)), is_mod_(type_ == "mod"),
          filter_(filter_for(target.game, type_)), stop_(std::move(stop)) {}

    FetchedPackFile from_catalogue(const std::string& release_id) const {
        const auto& catalogue = platforms.catalogue(type_, target.game.game_version, stop_);
        const auto listed =
            std::ranges::find(catalogue, release_id, &content::TorvaneCatalogContent::releaseId);
        const content::TorvaneCatalogContent release = content::TorvaneCatalog::checked_release(
            catalogue, listed == catalogue.end() ? "" : listed->projectId, release_id);
        return {"torvane",    release.projectId, release.releaseId,
                release.name, release.filename,  downloads.fetch(release, place_of(release.filename), stop_),
                type_};
    }

    FetchedPackFile from_old_list(const PackMod& entry) const {
        const content::TorvaneModpackMod& mod = platforms.legacy_download(*entry.legacy, target.game, stop_);
        return {"legacy",     entry.key,
                entry.key,    entry.name,
                mod.fileName, downloads.fetch_pack_mod_into_cache(mod, place_of(mod.fileName), stop_),
                type_};
    }

    EntryFiles resolve_pack_mod_dependencies(const std::string& source, const std::string& release_id) {
        // Ids are taken from the end, so the walk goes deep first: if mod A requires B and C, the
        // order is A, C, whatever C requires, then B. found_ is moved out at the end, so a
        // Gatherer is good for one walk.
        for (to_take_ = {release_id}; !to_take_.empty();) {
            const std::string id = to_take_.back();
            to_take_.pop_back();
            if (source == "modrinth")
                take_from_modrinth(id);
            else
                take_from_curseforge(id);
        }
        return std::move(found_);
    }

private:
    /// False when it is there already. Throws when another release of the project is.
    bool accept(const std::string& project, const std::string& release,
                const std::function<std::string(const std::string& earlier)>& conflict) {
        // emplace leaves an earlier entry as it is, so accepted->second tells which release came
        // first. With P at r1, asking for r1 again gives false, r2 throws, and a new project Q
        // gives true.
        const auto [accepted, is_new] = accepted_.emplace(project, release);
        if (accepted->second != release) throw Error(conflict(accepted->second));
        if (accepted_.size() > most_files) throw Error("Zu viele Mod-Abhängigkeiten");
        return is_new;
    }

    void take_from_modrinth(const std::string& id) {
        const ModrinthVersion& version = fitting_version(id);
        // Accepting before looking at the dependencies is what ends circles: if A requires B and B
        // insists on A's version, A comes up again, is found here and left.
        if (!accept(version.project_id, version.id, [&](const std::string& earlier) {
                return "Widersprüchliche Versionen von " + version.name + ": " + earlier + " und " +
                       version.id;
            }))
            return;

        for (const content::ModrinthDependency& listed : version.dependencies) {
            const std::optional<Dependency> needed = required_dependency(platforms, listed, target, stop_);
            // A dependency without a version is content with whatever release was accepted. One
            // that names a version goes on even then, so that accept can compare the two and
            // report a conflict.
            if (!needed || (!needed->version_id && accepted_.contains(needed->project_id))) continue;
            // Takes the gatherer as an argument because a required project of another type has to
            // be looked up with that type's filter, which the nested gatherer has.
            const auto release_for = [&](const Gatherer& gatherer) {
                return needed->version_id ? *needed->version_id : gatherer.newest_for(version, *needed);
            };
            if (is_mod_) {
                to_take_.push_back(release_for(*this));
            } else {
                const auto& project = platforms.modrinth_project(needed->project_id, stop_);
                take_beside("modrinth", project ? project->project_type : "",
                            project ? project->title : needed->project_id, release_for);
            }
        }

        // Comes after the loop, so that a mod whose direct requirement has no release fails before
        // its own file is downloaded.
        const content::ModrinthFile* file = version.main_file();
        if (!file) throw Error("Keine Mod-Datei gefunden");
        check_name(file->filename);
        found_.files.push_back({"modrinth", version.project_id, version.id, version.name, file->filename,
                                downloads.fetch(version, *file, place_of(file->filename), stop_), type_});
    }

    const ModrinthVersion& fitting_version(const std::string& id) const {
        const ModrinthVersion* version = with_prefix(
            "Modrinth: Versionsdaten konnten nicht geladen werden.\nVersion: " + id + "\nUrsache: ",
            [&] { return &platforms.modrinth_version(id, stop_); });
        // Pins count for mods only. The pin replaces the id that was asked for, so the caller has
        // to go on with the returned version's id. If P is pinned to v5, requests for v3 and v7
        // both end at v5 and don't conflict.
        if (const auto pin = pinned.find(version->project_id); is_mod_ && pin != pinned.end())
            version = &platforms.modrinth_version(pin->second, stop_);
        if (std::ranges::count(version->game_versions, target.game.game_version) == 0 ||
            (is_mod_ && std::ranges::count(version->loaders, target.game.loader) == 0)) {
            throw NotAvailable(version->name + " passt nicht zu " + describe(target.game));
        }
        return *version;
    }

    std::string newest_for(const ModrinthVersion& version, const Dependency& needed) const {
        const Need need{"Modrinth", "Version", version.name, version.id, needed.project_id};
        if (needed.stands_in_for_fabric_api) {
            if (const auto& newest = platforms.newest_modrinth_version(need.project_id, target.game, stop_))
                return *newest;
            fail_not_available(need, "Forgified Fabric API");
        }
        return newest_for(
            need, [&] { return platforms.newest_modrinth_version(need.project_id, filter_, stop_); },
            [&] {
                const auto& project = platforms.modrinth_project(need.project_id, stop_);
                return project ? project->title : need.project_id;
            });
    }

    void take_from_curseforge(const std::string& id) {
        const CurseForgeFile& file = platforms.curseforge_file(id, stop_);
        // The project's list for this filter decides, not the file's own fields. A file that was
        // chosen as the newest comes from such a list, which Platforms keeps, so for it the check
        // usually costs no request.
        if (!platforms.curseforge_files(file.modId, filter_, stop_).ids.contains(file.id))
            throw NotAvailable("Datei passt nicht zur Pack-Version / zum Loader");
        const std::string file_id = std::to_string(file.id), project_id = std::to_string(file.modId);
        if (!accept(project_id, file_id, [&](const std::string& earlier) {
                return "Widersprüchliche Abhängigkeiten: " + file.displayName + " (" + earlier + " / " +
                       file_id + ")";
            }))
            return;

        for (const content::CurseForgeFileDep& needed : file.dependencies) {
            const Need need{"CurseForge", "Datei", file.displayName, file_id, std::to_string(needed.modId)};
            // The dependency names just a project, so whichever release of it was accepted will
            // do. Two files may still put the same newest release on the stack before it is
            // accepted; accept then drops the second.
            if (needed.relationType != required_on_curseforge || accepted_.contains(need.project_id))
                continue;
            const auto release_for = [&](const Gatherer& gatherer) {
                return gatherer.newest_for(
                    need,
                    [&] { return platforms.curseforge_files(needed.modId, gatherer.filter_, stop_).newest; },
                    [&] {
                        const auto& project = platforms.curseforge_mod(needed.modId, stop_);
                        return project ? project->name : need.project_id;
                    });
            };
            if (is_mod_) {
                to_take_.push_back(release_for(*this));
            } else {
                const auto& project = platforms.curseforge_mod(needed.modId, stop_);
                take_beside("curseforge",
                            project ? content::curseforge_class_content_type(project->classId, "") : "",
                            project ? project->name : need.project_id, release_for);
            }
        }

        check_name(file.fileName);
        found_.files.push_back({"curseforge", project_id, file_id, file.displayName, file.fileName,
                                downloads.fetch(file, place_of(file.fileName), stop_), type_});
    }

    /// For what a resource pack or shader pack requires: it has a type of its own, and the rest comes without
    /// it when there is none for this game.
    void take_beside(const std::string& source, const std::string& type, const std::string& title,
                     const std::function<std::string(const Gatherer&)>& release_for) {
        const bool can_be_loaded =
            type == "mod" ? is_forge_family(target.game.loader) || is_fabric_family(target.game.loader)
                          : content::find_content_type(type) != nullptr;
        if (!can_be_loaded) return found_.missing.push_back(title);
        Gatherer beside(*this, type, stop_);
        // The nested walk sees what is accepted already, yet works on a copy. The copy is taken
        // back only together with the files, so a walk that breaks off leaves no project accepted
        // whose file is missing. If M is found but its requirement N isn't, M's files are dropped
        // too and M is listed as missing.
        beside.accepted_ = accepted_;
        try {
            EntryFiles found = beside.resolve_pack_mod_dependencies(source, release_for(beside));
            std::ranges::move(found.files, std::back_inserter(found_.files));
            std::ranges::move(found.missing, std::back_inserter(found_.missing));
            accepted_ = std::move(beside.accepted_);
        } catch (const NotAvailable&) {
            found_.missing.push_back(title);
        }
    }

    std::string newest_for(const Need& need,
                           const std::function<std::optional<std::string>()>& ask_for_newest,
                           const std::function<std::string()>& ask_for_title) const {
        try {
            if (const std::optional<std::string> newest = ask_for_newest()) return *newest;
        } catch (const Error& error) {
            // Thrown as a plain Error, so that take_beside doesn't take a failed request for a
            // missing release and quietly go on without the project.
            throw Error("Abhängigkeitsabfrage fehlgeschlagen (" + need.platform +
                        ").\nBenötigt von: " + need.by_name + " (" + need.release_word + " " + need.by_id +
                        ")\nAbhängigkeit: " + need.project_id + "\nUrsache: " + error.what() +
                        "\nDies ist kein Nachweis einer fehlenden kompatiblen Version.");
        }
        std::string title = need.project_id;
        // The title only makes the message readable; if asking for it fails, the project's id
        // stays.
        pass_over_errors([&] { title = ask_for_title(); });
        fail_not_available(need, title);
    }

    [[noreturn]] void fail_not_available(const Need& need, const std::string& title) const {
        throw NotAvailable(
            "Erforderliche Abhängigkeit nicht verfügbar.\nBenötigt von: " + need.by_name + " (Version " +
            need.by_id + ")\nFehlende Abhängigkeit: " + title + "\nProjekt-ID: " + need.project_id +
            " · Quelle: " + need.platform + "\nGesucht für: Minecraft " + describe(target.game) +
            "\n\nNächster Schritt: Prüfe, ob die Abhängigkeit diese Minecraft-Version und diesen Loader "
            "unterstützt. Wähle gegebenenfalls eine andere Profilversion oder ordne dem ursprünglichen "
            "Pack-Eintrag eine passende Alternative zu. Die Pflichtabhängigkeit wird nicht stillschweigend "
            "weggelassen.");
    }

    // Has to run before place_of, which makes the name part of a path. The ending is compared in
    // lower case, so "Map.JAR" passes for a mod, while "map.jar" fails for a resource pack.
    void check_name(const std::string& name) const {
        content::validate_curseforge_file_name(name);
        if (!to_lower_ascii(name).ends_with(is_mod_ ? ".jar" : ".zip"))
            throw Error("Ungültiger Dateityp für diesen Inhalt");
    }

    fs::path place_of(const std::string& name) const {
        return game_dir / content::content_kind_folder(type_) / name;
    }

    // Declared before is_mod_ and filter_, which the constructor computes from it; members are
    // initialised in the order of their declaration.
    const std::string type_;
    const bool is_mod_;
    const Game filter_;
    const std::stop_token stop_;
    std::vector<std::string> to_take_;            // releases' ids, taken from the end
    std::map<std::string, std::string> accepted_; // releases' ids by project
    EntryFiles found_;
};

} // namespace

EntryFiles fetch_entry_files(const Fetching& fetching, const PackMod& entry, const PackVersionChoice& choice,
                             std::stop_token stop) {
    Gatherer gatherer(fetching, entry.contentType, std::move(stop));
    // The last line takes whatever isn't "modrinth" for CurseForge, so the catalogue and the old
    // list have to be dealt with before it.
    if (choice.source == "torvane") return {{gatherer.from_catalogue(choice.version_id)}, {}};
    if (entry.legacy) return {{gatherer.from_old_list(entry)}, {}};
    return gatherer.resolve_pack_mod_dependencies(choice.source, choice.version_id);
}

} // namespace packs
