/*
 * Times work and sets two ways of doing it side by side, and runs the outside programs that serve
 * as the yardstick. A comparison alternates between the two sides and prints the medians of their
 * times, so that a single slow round hardly counts. Outside programs get a time limit, and a
 * failed exit becomes an exception, which ends the comparison before it prints anything. The
 * highest memory use of another process is read from Linux's /proc.
 */
#include "benchmarks/measures.h"

#include "core/environment.h"
#include "core/files/files.h"
#include "core/process.h"
#include "core/text/text.h"
#include "stand_ins/pretended_internet.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <vector>

namespace {

// Sorts the caller's times in place. With an even number it takes the upper of the middle two: of
// four times, the one at index 2. There must be at least one.
double median(std::vector<double>& times) {
    std::sort(times.begin(), times.end());
    return times[times.size() / 2];
}

} // namespace

double milliseconds(const std::function<void()>& work) {
    auto begin = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - begin).count();
}

void compare(const std::string& what, const std::string& beside, int rounds,
             const std::function<void()>& ours, const std::function<void()>& theirs,
             const std::function<void()>& before_each) {
    std::vector<double> our_times, their_times;
    for (int i = 0; i < rounds; ++i) {
        // Called for both sides, so that they start from the same state. An empty function has to
        // be skipped, as calling it would throw.
        if (before_each) before_each();
        our_times.push_back(milliseconds(ours));
        if (before_each) before_each();
        their_times.push_back(milliseconds(theirs));
    }
    double us = median(our_times), them = median(their_times);
    // Their time divided by ours: 300 ms beside our 100 ms prints 3.00, and less than 1 means that
    // we are slower.
    std::printf("%s: %.1f ms; %s: %.1f ms; %.2f times as fast\n", what.c_str(), us, beside.c_str(), them,
                them / us);
}

void run_program(std::vector<std::string> arguments, const std::filesystem::path& folder) {
    Process::Options program;
    program.arguments = std::move(arguments);
    program.folder = folder;
    program.variables = Environment::of_process().variables;
    const FinishedProcess finished = run_process(std::move(program), std::chrono::minutes(10));
    if (finished.exit.code != 0) throw std::runtime_error(finished.errors);
}

void fetch_with_curl(const PretendedInternet& internet, const std::filesystem::path& list) {
    Process::Options options;
    options.arguments = {
        "curl",           "--silent", "--fail",   "--parallel",
        "--parallel-max", "16",       "--cacert", internet.environment().get("SSL_CERT_FILE"),
        "--create-dirs",  "--config", list};
    // curl runs with this process's variables as the pretended internet adapts them, so that it
    // can ask for the same host names as the launcher.
    options.variables = internet.environment(Environment::of_process()).variables;
    const FinishedProcess finished = run_process(options, std::chrono::minutes(5));
    if (finished.exit.code != 0) throw std::runtime_error("curl: " + finished.errors);
}

std::string peak_memory(Process& process) {
    const std::string status = read_file("/proc/" + std::to_string(process.pid()) + "/status");
    // "VmHWM:" has six characters, so the value begins right after it and goes to the end of the
    // line; trim takes away the padding. The process must still be running, as the line is gone
    // once it has ended.
    const std::size_t start = status.find("VmHWM:") + 6;
    return std::string(trim(std::string_view(status).substr(start, status.find('\n', start) - start)));
}
