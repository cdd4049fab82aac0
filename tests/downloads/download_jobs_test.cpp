/*
 * Checks what the launcher really does for each kind of download request, using a whole launcher
 * with pretended services. Requests go in through the enqueue_download command, as from a front
 * end, while the results are read directly from the queue, the profile store and the data folder
 * of that same launcher. Tasks wait in the queue until a test lets it work through them, so labels
 * and first states can be checked without downloading anything. The other tests then run single
 * tasks and compare the last one in the list.
 */
#include "app/launcher.h"
#include "app/rooms.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/pretended_loaders.h"

namespace {

class DownloadJobsTest : public LauncherTest {
protected:
    DownloadJobsTest() { minecraft.publish(); }

    /// The new task, or an error.
    json::Value enqueue(const json::Value& request, json::Value scheduled_at = {}) {
        return call("enqueue_download", {{"request", request}, {"scheduledAt", std::move(scheduled_at)}});
    }
    /// What becomes of it: "completed 100 Download abgeschlossen".
    std::string run(const json::Value& request) {
        // The answer isn't checked here. If the request were refused, no task would be added and
        // the result would be that of an earlier one.
        enqueue(request);
        queue.wait_for_all({});
        const DownloadTask task = queue.snapshot().tasks.back();
        // An error hides progress and detail, so a test compares one text for either end.
        return task.error ? *task.error : std::to_string(task.progress) + " " + task.detail;
    }

    void choose(ModLoader loader, const std::optional<std::string>& version) {
        profile = profiles.add_new_profile("p", minecraft.version, loader, version);
    }
    /// A program that says it is this Java.
    void install_java(const std::filesystem::path& runtime, const std::string& version) {
        // Java prints its version to the error stream, hence >&2. The script must be executable,
        // or it can't be asked for its version.
        put_file(runtime / "bin/java", "#!/bin/sh\necho 'openjdk version \"" + version + "\"' >&2\n");
        std::filesystem::permissions(runtime / "bin/java", std::filesystem::perms(0755));
    }

    // Constructed after the base class, whose internet it uses, and before the constructor's body
    // publishes it.
    PretendedMinecraft minecraft{internet};
    const std::filesystem::path shared = data_dir / "minecraft";
    Profiles& profiles = launcher().rooms().profiles.store;
    RunningGames& games = launcher().rooms().profiles.games;
    DownloadQueue& queue = launcher().rooms().downloads.queue;
    Profile profile;
};

} // namespace

TEST_F(DownloadJobsTest, NamesWhatIsToBeDone) {
    choose(ModLoader::neoforge, "20");
    const json::Value id = profile.id;
    // The pairs show where a label falls back. A known profile id gives its name, "p", and an
    // unknown one "neues Profil", or for a loader the id itself. "Shader" isn't a type with a name
    // of its own here, so it becomes "Mod". "/packs/.." has no useful file name and is shown
    // whole, while an empty profileName is still taken and leaves the label blank.
    const std::pair<json::Object, std::string> cases[] = {
        {{{"kind", "profile"}, {"profileId", id}}, "Minecraft 1.20.4 · p"},
        {{{"kind", "modpack"}, {"modpackId", "m"}}, "Modpack · m"},
        {{{"kind", "modpack"}, {"modpackId", "m"}, {"profileName", "n"}}, "Modpack · n"},
        {{{"kind", "modrinthMod"}, {"versionId", "v"}, {"contentType", "resourcepack"}},
         "Resourcepack (Modrinth) · v → neues Profil"},
        {{{"kind", "modrinthMod"}, {"versionId", "v"}, {"contentType", "Shader"}, {"profileId", "x"}},
         "Mod (Modrinth) · v → neues Profil"},
        {{{"kind", "curseforgeMod"}, {"fileId", 42}, {"profileId", id}}, "Mod (CurseForge) · 42 → p"},
        {{{"kind", "mrpackImport"}, {"mrpackPath", "/packs/island.mrpack"}},
         "Modpack-Import · island.mrpack"},
        {{{"kind", "mrpackImport"}, {"mrpackPath", "/packs/.."}}, "Modpack-Import · /packs/.."},
        {{{"kind", "curseforgeImport"}, {"zipPath", "x.zip"}, {"profileName", ""}}, "CF-Import · "},
        {{{"kind", "java"}, {"majorVersion", 21}}, "Java 21 herunterladen"},
        {{{"kind", "loader"}, {"profileId", id}}, "Mod-Loader · p · Neoforge"},
        {{{"kind", "loader"}, {"profileId", "x"}}, "Mod-Loader · x"},
    };
    for (const auto& [request, label] : cases) EXPECT_EQ(enqueue(request).text_at("label"), label);
    EXPECT_EQ(enqueue(json::Object{{"kind", "profile"}, {"profileId", "x"}}),
              json::Value("Profil nicht gefunden"));
    // The refused request has added nothing: the 12 cases are pending, not 13.
    EXPECT_EQ(queue.snapshot().pendingCount, std::size(cases));
}

