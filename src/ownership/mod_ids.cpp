#include "ownership/mod_ids.h"

#include "core/archive/archive.h"
#include "core/error.h"
#include "core/json/records.h"
#include "core/json/toml.h"

namespace ownership {
namespace {

constexpr std::size_t largest_description = 1 << 20;

void add_forge_ids(const json::Value& description, std::set<std::string>& ids) {
    const json::Value* listed = description.find("mods");
    const json::Array* mods = listed != nullptr ? listed->get<json::Array>() : nullptr;
    if (mods == nullptr) return;
    for (const json::Value& mod : *mods) ids.insert(mod.text_at("modId"));
}

} // namespace

std::set<std::string> mod_ids_of(const std::filesystem::path& jar) {
    std::set<std::string> ids;
    pass_over_errors([&] {
        ArchiveReader archive(jar);
        const auto read = [&](const char* entry, const auto& add) {
            pass_over_errors([&] {
                if (archive.find(entry)) add(archive.read_all(largest_description));
            });
        };
        read("fabric.mod.json",
             [&](const std::string& text) { ids.insert(json::parse(text).text_at("id")); });
        read("quilt.mod.json", [&](const std::string& text) {
            ids.insert(json::parse(text).text_at({"quilt_loader", "id"}));
        });
        for (const char* entry : {"META-INF/neoforge.mods.toml", "META-INF/mods.toml"})
            read(entry, [&](const std::string& text) { add_forge_ids(json::parse_toml(text), ids); });
    });
    ids.erase("");
    return ids;
}

} // namespace ownership
