// The services that modpacks come from, and archives of packs as their authors' tools make them.
#pragma once

#include "app/launcher.h"
#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "core/text/text.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/pretended_catalog.h"
#include "stand_ins/pretended_curseforge.h"
#include "stand_ins/pretended_modrinth.h"

using json::Array, json::Object, json::Value;
using Names = std::vector<std::string>;
using Entries = std::vector<std::pair<std::string, std::string>>;

inline Object with(Object object, const Object& changes) {
    for (const auto& [key, value] : changes) object[key] = value;
    return object;
}

/// Of a list that an answer has under this key.
inline Names texts(const Value& answer, std::string_view key) {
    if (answer.find(key) == nullptr) return {"no such key in " + json::write_compact_json(answer)};
    return json::read_record_value<Names>(*answer.find(key));
}

struct PretendedPacks {
    explicit PretendedPacks(PretendedInternet& internet)
        : site(internet), modrinth(internet), curseforge(internet) {
        site.set_mandatory_mods({});
    }

    PretendedCatalog site;
    PretendedModrinth modrinth;
    PretendedCurseForge curseforge;

    /// A mod of the maker's pack with a link of its own; its bytes are jar_of(its name).
    Object linked_mod(const std::string& id, const std::string& name) {
        return site.modpack_mod(id, name, jar_of(name));
    }
    static Object platform_mod(const std::string& source, const std::string& source_id,
                               bool required = true) {
        return {{"id", "mod-" + source_id},
                {"source", source},
                {"sourceId", source_id},
                {"fileName", source_id + ".jar"},
                {"required", required}};
    }

    /// A file of a Modrinth pack's index.
    Object listed(const std::string& path, const std::string& bytes, const std::string& client = "required") {
        return {
            {"path", path},
            {"downloads",
             Array{site.host_file(sha256_hex(bytes), bytes), "https://mirror.example.net/never"}},
            {"hashes", Object{{"sha512", digest_hex(DigestKind::sha512, bytes)}, {"sha1", "not looked at"}}},
            {"env", Object{{"client", client}, {"server", "unsupported"}}},
            {"fileSize", bytes.size()}};
    }
    /// "Insel", for Fabric and 1.20.4.
    static std::string mrpack(const Array& files, Entries entries = {}, const Object& changes = {}) {
        const Object index{{"formatVersion", 1},
                           {"name", "Insel"},
                           {"dependencies", Object{{"minecraft", "1.20.4"}, {"fabric-loader", "0.15.7"}}},
                           {"files", files}};
        entries.emplace_back("modrinth.index.json", json::write_compact_json(with(index, changes)));
        return zip_of(entries);
    }
    /// The newest version of the Modrinth project "insel".
    void publish_mrpack(const std::string& version, const std::string& archive) {
        modrinth.add_project("insel", "Insel", "modpack");
        modrinth.add_version(
            {.id = version, .project = "insel", .filename = version + ".mrpack", .bytes = archive});
    }

    /// A file of a CurseForge pack's manifest; its project's id is its own and 1000.
    static Object named(std::uint64_t file_id, bool required = true) {
        return {{"projectID", file_id + 1000}, {"fileID", file_id}, {"required", required}};
    }
    Object offered(std::uint64_t file_id, const std::string& name, bool required = true,
                   PretendedCurseForge::Address address = PretendedCurseForge::Address::listed) {
        curseforge.add_file({.id = file_id, .project = file_id + 1000, .filename = name, .address = address});
        return named(file_id, required);
    }
    /// "Insel", for Fabric and 1.20.4.
    static std::string curseforge_zip(const Array& files, Entries entries = {}, const Object& changes = {}) {
        const Array loaders{Object{{"id", "forge-49.0.3"}},
                            Object{{"id", "fabric-0.15.7"}, {"primary", true}}};
        const Object manifest{{"manifestType", "minecraftModpack"},
                              {"name", "Insel"},
                              {"minecraft", Object{{"version", "1.20.4"}, {"modLoaders", loaders}}},
                              {"files", files}};
        entries.emplace_back("manifest.json", json::write_compact_json(with(manifest, changes)));
        return zip_of(entries);
    }
    /// The newest file of the CurseForge project 9.
    void publish_curseforge_zip(std::uint64_t file_id, const std::string& archive) {
        curseforge.add_project(9, "Insel", 4471);
        curseforge.add_file({.id = file_id,
                             .project = 9,
                             .filename = "Insel-" + std::to_string(file_id) + ".zip",
                             .bytes = archive});
    }
};

/// Of a game directory, without what the launcher keeps of them.
inline Names game_files_below(const std::filesystem::path& dir) {
    Names files = files_below(dir);
    std::erase_if(files, [](const std::string& path) { return path.starts_with(".torvane/"); });
    return files;
}

class ModpackTest : public LauncherTest, protected PretendedPacks {
protected:
    ModpackTest() : PretendedPacks(internet) {
        environment.variables["CURSEFORGE_API_KEY"] = PretendedCurseForge::key;
    }

    // Of the profile that the test is about.
    std::string id;
    std::filesystem::path dir;

    /// The test goes on with the profile that this answer names.
    Value go_on_with(Value answer, std::string_view key = "profileId") {
        id = answer.text_at(key);
        if (id.empty()) throw Error("no profile: " + json::write_compact_json(answer));
        dir = game_dir(id);
        return answer;
    }
    Value for_profile(const std::string& command) { return call(command, {{"profileId", id}}); }
    Value stored(const std::string& name) const { return json::parse(read_file(dir / name)); }
    Array profiles() { return *run("get_profiles").get<Array>()->front().get<Array>(); }

    std::string on_disk(const std::string& archive) {
        const std::filesystem::path file = folder / random_uuid();
        put_file(file, archive);
        return file;
    }

    /// Gives the task when it has ended, and goes on with the newest profile.
    Value queue(const Object& request) {
        launcher().resume_downloads();
        return wait_for_task(run("enqueue_download", {{"request", request}}).text_at("id"));
    }
    Value wait_for_task(const std::string& task_id) {
        Value found;
        EXPECT_TRUE(eventually([&] {
            const Value list = run("get_downloads");
            for (const Value& task : *list.find("tasks")->get<Array>()) {
                if (task.text_at("id") == task_id) found = task;
            }
            return found.text_at("status") == "completed" || found.text_at("status") == "failed";
        }));
        go_on_with(profiles().back(), "id");
        return found;
    }

    /// "<phase> <current>/<total> <text>" of each such event.
    Names progress(std::string_view event) {
        Names lines;
        for (const Value& told : heard(event)) {
            lines.push_back(told.text_at("phase") + " " + json::write_compact_json(*told.find("current")) +
                            "/" + json::write_compact_json(*told.find("total")) + " " +
                            told.text_at("currentFile"));
        }
        return lines;
    }
};
