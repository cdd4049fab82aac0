/*
 * Runs real programs, mostly small shell scripts, through Process and run_process and checks what
 * they receive, how their end is told and what remains of them afterwards. A test that has to know
 * how far a program has got reads a line from it first, and only then stops, closes or abandons
 * it. What can't be learned from Process itself, such as the fate of a grandchild or the users of
 * a pipe, is looked up in /proc, so the tests need Linux. Where nothing reports an event they poll
 * with an upper bound.
 */
#include "core/environment.h"
#include "core/error.h"
#include "core/files/files.h"
#include "core/process.h"
#include "core/text/text.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <thread>

using namespace std::chrono_literals;

namespace {

// As main does.
[[maybe_unused]] const auto pipes_may_break = std::signal(SIGPIPE, SIG_IGN);

// The streams stay at their defaults, so a test that talks to the program sets them to pipe before
// the start.
Process::Options shell(std::string script) {
    return {.arguments = {"sh", "-c", std::move(script)},
            .folder = {},
            .variables = Environment::of_process().variables};
}

std::string output_of(const Process::Options& options) { return run_process(options, 10s).output; }

bool is_alive(int pid) {
    // A process that has ended but hasn't been waited for keeps its entry with the state Z, as in
    // "12 (sh) Z 1", so the file alone doesn't prove that it runs. A missing file counts as ended.
    const std::optional<std::string> status = read_file_if_present("/proc/" + std::to_string(pid) + "/stat");
    return status && status->find(") Z ") == std::string::npos;
}

/// Polls, because nothing tells when a grandchild ends.
bool ends_soon(int pid) {
    // 500 pauses of 10 ms give the process about five seconds.
    for (int i = 0; i < 500 && is_alive(pid); ++i) std::this_thread::sleep_for(10ms);
    return !is_alive(pid);
}

TEST(Process, GetsItsFolderArgumentsAndEnvironment) {
    TemporaryFolder folder;
    // The script names env and wc by their full paths, because its PATH leads only to /nowhere and
    // to its own folder.
    write_file_atomic(folder / "bin/greet",
                      "#!/bin/sh\necho \"$1,$2,$GREETING,$PWD,$(/usr/bin/env | /usr/bin/wc -l)\"\n");
    std::filesystem::permissions(folder / "bin/greet", std::filesystem::perms(0755));
    // No shell stands between, so "$HOME" must arrive unexpanded and "a b" as one argument. The
    // first folder of PATH doesn't exist, which makes the search go on to the second.
    Process::Options options{
        .arguments = {"greet", "a b", "$HOME"},
        .folder = folder,
        .variables = {{"GREETING", "hällo"}, {"PATH", "/nowhere:" + (folder / "bin").string()}}};
    // A count above 3 would mean that variables of the test program had leaked in.
    EXPECT_EQ(output_of(options),
              "a b,$HOME,hällo," + folder.path().string() + ",3\n"); // with the shell's PWD
}

TEST(Process, IsFoundAgainAsLongAsItRuns) {
    // With the sleep in the background the shell remains the started process, instead of being
    // replaced by its last command.
    Process started(shell("sleep 60 & wait"));
    const std::string identity = started.identity();
    std::optional<Process> found = Process::find(identity);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->pid(), started.pid());
    // A wait of 0 ms only asks; the empty result means that the program still runs.
    EXPECT_FALSE(found->wait({}, 0ms));
    EXPECT_FALSE(Process::find(identity + "x")) << "another run of the machine";
    EXPECT_FALSE(Process::find("1" + identity));
    EXPECT_FALSE(Process::find(""));

    found->terminate();
    // The object found again sees the end too, but the signal is checked on the one that started
    // the program.
    EXPECT_TRUE(found->wait());
    EXPECT_EQ(started.wait()->signal, SIGTERM);
    EXPECT_FALSE(Process::find(identity));
}

