// What CurseForge says of projects, which it calls mods whatever they are, and of their files.
#pragma once

#include "core/json/records.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace content {

// One published digest of a file. The algorithm has to be looked at before the value is compared:
// a file may carry several of these, and CurseForgeFile::sha1() takes the first with algo 1.
struct CurseForgeHash {
    std::string value;
    std::uint32_t algo = 0; // 1 is SHA-1
};

// Points to a project by its modId, not to one of its files, so the file that meets the dependency
// still has to be chosen. An entry of another relationType than 3 is no required dependency.
struct CurseForgeFileDep {
    std::uint64_t modId = 0;
    std::uint32_t relationType = 0; // 3 is a required dependency
};

// One uploaded file. Its strings and lists may be empty and its numbers 0, so a reader has to
// allow for each of these; only downloadUrl has a separate state for "not given".
struct CurseForgeFile {
    std::uint64_t id = 0;
    std::uint64_t modId = 0;
    std::string displayName;
    std::string fileName;
    std::uint32_t releaseType = 0;
    // Game versions and loaders share one list of plain texts, such as {"1.20.1", "Fabric"}, so a
    // search must not take every element for a version.
    std::vector<std::string> gameVersions; // the loaders are among them
    // Without a value there is no address to download from. CurseForgeFiles::ensure_obtainable can
    // fill it in later, which is why it takes the record by a reference that isn't const.
    std::optional<std::string> downloadUrl;
    std::string fileDate;
    std::uint64_t fileLength = 0; // 0 when unknown
    std::uint64_t downloadCount = 0;
    // Wider than the 32 bits that Fingerprints::curseforge_fingerprint returns, so cut it to
    // std::uint32_t before comparing the two.
    std::uint64_t fileFingerprint = 0; // the low 32 bits count
    // With no SHA-1 in here, sha1() gives nothing and the file can't be checked by that digest.
    std::vector<CurseForgeHash> hashes;
    std::vector<CurseForgeFileDep> dependencies;

    /// The first SHA-1 among the hashes.
    std::optional<std::string> sha1() const;
};

/// A project's newest file for one game version and loader.
struct CurseForgeFileIndex {
    std::string gameVersion;
    // The id of a CurseForgeFile. This short form has neither digests nor an address, so a
    // download needs the full record.
    std::uint64_t fileId = 0;
    std::string filename;
    std::uint32_t releaseType = 0;
    std::optional<std::uint64_t> gameVersionTypeId;
    // A number here, while a CurseForgeFile names its loaders as texts in gameVersions; the two
    // can't be compared directly. No value is distinct from a loader numbered 0.
    std::optional<std::uint32_t> modLoader;
};

// A picture, used for the logo and for screenshots. An empty thumbnailUrl is possible, and
// index_entry_for then takes url instead.
struct CurseForgeAsset {
    std::string url;
    std::string thumbnailUrl;
    std::string title;
};

struct CurseForgeCategory {
    std::uint64_t id = 0;
    std::string name;
    std::string slug;
};

struct CurseForgeAuthor {
    std::uint64_t id = 0;
    std::string name;
};

// Each link may be missing by itself, and CurseForgeMod::links may be missing as a whole, so a
// reader has to check both levels.
struct CurseForgeLinks {
    std::optional<std::string> websiteUrl;
    std::optional<std::string> sourceUrl;
    std::optional<std::string> issuesUrl;
};

struct CurseForgeMod {
    std::uint64_t id = 0;
    // Decides the content type by way of curseforge_class_content_type, which is also given a
    // fallback type. It stays 0 when no class is known.
    std::uint64_t classId = 0;
    std::string name;
    std::string summary;
    std::uint64_t downloadCount = 0;
    std::optional<CurseForgeAsset> logo;
    std::vector<CurseForgeCategory> categories;
    std::vector<CurseForgeAuthor> authors;
    std::vector<CurseForgeFileIndex> latestFilesIndexes;
    std::optional<CurseForgeLinks> links;
    std::vector<CurseForgeAsset> screenshots;
};

} // namespace content

