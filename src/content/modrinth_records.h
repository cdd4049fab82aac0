// What Modrinth says of projects and their versions: read under its keys, handed to the page in camel case.
#pragma once

#include "core/json/records.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace content {

// Both digests are optional, so look before using one. PackModResolver hands sha512 on as it is: a
// file without one gives a resolved mod without a digest.
struct ModrinthHashes {
    std::optional<std::string> sha512;
    std::optional<std::string> sha1;
};

struct ModrinthFile {
    std::string url;
    std::string filename;
    // Decides between several files: of a.jar (false) and b.jar (true), main_file() gives b.jar;
    // when both are false, it gives a.jar.
    bool primary = false;
    // Numbers and flags in these records have initialisers because a default-initialised struct
    // would otherwise leave them indeterminate.
    std::uint64_t size = 0;
    ModrinthHashes hashes;
};

// Either id may be absent, so a dependency can name a project without fixing a version. Test the
// one you need before dereferencing it.
struct ModrinthDependency {
    std::optional<std::string> project_id;
    std::optional<std::string> version_id;
    std::string dependency_type; // only "required" is acted on
};

struct ModrinthVersion {
    std::string id;
    std::string project_id;
    std::string name;
    std::string version_number;
    // Kept as text, so a value other than these three is held as it came.
    std::string version_type; // "release", "beta", "alpha"
    std::vector<std::string> game_versions;
    std::vector<std::string> loaders;
    // Text as received, not parsed here; whoever compares dates has to interpret it.
    std::string date_published;
    std::uint64_t downloads = 0;
    // May be empty: main_file() then gives nullptr, which PackModResolver turns into an Error.
    // Otherwise its pointer leads into this vector and is lost when the version goes or the vector
    // is changed.
    std::vector<ModrinthFile> files;
    std::vector<ModrinthDependency> dependencies;

    /// The first primary file, else the first; nullptr when there is none.
    const ModrinthFile* main_file() const;
    /// By its loaders: then it is no resource pack or shader pack, though its project may have these, too.
    bool is_mod_or_data_pack() const;
};

/// A hit of the search.
struct ModrinthMod {
    // A hit has the project's id under project_id, while ModrinthModDetail has it under id, so the
    // two are not interchangeable as JSON.
    std::string project_id;
    std::string project_type;
    std::string slug;
    std::string title;
    std::string description;
    std::uint64_t downloads = 0;
    std::optional<std::string> icon_url;
    std::vector<std::string> categories; // the loaders are among them
    std::vector<std::string> versions;   // of the game
    std::string author;
    // Both sides are optional in a hit but plain text in ModrinthModDetail; code that serves both
    // has an absent value to handle only here.
    std::optional<std::string> client_side;
    std::optional<std::string> server_side;
    std::optional<std::string> source_url;
};

struct ModrinthGalleryImage {
    std::string url;
    std::optional<std::string> thumbnail_url;
    std::optional<std::string> title;
    bool featured = false;
};

/// A project.
struct ModrinthModDetail {
    std::string id;
    std::string slug;
    std::string project_type;
    std::string title;
    std::string description;
    std::string body;
    std::uint64_t downloads = 0;
    std::optional<std::string> icon_url;
    std::vector<std::string> categories;
    std::vector<std::string> game_versions;
    std::vector<std::string> loaders;
    std::string client_side;
    std::string server_side;
    std::optional<std::string> source_url;
    std::optional<std::string> issues_url;
    std::vector<ModrinthGalleryImage> gallery;
};

} // namespace content

// The descriptions stand outside content because a specialisation of json::Describe must be
// declared in a namespace that encloses json. Records held by others come first, hashes before
// files before versions, since a specialisation has to be declared before anything would
// instantiate it.
template <>
struct json::Describe<content::ModrinthHashes> {
    using R = content::ModrinthHashes;
    // Has to stay ahead of info, whose initialiser uses it. A member added to the struct needs an
    // entry here as well.
    static constexpr Field fields[] = {
        field<&R::sha512>(),
        field<&R::sha1>(),
    };
    static constexpr Info info{"ModrinthHashes", fields};
};

