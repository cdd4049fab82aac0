// A launcher with a CurseForge key and one Fabric profile, and the platforms that it asks.
#pragma once

#include "app/launcher.h"
#include "content/pretended_platforms.h"

#include <gmock/gmock.h>

#include <thread>

using testing::HasSubstr;

class ContentTest : public LauncherTest, protected PretendedPlatforms {
protected:
    ContentTest() : PretendedPlatforms(internet) {
        environment.variables["CURSEFORGE_API_KEY"] = PretendedCurseForge::key;
        use_new_profile();
    }

    void use_new_profile(Object changes = {}) {
        changes.emplace("loader", "fabric");
        id = create_profile("Insel " + std::to_string(++profiles_made_), changes);
        dir = game_dir(id);
    }
    /// For the profile: the result, or the text of the error.
    Value ask(const std::string& command, Object arguments = {}) {
        arguments.emplace("profileId", id);
        return call(command, arguments);
    }
    Value update(const std::string& filename, const std::string& version) {
        return ask("update_installed_content", {{"filename", filename}, {"versionId", version}});
    }
    Value install_release(const std::string& project, const std::string& release) {
        return ask("install_torvane_content",
                   {{"projectId", project}, {"releaseId", release}, {"contentType", "resourcepack"}});
    }
    /// A job of the queue for the profile: "completed", or its error.
    std::string queue(Object request) {
        request.emplace("profileId", id);
        launcher().resume_downloads();
        run("enqueue_download", {{"request", request}});
        Value task;
        EXPECT_TRUE(eventually([&] {
            task = run("get_downloads").find("tasks")->get<Array>()->back();
            return task.text_at("status") == "completed" || task.text_at("status") == "failed";
        }));
        return task.text_at(task.text_at("status") == "failed" ? "error" : "status");
    }
    std::string queue_modrinth(const std::string& version) {
        return queue({{"kind", "modrinthMod"}, {"versionId", version}});
    }
    std::string queue_curseforge(std::uint64_t file) {
        return queue({{"kind", "curseforgeMod"}, {"fileId", file}});
    }

    /// Publishes a version and puts its file into "mods", as the user would by hand.
    void place_modrinth(const PretendedModrinth::Version& version) {
        modrinth.add_version(version);
        put_file(dir / "mods" / version.filename, jar_of(version.id));
    }
    void place_curseforge(const PretendedCurseForge::File& file) {
        curseforge.add_file(file);
        put_file(dir / "mods" / file.filename, jar_of(std::to_string(file.id)));
    }

    Names mods() const { return files_below(dir / "mods"); }
    fs::path required_list() const { return data_dir / "profiles" / id / "torvane_required.json"; }
    static std::string text(const Value& value) {
        return value.get<std::string>() ? *value.get<std::string>() : json::write_compact_json(value);
    }

    std::string id;
    fs::path dir;

private:
    int profiles_made_ = 0;
};
