/*
 * Tests the download queue alone, with a job that each test supplies in place of real downloads.
 * The fixture plays one launcher after another on the same folder: open() makes a queue that reads
 * downloads.json, and close() ends it as a quitting launcher would. Tests compare three views of
 * the tasks: the snapshot in memory, the stored file and the events a page would hear. The clock
 * is moved by hand, so scheduled times and the pause between saves take no real time. Either
 * start() lets the queue work in the background, or wait_for_all works through the tasks added
 * since it was opened.
 */
#include "core/files/files.h"
#include "downloads/download_queue.h"
#include "stand_ins/error_of.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/temporary_folder.h"
#include "versions/java_runtimes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <future>
#include <thread>

using namespace std::chrono_literals;

namespace {

class DownloadQueueTest : public testing::Test {
protected:
    /// The next launcher. The last one has ended before.
    void open() {
        // The queue is given these tasks, so they have to be replaced before it is.
        tasks.emplace();
        queue.emplace(folder, clock, log, events, *tasks,
                      [this](const DownloadTask& task, const DownloadQueue::Tell& tell,
                             std::stop_token stop) { return job(task, tell, stop); });
    }
    void close() {
        // Stops the work first, as it uses the queue that the next line destroys. A running job
        // learns of it through its stop token.
        tasks->stop();
        queue.reset();
    }

    DownloadTask task(const std::string& id, std::uint32_t java = 21) {
        DownloadTask made;
        made.id = id;
        made.request = JavaRequest{java};
        return made;
    }

    /// "id status progress detail: error" of each task.
    static std::string lines(const std::vector<DownloadTask>& tasks_shown) {
        std::string all;
        for (const DownloadTask& shown : tasks_shown) {
            // The names stand in the order of the enum, so its number serves as the index.
            const auto status = json::Describe<DownloadTaskStatus>::names[static_cast<int>(shown.status)];
            all += shown.id + " " + std::string(status) + " " + std::to_string(shown.progress) + " " +
                   shown.detail + (shown.error ? ": " + *shown.error : "") + "\n";
        }
        return all;
    }
    std::string list() { return lines(queue->snapshot().tasks); }
    std::string stored() { return lines(json::read_record_text<std::vector<DownloadTask>>(read_file(file))); }

    /// Until the page has heard of this.
    void wait_for(const std::string& text) {
        std::unique_lock lock(mutex);
        // Looks through everything heard so far, so an event that came before the call counts too.
        // Where that would mislead, forget_events goes first.
        EXPECT_TRUE(changed.wait_for(lock, 20s, [&] { return heard.find(text) != std::string::npos; }))
            << text;
    }

    void forget_events() {
        std::lock_guard lock(mutex);
        heard.clear();
    }

    std::mutex mutex; // guards heard
    std::condition_variable changed;
    std::string heard;

    TemporaryFolder folder;
    std::filesystem::path file = folder / "downloads.json";
    Clock clock;
    DiagnosticLog log{folder, clock};
    Events events;
    // Events can come from the thread that runs the jobs, hence the lock. It is released before
    // waiting threads are woken.
    Events::Subscription subscription = events.listen("", [this](const Event& event) {
        {
            std::lock_guard lock(mutex);
            heard.append(event.name).append(" ").append(event.payload).append("\n");
        }
        changed.notify_all();
    });
    DownloadQueue::Job job = [](auto&, auto&, auto) { return JobOutcome(); };
    std::optional<DownloadQueue> queue;
    std::optional<Tasks> tasks; // ends first
};

} // namespace

