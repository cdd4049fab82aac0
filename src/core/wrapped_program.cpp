#include "core/wrapped_program.h"

#include "core/error.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/text/text.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <set>
#include <thread>

using namespace std::chrono_literals;

namespace {

bool runs(const ProcessStatus& status) { return status.state != 'Z' && status.state != 'X'; }

/// Whoever is starting another program finishes that before a SIGSTOP pauses him.
void wait_until_paused(const std::vector<std::string>& pids) {
    const auto goes_on = [](const std::string& pid) {
        const std::optional<ProcessStatus> status = ProcessStatus::of(pid);
        return status && runs(*status) && status->state != 'T';
    };
    // One that waits for a disk isn't awaited.
    for (int i = 0; i < 500 && std::ranges::any_of(pids, goes_on); ++i) std::this_thread::sleep_for(1ms);
}

/// By their numbers.
using ProcessList = std::map<std::string, ProcessStatus, std::less<>>;

ProcessList running_processes() {
    ProcessList running;
    for (const FolderEntry& entry : list_folder("/proc")) {
        if (!parse_number(entry.name)) continue;
        std::optional<ProcessStatus> status = ProcessStatus::of(entry.name);
        if (status && runs(*status)) running.emplace(entry.name, std::move(*status));
    }
    return running;
}

/// The process and its ancestors up to `first`; empty when it doesn't descend from that.
std::vector<std::string> line_of_descent(const ProcessList& running, const std::string& pid,
                                         const std::string& first) {
    std::vector<std::string> line;
    for (auto found = running.find(pid); found != running.end() && line.size() < running.size();
         found = running.find(found->second.parent)) {
        line.push_back(found->first);
        if (found->first == first) return line;
    }
    return {};
}

/// Adds a handle of a process that was found, unless it has ended since.
void add_handle(std::vector<Descriptor>& handles, const std::string& pid, const ProcessStatus& found) {
    Descriptor handle(static_cast<int>(syscall(SYS_pidfd_open, *parse_number(pid), 0)));
    // It stays with one process from here on: the one that was found, when that still has the number.
    const std::optional<ProcessStatus> now = ProcessStatus::of(pid);
    if (handle.number() >= 0 && now && now->started == found.started) handles.push_back(std::move(handle));
}

void signal_all(const std::vector<Descriptor>& processes, int signal) {
    for (const Descriptor& process : processes)
        syscall(SYS_pidfd_send_signal, process.number(), signal, nullptr, 0);
}

} // namespace

WrappedProgram::WrappedProgram(std::shared_ptr<Process> wrapper, std::string_view name) {
    if (!find(*wrapper, name)) pause_all_of(std::move(wrapper));
}

/// False when nothing has this name.
bool WrappedProgram::find(const Process& wrapper, std::string_view name) {
    const ProcessList running = running_processes();
    const std::string first = std::to_string(wrapper.pid());
    std::set<std::string> wrappers;
    if (running.contains(first)) wrappers.insert(first);
    for (const auto& [pid, status] : running) {
        if (status.name != name) continue;
        const std::vector<std::string> line = line_of_descent(running, pid, first);
        if (line.empty() && status.group != first) continue;
        pids_.push_back(pid);
        wrappers.insert(line.begin(), line.end());
    }
    if (pids_.empty()) return false;
    for (const std::string& pid : pids_) {
        add_handle(programs_, pid, running.at(pid));
        wrappers.erase(pid);
    }
    for (const std::string& pid : wrappers)
        add_handle(pid == first ? outermost_ : inner_, pid, running.at(pid));
    return true;
}

/// The program may have begun while we looked, in a session of its own, and couldn't be found any more once
/// its wrapper has ended. So nobody starts anything until all have their signals.
void WrappedProgram::pause_all_of(std::shared_ptr<Process> wrapper) {
    group_ = std::move(wrapper);
    group_->pause();
    try {
        std::vector<std::string> paused;
        do {
            const ProcessList running = running_processes();
            paused = std::exchange(pids_, {});
            programs_.clear();
            for (const auto& [pid, status] : running) {
                if (line_of_descent(running, pid, std::to_string(group_->pid())).empty()) continue;
                pids_.push_back(pid);
                add_handle(programs_, pid, status);
            }
            signal_all(programs_, SIGSTOP);
            wait_until_paused(pids_);
        } while (pids_ != paused);
    } catch (...) {
        resume();
        throw;
    }
}

void WrappedProgram::resume() const {
    group_->resume();
    signal_all(programs_, SIGCONT);
}

void WrappedProgram::terminate() const {
    if (group_) group_->terminate();
    signal_all(programs_, SIGTERM);
    if (group_) resume();
}

void WrappedProgram::kill() const {
    if (group_) group_->kill();
    signal_all(programs_, SIGKILL);
    signal_all(outermost_, SIGKILL);
    signal_all(inner_, SIGKILL);
}

bool WrappedProgram::wait(std::stop_token stop, std::optional<std::chrono::milliseconds> limit) const {
    using std::chrono::steady_clock;
    const steady_clock::time_point start = steady_clock::now();
    for (const std::vector<Descriptor>* processes : {&programs_, &outermost_}) {
        for (const Descriptor& process : *processes) {
            const auto passed = std::chrono::floor<std::chrono::milliseconds>(steady_clock::now() - start);
            if (!wait_readable(process.number(), stop, limit ? std::optional(*limit - passed) : std::nullopt))
                return false;
        }
    }
    return true;
}

std::uint64_t WrappedProgram::written_bytes() const {
    constexpr std::string_view key = "write_bytes: ";
    std::uint64_t sum = 0;
    for (const std::string& pid : pids_) {
        pass_over_errors([&] { // it may have ended
            const std::string counts = read_file("/proc/" + pid + "/io");
            for (const std::string_view line : split_lines(counts))
                if (line.starts_with(key)) sum += parse_number(line.substr(key.size())).value_or(0);
        });
    }
    return sum;
}
