/*
 * Reads a Modrinth or CurseForge modpack archive into one common form: name, version, game
 * version, loader, listed files and overrides. The constructor parses the index. A Modrinth index
 * describes its files completely, so the list is built at once; a CurseForge manifest holds ids,
 * which list_files looks up on the platform. A file with an unusable name or path, or without its
 * data, is listed with a fault and no target, and the caller decides what that means. Entries that
 * would fall on the launcher's own records are left out on both ways.
 */
#include "modpacks/platform_pack.h"

#include "content/content_lookup.h"
#include "content/content_types.h"
#include "content/curseforge_files.h"
#include "content/index_entries.h"
#include "core/http/public_address.h"
#include "core/tasks/tasks.h"
#include "core/text/text.h"
#include "modpacks/curseforge_lookup.h"
#include "modpacks/pack_paths.h"

#include <algorithm>

namespace {

enum class MrEnvSupport { required, optional, unsupported };

struct MrEnv {
    // Holds either a known value or something else; read_modrinth_index treats the latter as
    // "required".
    json::OrUnknown<MrEnvSupport> client; // its authors also write "unknown"
};

struct MrIndexFile {
    std::string path;
    std::vector<std::string> downloads;
    // From the kind of digest, such as "sha512", to its value.
    std::map<std::string, std::string> hashes;
    std::optional<MrEnv> env;
    json::OrUnknown<std::uint64_t> fileSize; // in bytes; 0 when it isn't told
};

/// modrinth.index.json
struct MrIndex {
    std::optional<std::string> name;
    std::optional<std::string> versionId;
    // From a name to its version; the game stands here as "minecraft", beside the loader.
    std::map<std::string, std::string> dependencies;
    std::vector<MrIndexFile> files;
};

struct CfModLoader {
    std::string id; // "forge-47.2.0"
    bool primary = false;
};

struct CfMinecraft {
    std::string version;
    std::vector<CfModLoader> modLoaders;
};

using CfManifestFile = modpacks::PlatformPack::ManifestFile;

/// manifest.json
struct CfManifest {
    CfMinecraft minecraft;
    std::vector<CfManifestFile> files;
    // The folder inside the archive; this name holds when the manifest gives none.
    std::string overrides = "overrides";
    std::optional<std::string> name;
    std::optional<std::string> version;
};

} // namespace

template <>
struct json::Describe<MrEnvSupport> {
    // Must keep the order of the enumerators, as nothing else connects a name with its value.
    static constexpr std::string_view names[] = {"required", "optional", "unsupported"};
};

template <>
struct json::Describe<MrEnv> {
    static constexpr Field fields[] = {field<&MrEnv::client>().defaulted()};
    static constexpr Info info{"MrEnv", fields};
};

template <>
struct json::Describe<MrIndexFile> {
    using R = MrIndexFile;
    static constexpr Field fields[] = {field<&R::path>(), field<&R::downloads>(),
                                       field<&R::hashes>().defaulted(), field<&R::env>().defaulted(),
                                       field<&R::fileSize>().defaulted()};
    static constexpr Info info{"MrIndexFile", fields};
};

template <>
struct json::Describe<MrIndex> {
    using R = MrIndex;
    static constexpr Field fields[] = {field<&R::name>(), field<&R::versionId>(),
                                       field<&R::dependencies>().defaulted(), field<&R::files>()};
    static constexpr Info info{"MrIndex", fields};
};

template <>
struct json::Describe<CfModLoader> {
    static constexpr Field fields[] = {field<&CfModLoader::id>(), field<&CfModLoader::primary>().defaulted()};
    static constexpr Info info{"CfModLoader", fields};
};

template <>
struct json::Describe<CfMinecraft> {
    using R = CfMinecraft;
    static constexpr Field fields[] = {field<&R::version>(), field<&R::modLoaders>().defaulted()};
    static constexpr Info info{"CfMinecraft", fields};
};

template <>
struct json::Describe<CfManifestFile> {
    using R = CfManifestFile;
    static constexpr Field fields[] = {field<&R::projectID>(), field<&R::fileID>(),
                                       field<&R::required>().defaulted()};
    static constexpr Info info{"CfManifestFile", fields};
};

