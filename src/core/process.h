// Other programs: started with just the streams they are given,
// waited for, and ended with all that they started.
#pragma once

#include "core/files/descriptor.h"

#include <chrono>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

class Process {
public:
    enum class Stream {
        nothing,        // input: empty; output: thrown away
        pipe,           // written or read by the methods below
        standard_error, // outputs only: our own standard error
        output          // errors only: where the output goes
    };
    struct Options {
        std::vector<std::string> arguments; // the program first, looked for on PATH when it has no slash
        std::filesystem::path folder;       // empty: ours
        std::map<std::string, std::string, std::less<>> variables; // the whole environment of the program
        Stream input = Stream::nothing;
        Stream output = Stream::nothing;
        Stream errors = Stream::standard_error;
        /// Whether somebody reads the output's pipes on when we no longer do, however we end. Else what the
        /// program prints then would end it.
        bool is_read_on = false;
    };
    struct Exit {
        int code = 0;   // 128 + signal when a signal ended it
        int signal = 0; // 0 for none
    };

    /// Starts the program in a process group of its own. Throws SystemError when it can't be started. A
    /// program that wants to end with its parent ends with us, not with the calling thread.
    explicit Process(const Options& options);
    Process(Process&& other) noexcept;
    /// The program goes on when it still runs.
    ~Process();

    int pid() const { return pid_; }

    /// Tells this process from every other, also from a later one with its number and after a restart of the
    /// machine.
    std::string identity() const;
    /// Finds a process again that an earlier run of this program has started; nothing when it has ended. It
    /// can be waited for and ended, but how it ends isn't known: `wait` gives 0 then. It has no streams.
    static std::optional<Process> find(const std::string& identity);

    /// Reads what has come on a pipe, at least one byte; 0 at its end. Throws Stopped.
    std::size_t read_output(char* into, std::size_t size, std::stop_token stop = {});
    std::size_t read_errors(char* into, std::size_t size, std::stop_token stop = {});
    /// With `is_read_on`, what comes from now on is thrown away. The end of this object does the same.
    void stop_reading();
    /// Writes to the input; false when the program no longer reads. SIGPIPE must be ignored, as main does.
    bool write_input(std::string_view text);
    void close_input();

    /// Waits for the end. Nothing when the time was over first; throws Stopped.
    /// Any number of threads may wait.
    std::optional<Exit> wait(std::stop_token stop = {}, std::optional<std::chrono::milliseconds> limit = {});

    /// The same, and what comes on the pipes meanwhile is handed on. Their own end isn't awaited: programs
    /// that were left in the background have them, too.
    using Taker = std::function<void(std::string_view piece)>;
    std::optional<Exit> wait_and_read(const Taker& output, const Taker& errors, std::stop_token stop = {},
                                      std::optional<std::chrono::milliseconds> limit = {});

    /// Asks the whole group to end (SIGTERM), or ends it (SIGKILL). Does nothing when the program has ended,
    /// whose number stays its own as long as this object lives.
    void terminate();
    void kill();
    /// Pauses the whole group, or lets it go on. Signals that it gets meanwhile take effect then.
    void pause();
    void resume();

private:
    Process() = default;
    struct State;
    int pid_ = 0;
    std::unique_ptr<State> state_;
};

/// What the system tells of any process.
struct ProcessStatus {
    std::string name; // of its program, or as it calls itself
    char state = 0;   // 'Z' when it has ended and its status wasn't taken yet
    std::string parent, group, started;

    /// Nothing when it has gone.
    static std::optional<ProcessStatus> of(const std::string& pid);
};

/// What a short program prints on its output, and how it ended; the output stops at `limit` bytes.
struct FinishedProcess {
    Process::Exit exit;
    std::string output;
    std::string errors;
    bool timed_out = false;
};
/// Runs a program to its end with both outputs read. When the time is over it is killed.
FinishedProcess run_process(Process::Options options, std::chrono::milliseconds time,
                            std::stop_token stop = {}, std::size_t limit = 1 << 20);
