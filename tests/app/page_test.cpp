/*
 * Checks how calls written as JSON lines are answered, both inside the test process and by the
 * built launcher. The Page tests join two pipes to serve_page: calls go into in[1], answers are
 * read from out[0], and closing in[1] is what ends the input. Two of them fill a LineQueue
 * directly instead, to see what it does with a slow or vanished reader. The Program tests start
 * the launcher as a child process in a temporary folder, talk to it through its streams and then
 * look at the files, exit codes and error texts it leaves.
 */
#include "app/launcher.h"
#include "app/page.h"
#include "app/program.h"
#include "core/files/files.h"
#include "settings/launcher_settings.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

#include <chrono>
#include <csignal>
#include <future>
#include <set>
#include <unistd.h>

using namespace std::chrono_literals;

constexpr auto no_work = [] {};

// One call is held back while thirty quick ones and two counting ones go through. That makes 33
// answers: 30 quick, the first count and, after the input is closed and the slow call let go, the
// second count and the slow one. Ids may be a number, text, null or an array and must come back
// unchanged.
TEST(Page, AnswersEachCallOnceThoughOneIsSlow) {
    int in[2], out[2];
    // pipe() gives 0 or -1, so the sum is 0 only when both pipes were made.
    ASSERT_EQ(pipe(in) + pipe(out), 0);
    Commands commands;
    Events events;
    Tasks tasks;
    std::promise<void> release;
    std::shared_future<void> released = release.get_future().share();
    commands.add("slow", {}, [&] { released.wait(); });
    commands.add("quick", {"n"}, [&](int n) { return n; });
    int counter = 0;
    // The counter has no lock and the answers 1 and 2 are expected in the order of the calls, so
    // immediate commands must run one after another.
    commands.add_immediate("count", {}, [&] { return ++counter; });

    std::string calls = "{\"id\":\"s\",\"command\":\"slow\"}\n";
    for (int i = 0; i < 30; ++i)
        calls += R"({"id":)" + std::to_string(i) +
                 R"(,"command":"quick","args":{"n":7}})"
                 "\n";
    calls += R"({"id":null,"command":"count"})"
             "\n"
             R"({"id":[1],"command":"count"})";
    // Nobody reads yet, so the whole text has to fit into the pipe or this write would block for
    // good. It is less than 2 KB, and a Linux pipe normally holds 64 KiB.
    ASSERT_EQ(write(in[1], calls.data(), calls.size()), static_cast<ssize_t>(calls.size()));
    std::thread page([&] { serve_page(commands, events, tasks, no_work, in[0], out[1]); });

    std::string answers;
    // Gathers output until answers holds that many line feeds in total. The count covers earlier
    // reads too, since one read may bring half a line or several. It gives up early when the pipe
    // ends or fails, and the checks below then report what is absent.
    auto read_until = [&](std::size_t lines) {
        char piece[4096];
        while (static_cast<std::size_t>(std::count(answers.begin(), answers.end(), '\n')) < lines) {
            ssize_t count = read(out[0], piece, sizeof piece);
            if (count <= 0) break;
            answers.append(piece, static_cast<std::size_t>(count));
        }
    };
    // 31 is as far as it can get now: 30 quick answers and the count with id null. The count with
    // id [1] has no line feed yet, and the slow call is still waiting. Asking for 32 would hang.
    read_until(31);
    EXPECT_EQ(answers.find("\"s\""), std::string::npos);
    // The end of the input completes the last line, and the promise lets the slow call return.
    // Without both, the wait for 33 lines would not end.
    close(in[1]);
    release.set_value();
    read_until(33);
    page.join();
    for (int i = 0; i < 30; ++i) {
        const std::string answer = "{\"id\":" + std::to_string(i) + ",\"ok\":7}\n";
        std::size_t first = answers.find(answer);
        EXPECT_NE(first, std::string::npos) << answer;
        // Searching again from just behind the first hit shows that no call was answered twice.
        EXPECT_EQ(answers.find(answer, first + 1), std::string::npos) << answer;
    }
    EXPECT_NE(answers.find("{\"id\":null,\"ok\":1}\n"), std::string::npos);
    EXPECT_NE(answers.find("{\"id\":[1],\"ok\":2}\n"), std::string::npos)
        << "the last line needs no line feed";
    // A command whose function returns nothing is answered with null.
    EXPECT_NE(answers.find("{\"id\":\"s\",\"ok\":null}\n"), std::string::npos);
    for (int end : {in[0], out[0], out[1]}) close(end);
}

