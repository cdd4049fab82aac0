// The three places that content comes from, and what the tests of this folder read answers with.
#pragma once

#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/pretended_catalog.h"
#include "stand_ins/pretended_curseforge.h"
#include "stand_ins/pretended_modrinth.h"

namespace fs = std::filesystem;
using json::Array, json::Object, json::Value;
using Names = std::vector<std::string>;

struct PretendedPlatforms {
    explicit PretendedPlatforms(PretendedInternet& internet)
        : modrinth(internet), curseforge(internet), catalog(internet) {}

    PretendedModrinth modrinth;
    PretendedCurseForge curseforge;
    PretendedCatalog catalog;
};

/// Of each record of a list its values under these keys: "a.jar true null". Of an error its text.
inline Names rows(const Value& list, const Names& keys) {
    if (const std::string* error = list.get<std::string>()) return {*error};
    Names lines;
    for (const Value& record : *list.get<Array>()) {
        std::string& line = lines.emplace_back();
        for (const std::string& key : keys) {
            const Value* value = record.find(key);
            if (&key != &keys.front()) line += ' ';
            line += value == nullptr            ? "(absent)"
                    : value->get<std::string>() ? *value->get<std::string>()
                                                : json::write_compact_json(*value);
        }
    }
    return lines;
}

inline Names indexed_in(const fs::path& game_dir, const Names& keys = {"filename"}) {
    return rows(json::parse(read_file_if_present(game_dir / ".torvane/content-index.json").value_or("[]")),
                keys);
}

/// Changes for a Modrinth file whose bytes aren't the published ones.
inline Object wrong_sha512() { return {{"hashes", Object{{"sha512", std::string(128, '0')}}}}; }
