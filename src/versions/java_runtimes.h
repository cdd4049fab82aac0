// The Java runtimes of this machine: those that the user or the system installed, and those that the launcher
// downloads into its own folder "java", one for each major version.
#pragma once

#include "core/environment.h"
#include "core/events.h"
#include "core/http/web.h"
#include "core/tasks/one_at_a_time.h"
#include "versions/game_version.h"

#include <atomic>
#include <chrono>
#include <filesystem>
#include <map>
#include <mutex>
#include <set>
#include <vector>

/// One runtime as the page sees it.
struct JavaRuntimeInfo {
    bool found = false;
    std::string path; // of the program; "java" when the search path leads to it
    std::optional<std::uint32_t> version;
    std::string source; // "java_home", "bundled" (our own), "system" or "path"
};

template <>
struct json::Describe<JavaRuntimeInfo> {
    using R = JavaRuntimeInfo;
    static constexpr Field fields[] = {field<&R::found>(), field<&R::path>(), field<&R::version>(),
                                       field<&R::source>()};
    static constexpr Info info{"JavaStatus", fields};
};

/// Tells whole percents.
inline constexpr EventOf<std::uint32_t> java_download_event{"java-download-progress"};

class JavaRuntimes {
public:
    /// `patience` is for a program that is asked for its version.
    JavaRuntimes(const std::filesystem::path& launcher_data_dir, const Environment& environment,
                 http::Web& web, Events& events,
                 std::chrono::milliseconds patience = std::chrono::seconds(10));

    /// The first Java whose version fits; without a range any Java will do.
    JavaRuntimeInfo find_java(std::optional<JavaRange> range, std::stop_token stop = {}) const;
    /// The same, but throws "Java 17 nicht gefunden. ..." when there is none.
    JavaRuntimeInfo find_java_executable(std::optional<JavaRange> range, std::stop_token stop = {}) const;
    /// Our own runtime of this major version, asked afresh.
    JavaRuntimeInfo find_installed_java(std::uint32_t major, std::stop_token stop = {});

    /// The Java that is used where any version will do.
    JavaRuntimeInfo detect_java_status(std::stop_token stop = {}) const;
    /// Our own runtimes, then the one above when it is another.
    std::vector<JavaRuntimeInfo> list_java_installations(std::stop_token stop = {}) const;

    /// Installs a runtime of this major version unless one is there, and tells "java-download-progress" on
    /// the way. `cause` is the queued download that wants it. Throws what its program says, or the system of
    /// it, when it can't run here; it stays in its folder, where the user may mend that. Where another Java
    /// would do, it isn't fetched once more then, and nobody waits for a service that is silent for 5
    /// seconds.
    JavaRuntimeInfo download_java_runtime(std::uint32_t major, std::stop_token stop = {},
                                          std::string_view cause = {}, bool another_would_do = false);

    /// From now on each program is asked for its version again. It may be damaged since it told it.
    void ask_afresh();

private:
    /// Runs the program with "-version". Throws when it can't be run or ends with an error, as a damaged one
    /// does.
    JavaRuntimeInfo run_java(const std::string& program, std::string source, std::stop_token stop) const;
    /// The same, but gives none then.
    JavaRuntimeInfo ask_java(const std::string& program, std::string source, std::stop_token stop) const;
    JavaRuntimeInfo java_home(std::stop_token stop) const;
    JavaRuntimeInfo managed_java(const std::filesystem::path& folder, std::stop_token stop) const;
    JavaRuntimeInfo find_managed_java(std::optional<JavaRange> range, std::stop_token stop) const;
    OneAtATime::Turn wait_for_download(const std::string& name, bool another_would_do, std::stop_token stop);

    const std::filesystem::path data_dir_, folder_;
    const Environment& environment_;
    http::Web& web_;
    Events& events_;
    const std::chrono::milliseconds patience_;
    OneAtATime downloads_;
    /// When the service was last heard of by who has a turn; in the future once it has sent all.
    std::atomic<std::chrono::steady_clock::time_point> last_heard_ =
        std::chrono::steady_clock::time_point::max();

    /// What a program answered is remembered as long as its file stays the same, beyond our own end, too: a
    /// Java takes its time to start.
    mutable std::mutex mutex_; // guards what follows, and the file of the first
    mutable std::map<std::string, std::uint32_t> known_versions_;
    /// Every launch would wait again for a program that hangs. A busy machine is slow, too, so that the next
    /// launcher asks once more.
    mutable std::set<std::string> too_slow_;
};

/// The Java program in a runtime's folder or in one of the folders directly below it.
std::optional<std::filesystem::path> find_java_in_dir(const std::filesystem::path& folder);
/// 17 for a folder called "jre-17".
std::optional<std::uint32_t> parse_jre_dir_major(const std::filesystem::path& folder);
/// 17 for a line like `openjdk version "17.0.2" 2022-01-18`, 8 for "1.8.0_301". The system's complaints about
/// the environment may come before it.
std::optional<std::uint32_t> parse_java_version(std::string_view output);