template <>
struct json::Describe<CfManifest> {
    using R = CfManifest;
    static constexpr Field fields[] = {field<&R::minecraft>(), field<&R::files>(),
                                       field<&R::overrides>().defaulted(), field<&R::name>(),
                                       field<&R::version>()};
    static constexpr Info info{"CfManifest", fields};
};

namespace modpacks {
namespace {

// For a fault that is worded the same whether a pack is updated or not.
ListedFile::Fault fault_of_both(const std::string& text) { return {text, text}; }

// An optional file is placed under the ending for disabled content, so it lies there switched off
// until the player wants it.
std::string ending_of(const ListedFile& file) {
    return std::string(file.optional ? content::disabled_ending : "");
}

// The first key that is present wins, in the order of this list. {"minecraft": "1.20.1",
// "fabric-loader": "0.15.0"} gives fabric with "0.15.0"; without any of the four keys the result
// is an empty loader.
ResolvedLoader mrpack_loader_from_dependencies(const std::map<std::string, std::string>& dependencies) {
    using enum ModLoader;
    for (const auto& [key, loader] : {std::pair("fabric-loader", fabric), std::pair("quilt-loader", quilt),
                                      std::pair("neoforge", neoforge), std::pair("forge", forge)}) {
        if (dependencies.contains(key)) return {loader, dependencies.at(key)};
    }
    return {};
}

// Splits at the first hyphen, so later ones stay in the version: "forge-47.2.0" gives forge and
// "47.2.0", "neoforge-21.0.1-beta" gives "21.0.1-beta". An id without a hyphen or with an unknown
// loader gives an empty result.
ResolvedLoader parse_curseforge_loader_id(const std::string& id) {
    const std::size_t hyphen = id.find('-');
    const ModLoader loader = loader_named(id.substr(0, hyphen)).value_or(ModLoader::vanilla);
    if (hyphen == id.npos || loader == ModLoader::vanilla) return {};
    return {loader, id.substr(hyphen + 1)};
}

// Takes the entry over and empties it. With a fault the target stays empty, so a caller has to
// look at the fault before using the target.
ListedFile listed_in_index(MrIndexFile entry, bool optional) {
    ListedFile file{.name = std::move(entry.path), .optional = optional};
    // SHA-512 is preferred to SHA-1. If the index has neither, the lookup creates an empty digest,
    // and the file counts as one without a digest.
    file.digest = std::move(entry.hashes[entry.hashes.contains("sha512") ? "sha512" : "sha1"]);
    const std::optional<std::string> path = plain_relative_path(file.name);
    if (entry.downloads.empty()) {
        file.fault = fault_of_both("Keine Download-URL für " + file.name);
    } else if (!path) {
        file.fault = {"Unsicherer Pfad in Modpack abgelehnt: " + replace_all(file.name, "\\", "/") +
                          ending_of(file),
                      "Ungültiger Modpack-Dateipfad"};
    } else {
        file.target = *path + ending_of(file);
        file.url = std::move(entry.downloads.front());
        // An error here isn't turned into a fault: it leaves the constructor with the file's name
        // in front, and the pack isn't read at all. The first address is the one that is checked
        // and used.
        with_prefix(file.name + ": ", [&] { http::ensure_public_download_address(file.url); });
        if (const auto* size = std::get_if<std::uint64_t>(&entry.fileSize)) file.size = *size;
    }
    return file;
}

// Without a project the file gets no origin, and its folder is chosen without a class id. An error
// from the name or the folder becomes the file's fault, so one bad record doesn't end the listing.
ListedFile listed_on_curseforge(const content::CurseForgeFile& record, const content::CurseForgeMod* project,
                                bool optional) {
    ListedFile file{.name = record.fileName, .optional = optional, .digest = record.sha1().value_or("")};
    try {
        const std::string name = with_prefix(
            record.displayName + ": ", [&] { return content::validate_curseforge_file_name(file.name); });
        // Set once the name has been accepted, so a file without a fault has its record, which is
        // asked for an address later.
        file.on_curseforge = std::make_shared<content::CurseForgeFile>(record);
        const std::optional<std::uint64_t> class_id =
            project ? std::optional(project->classId) : std::nullopt;
        if (project) file.origin = content::index_entry_for(name, *project, "mod");
        file.target =
            with_prefix(file.name + ": ", [&] { return content::curseforge_class_folder(class_id); }) + "/" +
            name + ending_of(file);
    } catch (const Error& error) {
        file.fault = fault_of_both(error.what());
    }
    return file;
}

} // namespace

// Goes through the files twice, so that the titles of all projects are asked for together, and not
// at all when no address names a project. Files without such an address keep the origin they have.
void find_origins_on_modrinth(const content::ContentLookup& lookup, std::vector<ListedFile>& files,
                              std::stop_token stop) {
    std::set<content::ProjectKey> projects;
    for (const ListedFile& file : files) {
        if (const auto project = content::project_named_in(file.url)) projects.insert(*project);
    }
    if (projects.empty()) return;
    const std::map<content::ProjectKey, std::string> titles = lookup.titles_of(projects, stop);
    for (ListedFile& file : files) {
        if (const auto project = content::project_named_in(file.url))
            file.origin = content::index_entry_for(file.target, *project, titles);
    }
}

// The reverse of platform_name, with exact spelling. These names are stored in the profiles'
// records, so another spelling would make recorded sources unknown.
std::optional<Platform> platform_named(std::string_view source) {
    for (const Platform platform : {Platform::modrinth, Platform::curseforge}) {
        if (platform_name(platform) == source) return platform;
    }
    return std::nullopt;
}

std::string platform_name(Platform platform) {
    return platform == Platform::modrinth ? "modrinth" : "curseforge";
}

// The archive is opened before its index is read, and an index that is missing or can't be parsed
// throws, so no half-read pack comes into being. "longest" limits the text of the index.
PlatformPack::PlatformPack(Platform its_platform, const std::filesystem::path& file, std::stop_token stop,
                           std::uint64_t longest)
    : platform(its_platform), archive(file, std::move(stop)) {
    if (platform == Platform::modrinth)
        read_modrinth_index(longest);
    else
        read_curseforge_manifest(longest);
}

void PlatformPack::read_modrinth_index(std::uint64_t longest) {
    std::optional<std::string> text = archive.read_text("modrinth.index.json", longest);
    if (!text) throw Error("Keine modrinth.index.json in der .mrpack-Datei gefunden");
    MrIndex index = json::read_record_text<MrIndex>(*text, json::from_a_stranger);
    // Frees the text, which can be large, before the list is built from the parsed index.
    text.reset();
    name = index.name;
    version = index.versionId;
    // A missing game version becomes an empty string. The entry that this lookup may add doesn't
    // disturb the loader search, which looks for other keys.
    game_version = index.dependencies["minecraft"];
    loader = mrpack_loader_from_dependencies(index.dependencies);
    // The order decides between equal paths. "overrides/options.txt" and
    // "client-overrides/options.txt" both lead to "options.txt"; the second is listed later, and
    // an update lets the later one win.
    override_prefixes_ = {"overrides/", "client-overrides/"};
    for (MrIndexFile& entry : index.files) {
        // A file without an environment, or with an unknown value, counts as required. One that
        // clients don't support is skipped.
        const auto* told = entry.env ? std::get_if<MrEnvSupport>(&entry.env->client) : nullptr;
        const MrEnvSupport client = told != nullptr ? *told : MrEnvSupport::required;
        if (client == MrEnvSupport::unsupported) continue;
        ListedFile file = listed_in_index(std::move(entry), client == MrEnvSupport::optional);
        if (!ownership::is_a_record(file.target)) index_.push_back(std::move(file));
    }
}

void PlatformPack::read_curseforge_manifest(std::uint64_t longest) {
    const std::optional<std::string> text = archive.read_text("manifest.json", longest);
    if (!text) throw Error("Keine manifest.json in der ZIP-Datei gefunden");
    CfManifest manifest = json::read_record_text<CfManifest>(*text, json::from_a_stranger);
    name = manifest.name;
    version = manifest.version;
    game_version = manifest.minecraft.version;
    std::vector<CfModLoader>& loaders = manifest.minecraft.modLoaders;
    // Brings the primary loader to the front and leaves the order otherwise as it was. If none is
    // marked, the first in the manifest is taken.
    std::stable_partition(loaders.begin(), loaders.end(),
                          [](const CfModLoader& each) { return each.primary; });
    if (!loaders.empty()) loader = parse_curseforge_loader_id(loaders.front().id);

    // Slashes at both ends are removed and one is added, so "/overrides/" and "overrides" both
    // give "overrides/". The closing slash keeps a folder such as "overrides-old" from matching.
    std::string_view folder = manifest.overrides;
    while (folder.starts_with('/')) folder.remove_prefix(1);
    while (folder.ends_with('/')) folder.remove_suffix(1);
    override_prefixes_ = {std::string(folder) + "/"};
    manifest_ = std::move(manifest.files);
}

// For CurseForge this asks the platform on each call, while for Modrinth it copies the list from
// the constructor. File records and projects are fetched side by side, and both must be there
// before the entries are put together in the manifest's order.
std::vector<ListedFile> PlatformPack::list_files(const content::CurseForge& curseforge,
                                                 std::stop_token stop) const {
    if (platform == Platform::modrinth) return index_;

    std::vector<std::uint64_t> file_ids;
    std::set<std::uint64_t> project_ids;
    for (const ManifestFile& entry : manifest_) {
        file_ids.push_back(entry.fileID);
        project_ids.insert(entry.projectID);
    }
    std::optional<CurseForgeFileRecords> records;
    std::map<std::uint64_t, content::CurseForgeMod> projects;
    run_together(stop,
                 {[&](std::stop_token inner) { records.emplace(curseforge, file_ids, inner); },
                  [&](std::stop_token inner) {
                      projects = fetch_projects(curseforge, {project_ids.begin(), project_ids.end()}, inner);
                  }});

    std::vector<ListedFile> files;
    std::set<std::uint64_t> seen;
    for (const ManifestFile& entry : manifest_) {
        // A file id that stands in the manifest twice counts once, with the first entry's required
        // flag: ids 7, 9, 7 give two files.
        if (!seen.insert(entry.fileID).second) continue;
        const auto known = projects.find(entry.projectID);
        const content::CurseForgeMod* project = known != projects.end() ? &known->second : nullptr;
        try {
            files.push_back(listed_on_curseforge(records->at(entry.fileID), project, !entry.required));
        } catch (const Error& unknown) {
            // An optional file that the platform doesn't know is left out without a word. A
            // required one is listed with a fault under its id, since there is no record to take a
            // name from.
            if (!entry.required) continue;
            const std::string label = "Datei-ID " + std::to_string(entry.fileID);
            files.push_back(
                {.name = label,
                 .fault = {{label + ": Metadaten konnten nicht geladen werden", unknown.what()}}});
        }
    }
    // Possible at this point and not earlier, because the manifest has ids and the target comes
    // from the platform's record.
    std::erase_if(files, [](const ListedFile& file) { return ownership::is_a_record(file.target); });
    return files;
}

std::vector<Override> PlatformPack::overrides() const { return entries_below_prefixes(false); }

// Gives the folders that have entries of their own in a CurseForge archive; those whose path is
// refused are skipped.
std::vector<std::string> PlatformPack::override_folders() const {
    if (platform == Platform::modrinth) return {};
    std::vector<std::string> folders;
    for (const Override& folder : entries_below_prefixes(true)) {
        if (folder.target) folders.push_back(*folder.target);
    }
    return folders;
}

// Goes prefix by prefix and within each in the archive's order, on which the precedence of
// overrides rests. With "overrides/", the entry "overrides/config/a.toml" gets the target
// "config/a.toml". An entry whose path is refused stays in the list without a target, so that the
// caller can reject the pack.
std::vector<Override> PlatformPack::entries_below_prefixes(bool folders) const {
    const std::vector<ArchiveEntry> entries = archive.entries();
    std::vector<Override> found;
    for (const std::string& prefix : override_prefixes_) {
        for (const ArchiveEntry& entry : entries) {
            const std::string path = replace_all(entry.name, "\\", "/"); // Windows PowerShell 5.1 packs so
            if (!path.starts_with(prefix) || (entry.kind == ArchiveEntry::Kind::folder) != folders) continue;
            const auto target = plain_relative_path(path.substr(prefix.size()));
            // Keeps the entry's own name, backslashes included, as the archive knows it by that;
            // the target has the changed form.
            if (!ownership::is_a_record(target.value_or(""))) found.push_back({entry.name, target});
        }
    }
    return found;
}

} // namespace modpacks
