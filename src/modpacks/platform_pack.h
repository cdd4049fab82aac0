// The archive of a Modrinth or CurseForge modpack, read into what an installation would write: the files that
// it lists for download, and the overrides that it carries itself.
// Import, update and relinking all read it so.
#pragma once

#include "content/curseforge.h"
#include "content/curseforge_records.h"
#include "loaders/loader_versions.h"
#include "modpacks/installation.h"
#include "modpacks/pack_archive.h"

namespace modpacks {

enum class Platform { modrinth, curseforge };

/// By the names that modpack_source.json has for them.
std::optional<Platform> platform_named(std::string_view source);
std::string platform_name(Platform platform);

struct ListedFile {
    std::string name;        // for the user: its path in the index, or its name on CurseForge
    std::string target = {}; // in the game directory; that of an optional file ends with ".disabled"
    bool optional = false;
    std::string url = {};    // of a Modrinth pack's file
    std::string digest = {}; // empty when none is published
    std::uint64_t size = 0;  // of a Modrinth pack's file; 0 when it isn't told
    std::shared_ptr<content::CurseForgeFile> on_curseforge = {};
    std::optional<ownership::ContentIndexEntry> origin = {}; // as far as its platform has told

    /// Why it can't be installed, in the words of an import and of an update.
    struct Fault {
        std::string of_import, of_update;
    };
    std::optional<Fault> fault = {};

    ownership::Wanted wanted() const { return {target, ownership::published_digest(digest), origin}; }
};

/// Asks Modrinth once from which projects its files among these are. Those of CurseForge know it already.
void find_origins_on_modrinth(const content::ContentLookup& lookup, std::vector<ListedFile>& files,
                              std::stop_token stop);

struct Override {
    std::string entry;                 // its name in the archive
    std::optional<std::string> target; // none for a path that leaves the game directory
};

class PlatformPack {
public:
    /// Reads the index or the manifest. Throws when there is none, and when it has a file fetched from an
    /// address that isn't public.
    PlatformPack(Platform its_platform, const std::filesystem::path& file, std::stop_token stop,
                 std::uint64_t longest = longest_index);

    const Platform platform;
    const PackArchive archive;
    std::optional<std::string> name, version; // as its author wrote them
    std::string game_version;
    ResolvedLoader loader;

    /// Without those that aren't for the client. For a CurseForge pack this asks CurseForge.
    std::vector<ListedFile> list_files(const content::CurseForge& curseforge, std::stop_token stop) const;
    /// How many the pack names for the client, whatever becomes of them.
    std::size_t file_count() const { return index_.size() + manifest_.size(); }

    /// Of two with the same target, the later one counts.
    std::vector<Override> overrides() const;
    /// The folders among them, which may be empty; only those of a CurseForge pack are wanted.
    std::vector<std::string> override_folders() const;

    struct ManifestFile {
        std::uint64_t projectID = 0, fileID = 0;
        bool required = true;
    };

private:
    void read_modrinth_index(std::uint64_t longest);
    void read_curseforge_manifest(std::uint64_t longest);
    std::vector<Override> entries_below_prefixes(bool folders) const;

    std::vector<ListedFile> index_;
    std::vector<ManifestFile> manifest_;
    std::vector<std::string> override_prefixes_;
};

} // namespace modpacks
