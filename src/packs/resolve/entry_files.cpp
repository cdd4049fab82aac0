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

constexpr std::size_t most_files = 100;
constexpr std::uint32_t required_on_curseforge = 3;

/// A release that needs another project.
struct Need {
    std::string platform;
    std::string release_word; // what the platform calls a release
    std::string by_name, by_id;
    std::string project_id;
};

class EntryFiles : Fetching {
public:
    EntryFiles(const Fetching& fetching, const PackMod& entry, std::stop_token stop)
        : Fetching(fetching), entry_(entry), is_mod_(entry.contentType == "mod"),
          filter_(filter_for(target.game, entry.contentType)), stop_(std::move(stop)) {}

    FetchedPackFile from_catalogue(const std::string& release_id) const {
        const auto& catalogue = platforms.catalogue(entry_.contentType, target.game.game_version, stop_);
        const auto listed =
            std::ranges::find(catalogue, release_id, &content::TorvaneCatalogContent::releaseId);
        const content::TorvaneCatalogContent release = content::TorvaneCatalog::checked_release(
            catalogue, listed == catalogue.end() ? "" : listed->projectId, release_id);
        return {release.projectId, release.releaseId, release.name, release.filename,
                downloads.fetch(release, place_of(release.filename), stop_)};
    }

    FetchedPackFile from_old_list() const {
        const content::TorvaneModpackMod& mod = platforms.legacy_download(*entry_.legacy, target.game, stop_);
        return {entry_.key, entry_.key, entry_.name, mod.fileName,
                downloads.fetch_pack_mod_into_cache(mod, place_of(mod.fileName), stop_)};
    }

    std::vector<FetchedPackFile> resolve_pack_mod_dependencies(const PackVersionChoice& choice) {
        std::set<std::string> taken;
        for (to_take_ = {choice.version_id}; !to_take_.empty();) {
            const std::string id = to_take_.back();
            to_take_.pop_back();
            if (!taken.insert(id).second) continue;
            if (taken.size() > most_files) throw Error("Zu viele Mod-Abhängigkeiten");
            if (choice.source == "modrinth")
                take_from_modrinth(id);
            else
                take_from_curseforge(id);
        }
        return std::move(files_);
    }

private:
    void take_from_modrinth(const std::string& id) {
        const ModrinthVersion& version = fitting_version(id);
        const auto [accepted, is_new] = accepted_.emplace(version.project_id, version.id);
        if (accepted->second != version.id)
            throw Error("Widersprüchliche Versionen von " + version.name + ": " + accepted->second + " und " +
                        version.id);
        if (!is_new) return;

        for (const content::ModrinthDependency& listed : version.dependencies) {
            const std::optional<Dependency> needed = required_dependency(platforms, listed, target, stop_);
            if (needed && needed->version_id)
                to_take_.push_back(*needed->version_id);
            else if (needed && !accepted_.contains(needed->project_id))
                to_take_.push_back(newest_for(version, *needed));
        }

        const content::ModrinthFile* file = version.main_file();
        if (!file) throw Error("Keine Mod-Datei gefunden");
        check_name(file->filename);
        files_.push_back({version.project_id, version.id, version.name, file->filename,
                          downloads.fetch(version, *file, place_of(file->filename), stop_)});
    }

    const ModrinthVersion& fitting_version(const std::string& id) const {
        const ModrinthVersion* version = with_prefix(
            "Modrinth: Versionsdaten konnten nicht geladen werden.\nVersion: " + id + "\nUrsache: ",
            [&] { return &platforms.modrinth_version(id, stop_); });
        if (const auto pin = pinned.find(version->project_id); is_mod_ && pin != pinned.end())
            version = &platforms.modrinth_version(pin->second, stop_);
        if (std::ranges::count(version->game_versions, target.game.game_version) == 0 ||
            (is_mod_ && std::ranges::count(version->loaders, target.game.loader) == 0)) {
            throw Error(version->name + " passt nicht zu " + describe(target.game));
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
            [&] { return platforms.modrinth_project(need.project_id, stop_).title; });
    }

