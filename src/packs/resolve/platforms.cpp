/*
 * Puts questions to the content platforms and keeps the answers under keys made from the
 * questions, so that later callers with the same question share them. Answers also feed one
 * another: ask_together and the lists of a project's releases teach versions_ and files_, from
 * which modrinth_version and curseforge_file can then answer without a request. ask_together is of
 * use only before newest_modrinth_version; what it can't settle is asked there project by project.
 * A project that a platform no longer has is an answer too, while other failures reach the caller,
 * except those of the requests in ask_together.
 */
#include "packs/resolve/platforms.h"

#include "content/room.h"
#include "core/text/text.h"
#include "packs/resolve/last_choices.h"

namespace packs {
namespace {

/// One text that keeps its parts apart.
std::string question(const std::vector<std::string>& parts) { return json::write_compact_json(parts); }

// Whatever changes the answer has to be in the key, or two different searches would share one. As
// JSON the parts can't run together: "ab", "c" and "a", "bc" stay different keys.
std::string question_of(const content::Search& search) {
    return question({search.query, search.content_type, search.filter.game_version, search.filter.loader});
}

/// Dates are compared as texts; of equal ones the last counts. nullptr when there is none.
template <class Release>
const Release* newest_of(const std::vector<Release>& releases, std::string Release::*date) {
    // Text order equals date order as long as the dates share one form with leading zeros:
    // "2024-02-01" comes after "2024-01-31". The result points into releases and lives no longer
    // than that.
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
        // Only 404 says that the project is gone. Other statuses are thrown on, or an outage would
        // look like a project without releases.
        if (error.status != 404) throw;
        return std::nullopt;
    }
}

bool fits(const content::ModrinthVersion& version, const Game& filter) {
    return std::ranges::count(version.game_versions, filter.game_version) > 0 &&
           (filter.loader.empty() || std::ranges::count(version.loaders, filter.loader) > 0);
}

/// What isn't a version is left out.
std::map<std::string, content::ModrinthVersion> read_versions(const content::VersionsOfFiles& found) {
    std::map<std::string, content::ModrinthVersion> versions;
    for (const auto& [sha512, version] : found) {
        // The right side is evaluated before versions[sha512], so a record that can't be read
        // leaves no empty version behind.
        pass_over_errors(
            [&] { versions[sha512] = json::read_record_value<content::ModrinthVersion>(version.record); });
    }
    return versions;
}

std::string pack_cache_file_name(const std::string& given) {
    // Without a slash, find_last_of gives npos, and npos + 1 wraps round to 0, which keeps the
    // whole text. "mods/map.jar" becomes "map.jar".
    const std::string name(trim(std::string_view(given).substr(given.find_last_of("/\\") + 1)));
    const bool has_drive =
        name.size() > 1 && name[1] == ':' && std::isalpha(static_cast<unsigned char>(name[0]));
    // The drive test is needed besides the cut at the slashes, because "C:map.jar" has none. An
    // empty name gets as far as the last test and fails it.
    if (name.size() > 180 || name.starts_with('.') || has_drive || name.find("..") != name.npos ||
        name.find('\0') != name.npos || !to_lower_ascii(name).ends_with(".jar")) {
        throw Error("Unbrauchbarer Dateiname: " + given);
    }
    return name;
}

} // namespace

Platforms::Platforms(const content::Room& content, std::vector<PackFolder> packs)
    : content_(content), packs_(std::move(packs)), modrinth_(content.modrinth.patient()),
      old_list_(modrinth_, content.curseforge, content.curseforge_files) {}