TEST_F(DownloadQueueTest, GoesOnAfterAJobThatFails) {
    std::string ran;
    // Three ways to fail: the launcher's own error, one of the standard library, and a thrown
    // number that carries no message and is reported as "Unbekannter Fehler".
    job = [&](const DownloadTask& running, auto&, auto) -> JobOutcome {
        ran += running.id;
        if (running.id == "b") throw Error("kein Platz");
        if (running.id == "c") throw std::bad_alloc();
        if (running.id == "d") throw 4;
        return {};
    };
    open();
    for (const char* id : {"a", "b", "c", "d", "e"}) queue->add(task(id));
    queue->wait_for_all({});
    EXPECT_EQ(ran, "abcde");
    EXPECT_EQ(list(), "a completed 100 Download abgeschlossen\n"
                      "b failed 1 Download fehlgeschlagen: kein Platz\n"
                      "c failed 1 Download fehlgeschlagen: std::bad_alloc\n"
                      "d failed 1 Download fehlgeschlagen: Unbekannter Fehler\n"
                      "e completed 100 Download abgeschlossen\n");
    EXPECT_EQ(stored(), list());

    job = [](auto&, auto&, auto) { return JobOutcome(); };
    EXPECT_EQ(error_of([&] { queue->retry_download("x"); }), "Download nicht gefunden");
    queue->retry_download("b");
    queue->wait_for_all({});
    queue->clear_failed_download("c");
    // Neither can be cleared as failed: c has just been removed, and a was completed.
    for (const char* id : {"c", "a"}) {
        EXPECT_EQ(error_of([&] { queue->clear_failed_download(id); }),
                  "Fehlgeschlagener Download nicht gefunden");
    }
    // Drops the completed a, b and e. The failed d stays, so that it can still be retried.
    queue->clear_download_history();
    EXPECT_EQ(list(), "d failed 1 Download fehlgeschlagen: Unbekannter Fehler\n");
    EXPECT_EQ(stored(), list());
}

