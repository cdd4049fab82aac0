/*
 * Reads version records and asset entries, and picks the libraries that fit this system. Absent
 * data becomes an empty optional, which the Java lookup accepts as it is.
 */
#include "versions/version_record.h"

#include "core/files/files.h"
#include "platform/system_values.h"

std::optional<VersionDetail> read_version_record(const std::filesystem::path& file) {
    try {
        const std::optional<std::string> text = read_file_if_present(file);
        // Text that doesn't parse gives nothing, like a missing file; errors of other types pass
        // on to the caller.
        if (text) return json::read_record_text<VersionDetail>(*text);
    } catch (const json::ReadError&) {
    }
    return {};
}

std::optional<std::uint32_t> java_major_of(const std::optional<VersionDetail>& record) {
    if (!record || !record->javaVersion) return {};
    return record->javaVersion->majorVersion;
}

// The result points into `libraries`, which must outlive it unchanged.
std::vector<const VersionLibrary*> filter_libraries_for_system(const std::vector<VersionLibrary>& libraries) {
    std::vector<const VersionLibrary*> kept;
    for (const VersionLibrary& library : libraries) {
        bool allowed = !library.rules;
        for (const VersionRule& rule : library.rules.value_or(std::vector<VersionRule>())) {
            const bool holds = !rule.os || !rule.os->name || *rule.os->name == this_system.name;
            // With "allow" for all and then "disallow" for "osx", a system named "osx" ends at
            // false, while others skip the second rule and stay at true.
            if (holds) allowed = rule.action == "allow";
        }
        if (allowed) kept.push_back(&library);
    }
    return kept;
}

std::optional<AssetObject> read_asset_object(const json::Value& entry) {
    const std::string* hash = entry.find<std::string>("hash");
    if (hash == nullptr) return {};
    AssetObject object{*hash, {}};
    if (const std::uint64_t* size = entry.find<std::uint64_t>("size")) object.size = *size;
    return object;
}