TEST(Process, ThatCannotStartSaysWhy) {
    TemporaryFolder folder;
    write_file_atomic(folder / "text", "no program");
    // The number is the expected errno. A missing folder gives ENOENT just as a missing program
    // does. The name with a zero byte is four bytes long and must be refused, since cut off at
    // that byte it would be "sh" and start.
    const std::tuple<std::string, std::filesystem::path, int> cases[] = {
        {"no-such-program", "", ENOENT}, {"/no/such/program", "", ENOENT},      {folder / "text", "", EACCES},
        {"sh", folder / "none", ENOENT}, {std::string("sh\0x", 4), "", EINVAL},
    };
    for (const auto& [program, start_folder, number] : cases) {
        try {
            Process process(
                {.arguments = {program}, .folder = start_folder, .variables = {{"PATH", "/usr/bin:/bin"}}});
            ADD_FAILURE() << program << " was started";
        } catch (const SystemError& error) {
            EXPECT_EQ(error.number(), number) << program;
        }
    }
}

TEST(Process, InheritsNothingButItsStreams) {
    // Opened without O_CLOEXEC, so an ordinary start would hand it on, and ls would count 5
    // instead of 4.
    const int open_to_all = open("/dev/null", O_RDONLY);
    sigset_t blocked, before;
    sigemptyset(&blocked);
    sigaddset(&blocked, SIGTERM);
    // A new process inherits the signal mask of the thread that starts it, so SIGTERM would show
    // up in the SigBlk line if the start didn't clear it.
    pthread_sigmask(SIG_BLOCK, &blocked, &before);
    // ls itself opens one more file to read the folder. SIGPIPE is ignored here, but not there.
    const FinishedProcess finished =
        run_process(shell("ls /proc/self/fd | wc -l; grep SigBlk /proc/self/status; kill -PIPE $$"), 10s);
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    close(open_to_all);
    EXPECT_EQ(finished.output, "4\nSigBlk:\t0000000000000000\n");
    // An ignored signal stays ignored in an executed program. Without a reset to the default the
    // shell would survive its own kill and exit normally.
    EXPECT_EQ(finished.exit.signal, SIGPIPE);
}

TEST(Process, IsWrittenToAndReadFrom) {
    // The loop runs until its input ends and then writes to the error stream, which makes the
    // effect of close_input visible.
    Process::Options options = shell("while read line; do echo \"<$line>\"; done; echo end >&2");
    options.input = options.output = options.errors = Process::Stream::pipe;
    Process process(options);
    char text[100];
    EXPECT_TRUE(process.write_input("one\n"));
    EXPECT_EQ(std::string_view(text, process.read_output(text, sizeof text)), "<one>\n");

    std::stop_source stop;
    std::jthread stopping([&] { stop.request_stop(); });
    // The one line has been read, so this read blocks until the stop request comes. The process
    // isn't harmed by it and is used further below.
    EXPECT_THROW(process.read_output(text, sizeof text, stop.get_token()), Stopped);

    process.close_input();
    EXPECT_EQ(std::string_view(text, process.read_errors(text, sizeof text)), "end\n");
    EXPECT_EQ(process.read_output(text, sizeof text), 0u);
    EXPECT_EQ(process.wait()->code, 0);
}

TEST(Process, ThatNoLongerReadsIsNoticedWhenWritingToIt) {
    Process::Options options = shell("exit 3");
    options.input = Process::Stream::pipe;
    Process process(options);
    // Waiting first makes sure that the reading end is closed. Before that the pipe might still
    // take the text and the write would succeed.
    EXPECT_EQ(process.wait()->code, 3);
    EXPECT_FALSE(process.write_input("lost"));
}