TEST_F(DownloadQueueTest, KeepsLittleOfWhatAStrangersModpackSays) {
    const std::string endless(1 << 20, 'a');
    job = [&](const DownloadTask& running, const DownloadQueue::Tell& tell, auto) -> JobOutcome {
        // The text is 1 MiB long and goes in as a detail, as an error and, cut to 9999 characters,
        // as 5000 file names. Kept whole, the names alone would take about 50 MB; the stored list
        // must stay below 2 MB.
        tell.progress({50, endless});
        if (running.id == "fails") throw Error(endless);
        return modpacks::InstalledModpack{
            "p", "Insel", {}, std::vector<std::string>(5000, endless.substr(0, 9999))};
    };
    open();
    for (const char* id : {"fails", "lacks files"}) queue->add(task(id));
    queue->wait_for_all({});
    EXPECT_LT(read_file(file).size(), 2'000'000u);
    const std::vector<DownloadTask> tasks_shown = queue->snapshot().tasks;
    // The error is cut after 64,000 bytes and ends with an ellipsis, so the part from there on is
    // just that mark.
    EXPECT_EQ(tasks_shown[0].error->substr(0, 3) + tasks_shown[0].error->substr(64'000), "aaa…");
    // Of 5000 names 1000 are kept, and the last entry counts the other 4000. The detail still
    // gives the full number.
    EXPECT_EQ(tasks_shown[1].failedFiles.back(), "… und 4000 weitere");
    EXPECT_TRUE(tasks_shown[1].detail.ends_with("5000 weitere Fehler")) << tasks_shown[1].detail;
}

TEST_F(DownloadQueueTest, TheNextLauncherGoesOn) {
    job = [](const DownloadTask& running, auto&, std::stop_token stop) {
        // sleep_for returns false when the stop comes before the hour is over. Throwing Stopped
        // tells the queue that the job was interrupted and hasn't failed, so b is stored as
        // active.
        if (running.id == "b" && !sleep_for(1h, stop)) throw Stopped();
        return JobOutcome();
    };
    open();
    for (const char* id : {"a", "b", "c"}) queue->add(task(id));
    queue->start();
    // At this moment a is done, b runs and c waits, so the launcher is closed in the middle of b.
    wait_for(R"("activeCount":1,"pendingCount":1)");
    close();
    EXPECT_EQ(stored(), "a completed 100 Download abgeschlossen\n"
                        "b active 1 Download wird vorbereitet\n"
                        "c queued 0 \n");

    job = [](auto&, auto&, auto) { return JobOutcome(); };
    open();
    queue->wait_for_all({}); // for its own tasks alone, and there are none
    // What was active goes back to queued and keeps its progress of 1. The untouched c is as it
    // was.
    EXPECT_EQ(list(), "a completed 100 Download abgeschlossen\n"
                      "b queued 1 Nach Launcher-Neustart fortgesetzt\n"
                      "c queued 0 \n");
    EXPECT_EQ(queue->snapshot().pendingCount, 2u);
    forget_events();
    queue->start();
    wait_for(R"("activeCount":0,"pendingCount":0)");
    EXPECT_EQ(stored(), list());
}

TEST_F(DownloadQueueTest, SavesItsListAsSoonAsTheDiskTakesIt) {
    open();
    queue->add(task("a"));
    std::filesystem::remove(file);
    std::filesystem::create_directory(file); // nothing can be written in its place
    // The task completes although its state can't be stored.
    queue->wait_for_all({});
    std::filesystem::remove(file);
    // Nothing changes the list any more, so the queue must try again by itself.
    EXPECT_TRUE(eventually([&] { return std::filesystem::exists(file); }));
    EXPECT_EQ(stored(), "a completed 100 Download abgeschlossen\n");

    std::filesystem::remove(file);
    std::filesystem::create_directory(file);
    queue->clear_download_history();
    // Stopping comes before the directory is removed, so no background attempt can write the list.
    // What is stored below can then come only from the end of the queue.
    tasks->stop();
    std::filesystem::remove(file);
    queue.reset(); // as a launcher that quits
    EXPECT_EQ(stored(), "");
}

TEST_F(DownloadQueueTest, RunsScheduledTasksInTheirTime) {
    std::string ran;
    job = [&](const DownloadTask& running, auto&, auto) {
        ran += running.id;
        return JobOutcome();
    };
    open();
    // Due in 2, 1 and 500 hours. The clock moves 2 hours in all, so a and b get their turn and c
    // does not.
    for (const auto& [id, hours] : {std::pair("a", 2), std::pair("b", 1), std::pair("c", 500)}) {
        DownloadTask later = task(id);
        later.status = DownloadTaskStatus::scheduled;
        later.scheduledAt = clock.unix_seconds() + hours * 3600;
        queue->add(later);
    }
    auto wait_until_completed = [&](const std::string& id) {
        while (list().find(id + " completed") == std::string::npos)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };
    queue->start();
    queue->add(task("d"));
    wait_until_completed("d");
    clock.advance(1h);
    // Adding e comes after the clock has moved, when b is due as well. Since b stands earlier in
    // the list, it runs first.
    queue->add(task("e"));
    wait_until_completed("e");
    clock.advance(1h);
    // The same with a, which is due now and precedes the retried d. Together this gives "dbead".
    queue->retry_download("d");
    wait_until_completed("d");
    EXPECT_EQ(ran, "dbead");
}

TEST_F(DownloadQueueTest, ShowsProgressOfTheRunningTaskAlone) {
    // Holds the job until the test has sent its events. The future can be taken only once, so this
    // job must run just once.
    std::promise<void> enough;
    job = [&](auto&, const DownloadQueue::Tell& tell, auto) {
        enough.get_future().wait();
        tell.progress({100, "Java 21 ist installiert"});
        return JobOutcome();
    };
    open();
    queue->add(task("a"));
    queue->start();
    wait_for("Download wird vorbereitet");
    clock.advance(-1h); // too early to store mere progress
    // Java progress counts for the running task if it carries its id. The first event has none and
    // the second names b, so neither 30 nor 40 may appear; 50 belongs to a.
    events.send(java_download_event, 30u);
    events.send(java_download_event, 40u, "b");
    events.send(java_download_event, 50u, "a");
    wait_for("Java 21 wird heruntergeladen (50%)");
    EXPECT_EQ(heard.find(R"("progress":30)"), std::string::npos);
    EXPECT_EQ(heard.find(R"("progress":40)"), std::string::npos);
    EXPECT_EQ(stored(), "a active 1 Download wird vorbereitet\n");
    // The clock was an hour back and is now an hour ahead of the last save, so the 60 percent is
    // stored as well as shown.
    clock.advance(2h);
    events.send(java_download_event, 60u, "a");
    wait_for(R"("progress":60)");
    EXPECT_EQ(stored(), "a active 60 Java 21 wird heruntergeladen (60%)\n");

    enough.set_value();
    queue->wait_for_all({});
    EXPECT_NE(heard.find("Java 21 ist installiert"), std::string::npos);
    EXPECT_EQ(list(), "a completed 100 Download abgeschlossen\n");
}

TEST_F(DownloadQueueTest, TellsWhatAModpackLacks) {
    job = [&](const DownloadTask& running, auto&, auto) -> JobOutcome {
        modpacks::InstalledModpack modpack{"p1", "Insel", {}, {}};
        // Missing files don't make the task fail: b is completed, its detail counts the two, and
        // an event names them for the page.
        if (running.id == "b") modpack.failedFiles = {"x.jar", "y.jar"};
        return modpack;
    };
    open();
    queue->add(task("a"));
    queue->add(task("b"));
    queue->wait_for_all({});
    EXPECT_EQ(list(), "a completed 100 Modpack vollständig importiert\n"
                      "b completed 100 Modpack importiert · 0 manuelle Nachträge · 2 weitere Fehler\n");
    EXPECT_EQ(queue->snapshot().tasks[0].targetProfileName, "Insel");
    const std::string issues =
        R"(torvane-modpack-install-issues {"profileId":"p1","failedFiles":["x.jar","y.jar"]})";
    EXPECT_NE(heard.find(issues), std::string::npos) << heard;
}

TEST_F(DownloadQueueTest, UnderstandsWhatItCanOfAStrangeFile) {
    const std::string whole =
        R"("id":"a","label":"A","status":"queued","progress":0,"detail":"","createdAt":1)";
    // A kind of request and a field that this launcher doesn't know. Both must survive opening and
    // closing, so the file is compared to the byte.
    const std::string from_later = R"([{"request":{"kind":"hologram","size":3},)" + whole + R"(,"mood":1}])";
    write_file_atomic(file, from_later);
    open();
    EXPECT_EQ(json::write_compact_json(queue->snapshot().tasks[0].request),
              R"({"kind":"hologram","size":3})");
    close();
    EXPECT_EQ(read_file(file), from_later);

    // The damaged entry fails, the others run.
    write_file_atomic(file, R"([{"label":"B","status":"paused","request":{"kind":"java","majorVersion":8}}, 5,
                                {"request":{"kind":"java","majorVersion":21},)" +
                                whole + "}]");
    open();
    queue->start();
    // Failed tasks count neither as active nor as pending, so both numbers can reach zero.
    wait_for(R"("activeCount":0,"pendingCount":0)");
    const std::vector<DownloadTask> tasks_shown = queue->snapshot().tasks;
    ASSERT_EQ(tasks_shown.size(), 3u);
    EXPECT_EQ(tasks_shown[0].label, "B");
    EXPECT_EQ(tasks_shown[0].error, unreadable_download);
    EXPECT_EQ(tasks_shown[1].label, "Unbekannter Download");
    EXPECT_EQ(tasks_shown[2].status, DownloadTaskStatus::completed);
    close();

    // None of these texts is a list as a whole. The queue must open with no tasks all the same,
    // and put the old file aside under another name.
    for (const char* text : {"", "{}", "[", "[]x", "\xff"}) {
        write_file_atomic(file, text);
        open();
        EXPECT_EQ(list(), "") << text;
        close();
    }
    const auto aside = std::count_if(
        std::filesystem::directory_iterator(folder), {}, [](const std::filesystem::directory_entry& entry) {
            return entry.path().filename().string().starts_with("downloads.damaged-");
        });
    // Five from the loop and one from the list with damaged entries. The list with the unknown
    // kind was left in its place and adds none.
    EXPECT_EQ(aside, 6);
}
