/*
 * Each case sends one event to a ProgressMirror that follows one task, and compares the news that
 * comes out. shown() does this in a fixed order: follow the task, send the event, take the news
 * once. It joins percent and detail into one string, so every expected text checks both the number
 * and the German wording. A "-" stands for an event that does not belong to the kind of request
 * the task has.
 */
#include "downloads/progress_mirror.h"
#include "modpacks/install_records.h"
#include "versions/download_progress.h"
#include "versions/java_runtimes.h"

#include <gtest/gtest.h>

namespace {

class ProgressMirrorTest : public testing::Test {
protected:
    /// What the list shows of a task at 40 percent after an event; "-" when that says nothing about it.
    template <class Payload>
    std::string shown(const DownloadRequest& request, EventOf<Payload> event, const Payload& payload,
                      std::uint32_t before = 40) {
        // Task and event carry the same id "a", so a "-" comes from the kind of request and not
        // from an unknown id.
        DownloadTask task;
        task.id = "a";
        task.request = request;
        task.progress = before;
        mirror.follow(task);
        events.send(event, payload, "a");
        const std::optional<TaskProgress> news = mirror.take_news();
        return news ? std::to_string(news->percent) + " " + news->detail : "-";
    }

    // Must stand before mirror, which takes a reference to it: members are built in this order and
    // destroyed in reverse.
    Events events;
    ProgressMirror mirror{events};
};

} // namespace

TEST_F(ProgressMirrorTest, NeverLowersAJavaDownload) {
    // The task stands at 40, so 30 leaves it there, 70 raises it, and 150 is cut to 100. The text
    // repeats the corrected number.
    const std::pair<std::uint32_t, const char*> cases[] = {
        {30, "40 Java 21 wird heruntergeladen (40%)"},
        {70, "70 Java 21 wird heruntergeladen (70%)"},
        {150, "100 Java 21 wird heruntergeladen (100%)"},
    };
    for (const auto& [percent, text] : cases)
        EXPECT_EQ(shown(JavaRequest{21}, java_download_event, percent), text);
    EXPECT_EQ(shown(ProfileRequest{"p"}, java_download_event, 50u), "-");
}

TEST_F(ProgressMirrorTest, NamesTheGamesFiles) {
    // Unlike a Java download this one may fall, here from 40 to 30. A total of 0 bytes leaves out
    // the brackets, an empty file name leaves out everything after the stage, and 101 is cut to
    // 100.
    const std::pair<LauncherDownloadProgress, const char*> cases[] = {
        {{"libraries", "a.jar", 10, 2048, 30}, "30 libraries · a.jar (10 / 2048 Bytes)"},
        {{"libraries", "a.jar", 10, 0, 30}, "30 libraries · a.jar"},
        {{"ready", "", 5, 5, 101}, "100 ready"},
    };
    for (const auto& [progress, text] : cases)
        EXPECT_EQ(shown(ProfileRequest{"p"}, download_progress_event, progress), text);
    EXPECT_EQ(shown(LoaderRequest{"p"}, download_progress_event, cases[0].first), "-");
}

TEST_F(ProgressMirrorTest, CountsAModpacksFiles) {
    // 3 of 4 gives 75, but 4 of 4 only 99 until the install is marked as done. Without a total the
    // old percent stays, up to 95, so 97 drops. 2'000'000'000 times 100 does not fit into 32 bits,
    // yet must give 50. "Mods" with a capital is no known stage.
    const std::tuple<std::uint32_t, modpacks::TorvaneInstallProgress, const char*> cases[] = {
        {40, {4, 3, "", "mods", false, {}, {}}, "75 Mods synchronisieren"},
        {40, {4, 4, "x.jar", "files", false, {}, {}}, "99 Pack-Dateien synchronisieren · x.jar (4/4)"},
        {40, {4, 3, "", "done", true, {}, {}}, "100 Abgeschlossen"},
        {40, {0, 0, "x.jar", "Mods", false, {}, {}}, "40 Modpack installieren · x.jar"},
        {97, {0, 0, "x.jar", "metadata", false, {}, "weg"}, "95 Dateien auflösen · weg"},
        {40, {4'000'000'000, 2'000'000'000, "", "", false, {}, {}}, "50 Modpack installieren"},
    };
    for (const auto& [before, progress, text] : cases)
        EXPECT_EQ(shown(ModpackRequest{}, modpacks::install_event, progress, before), text);
}

TEST_F(ProgressMirrorTest, FollowsAnImportOfAnyKind) {
    // A mod request counts as an import only when its kind is "modpack". ModpackRequest answers to
    // install_event instead.
    const std::pair<DownloadRequest, const char*> cases[] = {
        {MrpackImportRequest{}, "75 Overrides kopieren"},
        {CurseforgeImportRequest{}, "75 Overrides kopieren"},
        {ModrinthModRequest{"v", "modpack", {}}, "75 Overrides kopieren"},
        {CurseforgeModRequest{1, "modpack", {}}, "75 Overrides kopieren"},
        {ModrinthModRequest{"v", "mod", {}}, "-"},
        {CurseforgeModRequest{1, {}, {}}, "-"},
        {ModpackRequest{}, "-"},
    };
    const modpacks::TorvaneInstallProgress progress{4, 3, "", "overrides", false, {}, {}};
    for (const auto& [request, text] : cases)
        EXPECT_EQ(shown(request, modpacks::import_event, progress), text) << request.index();
}
