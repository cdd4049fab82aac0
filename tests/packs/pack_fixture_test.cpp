/*
 * Builds the common ground of the pack tests and wraps the launcher's commands into short steps.
 * Most steps go through commands, as the interface would use them, and take the pack's id from the
 * member "pack" at the time of the call, so a test can turn them to another pack by assigning it.
 * A mod is first published at the pretended Modrinth and then entered in the pack, while files are
 * first written to a folder of picked files and then added from there. The id that apply() returns
 * is what undo() needs.
 */
#include "packs/pack_fixture.h"

#include "app/launcher.h"
#include "app/rooms.h"

namespace fs = std::filesystem;

Files contents_below(const fs::path& folder) {
    Files files;
    for (const std::string& path : files_below(folder)) files[path] = read_file(folder / path);
    return files;
}

Names each(const Value& records, std::string_view key) {
    // An answer that is no list, such as an error text, becomes the only name, so a failed
    // comparison shows it.
    if (!records.get<Array>()) return {json::write_compact_json(records)};
    Names members;
    for (const Value& record : *records.get<Array>()) members.push_back(record.text_at(key));
    return members;
}

PackTest::PackTest() {
    environment.variables["CURSEFORGE_API_KEY"] = PretendedCurseForge::key;
    anna = create_profile("Anna", {{"loader", "fabric"}});
    ben = create_profile("Ben", {{"loader", "fabric"}});
    pack = run("create_sync_pack", {{"name", "Unser Pack"}, {"profileIds", Array{anna, ben}}}).text_at("id");
    anna_dir = game_dir(anna);
    ben_dir = game_dir(ben);
    pack_dir = data_dir / "prepared-packs" / pack;
}

Value PackTest::on_pack(const std::string& command, Object arguments) {
    arguments.emplace("packId", pack);
    return call(command, arguments);
}

std::string PackTest::say(const std::string& command, Object arguments) {
    const Value answer = on_pack(command, std::move(arguments));
    // Results that are not texts are written as JSON, so a test can compare them in the same way.
    return answer.get<std::string>() ? *answer.get<std::string>() : json::write_compact_json(answer);
}

Value PackTest::prepare(const std::string& command, Object arguments) {
    arguments.emplace("packId", pack);
    return run(command, arguments);
}

void PackTest::publish(PretendedModrinth::Version version) {
    // The counter serves as the year: the first version is dated 1001-01-01, the next 1002-01-01.
    // Four digits each keep the dates in order even when compared as text.
    version.changes["date_published"] = std::to_string(++published_) + "-01-01T00:00:00Z";
    modrinth.add_version(version);
}

void PackTest::add_entry(const std::string& project, const std::string& source, const std::string& type) {
    prepare("add_prepared_mod",
            {{"source", source}, {"projectId", project}, {"name", project}, {"contentType", type}});
}

void PackTest::add_mod(const std::string& project, const Array& dependencies) {
    publish({.id = project + "-1",
             .project = project,
             .filename = project + ".jar",
             .dependencies = dependencies});
    add_entry(project);
}

void PackTest::add_template(const std::string& name, const std::string& content) {
    put_file(folder / "picked" / name, content);
    prepare("add_prepared_config", {{"path", (folder / "picked" / name).string()}});
}

void PackTest::add_data(const std::string& path, const std::string& content, const std::string& strategy,
                        const std::string& game_version) {
    // One source file serves all calls and is written over each time. The place in the pack comes
    // from "target" alone.
    put_file(folder / "picked/data", content);
    prepare("add_pack_file", {{"file", (folder / "picked/data").string()},
                              {"target", path},
                              {"gameVersion", game_version},
                              {"loader", "fabric"}});
    prepare("update_pack_data", {{"path", path}, {"strategy", strategy}});
}

std::string PackTest::apply() {
    const std::string summary = *prepare("apply_prepared_pack").get<std::string>();
    // The id is the 36 characters after "/backups/", which is itself 9 characters long.
    return summary.substr(summary.find("/backups/") + 9, 36);
}

std::string PackTest::undo(const std::string& backup_id) {
    return say("restore_prepared_backup", {{"backupId", backup_id}});
}

// No Java runs here; the launch is only registered, and the returned pointer keeps it so.
std::shared_ptr<void> PackTest::start_game(const std::string& profile_id) {
    return launcher().rooms().profiles.games.begin_profile_launch(profile_id);
}
