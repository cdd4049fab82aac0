// data.json: the files that a pack carries beside its mods, each with the way in which it enters a profile.
#pragma once

#include "core/json/records.h"

namespace packs {

inline constexpr std::size_t most_data_entries = 8192;
inline constexpr std::uint64_t largest_pack = 4ull << 30;

struct DataEntry {
    std::string path;        // in a game directory, with "/"
    std::string category;    // as classify_pack_data_path has it
    std::uint64_t size = 0;  // of the stored copy
    std::string hash;        // its SHA-256, and its name in the pack's store
    std::string gameVersion; // that it was taken from, as is the loader
    std::string loader;
    std::string origin;            // for the user to read
    std::string strategy = "keep"; // where the profile has the file already: "replace", "merge" or "keep"
};

struct DataManifest {
    std::uint32_t schemaVersion = 1;
    std::vector<DataEntry> entries; // in the order in which they were added

    /// At the end, in place of those whose path differs only in the letters' case. All at once, as a world
    /// has thousands.
    void add(std::vector<DataEntry> added);
    void remove(std::string_view path);
};

void validate_data_manifest(const DataManifest& manifest);

} // namespace packs

template <>
struct json::Describe<packs::DataEntry> {
    using R = packs::DataEntry;
    static constexpr Field fields[] = {
        field<&R::path>(),        field<&R::category>(), field<&R::size>(),   field<&R::hash>(),
        field<&R::gameVersion>(), field<&R::loader>(),   field<&R::origin>(), field<&R::strategy>(),
    };
    static constexpr Info info = Info{"DataEntry", fields}.strict();
};

template <>
struct json::Describe<packs::DataManifest> {
    using R = packs::DataManifest;
    static constexpr Field fields[] = {field<&R::schemaVersion>(), field<&R::entries>()};
    static constexpr Info info = Info{"DataManifest", fields}.strict();
};