// The call to count stands between two calls to see, so the first must see 0 and the second 1,
// however late their functions run. The value is therefore taken by when_called as the call
// arrives, and not by the function itself.
TEST(Page, ATaskIsAboutWhatWasThereWhenItsCallCame) {
    int in[2], out[2];
    ASSERT_EQ(pipe(in) + pipe(out), 0);
    Commands commands;
    Events events;
    Tasks tasks;
    int counter = 0;
    commands.add_immediate("count", {}, [&] { ++counter; });
    commands.add("see", {"seen"}, [&](int seen) { return seen; }).when_called = [&](json::Object& arguments) {
        // Puts the value among the arguments of the call. Call 1 sent none and gets 0; call 3 sent
        // 7, which is overwritten with 1, so a caller can't choose it.
        arguments["seen"] = counter;
    };
    // The line breaks inside the raw string are the ones that separate the calls.
    const std::string_view calls = R"({"id":1,"command":"see"}
{"id":2,"command":"count"}
{"id":3,"command":"see","args":{"seen":7}})";
    ASSERT_EQ(write(in[1], calls.data(), calls.size()), static_cast<ssize_t>(calls.size()));
    // serve_page runs on this same thread, so the input has to be closed first, or it would wait
    // for more calls and not return.
    close(in[1]);
    serve_page(commands, events, tasks, no_work, in[0], out[1]);
    char answers[4096];
    // A single read must find every answer, so the test relies on them being written by the time
    // serve_page returns. Reading on to the end would hang, because out[1] is still open here.
    const std::string_view text(answers, static_cast<std::size_t>(read(out[0], answers, sizeof answers)));
    EXPECT_NE(text.find(R"({"id":1,"ok":0})"), std::string::npos) << text;
    EXPECT_NE(text.find(R"({"id":3,"ok":1})"), std::string::npos) << text;
    for (int end : {in[0], out[0], out[1]}) close(end);
}

// The function changes the value while it is being asked for, so its result is out of date as soon
// as it returns. Run 1 sees 0 and announces 1, run 2 sees 1 and announces 2, run 3 sees 2 and
// announces no change. An answer of 2 thus means that the function ran three times and the two
// stale results were thrown away.
TEST(Page, NoAnswerIsOlderThanTheEventBeforeIt) {
    int in[2], out[2];
    ASSERT_EQ(pipe(in) + pipe(out), 0);
    Commands commands;
    Events events;
    Tasks tasks;
    int value = 0;
    const auto change_meanwhile = [&] {
        // Read before the event is sent, so that the result is older than the event.
        const int seen = value;
        if (seen < 2) events.send(EventOf<int>{"changed"}, ++value);
        // Sent in each run. It is not the event named in same_as_event and must not cause another
        // run, or there would be no end to them.
        events.send(EventOf<int>{"other"}, 7);
        return seen;
    };
    commands.add("get", {}, change_meanwhile).same_as_event = "changed";
    const std::string_view call = R"({"id":1,"command":"get"})";
    ASSERT_EQ(write(in[1], call.data(), call.size()), static_cast<ssize_t>(call.size()));
    close(in[1]);
    serve_page(commands, events, tasks, no_work, in[0], out[1]);
    char answers[4096];
    const std::string_view text(answers, static_cast<std::size_t>(read(out[0], answers, sizeof answers)));
    EXPECT_TRUE(text.ends_with(R"({"id":1,"ok":2})"
                               "\n"))
        << text;
    // The first and the last "ok" are at the same place, so the stale results were not sent as
    // answers as well.
    EXPECT_EQ(text.find("\"ok\""), text.rfind("\"ok\"")) << "one answer: " << text;
    for (int end : {in[0], out[0], out[1]}) close(end);
}

