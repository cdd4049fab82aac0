// The record of one game version: what to start, with which arguments, and the files that this takes. A
// loader's record names the game's in `inheritsFrom` and adds to it.
#pragma once

#include "core/json/records.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

struct DownloadEntry {
    std::string sha1;
    std::uint64_t size = 0;
    std::string url;
};

struct VersionDownloads {
    DownloadEntry client;
};

struct LibraryArtifact {
    std::string path; // below the folder "libraries"
    std::string sha1;
    std::uint64_t size = 0;
    std::string url; // empty: a loader's installer makes the file
};

struct LibraryDownloads {
    std::optional<LibraryArtifact> artifact;
    std::map<std::string, LibraryArtifact> classifiers; // before 1.19: among them the archives of natives
};

struct OsRule {
    std::optional<std::string> name;
};

struct VersionRule {
    std::string action;
    std::optional<OsRule> os; // none: the rule holds everywhere
};

struct LibraryExtract {
    std::vector<std::string> exclude; // how the names begin that stay in the archive
};

struct VersionLibrary {
    std::string name; // group:artifact:version, perhaps with :classifier
    std::optional<LibraryDownloads> downloads;
    std::optional<std::vector<VersionRule>> rules; // an empty list allows nothing
    std::optional<std::string> url;             // the repository that holds it, when there are no `downloads`
    std::map<std::string, std::string> natives; // before 1.19: the classifier of each system's natives
    std::optional<LibraryExtract> extract;
    std::optional<std::string> sha1; // beside `url`
    std::optional<std::uint64_t> size;
};

struct AssetIndex {
    std::string id;
    std::string sha1;
    std::uint64_t size = 0;
    std::string url;
    std::optional<std::uint64_t> totalSize;
};

struct JavaVersion {
    std::uint32_t majorVersion = 0;
};

/// Texts with placeholders; an object is an argument with its own conditions.
struct VersionArguments {
    std::vector<json::Value> game;
    std::vector<json::Value> jvm;
};

struct LoggingFile {
    std::string id; // its name
    std::string sha1;
    std::uint64_t size = 0;
    std::string url;
};

struct ClientLogging {
    std::string argument; // "${path}" stands for the file's path
    LoggingFile file;
};

struct VersionLogging {
    std::optional<ClientLogging> client;
};

struct VersionDetail {
    std::string id;
    std::string mainClass;
    std::optional<std::string> minecraftArguments; // before 1.13: all game arguments in one text
    std::optional<VersionArguments> arguments;
    std::optional<VersionDownloads> downloads;
    std::vector<VersionLibrary> libraries;
    std::optional<AssetIndex> assetIndex;
    std::optional<std::string> assets;
    std::optional<JavaVersion> javaVersion;
    std::optional<std::string> inheritsFrom;
    std::optional<VersionLogging> logging;
};

/// Nothing when the file is missing or damaged.
std::optional<VersionDetail> read_version_record(const std::filesystem::path& file);

/// The major version of Java that it asks for, if there is a record and it does.
std::optional<std::uint32_t> java_major_of(const std::optional<VersionDetail>& record);

/// The libraries that this system uses, in their order: the last rule that holds decides.
std::vector<const VersionLibrary*> filter_libraries_for_system(const std::vector<VersionLibrary>& libraries);

/// One file among the game's assets.
struct AssetObject {
    std::string hash; // its SHA-1, and its name on the disk
    std::optional<std::uint64_t> size;
};

/// Reads an entry of an asset index; nothing when it has no hash.
std::optional<AssetObject> read_asset_object(const json::Value& entry);

template <>
struct json::Describe<DownloadEntry> {
    using R = DownloadEntry;
    static constexpr Field fields[] = {field<&R::sha1>(), field<&R::size>(), field<&R::url>()};
    static constexpr Info info{"DownloadEntry", fields};
};