    void take_from_curseforge(const std::string& id) {
        const CurseForgeFile& file = platforms.curseforge_file(id, stop_);
        if (!platforms.curseforge_files(file.modId, filter_, stop_).ids.contains(file.id))
            throw Error("Datei passt nicht zur Pack-Version / zum Loader");
        const std::string file_id = std::to_string(file.id);
        const auto [accepted, is_new] = accepted_.emplace(std::to_string(file.modId), file_id);
        if (accepted->second != file_id)
            throw Error("Widersprüchliche Abhängigkeiten: " + file.displayName + " (" + accepted->second +
                        " / " + file_id + ")");
        if (!is_new) return;

        for (const content::CurseForgeFileDep& needed : file.dependencies) {
            const Need need{"CurseForge", "Datei", file.displayName, file_id, std::to_string(needed.modId)};
            if (needed.relationType != required_on_curseforge || accepted_.contains(need.project_id))
                continue;
            to_take_.push_back(newest_for(
                need, [&] { return platforms.curseforge_files(needed.modId, filter_, stop_).newest; },
                [&] { return platforms.curseforge_mod(needed.modId, stop_).name; }));
        }

        check_name(file.fileName);
        files_.push_back({accepted->first, file_id, file.displayName, file.fileName,
                          downloads.fetch(file, place_of(file.fileName), stop_)});
    }

    std::string newest_for(const Need& need,
                           const std::function<std::optional<std::string>()>& ask_for_newest,
                           const std::function<std::string()>& ask_for_title) const {
        try {
            if (const std::optional<std::string> newest = ask_for_newest()) return *newest;
        } catch (const Error& error) {
            throw Error("Abhängigkeitsabfrage fehlgeschlagen (" + need.platform +
                        ").\nBenötigt von: " + need.by_name + " (" + need.release_word + " " + need.by_id +
                        ")\nAbhängigkeit: " + need.project_id + "\nUrsache: " + error.what() +
                        "\nDies ist kein Nachweis einer fehlenden kompatiblen Version.");
        }
        std::string title = need.project_id;
        pass_over_errors([&] { title = ask_for_title(); });
        fail_not_available(need, title);
    }

    [[noreturn]] void fail_not_available(const Need& need, const std::string& title) const {
        throw Error(
            "Erforderliche Abhängigkeit nicht verfügbar.\nBenötigt von: " + need.by_name + " (Version " +
            need.by_id + ")\nFehlende Abhängigkeit: " + title + "\nProjekt-ID: " + need.project_id +
            " · Quelle: " + need.platform + "\nGesucht für: Minecraft " + describe(target.game) +
            "\n\nNächster Schritt: Prüfe, ob die Abhängigkeit diese Minecraft-Version und diesen Loader "
            "unterstützt. Wähle gegebenenfalls eine andere Profilversion oder ordne dem ursprünglichen "
            "Pack-Eintrag eine passende Alternative zu. Die Pflichtabhängigkeit wird nicht stillschweigend "
            "weggelassen.");
    }

    void check_name(const std::string& name) const {
        content::validate_curseforge_file_name(name);
        if (!to_lower_ascii(name).ends_with(is_mod_ ? ".jar" : ".zip"))
            throw Error("Ungültiger Dateityp für diesen Inhalt");
    }

    fs::path place_of(const std::string& name) const {
        return game_dir / content::content_kind_folder(entry_.contentType) / name;
    }

    const PackMod& entry_;
    const bool is_mod_;
    const Game filter_;
    const std::stop_token stop_;
    std::vector<std::string> to_take_;            // releases' ids, taken from the end
    std::map<std::string, std::string> accepted_; // releases' ids by project
    std::vector<FetchedPackFile> files_;
};

} // namespace

std::vector<FetchedPackFile> fetch_entry_files(const Fetching& fetching, const PackMod& entry,
                                               const PackVersionChoice& choice, std::stop_token stop) {
    EntryFiles files(fetching, entry, std::move(stop));
    if (choice.source == "torvane") return {files.from_catalogue(choice.version_id)};
    if (entry.legacy) return {files.from_old_list()};
    return files.resolve_pack_mod_dependencies(choice);
}

} // namespace packs
