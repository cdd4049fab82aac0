#include "core/process.h"

#include "core/error.h"
#include "core/files/files.h"
#include "core/text/text.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <condition_variable>
#include <csignal>
#include <deque>
#include <future>
#include <iostream>
#include <limits>
#include <mutex>
#include <thread>

using namespace std::chrono_literals;

namespace {

/// Most functions here return their error's number.
void require(int error) {
    if (error != 0) throw SystemError(error);
}

/// To Linux, a program's parent is the thread that has started it, and a sandbox may end with its parent. So
/// the threads that start programs never end. There are as many as were ever needed at once: a disk that
/// doesn't answer may keep one.
class StartingThreads {
public:
    /// Runs it on one of them, and gives what it gives.
    int run(std::function<int()> start) {
        std::packaged_task<int()> task(std::move(start));
        std::future<int> result = task.get_future();
        {
            std::lock_guard lock(mutex_);
            if (waiting_.size() >= idle_) add_thread();
            waiting_.push_back(std::move(task));
        }
        changed_.notify_one();
        return result.get();
    }

private:
    void add_thread() {
        try {
            std::thread([this] { work(); }).detach();
        } catch (const std::system_error& error) {
            throw SystemError(error.code().value());
        }
    }
    [[noreturn]] void work() {
        std::unique_lock lock(mutex_);
        for (;;) {
            ++idle_;
            changed_.wait(lock, [this] { return !waiting_.empty(); });
            --idle_;
            std::packaged_task<int()> task = std::move(waiting_.front());
            waiting_.pop_front();
            lock.unlock();
            task();
            lock.lock();
        }
    }

    std::mutex mutex_; // guards what follows
    std::condition_variable changed_;
    std::deque<std::packaged_task<int()>> waiting_;
    std::size_t idle_ = 0;
};

StartingThreads& starting_threads() {
    static StartingThreads& threads = *new StartingThreads; // they use it to the very end
    return threads;
}

/// What is to happen in the new process before the program starts.
class Preparation {
public:
    Preparation() {
        posix_spawn_file_actions_init(&actions_);
        posix_spawnattr_init(&attributes_);
    }
    Preparation(const Preparation&) = delete;
    ~Preparation() {
        posix_spawn_file_actions_destroy(&actions_);
        posix_spawnattr_destroy(&attributes_);
    }

    /// Puts a file that we have open, or none, in the place of a standard stream.
    void give(int number, int file) {
        require(file < 0 ? posix_spawn_file_actions_addclose(&actions_, number)
                         : posix_spawn_file_actions_adddup2(&actions_, file, number));
    }

    /// Sets up a standard stream; gives our end when it is a pipe.
    Descriptor connect(int number, Process::Stream stream) {
        const bool is_input = number == STDIN_FILENO;
        if (stream == Process::Stream::standard_error || stream == Process::Stream::output) {
            // The output comes before the errors, so that it is in its place by now.
            give(number, stream == Process::Stream::output ? STDOUT_FILENO : STDERR_FILENO);
            return {};
        }
        if (stream != Process::Stream::pipe) {
            require(posix_spawn_file_actions_addopen(&actions_, number, "/dev/null",
                                                     is_input ? O_RDONLY : O_WRONLY, 0));
            return {};
        }
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0) throw SystemError(errno);
        Descriptor ours(ends[is_input ? 1 : 0]), theirs(ends[is_input ? 0 : 1]);
        give(number, theirs.number());
        theirs_.push_back(std::move(theirs));
        return ours;
    }

