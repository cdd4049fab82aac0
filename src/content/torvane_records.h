// What the maker publishes: modpacks on its site, a catalogue and the mandatory mods on its content service.
#pragma once

#include "core/json/records.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace content {

// A modpack as the site lists it, and the head of a TorvaneModpackDetail. The initialisers are
// part of the format: a field marked defaulted() in the table below falls back on its initialiser,
// so changing "client" or "community" here changes what a sparse answer means.
struct TorvaneModpack {
    std::string id;
    std::string name;
    std::string mcVersion;
    std::string loader;
    std::optional<std::string> loaderVersion;
    std::optional<std::string> description;
    std::optional<std::string> version;
    std::string side = "client";
    std::string projectId; // of the server that it belongs to
    std::string projectName;
    // The three counts are read from the answer as they stand. Nothing in these records ties them
    // to the length of TorvaneModpackDetail::mods, so don't index anything by them.
    std::uint64_t modCount = 0;
    std::string channel = "community";
    std::optional<std::string> preset;
    std::uint64_t requiredModCount = 0;
    std::uint64_t optionalModCount = 0;
    std::vector<std::string> conflicts;
};

// How to get the mod hangs on `source`, so sourceId and fileUrl are both optional. Unlike a
// TorvaneModpackFile, a mod starts as not required.
struct TorvaneModpackMod {
    std::string id;
    std::string source; // "modrinth", "modrinth-project", "curseforge"; any other has its fileUrl
    std::optional<std::string> sourceId;
    std::string fileName;
    std::optional<std::string> fileUrl;
    std::optional<std::string> fileHash; // its length tells its kind
    bool required = false;
};

/// A file of a modpack that is no mod.
struct TorvaneModpackFile {
    std::optional<std::string> id;
    std::string path; // when blank, fileName stands in
    std::string fileName;
    std::optional<std::string> fileUrl;
    // Filled from whichever of the names fileHash, hash, sha256 and sha512 the answer uses, and
    // that name is not kept. The length has to tell them apart then: in hex, 64 digits for SHA-256
    // and 128 for SHA-512.
    std::optional<std::string> fileHash;
    bool required = true;
};

/// One release of a resource pack or shader pack.
struct TorvaneCatalogContent {
    std::string projectId;
    std::string releaseId;
    std::string name;
    std::string description;
    std::string contentType;
    std::string publisher;
    std::vector<std::string> gameVersions;
    std::vector<std::string> loaders;
    std::string filename;
    std::string downloadUrl;
    std::string sha256;
    // Text order is time order just as long as the values share one format, with the largest unit
    // first and numbers padded with zeros: "09" sorts before "10", but "9" after it.
    std::string publishedAt; // sorts as text
};

// An entry gives its file either directly, by filename, address and digest, or by a Modrinth
// project. That is why the filename may be empty though it is no optional.
struct MandatoryModEntry {
    std::string filename;
    std::optional<std::string> downloadUrl;
    std::optional<std::string> sha256;
    std::optional<std::string> modrinthProjectId; // when it is there, the three above don't count
    std::optional<std::string> name;
    std::string channel = "stable";
    bool required = true; // else it is installed, but neither protected nor removed
};

struct TorvaneModpackDetail {
    TorvaneModpack modpack;
    std::vector<TorvaneModpackMod> mods;
    std::vector<TorvaneModpackFile> files;
};

} // namespace content

template <>
struct json::Describe<content::TorvaneModpack> {
    using R = content::TorvaneModpack;
    // No key is spelled out, so a member's name is its key in the JSON, and renaming one changes
    // the format. mcVersion and loader are plain strings, which can't hold a null, hence
    // null_as_default(): such a null ends as empty text.
    static constexpr Field fields[] = {
        field<&R::id>(),
        field<&R::name>(),
        field<&R::mcVersion>().defaulted().null_as_default(),
        field<&R::loader>().defaulted().null_as_default(),
        field<&R::loaderVersion>().defaulted(),
        field<&R::description>(),
        field<&R::version>(),
        field<&R::side>().defaulted(),
        field<&R::projectId>(),
        field<&R::projectName>(),
        field<&R::modCount>().defaulted(),
        field<&R::channel>().defaulted(),
        field<&R::preset>().defaulted(),
        field<&R::requiredModCount>().defaulted(),
        field<&R::optionalModCount>().defaulted(),
        field<&R::conflicts>().defaulted(),
    };
    static constexpr Info info{"TorvaneModpack", fields};
};

template <>
struct json::Describe<content::TorvaneModpackMod> {
    using R = content::TorvaneModpackMod;
    static constexpr Field fields[] = {
        field<&R::id>(),      field<&R::source>(),   field<&R::sourceId>(), field<&R::fileName>(),
        field<&R::fileUrl>(), field<&R::fileHash>(), field<&R::required>(),
    };
    static constexpr Info info{"TorvaneModpackMod", fields};
};

template <>
struct json::Describe<content::TorvaneModpackFile> {
    using R = content::TorvaneModpackFile;
    // All six fields are defaulted, so an entry can come without path, name and address; whoever
    // uses it has to check for that.
    static constexpr Field fields[] = {
        field<&R::id>().defaulted(),
        field<&R::path>().defaulted().also("filePath", "relativePath", "targetPath"),
        field<&R::fileName>().defaulted().also("filename"),
        field<&R::fileUrl>().defaulted().also("url", "downloadUrl"),
        field<&R::fileHash>().defaulted().also("hash", "sha256", "sha512"),
        field<&R::required>().defaulted(),
    };
    static constexpr Info info{"TorvaneModpackFile", fields};
};

template <>
struct json::Describe<content::TorvaneCatalogContent> {
    using R = content::TorvaneCatalogContent;
    static constexpr Field fields[] = {
        field<&R::projectId>(),    field<&R::releaseId>(),
        field<&R::name>(),         field<&R::description>(),
        field<&R::contentType>(),  field<&R::publisher>(),
        field<&R::gameVersions>(), field<&R::loaders>().defaulted(),
        field<&R::filename>(),     field<&R::downloadUrl>(),
        field<&R::sha256>(),       field<&R::publishedAt>(),
    };
    static constexpr Info info{"TorvaneCatalogContent", fields};
};

template <>
struct json::Describe<content::MandatoryModEntry> {
    using R = content::MandatoryModEntry;
    // filename is a plain string and has to be defaulted, or an entry that brings just its
    // modrinthProjectId could not be read.
    static constexpr Field fields[] = {
        field<&R::filename>().defaulted(), field<&R::downloadUrl>(), field<&R::sha256>(),
        field<&R::modrinthProjectId>(),    field<&R::name>(),        field<&R::channel>().defaulted(),
        field<&R::required>().defaulted(),
    };
    static constexpr Info info{"MandatoryModEntry", fields};
};