template <>
struct json::Describe<content::ModrinthFile> {
    using R = content::ModrinthFile;
    // No written_as here: the names are single words, which are the same in snake case and camel
    // case.
    static constexpr Field fields[] = {
        field<&R::url>(), field<&R::filename>(), field<&R::primary>(), field<&R::size>(), field<&R::hashes>(),
    };
    static constexpr Info info{"ModrinthFile", fields};
};

template <>
struct json::Describe<content::ModrinthDependency> {
    using R = content::ModrinthDependency;
    // The member's own name, project_id, is the key that is read; written_as gives the key for the
    // page, projectId. Renaming a member therefore changes what is looked for in Modrinth's
    // answer.
    static constexpr Field fields[] = {
        field<&R::project_id>().written_as("projectId"),
        field<&R::version_id>().written_as("versionId"),
        field<&R::dependency_type>().written_as("dependencyType"),
    };
    static constexpr Info info{"ModrinthDependency", fields};
};

template <>
struct json::Describe<content::ModrinthVersion> {
    using R = content::ModrinthVersion;
    // The game versions, loaders and dependencies are marked defaulted(), while files goes without
    // it. What main_file() tells has no entry, so the page gets the whole list of files and no
    // choice among them.
    static constexpr Field fields[] = {
        field<&R::id>(),
        field<&R::project_id>().written_as("projectId"),
        field<&R::name>(),
        field<&R::version_number>().written_as("versionNumber"),
        field<&R::version_type>().written_as("versionType"),
        field<&R::game_versions>().defaulted().written_as("gameVersions"),
        field<&R::loaders>().defaulted(),
        field<&R::date_published>().written_as("datePublished"),
        field<&R::downloads>(),
        field<&R::files>(),
        field<&R::dependencies>().defaulted(),
    };
    static constexpr Info info{"ModrinthVersion", fields};
};

template <>
struct json::Describe<content::ModrinthMod> {
    using R = content::ModrinthMod;
    // versions keeps its name for the page, whereas the other records hand their list of game
    // versions over as gameVersions.
    static constexpr Field fields[] = {
        field<&R::project_id>().written_as("projectId"),
        field<&R::project_type>().written_as("projectType"),
        field<&R::slug>(),
        field<&R::title>(),
        field<&R::description>(),
        field<&R::downloads>(),
        field<&R::icon_url>().written_as("iconUrl"),
        field<&R::categories>().defaulted(),
        field<&R::versions>().defaulted(),
        field<&R::author>(),
        field<&R::client_side>().written_as("clientSide"),
        field<&R::server_side>().written_as("serverSide"),
        field<&R::source_url>().written_as("sourceUrl"),
    };
    static constexpr Info info{"ModrinthMod", fields};
};

template <>
struct json::Describe<content::ModrinthGalleryImage> {
    using R = content::ModrinthGalleryImage;
    static constexpr Field fields[] = {
        field<&R::url>(),
        field<&R::thumbnail_url>().written_as("thumbnailUrl"),
        field<&R::title>(),
        field<&R::featured>(),
    };
    static constexpr Info info{"ModrinthGalleryImage", fields};
};

template <>
struct json::Describe<content::ModrinthModDetail> {
    using R = content::ModrinthModDetail;
    // project_type is marked defaulted() here, though not in a search hit. A std::string starts
    // empty, so be ready for a project with an empty type.
    static constexpr Field fields[] = {
        field<&R::id>(),
        field<&R::slug>(),
        field<&R::project_type>().defaulted().written_as("projectType"),
        field<&R::title>(),
        field<&R::description>(),
        field<&R::body>(),
        field<&R::downloads>(),
        field<&R::icon_url>().written_as("iconUrl"),
        field<&R::categories>().defaulted(),
        field<&R::game_versions>().defaulted().written_as("gameVersions"),
        field<&R::loaders>().defaulted(),
        field<&R::client_side>().written_as("clientSide"),
        field<&R::server_side>().written_as("serverSide"),
        field<&R::source_url>().written_as("sourceUrl"),
        field<&R::issues_url>().written_as("issuesUrl"),
        field<&R::gallery>().defaulted(),
    };
    static constexpr Info info{"ModrinthModDetail", fields};
};