TEST(Page, DropsOnlyOldLogLinesForAReaderThatFallsBehind) {
    int out[2];
    ASSERT_EQ(pipe(out), 0);
    std::string text;
    {
        LineQueue lines(out[1]);
        const std::string long_text(1 << 20, 'x');
        lines.add("first\n");
        // About 40 MiB are added before anyone reads. The pipe takes only a small part of that, so
        // add must not wait for the reader, who starts later.
        for (int i = 0; i < 40; ++i) lines.add(std::to_string(i) + long_text + "\n", true);
        lines.add("last\n");
        std::thread reader([&] {
            char piece[65536];
            // It stops at the last line instead of the end of the pipe, because out[1] stays open
            // until the test is over.
            while (text.find("last\n") == std::string::npos) {
                ssize_t count = read(out[0], piece, sizeof piece);
                if (count <= 0) break;
                text.append(piece, static_cast<std::size_t>(count));
            }
        });
        reader.join();
    }
    EXPECT_TRUE(text.starts_with("first\n"));
    EXPECT_TRUE(text.ends_with("last\n"));
    EXPECT_NE(text.find("\n39x"), std::string::npos);
    EXPECT_EQ(text.find("\n5x"), std::string::npos);
    close(out[0]);
    close(out[1]);
}

// Each bad line must get exactly one error, and the program must still answer the next line. The
// id is given back wherever it can be made out, otherwise it is null.
TEST(Program, GoesOnAfterBadInput) {
    TemporaryFolder folder;
    Program program(folder);
    program.send("no json\n");
    // The n could begin null, so reading fails only at the o in column 2.
    EXPECT_EQ(program.line(), R"({"id":null,"error":"expected ident at line 1 column 2"})");
    program.send("{\"id\":1,\"command\":\"unknown\"}\n");
    EXPECT_EQ(program.line(), R"({"id":1,"error":"Command unknown not found"})");
    program.send("{\"id\":\"a\",\"command\":\"get_auto_update_enabled\",\"args\":[]}\n");
    EXPECT_TRUE(program.line().starts_with(R"({"id":"a","error":"invalid type: sequence, expected a map)"));
    // Arguments of null count as none, while the empty array above is refused.
    program.send("{\"id\":3,\"command\":\"get_auto_update_enabled\",\"args\":null}\n");
    EXPECT_EQ(program.line(), R"({"id":3,"ok":true})");
    // Halves of surrogate pairs, alone or followed by something that isn't the other half, a UTF-8
    // character cut off after two of its four bytes, and a number too large for a double.
    for (const char* cut :
         {R"("\ud83d")", R"("\ude00")", R"("\ud83dx\n")", R"("\ud83d\u0041")", "\"\xF0\x9F\"", "1e999"}) {
        const std::string args = R"("command":"get_auto_update_enabled","args":{"text":)" + std::string(cut);
        program.send(R"({"id":4,)" + args + "}}\n");
        EXPECT_TRUE(program.line().starts_with(R"({"id":4,"error":")")) << cut;
        // The same fault, but with the id behind it: the id must be found even though the text
        // before it can't be used.
        program.send("{" + args + R"(},"id":5})" + "\n");
        EXPECT_TRUE(program.line().starts_with(R"({"id":5,"error":")")) << cut;
    }
    program.send("{\"id\":6,\"args\":{]\n");
    EXPECT_TRUE(program.line().starts_with(R"({"id":6,"error":")"));
    const std::string piece(1 << 20, 'x');
    // 100 MiB without a line feed are a single call. It gets one error with id null, and the line
    // feed sent next lets reading begin afresh with call 2.
    for (int i = 0; i < 100; ++i) program.send(piece);
    program.send("\n{\"id\":2,\"command\":\"get_auto_update_enabled\"}\n");
    EXPECT_EQ(program.line(), R"({"id":null,"error":"Der Aufruf ist zu lang."})");
    EXPECT_EQ(program.line(), R"({"id":2,"ok":true})");
    EXPECT_EQ(program.end(), 0);
}

// With "call" as its first argument the launcher carries out one command and ends. The bare result
// goes to the output, without id or "ok" around it; an error goes to the error stream as plain
// text, with exit code 1.
TEST(Program, RunsASingleCall) {
    TemporaryFolder folder;
    Program good(folder, {"call", "get_settings"});
    EXPECT_EQ(json::read_record_text<LauncherSettings>(good.line()).gameDir,
              (folder / "data/torvane-launcher/minecraft").string());
    EXPECT_EQ(good.end(), 0);

    Program bad(folder, {"call", "save_appearance_patch", R"({"patch":{"x":1}})"});
    EXPECT_EQ(bad.line(), "");
    EXPECT_EQ(bad.errors(), "Ungültige Darstellungseinstellung\n");
    EXPECT_EQ(bad.end(), 1);
}

// The shell starts the launcher with its three standard streams closed. Newly opened files get the
// lowest free numbers, so 0 to 2 could go to files, and the answer meant for the output would land
// in one of them. The lock file must therefore hold its own word and nothing more.
TEST(Program, WritesIntoNoFileWhenItHasNoOutput) {
    TemporaryFolder folder;
    // The shell passes the launcher's path as $0, and exec replaces the shell, so the exit code is
    // the launcher's own.
    Program program(folder, {"-c", R"(exec "$0" call get_settings <&- >&- 2>&-)", launcher_program()},
                    Process::Stream::pipe, "/bin/sh");
    EXPECT_EQ(program.end(), 0);
    EXPECT_EQ(read_file(folder / "data/torvane-launcher/launcher.lock"), "quitting");
}

TEST(Program, SharesItsDataDirectoryWithNoOther) {
    TemporaryFolder folder;
    Program first(folder);
    first.send("{\"id\":1,\"command\":\"get_auto_update_enabled\"}\n");
    // The answer shows that the first one is up and has the directory before the second is
    // started.
    EXPECT_EQ(first.line(), R"({"id":1,"ok":true})");
    Program second(folder);
    EXPECT_TRUE(second.errors().starts_with("Der Launcher läuft bereits"));
    EXPECT_EQ(second.end(), 1);
    EXPECT_EQ(first.end(), 0);
    EXPECT_EQ(Program(folder).end(), 0);
}

// The test holds the lock itself, in the place of a launcher that is ending. The next one must say
// that it waits, and go on once the lock is released.
TEST(Program, WaitsForOneThatQuits) {
    TemporaryFolder folder;
    std::optional<DataDirectoryLock> last(folder / "data/torvane-launcher");
    last->note_quitting();
    Program next(folder);
    char said[200];
    // Read directly, because errors() reads to the end of the stream, which doesn't come while the
    // launcher waits for the lock.
    const std::size_t size = next.process().read_errors(said, sizeof said);
    EXPECT_TRUE(std::string_view(said, size).starts_with("Der vorige Launcher beendet sich noch."));
    last.reset();
    EXPECT_EQ(next.call("get_auto_update_enabled"), R"({"id":1,"ok":true})");
    EXPECT_EQ(next.end(), 0);
}

// SIGTERM can be delivered to any thread of a process that doesn't block it, so it is sent to the
// threads other than the main one by number, the highest first.
TEST(Program, EndsWhicheverOfItsThreadsHearsTheSignal) {
    TemporaryFolder folder;
    Program program(folder);
    // Waiting for an answer makes sure the program is running before its threads are listed.
    program.call("get_auto_update_enabled");
    const int pid = program.process().pid();
    std::set<int, std::greater<>> others;
    for (const auto& thread : std::filesystem::directory_iterator("/proc/" + std::to_string(pid) + "/task"))
        others.insert(std::stoi(thread.path().filename()));
    // The main thread has the same number as the process.
    others.erase(pid);
    for (const int thread : others) {
        tgkill(pid, thread, SIGTERM);
        if (program.process().wait({}, 5s)) break; // else that thread was just ending
    }
    EXPECT_EQ(program.end(), 0) << "it went on reading its input";
}

TEST(Program, LeavesWholeSettingsWhenItIsKilled) {
    TemporaryFolder folder;
    const std::filesystem::path file = folder / "data/torvane-launcher/settings.json";
    for (int round = 0; round < 8; ++round) {
        Program program(folder, {}, Process::Stream::nothing);
        std::string calls;
        for (int i = 0; i < 200; ++i) {
            // The scale runs from 80 to 139 and starts again (i = 59 gives 139, i = 60 gives 80),
            // so each call differs from the one before and has something to save.
            calls += R"({"id":1,"command":"save_appearance_patch","args":{"patch":{"launcherUiScale":)" +
                     std::to_string(80 + i % 60) + "}}}\n";
        }
        program.send(calls);
        // The first answer must be in before the kill, so that a settings file exists even in
        // round 0.
        program.line();
        // Waits 0 to 21 ms, to hit the saving at different points. The rounds share a folder, so
        // each new start also has to cope with what the last kill left.
        std::this_thread::sleep_for(std::chrono::milliseconds(round * 3));
        program.process().kill();
        program.process().wait();
        EXPECT_EQ(json::parse(read_file(file)).get<json::Object>()->size(), 40u);
    }
}

// There is nothing to compare: the test passes when add and the destructor of the queue return
// although each write fails. Without ignoring SIGPIPE the first write would end the test process.
TEST(Page, SurvivesAPageThatStopsReading) {
    std::signal(SIGPIPE, SIG_IGN); // as the program does
    int out[2];
    ASSERT_EQ(pipe(out), 0);
    close(out[0]);
    {
        LineQueue lines(out[1]);
        for (int i = 0; i < 100; ++i) lines.add("nobody reads this\n");
    }
    close(out[1]);
}

// 82 calls are sent without waiting for an answer, two for each number from 0 to 40. Calls that
// set the same thing must take effect in the order they came, so that 40 is what remains both in
// the profile and in the file.
TEST(Page, TheLastOfManyCallsThatSetOneThingWins) {
    TemporaryFolder folder;
    Program program(folder);
    json::Value profile =
        *json::parse(program.call("create_profile", {{"name", "p"}, {"version", "1"}, {"loader", "vanilla"}}))
             .find("ok");
    const std::filesystem::path file =
        folder / "data/torvane-launcher/profiles" / profile.text_at("id") / ".minecraft/a.txt";
    write_file_atomic(file, "");
    std::string calls;
    const auto add = [&](const char* command, json::Object arguments) {
        calls += json::write_compact_json(
                     json::Value(json::Object{{"id", 1}, {"command", command}, {"args", arguments}})) +
                 "\n";
    };
    for (int i = 0; i <= 40; ++i) {
        profile["name"] = "name " + std::to_string(i);
        add("update_profile", {{"profile", profile}});
        add("write_profile_file", {{"profileId", profile.text_at("id")},
                                   {"relativePath", "a.txt"},
                                   {"content", std::to_string(i)}});
    }
    program.send(calls);
    // The input is closed with calls still waiting. They have to be finished before the program
    // exits.
    EXPECT_EQ(program.end(), 0);
    EXPECT_EQ(read_file(file), "40");
    // A new program knows only what is on the disk, so this shows that the last name was saved
    // too.
    EXPECT_NE(Program(folder).call("get_profiles").find("name 40"), std::string::npos);
}
