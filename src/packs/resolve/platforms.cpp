#include "packs/resolve/platforms.h"

#include "content/room.h"
#include "core/text/text.h"
#include "packs/store/prepared_pack.h"

namespace packs {
namespace {

/// One text that keeps its parts apart.
std::string question(const std::vector<std::string>& parts) { return json::write_compact_json(parts); }

std::string question_of(const content::Search& search) {
    return question({search.query, search.content_type, search.filter.game_version, search.filter.loader});
}

/// Dates are compared as texts; of equal ones the last counts. nullptr when there is none.
template <class Release>
const Release* newest_of(const std::vector<Release>& releases, std::string Release::*date) {
    const Release* newest = nullptr;
    for (const Release& release : releases) {
        if (!newest || release.*date >= newest->*date) newest = &release;
    }
    return newest;
}

/// Nothing when the project was withdrawn.
template <class Ask>
auto ask_for_project(Ask ask) -> std::optional<decltype(ask())> {
    try {
        return ask();
    } catch (const http::ErrorStatus& error) {
        if (error.status != 404) throw;
        return std::nullopt;
    }
}

std::string pack_cache_file_name(const std::string& given) {
    const std::string name(trim(std::string_view(given).substr(given.find_last_of("/\\") + 1)));
    const bool has_drive =
        name.size() > 1 && name[1] == ':' && std::isalpha(static_cast<unsigned char>(name[0]));
    if (name.size() > 180 || name.starts_with('.') || has_drive || name.find("..") != name.npos ||
        name.find('\0') != name.npos || !to_lower_ascii(name).ends_with(".jar")) {
        throw Error("Unbrauchbarer Dateiname: " + given);
    }
    return name;
}

} // namespace

Platforms::Platforms(const content::Room& content)
    : content_(content), modrinth_(content.modrinth.patient()),
      old_list_(modrinth_, content.curseforge, content.curseforge_files) {}

const std::optional<std::string>&
Platforms::newest_modrinth_version(const std::string& project_id, const Game& filter, std::stop_token stop) {
    return newest_versions_.get(question({project_id, filter.game_version, filter.loader}), stop, [&] {
        std::vector<content::ModrinthVersion> versions;
        silent_.ask("modrinth", [&] {
            auto found = ask_for_project(
                [&] { return modrinth_.fetch_modrinth_project_versions(project_id, filter, stop); });
            if (found) versions = std::move(*found);
        });
        const content::ModrinthVersion* newest =
            newest_of(versions, &content::ModrinthVersion::date_published);
        if (!newest) return std::optional<std::string>();
        // The list tells all about it, which halves the requests of a launch.
        versions_.learn(newest->id, *newest);
        return std::optional(newest->id);
    });
}

const content::ModrinthVersion& Platforms::modrinth_version(const std::string& version_id,
                                                            std::stop_token stop) {
    return versions_.get(version_id, stop,
                         [&] { return modrinth_.fetch_modrinth_version(version_id, stop); });
}

const std::optional<content::ModrinthModDetail>& Platforms::modrinth_project(const std::string& project_id,
                                                                             std::stop_token stop) {
    return projects_.get(project_id, stop, [&] {
        return ask_for_project([&] { return modrinth_.fetch_modrinth_project(project_id, stop); });
    });
}

const std::vector<content::ModrinthMod>& Platforms::search_modrinth(const content::Search& search,
                                                                    std::stop_token stop) {
    return modrinth_searches_.get(question_of(search), stop,
                                  [&] { return modrinth_.query_modrinth_search(search, stop); });
}

const Platforms::FittingFiles& Platforms::curseforge_files(std::uint64_t mod_id, const Game& filter,
                                                           std::stop_token stop) {
    return fitting_files_.get(
        question({std::to_string(mod_id), filter.game_version, filter.loader}), stop, [&] {
            std::vector<content::CurseForgeFile> files;
            silent_.ask("curseforge", [&] {
                auto found = ask_for_project(
                    [&] { return content_.curseforge.fetch_curseforge_mod_files(mod_id, filter, stop); });
                if (found) files = std::move(*found);
            });
            FittingFiles fitting;
            for (const content::CurseForgeFile& file : files) fitting.ids.insert(file.id);
            if (const content::CurseForgeFile* newest =
                    newest_of(files, &content::CurseForgeFile::fileDate)) {
                fitting.newest = std::to_string(newest->id);
                if (newest->modId == mod_id) files_.learn(*fitting.newest, *newest);
            }
            return fitting;
        });
}

const content::CurseForgeFile& Platforms::curseforge_file(const std::string& file_id, std::stop_token stop) {
    return files_.get(file_id, stop, [&] {
        const std::optional<std::uint64_t> number = parse_number(file_id);
        if (!number) throw Error("invalid digit found in string");
        return content_.curseforge.fetch_curseforge_file(*number, stop, "Datei nicht gefunden");
    });
}

const std::optional<content::CurseForgeMod>& Platforms::curseforge_mod(std::uint64_t mod_id,
                                                                       std::stop_token stop) {
    return mods_.get(std::to_string(mod_id), stop, [&] {
        return ask_for_project([&] { return content_.curseforge.fetch_curseforge_mod(mod_id, stop); });
    });
}

const std::vector<content::CurseForgeMod>& Platforms::search_curseforge(const content::Search& search,
                                                                        std::stop_token stop) {
    return curseforge_searches_.get(
        question_of(search), stop, [&] { return content_.curseforge.query_curseforge_search(search, stop); });
}

bool Platforms::has_curseforge_key() const { return content_.access.has_curseforge_key(); }

const std::vector<content::TorvaneCatalogContent>&
Platforms::catalogue(const std::string& content_type, const std::string& game_version, std::stop_token stop) {
    return catalogues_.get(question({content_type, game_version}), stop, [&] {
        return content_.catalog.fetch_torvane_catalog_content(content_type, game_version, stop);
    });
}

const content::TorvaneModpackMod& Platforms::legacy_download(const LegacyPackMod& entry, const Game& game,
                                                             std::stop_token stop) {
    return legacy_downloads_.get(
        question({json::write_compact_json(entry), game.game_version, game.loader}), stop, [&] {
            content::TorvaneModpackMod mod;
            mod.id = entry.key;
            mod.source = entry.source;
            mod.sourceId = entry.sourceId;
            mod.required = entry.required;
            std::optional<content::ModrinthVersion> version; // the resolver takes only its SHA-512
            mod = with_prefix("Keine passende Version für " + describe(game) + ": ", [&] {
                return old_list_.resolve_modpack_mod_download(mod, game, "stable", stop, &version);
            });
            if (!mod.fileHash && version) mod.fileHash = version->main_file()->hashes.sha1;
            mod.fileName = pack_cache_file_name(mod.fileName);
            return mod;
        });
}

} // namespace packs