TEST(Process, IsWaitedForByManyAndEndedWithAllThatItStarted) {
    // The shell prints the pid of its background sleep, so that the test can watch a process it
    // didn't start itself.
    Process::Options options = shell("sleep 1000 & echo $!; wait");
    options.output = Process::Stream::pipe;
    Process process(options);
    char text[20];
    const std::string_view line(text, process.read_output(text, sizeof text));
    const int child = static_cast<int>(parse_number(trim(line)).value());

    // A time that runs out gives an empty result, while a stop request throws.
    EXPECT_EQ(process.wait({}, 10ms), std::nullopt);
    std::stop_source stop;
    std::jthread stopping([&] { stop.request_stop(); });
    EXPECT_THROW(process.wait(stop.get_token()), Stopped);

    std::atomic<int> told = 0;
    {
        // The threads are joined at the end of this block, so told is complete when it is
        // compared.
        std::vector<std::jthread> waiting;
        for (int i = 0; i < 4; ++i) {
            waiting.emplace_back([&] { told += process.wait()->signal == SIGTERM; });
        }
        EXPECT_TRUE(is_alive(child));
        process.terminate();
    }
    EXPECT_EQ(told, 4);
    // The code is 128 plus the signal, as shells have it: 128 + 15 = 143. Waiting once more gives
    // the same answer again.
    EXPECT_EQ(process.wait()->code, 128 + SIGTERM);
    EXPECT_TRUE(ends_soon(child));
    process.kill(); // nobody is left to be hit
}

TEST(Process, GoesOnWithoutItsOwnerAndLeavesNothingBehind) {
    TemporaryFolder folder;
    int pid = 0;
    {
        Process::Options options = shell("read line; exit");
        options.input = Process::Stream::pipe;
        Process process(options);
        // The pipe goes over to the new object, whose destruction at the end of the block closes
        // the input that the shell is reading.
        Process moved(std::move(process));
        pid = moved.pid();
        EXPECT_TRUE(is_alive(pid));
    } // its input ends, and so does the program
    EXPECT_TRUE(ends_soon(pid));
    run_process(shell("true"), 10s); // each start clears up after those before it
    // ends_soon is content with the state Z. That the entry is gone altogether takes somebody who
    // has waited for the process.
    EXPECT_FALSE(std::filesystem::exists("/proc/" + std::to_string(pid)));
}

TEST(Process, ThatEndsWithItsParentOutlivesTheThreadThatStartedIt) {
    // Linux sends this signal when the thread that created the process ends, not only when the
    // whole parent does. A start on the caller's own thread would therefore kill the program at
    // the join below. Each exec keeps the same process, so the setting stays with it.
    Process::Options options = shell("exec setpriv --pdeathsig KILL sh -c 'echo; exec sleep 1000'");
    options.output = Process::Stream::pipe;
    std::optional<Process> process;
    std::thread([&] {
        process.emplace(options);
        char text[1];
        process->read_output(text, 1); // it has said with whom it wants to end
    }).join();
    EXPECT_FALSE(process->wait({}, 300ms));
    process->kill();
}

/// How many processes other than ours have this pipe in the place of their output.
std::size_t users_of(const std::string& pipe) {
    std::size_t count = 0;
    for (const auto& process : std::filesystem::directory_iterator("/proc")) {
        std::error_code unknown;
        // For entries that aren't processes, have gone meanwhile or may not be read, the link
        // comes back empty and doesn't count.
        count += std::filesystem::read_symlink(process.path() / "fd/1", unknown) == pipe;
    }
    return count;
}