void Platforms::ask_together(const Game& game, std::stop_token stop) {
    asked_together_.get(describe(game), stop, [&] {
        using Texts = std::vector<std::string>;
        const std::map<std::string, ProjectFile> files = last_choices_on_modrinth(packs_, game);
        Texts all, mods, others; // their SHA-512
        for (const auto& [sha512, file] : files) {
            all.push_back(sha512);
            (file.content_type == "mod" ? mods : others).push_back(sha512);
        }
        const auto to_ask = [this](const Texts& about, VersionsOfFiles& answer,
                                   std::optional<Game> newest_for) -> Tasks::Body {
            // The tasks hold references to the lists and answers of ask_together, so those have to
            // outlive the work of run_together. newest_for is copied, since it is a parameter that
            // ends with the call to to_ask.
            return [this, &about, &answer, newest_for](std::stop_token inner) {
                if (about.empty()) return;
                const auto ask = [&] {
                    answer =
                        read_versions(newest_for ? modrinth_.find_newest_versions(about, *newest_for, inner)
                                                 : modrinth_.find_versions_of_files(about, inner));
                };
                // A failure leaves the answer empty, and nothing is learned from it. That costs
                // requests and no results, as a project's own list is asked for later where it is
                // needed.
                pass_over_errors([&] { silent_.ask("modrinth", ask); });
            };
        };
        const Game for_mods = filter_for(game, "mod"), for_others = filter_for(game, "");
        VersionsOfFiles own, newest_mods, newest_others;
        run_together(stop, {to_ask(all, own, {}), to_ask(mods, newest_mods, for_mods),
                            to_ask(others, newest_others, for_others)});
        learn_newest_versions(files, own, newest_mods, for_mods);
        learn_newest_versions(files, own, newest_others, for_others);
        // Mods may insist on these.
        for (const auto& [sha512, version] : own) versions_.learn(version.id, version);
        // The value means nothing by itself; it marks this game as asked, so that the next call
        // has nothing left to do.
        return true;
    });
}

/// As far as the projects' lists can't tell otherwise: a file may be published in several projects, one of
/// them may have been withdrawn, and an answer may be older than the list that the last choice came from.
void Platforms::learn_newest_versions(const std::map<std::string, ProjectFile>& files,
                                      const VersionsOfFiles& own, const VersionsOfFiles& newest,
                                      const Game& filter) {
    std::map<std::string, const content::ModrinthVersion*> by_project;
    std::set<std::string> doubtful;
    for (const auto& [sha512, version] : newest) {
        const std::string& project = files.at(sha512).project_id;
        const auto last = own.find(sha512);
        // With v1 from 10 January as the last choice, an answer v0 from 5 January is doubted,
        // since a newer fitting version was seen already. If v1 doesn't fit the filter, as after a
        // change of the game version, v0 is right in spite of its date.
        const bool is_right =
            last != own.end() && last->second.project_id == project && version.project_id == project &&
            fits(version, filter) &&
            (version.id == last->second.id || version.date_published > last->second.date_published ||
             !fits(last->second, filter));
        // One doubtful file is enough to drop its project, even if another file of it got a
        // fitting answer. Hence the second loop: learning has to wait until all files have been
        // looked at.
        if (!is_right) doubtful.insert(project);
        by_project[project] = &version;
    }
    for (const auto& [project, version] : by_project) {
        if (doubtful.contains(project)) continue;
        // This key must be built just like the one in newest_modrinth_version, or what is learned
        // here is never found.
        newest_versions_.learn(question({project, filter.game_version, filter.loader}), version->id);
        versions_.learn(version->id, *version);
    }
}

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
            // ids holds the whole list and not just the newest, because Gatherer checks a file
            // against it before taking it, also one that isn't the newest.
            for (const content::CurseForgeFile& file : files) fitting.ids.insert(file.id);
            if (const content::CurseForgeFile* newest =
                    newest_of(files, &content::CurseForgeFile::fileDate)) {
                fitting.newest = std::to_string(newest->id);
                // The file is learned under the same text that curseforge_file looks up, so taking
                // the newest needs no second request. A file that names another project isn't
                // learned.
                if (newest->modId == mod_id) files_.learn(*fitting.newest, *newest);
            }
            return fitting;
        });
}

const content::CurseForgeFile& Platforms::curseforge_file(const std::string& file_id, std::stop_token stop) {
    return files_.get(file_id, stop, [&] {
        const std::optional<std::uint64_t> number = parse_number(file_id);
        // Ids travel as text; one that isn't a number is refused before a request is made.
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
    // The loader isn't part of the key: one list serves the game version with whichever loader.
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
                return old_list_.resolve_modpack_mod_download(mod, game, "stable", stop, version);
            });
            if (!mod.fileHash && version) mod.fileHash = version->main_file()->hashes.sha1;
            // Done before the answer is kept, so whoever asks for this entry gets a name that has
            // been cut and checked, also those who make a path of it.
            mod.fileName = pack_cache_file_name(mod.fileName);
            return mod;
        });
}

} // namespace packs
