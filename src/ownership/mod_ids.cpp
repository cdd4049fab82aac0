#include "ownership/mod_ids.h"

#include "core/archive/archive.h"
#include "core/error.h"
#include "core/files/file_digests.h"
#include "core/json/records.h"
#include "core/json/toml.h"

#include <algorithm>

namespace ownership {
namespace {

constexpr std::size_t largest_description = 1 << 20;

/// Loaders read a line break inside a text, too.
json::Value parse_loosely(std::string text) {
    std::ranges::replace_if(
        text, [](char c) { return static_cast<unsigned char>(c) < ' '; }, ' ');
    return json::parse(text);
}

/// Left in many mods by the tools or the template that they were made with.
bool is_placeholder(const std::string& id) {
    return id.empty() || id == "examplemod" || id.find("${") != id.npos;
}

} // namespace

std::set<std::string> mod_ids_of(const std::filesystem::path& jar, FileDigests* kept) {
    std::set<std::string> ids;
    const auto read_all = [&] {
        ArchiveReader archive(jar);
        const auto read = [&](const char* entry, const auto& add) {
            pass_over_errors([&] {
                if (archive.find(entry)) add(archive.read_all(largest_description));
            });
        };
        read("fabric.mod.json",
             [&](const std::string& text) { ids.insert(parse_loosely(text).text_at("id")); });
        read("quilt.mod.json", [&](const std::string& text) {
            ids.insert(parse_loosely(text).text_at({"quilt_loader", "id"}));
        });
        for (const char* entry : {"META-INF/neoforge.mods.toml", "META-INF/mods.toml"})
            read(entry, [&](const std::string& text) {
                const json::Value description = json::parse_toml(text);
                const json::Array* mods = description.find<json::Array>("mods");
                if (mods == nullptr) return;
                for (const json::Value& mod : *mods) ids.insert(mod.text_at("modId"));
            });
        // In "mcmod.info" many authors left the id of the mod that they had copied it from.
        std::erase_if(ids, is_placeholder);
        return ids;
    };
    pass_over_errors([&] { ids = kept != nullptr ? kept->names_in(jar, read_all) : read_all(); });
    return ids;
}

} // namespace ownership