    pid_t start(const std::string& program, const std::filesystem::path& folder, char* const* arguments,
                char* const* variables) {
        // Libraries open files of their own, and not all of them keep these from other programs.
        require(posix_spawn_file_actions_addclosefrom_np(&actions_, STDERR_FILENO + 1));
        if (!folder.empty()) require(posix_spawn_file_actions_addchdir_np(&actions_, folder.c_str()));
        sigset_t none, broken_pipe;
        sigemptyset(&none);
        sigemptyset(&broken_pipe);
        sigaddset(&broken_pipe, SIGPIPE);
        require(posix_spawnattr_setsigmask(&attributes_, &none));
        require(posix_spawnattr_setsigdefault(&attributes_, &broken_pipe));
        require(posix_spawnattr_setpgroup(&attributes_, 0));
        require(posix_spawnattr_setflags(&attributes_, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF |
                                                           POSIX_SPAWN_SETPGROUP));
        pid_t pid = 0;
        require(starting_threads().run([&] {
            return posix_spawn(&pid, program.c_str(), &actions_, &attributes_, arguments, variables);
        }));
        return pid;
    }

private:
    posix_spawn_file_actions_t actions_;
    posix_spawnattr_t attributes_;
    std::vector<Descriptor> theirs_; // closed here once the program has them
};

/// Starts the program that reads on where we stop; src/output_reader tells how. We read as long as the result
/// is open.
Descriptor start_output_reader(const Descriptor& output, const Descriptor& errors) {
    Preparation preparation;
    Descriptor reading = preparation.connect(STDIN_FILENO, Process::Stream::pipe);
    preparation.give(STDOUT_FILENO, output.number());
    preparation.give(STDERR_FILENO, errors.number());
    // It lies beside our own program.
    std::string program =
        std::filesystem::read_symlink("/proc/self/exe").replace_filename("torvane-output-reader");
    char* const arguments[] = {program.data(), nullptr};
    char* const no_variables[] = {nullptr};
    // It goes on as another process, of which we needn't know.
    const pid_t first = preparation.start(program, "/", arguments, no_variables);
    while (waitpid(first, nullptr, 0) < 0 && errno == EINTR) {
    }
    return reading;
}

/// Where the program lies by the PATH that it will have.
std::string find_program(const Process::Options& options) {
    const std::string& name = options.arguments.at(0);
    if (name.find('/') != std::string::npos) return name;
    const auto variable = options.variables.find("PATH");
    const std::string path =
        variable == options.variables.end() ? "/usr/local/bin:/usr/bin:/bin" : variable->second;
    for (const std::string_view folder : split(path, ':')) {
        const std::filesystem::path program = std::filesystem::path(folder) / name;
        std::error_code ignored;
        if (!folder.empty() && std::filesystem::is_regular_file(program, ignored) &&
            access(program.c_str(), X_OK) == 0) {
            return program;
        }
    }
    throw SystemError(ENOENT);
}

/// Names the program before the system's words, which don't tell what is missing.
class NotStarted : public SystemError {
public:
    NotStarted(const std::string& program, const SystemError& cause)
        : SystemError(cause), text_(to_valid_utf8(program) + ": " + cause.what()) {}
    const char* what() const noexcept override { return text_.c_str(); }

private:
    std::string text_;
};

/// The form that the system takes lists of texts in.
std::vector<char*> pointers_to(std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (std::string& text : texts) {
        // The program would get a shorter text than it is meant to.
        if (text.find('\0') != std::string::npos) throw SystemError(EINVAL);
        pointers.push_back(text.data());
    }
    pointers.push_back(nullptr);
    return pointers;
}

/// Programs that outlived their Process. When they end, the system lists them until they are asked for.
class LeftRunning {
public:
    void add(pid_t pid) {
        std::lock_guard lock(mutex_);
        pids_.push_back(pid);
    }
    void forget_ended() {
        std::lock_guard lock(mutex_);
        std::erase_if(pids_, [](pid_t pid) { return waitpid(pid, nullptr, WNOHANG) != 0; });
    }

private:
    std::mutex mutex_; // guards pids_
    std::vector<pid_t> pids_;
} left_running;

std::size_t read_pipe(const Descriptor& pipe, char* into, std::size_t size, std::stop_token stop) {
    if (pipe.number() < 0) return 0;
    wait_readable(pipe.number(), std::move(stop));
    return read_some(pipe.number(), into, size);
}

} // namespace