TEST(Process, CanGoOnPrintingWhenItsOwnerNoLongerReads) {
    // It says which pipe it has, and later more than a pipe holds.
    const std::string script = "readlink /proc/$$/fd/1; while [ ! -e go ]; do sleep 0.01; done; "
                               "head -c 300000 /dev/zero && head -c 300000 /dev/zero >&2 && touch done";
    for (const Process::Stream errors : {Process::Stream::pipe, Process::Stream::output}) {
        TemporaryFolder folder;
        Process::Options options = shell(script);
        options.folder = folder;
        options.output = Process::Stream::pipe;
        options.errors = errors;
        // Without somebody who reads on, head would fail on a pipe that has lost its reader, the
        // && would stop there and done would never be made.
        options.is_read_on = true;
        std::optional<Process> process(std::in_place, options);
        char text[100];
        const std::string pipe(trim(std::string_view(text, process->read_output(text, sizeof text))));
        EXPECT_GE(users_of(pipe), 2u) << "the program, and who reads on";
        // Whoever reads on must not be a child of this program. The name compared is 15 characters
        // long, the most that Linux keeps in comm.
        for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
            const std::string children = read_file(thread.path() / "children");
            for (const std::string_view child : split_white_space(children))
                EXPECT_NE(read_file("/proc/" + std::string(child) + "/comm"), "torvane-output-\n");
        }

        // The owner goes first and only then may the program print, so nothing of the large output
        // can have been read by the owner.
        process.reset();
        write_file_atomic(folder / "go", "");
        for (int i = 0; i < 1000 && users_of(pipe) > 0; ++i) std::this_thread::sleep_for(10ms);
        EXPECT_EQ(users_of(pipe), 0u);
        // The shell holds the pipe until it exits, so done must exist once nobody uses the pipe.
        EXPECT_TRUE(std::filesystem::exists(folder / "done"));
    }
}

TEST(Process, IsReadToItsEndOnlyByItsOwner) {
    Process::Options options = shell("head -c 300000 /dev/zero; readlink /proc/$$/fd/1 >&2");
    options.output = options.errors = Process::Stream::pipe;
    options.is_read_on = true;
    Process process(options);
    std::size_t size = 0;
    std::string pipe;
    // All 300000 bytes have to reach the owner, with none lost to the reader that stands by. The
    // error stream carries the name of the output pipe.
    const auto exit = process.wait_and_read([&](std::string_view piece) { size += piece.size(); },
                                            [&](std::string_view piece) { pipe += piece; });
    EXPECT_EQ(exit->code, 0);
    EXPECT_EQ(size, 300000u);
    for (int i = 0; i < 1000 && users_of(std::string(trim(pipe))) > 0; ++i) std::this_thread::sleep_for(10ms);
    EXPECT_EQ(users_of(std::string(trim(pipe))), 0u) << "it has ended with the program";
}

TEST(RunProcess, ReadsBothOutputsUpToTheLimit) {
    // Far more than the pipes hold, so that a program whose output isn't read would never end.
    const FinishedProcess finished =
        run_process(shell("head -c 300000 /dev/zero; head -c 300000 /dev/zero >&2; exit 7"), 10s, {}, 200000);
    EXPECT_EQ(finished.exit.code, 7);
    EXPECT_FALSE(finished.timed_out);
    // What exceeds the limit is still read and dropped, since otherwise the program wouldn't get
    // as far as its exit 7.
    EXPECT_EQ(finished.output.size(), 200000u);
    EXPECT_EQ(finished.errors.size(), 200000u);
}

TEST(RunProcess, EndsAProgramThatTakesTooLong) {
    const FinishedProcess finished = run_process(shell("echo begun; sleep 1000"), 200ms);
    EXPECT_EQ(finished.exit.signal, SIGKILL);
    EXPECT_TRUE(finished.timed_out);
    EXPECT_EQ(finished.output, "begun\n");

    std::stop_source stop;
    std::jthread stopping([&] { stop.request_stop(); });
    // A stop request throws, unlike a time that is over, which returns what was printed so far.
    EXPECT_THROW(run_process(shell("sleep 1000"), 1h, stop.get_token()), Stopped);
}

TEST(RunProcess, DoesNotWaitForWhatRunsOnInTheBackground) {
    // The sleep inherits the output and holds it open after the shell's exit, so reading up to the
    // end of the pipe would take 1000 seconds.
    const FinishedProcess finished = run_process(shell("sleep 1000 & echo $!"), 1h);
    EXPECT_EQ(finished.exit.code, 0);
    kill(static_cast<int>(parse_number(trim(finished.output)).value()), SIGKILL);
}

} // namespace