TEST_F(DownloadJobsTest, QueuesWhatIsDueAndNotYetThere) {
    install_java(data_dir / "java/jre-21", "21.0.2");
    const json::Object loader{{"kind", "loader"}, {"profileId", "x"}},
        java_21{{"kind", "java"}, {"majorVersion", 21}};
    const std::uint64_t soon = clock().unix_seconds() + 1000;
    EXPECT_EQ(enqueue(loader, soon).text_at("status"), "scheduled");
    // A time that has passed counts as now, so the task is queued and not scheduled.
    EXPECT_EQ(enqueue(loader, 5).text_at("status"), "queued");
    // Java 21 is there already, so the task is completed at once even though it was meant for
    // later. Its end is therefore also its creation time.
    const json::Value there = enqueue(java_21, soon);
    EXPECT_EQ(there.text_at("status") + ": " + there.text_at("detail"),
              "completed: Java ist bereits installiert");
    EXPECT_EQ(*there.find("finishedAt"), *there.find("createdAt"));
    // The file still exists but fails when it is run, so finding bin/java is not enough to count
    // as installed.
    put_file(data_dir / "java/jre-21/bin/java", "#!/bin/sh\nexit 1\n"); // damaged
    EXPECT_EQ(enqueue(java_21).text_at("status"), "queued");
    // The first 26 characters are "invalid args `scheduledAt`"; the rest of the message is left
    // open.
    EXPECT_EQ(enqueue(loader, -1).get<std::string>()->substr(0, 26), "invalid args `scheduledAt`");
}

TEST_F(DownloadJobsTest, PreparesAProfileWhoseGameDoesNotRun) {
    install_java(data_dir / "java/jre-17", "17.0.2");
    choose(ModLoader::vanilla, {});
    const json::Object request{{"kind", "profile"}, {"profileId", profile.id}};
    {
        // The game counts as starting for as long as this object lives. The end of the block
        // releases it, and the same request then succeeds.
        const std::shared_ptr<void> starting = games.begin_profile_launch(profile.id);
        EXPECT_EQ(run(request), "Dieses Profil wird bereits gestartet");
    }
    EXPECT_EQ(run(request), "100 Download abgeschlossen");
    EXPECT_TRUE(std::filesystem::exists(shared / "versions/1.20.4/1.20.4.jar"));
    EXPECT_TRUE(wait_for(R"("detail":"ready")").starts_with("download-manager-update"));

    // The profile exists when the task is added and is gone when it runs. The time 1000 seconds
    // ahead keeps it waiting until then, and retry_download makes it due at once. So the job has
    // to look the profile up again.
    const std::string later = enqueue(request, clock().unix_seconds() + 1000).text_at("id");
    profiles.remove_profile(profile.id, false);
    queue.retry_download(later);
    queue.wait_for_all({});
    EXPECT_EQ(queue.snapshot().tasks.back().error, "Profil nicht gefunden");
}

TEST_F(DownloadJobsTest, InstallsJavaAndLoaders) {
    publish_java(internet, 17);
    EXPECT_EQ(run(json::Object{{"kind", "java"}, {"majorVersion", 17}}), "100 Download abgeschlossen");
    EXPECT_TRUE(std::filesystem::exists(data_dir / "java/jre-17/jdk/bin/java"));

    publish_loader(minecraft, ModLoader::fabric, "0.15.7");
    // A loader without a version is an error, but vanilla has no loader to install, so it
    // completes with nothing to do.
    const std::tuple<ModLoader, std::optional<std::string>, const char*> cases[] = {
        {ModLoader::fabric, "0.15.7", "100 Download abgeschlossen"},
        {ModLoader::fabric, {}, "Keine Loader-Version im Profil gesetzt"},
        {ModLoader::vanilla, {}, "100 Download abgeschlossen"},
    };
    for (const auto& [loader, version, end] : cases) {
        choose(loader, version);
        EXPECT_EQ(run(json::Object{{"kind", "loader"}, {"profileId", profile.id}}), end);
    }
    EXPECT_TRUE(std::filesystem::exists(shared / "versions/fabric-loader-0.15.7-1.20.4"));
}
