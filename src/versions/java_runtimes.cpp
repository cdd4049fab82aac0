/*
 * Finds Java programs and learns their versions by running them. The searches go through
 * JAVA_HOME, the launcher's own runtimes, the system's folders and the search path, in that order,
 * and the first that fits wins. Their candidates pass through `ask_java` to `run_java`, which
 * starts a program only when its answer isn't remembered. The remembered answers are shared by
 * concurrent callers under `mutex_`, are keyed by the identity of the file and outlive the
 * launcher in a JSON file. `ask_afresh` drops them when a program has to prove itself again.
 */
#include "versions/java_runtimes.h"

#include "core/files/folders.h"
#include "core/files/json_store.h"
#include "core/process.h"
#include "core/text/text.h"
#include "platform/system_values.h"

#include <sys/stat.h>

#include <algorithm>

namespace fs = std::filesystem;

namespace {

/// The Java program of a runtime.
std::optional<fs::path> program_of(const fs::path& runtime) {
    fs::path program = runtime / this_system.java_program;
    if (!path_exists(program, Links::followed)) return {};
    return program;
}

/// In ascending order of their names; none when the folder can't be listed.
std::vector<fs::path> sorted_folders(const fs::path& folder) {
    std::vector<fs::path> folders;
    pass_over_errors([&] {
        for (const FolderEntry& entry : list_folder(folder))
            if (entry.kind == FolderEntry::Kind::folder) folders.push_back(folder / entry.name);
    });
    // Makes the order of the search repeatable, whatever order the disk lists them in.
    std::sort(folders.begin(), folders.end());
    return folders;
}

/// The Java programs that the system's packages brought.
std::vector<fs::path> list_system_java_candidates() {
    std::vector<fs::path> programs;
    for (std::string_view folder : this_system.java_folders) {
        for (const fs::path& runtime : sorted_folders(folder)) {
            if (std::optional<fs::path> program = program_of(runtime)) programs.push_back(*program);
        }
    }
    return programs;
}

// Without a range even an unknown version fits; with one, an unknown version doesn't.
bool fits(const std::optional<JavaRange>& range, std::optional<std::uint32_t> major) {
    return !range || (major && range->contains(*major));
}

constexpr std::string_view known_versions_file = "java-versions.json";

/// None when the file is missing or damaged.
std::map<std::string, std::uint32_t> read_known_versions(const fs::path& data_dir) {
    using Known = std::map<std::string, std::uint32_t>;
    Known known = read_json_if_whole<Known>(data_dir / known_versions_file).value_or(Known());
    // Earlier launchers wrote 0 for a program that took too long, once.
    std::erase_if(known, [](const auto& entry) { return entry.second == 0; });
    return known;
}

/// Differs as soon as there is another program at this path; empty when the file can't be looked at.
std::string identity(const std::string& program) {
    struct stat file {};
    // A bare "java" is looked up in the search path at each start, so no fixed file stands behind
    // it and its answer isn't remembered.
    if (program.find('/') == std::string::npos || stat(program.c_str(), &file) != 0) return {};
    std::string text;
    // `stat` follows links, so two paths that lead to one file share an answer. An update in place
    // shows in the size or the time of change.
    for (std::uint64_t part :
         {std::uint64_t(file.st_dev), std::uint64_t(file.st_ino), std::uint64_t(file.st_size),
          std::uint64_t(file.st_mtim.tv_sec), std::uint64_t(file.st_mtim.tv_nsec)}) {
        // The space keeps neighbours apart: 1 and 23 would otherwise read like 12 and 3.
        text += std::to_string(part) + ' ';
    }
    return text;
}

} // namespace

// The folder itself comes first, then the folders directly in it, by name from last to first.
// Archives of Java often wrap everything in one top folder, which is why the second step is
// needed.
std::optional<fs::path> find_java_in_dir(const fs::path& folder) {
    if (std::optional<fs::path> program = program_of(folder)) return program;
    std::vector<fs::path> folders = sorted_folders(folder);
    std::reverse(folders.begin(), folders.end());
    for (const fs::path& inner : folders) {
        if (std::optional<fs::path> program = program_of(inner)) return program;
    }
    return {};
}

std::optional<std::uint32_t> parse_jre_dir_major(const fs::path& folder) {
    constexpr std::string_view beginning = "jre-";
    const std::string name = folder.filename();
    // "jre-17" passes. "jre-17.0" doesn't, since our folders are named after the bare major
    // version.
    if (!name.starts_with(beginning) || name.find('.') != std::string::npos) return {};
    return parse_game_version(std::string_view(name).substr(beginning.size())).major;
}

