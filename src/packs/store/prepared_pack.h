// pack.json: the mods, resource packs, shader packs and configuration templates of a pack.
#pragma once

#include "core/json/records.h"

#include <algorithm>

namespace packs {

/// An entry of the mod lists that came before packs.
struct LegacyPackMod {
    std::string key;
    std::string name;
    std::string source;
    std::optional<std::string> sourceId;
    bool required = false;
    bool enabled = true;
};

/// A project that stands in where the entry's own has no fitting release.
struct PackAlternative {
    std::string source;
    std::string projectId;
    std::string name;
};

struct PackMod {
    std::string key;    // "<source>:<project id>", "local:<file name>", or that of an old list's entry
    std::string source; // "modrinth", "curseforge", "torvane", "local", "legacy"
    std::string versionId;
    std::string name;
    std::string filename; // of a template, as is the hash
    std::string hash;
    std::string contentType = "mod";
    std::vector<PackAlternative> alternatives;
    bool required = false;
    bool enabled = true;
    std::optional<LegacyPackMod> legacy; // when the old entry named no usable project

    static PackMod of_project(const std::string& source, const std::string& project_id,
                              const std::string& name, const std::string& content_type) {
        PackMod entry;
        entry.key = source + ":" + project_id;
        entry.source = source;
        entry.name = name;
        entry.contentType = content_type;
        return entry;
    }

    bool takes_part() const { return enabled || required; }
    /// A configuration file that the pack keeps itself.
    bool is_template() const { return source == "local"; }
    std::string template_path() const { return "config/" + filename; }
};

/// What stands after a key's first ":".
inline std::optional<std::string> project_id_in(const std::string& key) {
    const std::size_t colon = key.find(':');
    return colon == key.npos ? std::nullopt : std::optional(key.substr(colon + 1));
}

struct PreparedPack {
    std::string gameVersion; // only shown, as is the loader: each profile gets what fits its own
    std::string loader;
    std::vector<PackMod> mods; // in the order in which they were added
    bool applyOnLaunch = false;

    /// The first of this key; nullptr when there is none.
    PackMod* find(const std::string& key) {
        const auto found = std::ranges::find(mods, key, &PackMod::key);
        return found == mods.end() ? nullptr : &*found;
    }
    /// Unless its key is there already.
    void add(PackMod entry) {
        if (!find(entry.key)) mods.push_back(std::move(entry));
    }
    void remove(const std::string& key) {
        std::erase_if(mods, [&](const PackMod& entry) { return entry.key == key; });
    }
};

} // namespace packs

template <>
struct json::Describe<packs::LegacyPackMod> {
    using R = packs::LegacyPackMod;
    static constexpr Field fields[] = {
        field<&R::key>(),
        field<&R::name>(),
        field<&R::source>(),
        field<&R::sourceId>().defaulted(),
        field<&R::required>().defaulted(),
        field<&R::enabled>().defaulted(),
    };
    static constexpr Info info{"PackMod", fields};
};

template <>
struct json::Describe<packs::PackAlternative> {
    using R = packs::PackAlternative;
    static constexpr Field fields[] = {field<&R::source>(), field<&R::projectId>(), field<&R::name>()};
    static constexpr Info info{"PackAlternative", fields};
};

template <>
struct json::Describe<packs::PackMod> {
    using R = packs::PackMod;
    static constexpr Field fields[] = {
        field<&R::key>(),
        field<&R::source>(),
        field<&R::versionId>().defaulted(),
        field<&R::name>(),
        field<&R::filename>().defaulted(),
        field<&R::hash>().defaulted(),
        field<&R::contentType>().defaulted(),
        field<&R::alternatives>().defaulted(),
        field<&R::required>().defaulted(),
        field<&R::enabled>().defaulted(),
        field<&R::legacy>().defaulted().left_out_when_empty(),
    };
    static constexpr Info info{"PackMod", fields};
};

template <>
struct json::Describe<packs::PreparedPack> {
    using R = packs::PreparedPack;
    static constexpr Field fields[] = {
        field<&R::gameVersion>(),
        field<&R::loader>(),
        field<&R::mods>(),
        field<&R::applyOnLaunch>().defaulted(),
    };
    static constexpr Info info{"PreparedPack", fields};
};