/// A dead program keeps its number until its status is taken for good, which only the destructor does. So a
/// signal never reaches a stranger, and any number of threads may look at the status.
struct Process::State {
    pid_t pid = 0;
    bool is_child = true; // else it was found again
    Descriptor ended;     // readable when the program has ended
    Descriptor input, output, errors;
    Descriptor reading; // of start_output_reader

    ~State() {
        if (pid != 0 && is_child && waitpid(pid, nullptr, WNOHANG) == 0) left_running.add(pid);
    }

    void signal_group(int signal) const {
        if (!wait_readable(ended.number(), {}, 0ms)) ::kill(-pid, signal);
    }
};

Process::Process(const Options& options) : state_(std::make_unique<State>()) {
    left_running.forget_ended();

    std::vector<std::string> arguments = options.arguments, variables;
    for (const auto& [name, value] : options.variables) variables.push_back(name + "=" + value);
    Preparation preparation;
    state_->input = preparation.connect(STDIN_FILENO, options.input);
    state_->output = preparation.connect(STDOUT_FILENO, options.output);
    state_->errors = preparation.connect(STDERR_FILENO, options.errors);
    try {
        pid_ = state_->pid = preparation.start(find_program(options), options.folder,
                                               pointers_to(arguments).data(), pointers_to(variables).data());
    } catch (const SystemError& error) {
        throw NotStarted(options.arguments[0], error);
    }
    state_->ended = Descriptor(static_cast<int>(syscall(SYS_pidfd_open, pid_, 0)));
    if (state_->ended.number() < 0) {
        const int error = errno;
        ::kill(-pid_, SIGKILL);
        throw SystemError(error);
    }
    if (!options.is_read_on) return;
    try {
        state_->reading = start_output_reader(state_->output, state_->errors);
    } catch (const std::exception& error) { // the program runs, and is worth more
        std::cerr << "torvane-output-reader: " + std::string(error.what()) + "\n";
    }
}

std::string Process::identity() const {
    const std::optional<ProcessStatus> status = ProcessStatus::of(std::to_string(pid_));
    if (!status) return {};
    // Times count from the start of the machine, which has an id of its own.
    std::string start_of_machine;
    pass_over_errors([&] { start_of_machine = read_file("/proc/sys/kernel/random/boot_id"); });
    return std::to_string(pid_) + " " + status->started + " " + std::string(trim(start_of_machine));
}

std::optional<Process> Process::find(const std::string& identity) {
    const std::optional<std::uint64_t> pid = parse_number(identity.substr(0, identity.find(' ')));
    if (!pid || *pid == 0 || *pid > std::numeric_limits<pid_t>::max()) return std::nullopt;
    Process found;
    found.state_ = std::make_unique<State>();
    found.pid_ = found.state_->pid = static_cast<pid_t>(*pid);
    found.state_->is_child = false;
    found.state_->ended = Descriptor(static_cast<int>(syscall(SYS_pidfd_open, found.pid_, 0)));
    // The handle stays with one process: the one whose identity is read now, or it has ended.
    if (found.state_->ended.number() < 0 || found.identity() != identity || found.wait({}, 0ms))
        return std::nullopt;
    return found;
}

Process::Process(Process&&) noexcept = default;
Process::~Process() = default;

std::size_t Process::read_output(char* into, std::size_t size, std::stop_token stop) {
    return read_pipe(state_->output, into, size, std::move(stop));
}

std::size_t Process::read_errors(char* into, std::size_t size, std::stop_token stop) {
    return read_pipe(state_->errors, into, size, std::move(stop));
}

void Process::stop_reading() { state_->reading.close(); }

bool Process::write_input(std::string_view text) {
    try {
        write_all(state_->input.number(), text);
        return true;
    } catch (const SystemError& error) {
        if (error.number() == EPIPE) return false;
        throw;
    }
}

