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

struct Downloads {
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

struct Rule {
    std::string action;
    std::optional<OsRule> os; // none: the rule holds everywhere
};

struct LibraryExtract {
    std::vector<std::string> exclude; // how the names begin that stay in the archive
};

struct Library {
    std::string name; // group:artifact:version, perhaps with :classifier
    std::optional<LibraryDownloads> downloads;
    std::optional<std::vector<Rule>> rules;     // an empty list allows nothing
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
struct Arguments {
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

struct Logging {
    std::optional<ClientLogging> client;
};

struct VersionDetail {
    std::string id;
    std::string mainClass;
    std::optional<std::string> minecraftArguments; // before 1.13: all game arguments in one text
    std::optional<Arguments> arguments;
    std::optional<Downloads> downloads;
    std::vector<Library> libraries;
    std::optional<AssetIndex> assetIndex;
    std::optional<std::string> assets;
    std::optional<JavaVersion> javaVersion;
    std::optional<std::string> inheritsFrom;
    std::optional<Logging> logging;
};

/// Nothing when the file is missing or damaged.
std::optional<VersionDetail> read_version_record(const std::filesystem::path& file);

/// The libraries that this system uses, in their order: the last rule that holds decides.
std::vector<const Library*> filter_libraries_for_system(const std::vector<Library>& libraries);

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
    static constexpr Field fields[] = {field<&R::sha1>("sha1"), field<&R::size>("size"),
                                       field<&R::url>("url")};
    static constexpr Info info{"DownloadEntry", fields};
};

template <>
struct json::Describe<Downloads> {
    static constexpr Field fields[] = {field<&Downloads::client>("client")};
    static constexpr Info info{"Downloads", fields};
};

template <>
struct json::Describe<LibraryArtifact> {
    using R = LibraryArtifact;
    static constexpr Field fields[] = {field<&R::path>("path"), field<&R::sha1>("sha1"),
                                       field<&R::size>("size"), field<&R::url>("url")};
    static constexpr Info info{"LibraryArtifact", fields};
};

template <>
struct json::Describe<LibraryDownloads> {
    using R = LibraryDownloads;
    static constexpr Field fields[] = {field<&R::artifact>("artifact"),
                                       field<&R::classifiers>("classifiers").defaulted().null_as_default()};
    static constexpr Info info{"LibraryDownloads", fields};
};

template <>
struct json::Describe<OsRule> {
    static constexpr Field fields[] = {field<&OsRule::name>("name")};
    static constexpr Info info{"OsRule", fields};
};

template <>
struct json::Describe<Rule> {
    static constexpr Field fields[] = {field<&Rule::action>("action"), field<&Rule::os>("os")};
    static constexpr Info info{"Rule", fields};
};

template <>
struct json::Describe<LibraryExtract> {
    static constexpr Field fields[] = {
        field<&LibraryExtract::exclude>("exclude").defaulted().null_as_default()};
    static constexpr Info info{"LibraryExtract", fields};
};

template <>
struct json::Describe<Library> {
    using R = Library;
    static constexpr Field fields[] = {
        field<&R::name>("name"),
        field<&R::downloads>("downloads"),
        field<&R::rules>("rules"),
        field<&R::url>("url"),
        field<&R::natives>("natives").defaulted().null_as_default(),
        field<&R::extract>("extract").defaulted(),
        field<&R::sha1>("sha1").defaulted(),
        field<&R::size>("size").defaulted(),
    };
    static constexpr Info info{"Library", fields};
};

template <>
struct json::Describe<AssetIndex> {
    using R = AssetIndex;
    static constexpr Field fields[] = {
        field<&R::id>("id"),   field<&R::sha1>("sha1"),           field<&R::size>("size"),
        field<&R::url>("url"), field<&R::totalSize>("totalSize"),
    };
    static constexpr Info info{"AssetIndex", fields};
};

template <>
struct json::Describe<JavaVersion> {
    static constexpr Field fields[] = {field<&JavaVersion::majorVersion>("majorVersion")};
    static constexpr Info info{"JavaVersion", fields};
};

template <>
struct json::Describe<Arguments> {
    static constexpr Field fields[] = {field<&Arguments::game>("game").defaulted(),
                                       field<&Arguments::jvm>("jvm").defaulted()};
    static constexpr Info info{"Arguments", fields};
};

template <>
struct json::Describe<LoggingFile> {
    using R = LoggingFile;
    static constexpr Field fields[] = {field<&R::id>("id"), field<&R::sha1>("sha1"), field<&R::size>("size"),
                                       field<&R::url>("url")};
    static constexpr Info info{"LoggingFile", fields};
};

template <>
struct json::Describe<ClientLogging> {
    static constexpr Field fields[] = {field<&ClientLogging::argument>("argument"),
                                       field<&ClientLogging::file>("file")};
    static constexpr Info info{"ClientLogging", fields};
};

template <>
struct json::Describe<Logging> {
    static constexpr Field fields[] = {field<&Logging::client>("client")};
    static constexpr Info info{"Logging", fields};
};

template <>
struct json::Describe<VersionDetail> {
    using R = VersionDetail;
    static constexpr Field fields[] = {
        field<&R::id>("id"),
        field<&R::mainClass>("mainClass"),
        field<&R::minecraftArguments>("minecraftArguments"),
        field<&R::arguments>("arguments"),
        field<&R::downloads>("downloads"),
        field<&R::libraries>("libraries").defaulted(),
        field<&R::assetIndex>("assetIndex"),
        field<&R::assets>("assets"),
        field<&R::javaVersion>("javaVersion"),
        field<&R::inheritsFrom>("inheritsFrom"),
        field<&R::logging>("logging").defaulted(),
    };
    static constexpr Info info{"VersionDetail", fields};
};
