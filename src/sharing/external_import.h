// Makes profiles of other launchers' instances: each whole or not at all, and without changing the instance.
#pragma once

#include "core/events.h"
#include "profiles/profiles.h"
#include "sharing/external_instance.h"

namespace sharing {

/// What is copied.
struct ImportCategories {
    bool mods = false;
    bool configs = false; // and whatever no other category names
    bool options = false; // and the list of servers
    bool worlds = false;  // and their backups
    bool resourcepacks = false;
    bool shaderpacks = false;
    bool screenshots = false;
};

struct ExternalImportResult {
    std::string instancePath;
    std::string name;
    bool success = false;
    std::optional<std::string> profileId = {};
    std::optional<std::string> error = {};
};

struct ExternalImportProgress {
    std::size_t current = 0;
    std::size_t total = 0;
    std::string currentName;
    bool finished = false;
    bool cancelled = false;
};
inline constexpr EventOf<ExternalImportProgress> external_import_event{"external-import-progress"};

/// One after the other; one that fails doesn't hold up the rest. When it is stopped, it gives the results so
/// far.
std::vector<ExternalImportResult> import_external_instances(Profiles& profiles, Events& events,
                                                            const std::vector<ExternalInstance>& instances,
                                                            const ImportCategories& categories,
                                                            std::stop_token stop);

} // namespace sharing

template <>
struct json::Describe<sharing::ImportCategories> {
    using R = sharing::ImportCategories;
    static constexpr Field fields[] = {
        field<&R::mods>().defaulted(),          field<&R::configs>().defaulted(),
        field<&R::options>().defaulted(),       field<&R::worlds>().defaulted(),
        field<&R::resourcepacks>().defaulted(), field<&R::shaderpacks>().defaulted(),
        field<&R::screenshots>().defaulted(),
    };
    static constexpr Info info{"ImportCategories", fields};
};

template <>
struct json::Describe<sharing::ExternalImportResult> {
    using R = sharing::ExternalImportResult;
    static constexpr Field fields[] = {
        field<&R::instancePath>(), field<&R::name>(),  field<&R::success>(),
        field<&R::profileId>(),    field<&R::error>(),
    };
    static constexpr Info info{"ExternalImportResult", fields};
};

template <>
struct json::Describe<sharing::ExternalImportProgress> {
    using R = sharing::ExternalImportProgress;
    static constexpr Field fields[] = {
        field<&R::current>(),  field<&R::total>(),     field<&R::currentName>(),
        field<&R::finished>(), field<&R::cancelled>(),
    };
    static constexpr Info info{"ExternalImportProgress", fields};
};