void Process::close_input() { state_->input.close(); }

std::optional<Process::Exit> Process::wait(std::stop_token stop,
                                           std::optional<std::chrono::milliseconds> limit) {
    if (!wait_readable(state_->ended.number(), std::move(stop), limit)) return std::nullopt;
    if (!state_->is_child) return Exit{};
    siginfo_t status{};
    if (waitid(P_PID, static_cast<id_t>(pid_), &status, WEXITED | WNOWAIT) != 0) throw SystemError(errno);
    if (status.si_code == CLD_EXITED) return Exit{status.si_status, 0};
    return Exit{128 + status.si_status, status.si_status};
}

std::optional<Process::Exit> Process::wait_and_read(const Taker& output, const Taker& errors,
                                                    std::stop_token stop,
                                                    std::optional<std::chrono::milliseconds> limit) {
    pollfd watched[] = {{state_->ended.number(), POLLIN, 0},
                        {state_->output.number(), POLLIN, 0},
                        {state_->errors.number(), POLLIN, 0}};
    const std::span outputs = std::span(watched).subspan(1);
    const auto take = [](pollfd& pipe, const Taker& taker) {
        if (pipe.revents == 0) return;
        char piece[65536]; // all that a pipe holds
        const std::size_t count = read_some(pipe.fd, piece, sizeof piece);
        if (count == 0)
            pipe.fd = -1; // at its end, and no longer watched
        else
            taker({piece, count});
    };
    const auto take_both = [&] {
        take(outputs[0], output);
        take(outputs[1], errors);
    };

    using std::chrono::steady_clock;
    const steady_clock::time_point start = steady_clock::now();
    while (watched[0].revents == 0) {
        const auto passed = std::chrono::floor<std::chrono::milliseconds>(steady_clock::now() - start);
        if (!wait_readable(watched, stop, limit ? std::optional(*limit - passed) : std::nullopt))
            return std::nullopt;
        take_both();
    }
    // What it wrote last.
    if (wait_readable(outputs, {}, 0ms)) take_both();
    return wait();
}

void Process::terminate() { state_->signal_group(SIGTERM); }
void Process::kill() { state_->signal_group(SIGKILL); }
void Process::pause() { state_->signal_group(SIGSTOP); }
void Process::resume() { state_->signal_group(SIGCONT); }

std::optional<ProcessStatus> ProcessStatus::of(const std::string& pid) {
    std::string text;
    try {
        text = read_file("/proc/" + pid + "/stat");
    } catch (const SystemError&) {
        return std::nullopt; // it has gone
    }
    // The program's name stands in brackets and may hold anything.
    const std::size_t name = text.find('(') + 1, name_end = text.rfind(')');
    if (name_end == text.npos) return std::nullopt;
    const std::vector<std::string_view> fields =
        split_white_space(std::string_view(text).substr(name_end + 1));
    if (fields.size() < 20) return std::nullopt;
    return ProcessStatus{text.substr(name, name_end - name), fields[0].front(), std::string(fields[1]),
                         std::string(fields[2]), std::string(fields[19])};
}

FinishedProcess run_process(Process::Options options, std::chrono::milliseconds time, std::stop_token stop,
                            std::size_t limit) {
    options.input = Process::Stream::nothing;
    options.output = options.errors = Process::Stream::pipe;
    Process process(options);
    FinishedProcess finished;
    const auto append_to = [limit](std::string& text) {
        return [&text, limit](std::string_view piece) { text += piece.substr(0, limit - text.size()); };
    };
    const Process::Taker output = append_to(finished.output), errors = append_to(finished.errors);
    std::optional<Process::Exit> exit;
    try {
        exit = process.wait_and_read(output, errors, stop, time);
    } catch (const Stopped&) {
        process.kill();
        throw;
    }
    finished.timed_out = !exit;
    if (!exit) {
        process.kill();
        exit = process.wait_and_read(output, errors);
    }
    finished.exit = *exit;
    return finished;
}