std::optional<std::uint32_t> parse_java_version(std::string_view output) {
    for (const std::string_view line : split_lines(output)) {
        // A line with a quoted version splits into at least three parts, with the version in the
        // second: `openjdk version "17.0.2" 2022-01-18` gives 17.0.2. Lines without a pair of
        // quotes are passed over.
        const std::vector<std::string_view> parts = split(line, '"');
        if (parts.size() < 3) continue;
        std::string_view version = parts[1];
        // Up to Java 8 the major version came second: "1.8.0_301" becomes "8.0_301" and so gives
        // 8.
        if (version.size() > 1 && version.starts_with("1.")) version.remove_prefix(2);
        if (const std::optional<std::uint32_t> major = parse_game_version(version).major) return major;
    }
    return {};
}

// `folder_` and `known_versions_` are made from `data_dir_`, so it has to stay declared before
// them. The environment, the web and the events are kept as references and must outlive this
// object.
JavaRuntimes::JavaRuntimes(const fs::path& launcher_data_dir, const Environment& environment, http::Web& web,
                           Events& events, std::chrono::milliseconds patience)
    : data_dir_(launcher_data_dir), folder_(data_dir_ / "java"), environment_(environment), web_(web),
      events_(events), patience_(patience), known_versions_(read_known_versions(data_dir_)) {}

JavaRuntimeInfo JavaRuntimes::run_java(const std::string& program, std::string source,
                                       std::stop_token stop) const {
    JavaRuntimeInfo java{true, program, {}, std::move(source)};
    // Taken before the program runs. If the file is replaced meanwhile, the answer is filed under
    // the old identity, which the new file doesn't match.
    const std::string file = identity(program);
    if (!file.empty()) {
        // Held for the lookup but not while the program runs, or one slow Java would block every
        // other caller. Two callers may therefore ask the same program at once.
        std::lock_guard lock(mutex_);
        if (auto known = known_versions_.find(file); known != known_versions_.end())
            java.version = known->second;
        // A program known to be too slow counts as found, without a version, and costs no second
        // wait.
        if (java.version || too_slow_.contains(file)) return java;
    }

    Process::Options options;
    options.arguments = {program, "-version"};
    options.variables = environment_.variables;
    // Java tells of these before it tells its version.
    for (const char* variable : {"JAVA_TOOL_OPTIONS", "JDK_JAVA_OPTIONS", "_JAVA_OPTIONS"})
        options.variables.erase(variable);
    const FinishedProcess run = run_process(options, patience_, stop);
    // Running out of time isn't a failure here: the Java is there, it just hasn't told its
    // version. A bad exit code is one.
    if (!run.timed_out && run.exit.code != 0) {
        const std::string output = run.errors + run.output, said(trim(output));
        throw Error(to_valid_utf8(program + ": " +
                                  (said.empty() ? "exit code: " + std::to_string(run.exit.code) : said)));
    }
    // Java writes the answer to "-version" to the error stream.
    java.version = parse_java_version(run.errors);
    if (file.empty()) return java;
    std::lock_guard lock(mutex_);
    if (!java.version) {
        // An answer that merely can't be read isn't remembered, so that program is asked again
        // next time.
        if (run.timed_out) too_slow_.insert(file);
    } else {
        known_versions_[file] = *java.version;
        try {
            // Writes the whole map while the lock is held, so that two callers can't write the
            // file at the same time.
            write_json_atomic(data_dir_ / known_versions_file, known_versions_);
        } catch (const Error&) {
            // The next launcher asks the program again.
        }
    }
    return java;
}

// Turns an error into "not found", so that one damaged Java doesn't end a search that has other
// candidates.
JavaRuntimeInfo JavaRuntimes::ask_java(const std::string& program, std::string source,
                                       std::stop_token stop) const {
    try {
        return run_java(program, std::move(source), std::move(stop));
    } catch (const Error&) {
        return {};
    }
}

void JavaRuntimes::ask_afresh() {
    // Covers the file too: otherwise `run_java` could write it between the clearing and the
    // removal.
    std::lock_guard lock(mutex_);
    known_versions_.clear();
    too_slow_.clear();
    std::error_code ignored;
    fs::remove(data_dir_ / known_versions_file, ignored);
}

/// What JAVA_HOME names, whatever its version.
JavaRuntimeInfo JavaRuntimes::java_home(std::stop_token stop) const {
    const std::string home = environment_.get("JAVA_HOME");
    if (home.empty() || !is_valid_utf8(home)) return {};
    const std::optional<fs::path> program = program_of(home);
    return program ? ask_java(*program, "java_home", stop) : JavaRuntimeInfo();
}