template <>
struct json::Describe<VersionDownloads> {
    static constexpr Field fields[] = {field<&VersionDownloads::client>()};
    static constexpr Info info{"Downloads", fields};
};

template <>
struct json::Describe<LibraryArtifact> {
    using R = LibraryArtifact;
    static constexpr Field fields[] = {field<&R::path>(), field<&R::sha1>(), field<&R::size>(),
                                       field<&R::url>()};
    static constexpr Info info{"LibraryArtifact", fields};
};

template <>
struct json::Describe<LibraryDownloads> {
    using R = LibraryDownloads;
    static constexpr Field fields[] = {field<&R::artifact>(),
                                       field<&R::classifiers>().defaulted().null_as_default()};
    static constexpr Info info{"LibraryDownloads", fields};
};

template <>
struct json::Describe<OsRule> {
    static constexpr Field fields[] = {field<&OsRule::name>()};
    static constexpr Info info{"OsRule", fields};
};

template <>
struct json::Describe<VersionRule> {
    static constexpr Field fields[] = {field<&VersionRule::action>(), field<&VersionRule::os>()};
    static constexpr Info info{"Rule", fields};
};

template <>
struct json::Describe<LibraryExtract> {
    static constexpr Field fields[] = {field<&LibraryExtract::exclude>().defaulted().null_as_default()};
    static constexpr Info info{"LibraryExtract", fields};
};

template <>
struct json::Describe<VersionLibrary> {
    using R = VersionLibrary;
    static constexpr Field fields[] = {
        field<&R::name>(),
        field<&R::downloads>(),
        field<&R::rules>(),
        field<&R::url>(),
        field<&R::natives>().defaulted().null_as_default(),
        field<&R::extract>().defaulted(),
        field<&R::sha1>().defaulted(),
        field<&R::size>().defaulted(),
    };
    static constexpr Info info{"Library", fields};
};

template <>
struct json::Describe<AssetIndex> {
    using R = AssetIndex;
    static constexpr Field fields[] = {
        field<&R::id>(), field<&R::sha1>(), field<&R::size>(), field<&R::url>(), field<&R::totalSize>(),
    };
    static constexpr Info info{"AssetIndex", fields};
};

template <>
struct json::Describe<JavaVersion> {
    static constexpr Field fields[] = {field<&JavaVersion::majorVersion>()};
    static constexpr Info info{"JavaVersion", fields};
};

template <>
struct json::Describe<VersionArguments> {
    static constexpr Field fields[] = {field<&VersionArguments::game>().defaulted(),
                                       field<&VersionArguments::jvm>().defaulted()};
    static constexpr Info info{"Arguments", fields};
};

template <>
struct json::Describe<LoggingFile> {
    using R = LoggingFile;
    static constexpr Field fields[] = {field<&R::id>(), field<&R::sha1>(), field<&R::size>(),
                                       field<&R::url>()};
    static constexpr Info info{"LoggingFile", fields};
};

template <>
struct json::Describe<ClientLogging> {
    static constexpr Field fields[] = {field<&ClientLogging::argument>(), field<&ClientLogging::file>()};
    static constexpr Info info{"ClientLogging", fields};
};

template <>
struct json::Describe<VersionLogging> {
    static constexpr Field fields[] = {field<&VersionLogging::client>()};
    static constexpr Info info{"Logging", fields};
};

template <>
struct json::Describe<VersionDetail> {
    using R = VersionDetail;
    static constexpr Field fields[] = {
        field<&R::id>(),
        field<&R::mainClass>(),
        field<&R::minecraftArguments>(),
        field<&R::arguments>(),
        field<&R::downloads>(),
        field<&R::libraries>().defaulted(),
        field<&R::assetIndex>(),
        field<&R::assets>(),
        field<&R::javaVersion>(),
        field<&R::inheritsFrom>(),
        field<&R::logging>().defaulted(),
    };
    static constexpr Info info{"VersionDetail", fields};
};
