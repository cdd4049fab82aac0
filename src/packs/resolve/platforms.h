// What Modrinth, CurseForge and the maker's catalogue say during one preview, application or launch. Each
// question goes out once, for whatever entry or profile; its answer is kept, and so is its failure. A project
// that was withdrawn (404) has no releases any more, which is an answer. Several threads may ask at once.
#pragma once

#include "content/curseforge_records.h"
#include "content/modrinth_records.h"
#include "content/pack_mod_download.h"
#include "content/platform_access.h"
#include "content/torvane_records.h"
#include "modpacks/side_by_side.h"
#include "packs/context.h"
#include "packs/store/pack_folder.h"
#include "packs/work_ahead.h"

namespace packs {

struct ProjectFile;

/// The version and loader of a game directory.
using Game = content::GameFilter;

/// Only mods have to fit the loader.
inline Game filter_for(const Game& game, std::string_view content_type) {
    return {game.game_version, content_type == "mod" ? game.loader : ""};
}

/// "1.20.4 / fabric".
inline std::string describe(const Game& game) { return game.game_version + " / " + game.loader; }

inline bool is_forge_family(std::string_view loader) { return loader == "forge" || loader == "neoforge"; }
inline bool is_fabric_family(std::string_view loader) { return loader == "fabric" || loader == "quilt"; }

class Platforms {
public:
    /// With the packs whose entries it will be asked about.
    explicit Platforms(const content::Room& content, std::vector<PackFolder> packs = {});

    /// To be called before Modrinth's newest versions are asked for. It tells those of all projects that the
    /// packs have files of in a few answers, however many they are. Only the others are then asked for
    /// singly.
    void ask_together(const Game& game, std::stop_token stop);
    /// The id of the project's newest fitting version, if there is one.
    const std::optional<std::string>& newest_modrinth_version(const std::string& project_id,
                                                              const Game& filter, std::stop_token stop);
    const content::ModrinthVersion& modrinth_version(const std::string& version_id, std::stop_token stop);
    /// Nothing when it was withdrawn, as for the next one.
    const std::optional<content::ModrinthModDetail>& modrinth_project(const std::string& project_id,
                                                                      std::stop_token stop);
    const std::optional<content::CurseForgeMod>& curseforge_mod(std::uint64_t mod_id, std::stop_token stop);
    const std::vector<content::ModrinthMod>& search_modrinth(const content::Search& search,
                                                             std::stop_token stop);

    struct FittingFiles {
        std::set<std::uint64_t> ids;
        std::optional<std::string> newest; // its id
    };
    const FittingFiles& curseforge_files(std::uint64_t mod_id, const Game& filter, std::stop_token stop);
    const content::CurseForgeFile& curseforge_file(const std::string& file_id, std::stop_token stop);
    const std::vector<content::CurseForgeMod>& search_curseforge(const content::Search& search,
                                                                 std::stop_token stop);
    bool has_curseforge_key() const;

    const std::vector<content::TorvaneCatalogContent>&
    catalogue(const std::string& content_type, const std::string& game_version, std::stop_token stop);

    /// The file for an old list's entry, under a name that is safe to keep it by.
    const content::TorvaneModpackMod& legacy_download(const LegacyPackMod& entry, const Game& game,
                                                      std::stop_token stop);

private:
    using VersionsOfFiles = std::map<std::string, content::ModrinthVersion>; // by SHA-512
    void learn_newest_versions(const std::map<std::string, ProjectFile>& files, const VersionsOfFiles& own,
                               const VersionsOfFiles& newest, const Game& filter);

    const content::Room& content_;
    const std::vector<PackFolder> packs_;
    /// Patient: a pack of many mods asks for more than Modrinth allows at once.
    const content::Modrinth modrinth_;
    const content::PackModResolver old_list_;
    /// For each entry's first question: a preview goes on after an error, and would wait for every entry.
    modpacks::SilentServices silent_;
    AskedOnce<bool> asked_together_;
    AskedOnce<std::optional<std::string>> newest_versions_;
    AskedOnce<content::ModrinthVersion> versions_;
    AskedOnce<std::optional<content::ModrinthModDetail>> projects_;
    AskedOnce<std::vector<content::ModrinthMod>> modrinth_searches_;
    AskedOnce<FittingFiles> fitting_files_;
    AskedOnce<content::CurseForgeFile> files_;
    AskedOnce<std::optional<content::CurseForgeMod>> mods_;
    AskedOnce<std::vector<content::CurseForgeMod>> curseforge_searches_;
    AskedOnce<std::vector<content::TorvaneCatalogContent>> catalogues_;
    AskedOnce<content::TorvaneModpackMod> legacy_downloads_;
};

} // namespace packs