/// The Java in a folder of ours, whose name tells the version when the program doesn't.
JavaRuntimeInfo JavaRuntimes::managed_java(const fs::path& folder, std::stop_token stop) const {
    const std::optional<fs::path> program = find_java_in_dir(folder);
    if (!program) return {};
    JavaRuntimeInfo java = ask_java(*program, "bundled", stop);
    // A program that was too slow in "jre-17" counts as 17 and can still fit a range.
    if (java.found && !java.version) java.version = parse_jre_dir_major(folder);
    return java;
}

JavaRuntimeInfo JavaRuntimes::find_managed_java(std::optional<JavaRange> range, std::stop_token stop) const {
    std::vector<std::pair<std::uint32_t, fs::path>> runtimes;
    for (const fs::path& folder : sorted_folders(folder_)) {
        // The name sorts out unsuitable runtimes without starting them. The program's own answer
        // decides below.
        if (auto major = parse_jre_dir_major(folder); major && fits(range, major))
            runtimes.emplace_back(*major, folder);
    }
    // By number, so that the lowest fitting version is tried first. As text, "jre-17" would come
    // before "jre-8".
    std::sort(runtimes.begin(), runtimes.end());
    for (const auto& [major, folder] : runtimes) {
        if (JavaRuntimeInfo java = managed_java(folder, stop); java.found && fits(range, java.version))
            return java;
    }
    return {};
}

JavaRuntimeInfo JavaRuntimes::find_installed_java(std::uint32_t major, std::stop_token stop) {
    ask_afresh();
    // Both ends of the range are the same, so a folder whose program tells another version doesn't
    // count.
    return find_managed_java(JavaRange{major, major}, stop);
}

JavaRuntimeInfo JavaRuntimes::find_java(std::optional<JavaRange> range, std::stop_token stop) const {
    if (JavaRuntimeInfo java = java_home(stop); java.found && fits(range, java.version)) return java;
    // `find_managed_java` has already held the version against the range.
    if (JavaRuntimeInfo java = find_managed_java(range, stop); java.found) return java;
    for (const fs::path& program : list_system_java_candidates()) {
        if (JavaRuntimeInfo java = ask_java(program, "system", stop); java.found && fits(range, java.version))
            return java;
    }
    if (JavaRuntimeInfo java = ask_java("java", "path", stop); java.found && fits(range, java.version))
        return java;
    return {};
}

JavaRuntimeInfo JavaRuntimes::find_java_executable(std::optional<JavaRange> range,
                                                   std::stop_token stop) const {
    if (JavaRuntimeInfo java = find_java(range, stop); java.found) return java;
    // A range from 17 gives "Java 17 nicht gefunden", no range gives "Java nicht gefunden".
    throw Error("Java " + (range ? std::to_string(range->lowest) + " " : "") +
                "nicht gefunden. Bitte lade eine kompatible Java-Version in den Einstellungen herunter.");
}

JavaRuntimeInfo JavaRuntimes::detect_java_status(std::stop_token stop) const {
    // Unlike in `find_java`, being found is enough here, even when the version is unknown.
    if (JavaRuntimeInfo java = java_home(stop); java.found) return java;
    std::vector<fs::path> runtimes = sorted_folders(folder_);
    std::reverse(runtimes.begin(), runtimes.end());
    for (const fs::path& folder : runtimes) {
        if (JavaRuntimeInfo java = managed_java(folder, stop); java.found) return java;
    }
    for (const fs::path& program : list_system_java_candidates()) {
        if (JavaRuntimeInfo java = ask_java(program, "system", stop); java.found) return java;
    }
    // The last resort is returned as it is, so `found` may be false.
    return ask_java("java", "path", stop);
}

std::vector<JavaRuntimeInfo> JavaRuntimes::list_java_installations(std::stop_token stop) const {
    std::vector<JavaRuntimeInfo> runtimes;
    for (const fs::path& folder : sorted_folders(folder_)) {
        if (JavaRuntimeInfo java = managed_java(folder, stop); java.found)
            runtimes.push_back(std::move(java));
    }
    JavaRuntimeInfo detected = detect_java_status(stop);
    // The detected Java is often one of our own and already listed; the path tells.
    const bool is_listed = std::any_of(runtimes.begin(), runtimes.end(), [&](const JavaRuntimeInfo& listed) {
        return listed.path == detected.path;
    });
    if (detected.found && !is_listed) runtimes.push_back(std::move(detected));
    return runtimes;
}