template <>
struct json::Describe<content::CurseForgeHash> {
    using R = content::CurseForgeHash;
    static constexpr Field fields[] = {
        field<&R::value>(),
        field<&R::algo>(),
    };
    static constexpr Info info{"CurseForgeHash", fields};
};

template <>
struct json::Describe<content::CurseForgeFileDep> {
    using R = content::CurseForgeFileDep;
    static constexpr Field fields[] = {
        field<&R::modId>(),
        field<&R::relationType>(),
    };
    static constexpr Info info{"CurseForgeFileDep", fields};
};

// The digests and dependencies are records themselves, and their descriptions stand above this
// one: a specialization has to be declared before the first use that would instantiate it.
template <>
struct json::Describe<content::CurseForgeFile> {
    using R = content::CurseForgeFile;
    // A member that is added to the struct has to be added here as well, or it stays out of the
    // description. The array must also stand before info, whose constant initializer refers to it.
    static constexpr Field fields[] = {
        field<&R::id>(),
        field<&R::modId>().defaulted(),
        field<&R::displayName>(),
        field<&R::fileName>(),
        field<&R::releaseType>(),
        field<&R::gameVersions>().defaulted(),
        field<&R::downloadUrl>(),
        field<&R::fileDate>(),
        field<&R::fileLength>(),
        field<&R::downloadCount>(),
        field<&R::fileFingerprint>().defaulted(),
        field<&R::hashes>().defaulted(),
        field<&R::dependencies>().defaulted(),
    };
    static constexpr Info info{"CurseForgeFile", fields};
};

template <>
struct json::Describe<content::CurseForgeFileIndex> {
    using R = content::CurseForgeFileIndex;
    static constexpr Field fields[] = {
        field<&R::gameVersion>(),       field<&R::fileId>(),
        field<&R::filename>(),          field<&R::releaseType>(),
        field<&R::gameVersionTypeId>(), field<&R::modLoader>(),
    };
    static constexpr Info info{"CurseForgeFileIndex", fields};
};

template <>
struct json::Describe<content::CurseForgeAsset> {
    using R = content::CurseForgeAsset;
    static constexpr Field fields[] = {
        field<&R::url>(),
        field<&R::thumbnailUrl>(),
        field<&R::title>(),
    };
    static constexpr Info info{"CurseForgeAsset", fields};
};

template <>
struct json::Describe<content::CurseForgeCategory> {
    using R = content::CurseForgeCategory;
    static constexpr Field fields[] = {
        field<&R::id>(),
        field<&R::name>(),
        field<&R::slug>(),
    };
    static constexpr Info info{"CurseForgeCategory", fields};
};

template <>
struct json::Describe<content::CurseForgeAuthor> {
    using R = content::CurseForgeAuthor;
    static constexpr Field fields[] = {
        field<&R::id>(),
        field<&R::name>(),
    };
    static constexpr Info info{"CurseForgeAuthor", fields};
};

template <>
struct json::Describe<content::CurseForgeLinks> {
    using R = content::CurseForgeLinks;
    static constexpr Field fields[] = {
        field<&R::websiteUrl>(),
        field<&R::sourceUrl>(),
        field<&R::issuesUrl>(),
    };
    static constexpr Info info{"CurseForgeLinks", fields};
};

// Comes last because its logo, categories, authors, file indexes, links and screenshots are
// records that are described above.
template <>
struct json::Describe<content::CurseForgeMod> {
    using R = content::CurseForgeMod;
    static constexpr Field fields[] = {
        field<&R::id>(),
        field<&R::classId>().defaulted(),
        field<&R::name>(),
        field<&R::summary>(),
        field<&R::downloadCount>(),
        field<&R::logo>(),
        field<&R::categories>().defaulted(),
        field<&R::authors>().defaulted(),
        field<&R::latestFilesIndexes>().defaulted(),
        field<&R::links>(),
        field<&R::screenshots>().defaulted(),
    };
    static constexpr Info info{"CurseForgeMod", fields};
};
