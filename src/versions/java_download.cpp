/*
 * Installs a Java runtime of one major version into the launcher's own folder. A caller takes the
 * turn for that version's name, looks for a runtime that is already there, asks the service for a
 * package, downloads it against its checksum, unpacks it under a passing name and then gives it
 * the final one. Whoever holds a turn keeps `last_heard_` up to date, and callers who could use
 * another Java read it to decide whether to go on waiting. For those callers, `another_would_do`
 * trades persistence for a quick failure.
 */
#include "core/files/folders.h"
#include "core/http/download.h"
#include "core/services.h"
#include "core/tasks/tasks.h"
#include "platform/system_values.h"
#include "versions/game_folders.h"
#include "versions/java_archive.h"
#include "versions/java_runtimes.h"

namespace fs = std::filesystem;
using std::chrono::steady_clock;

namespace {

struct JavaService {
    std::string address;
};

// The service's answer: builds of one major version, the newest first.
struct AdoptiumPackage {
    std::string link;
    std::string name;
    // Stands in for the total when the download itself can't tell one.
    std::optional<std::uint64_t> size;
    std::string checksum; // SHA-256
};
// The answer nests asset, binary and package. This type and the next carry the way down to the
// package.
struct AdoptiumBinary {
    AdoptiumPackage package;
};
struct AdoptiumAsset {
    AdoptiumBinary binary;
};

} // namespace

template <>
struct json::Describe<JavaService> {
    static constexpr Field fields[] = {field<&JavaService::address>()};
    static constexpr Info info{"JavaService", fields};
};

template <>
struct json::Describe<AdoptiumPackage> {
    using R = AdoptiumPackage;
    static constexpr Field fields[] = {field<&R::link>(), field<&R::name>(), field<&R::size>(),
                                       field<&R::checksum>()};
    static constexpr Info info{"AdoptiumPackage", fields};
};

template <>
struct json::Describe<AdoptiumBinary> {
    static constexpr Field fields[] = {field<&AdoptiumBinary::package>()};
    static constexpr Info info{"AdoptiumBinary", fields};
};

template <>
struct json::Describe<AdoptiumAsset> {
    static constexpr Field fields[] = {field<&AdoptiumAsset::binary>()};
    static constexpr Info info{"AdoptiumAsset", fields};
};

namespace {

/// Of the service, where another Java would do.
constexpr std::chrono::seconds longest_silence(5);

/// The newest build: a runtime where there is one, else the whole development kit.
AdoptiumPackage choose_package(http::Web& web, std::uint32_t major, std::stop_token stop,
                               bool another_would_do) {
    const std::string java = std::to_string(major);
    const auto gives_up_after = [&](const Error& error) { // a silent service would be silent once more
        return another_would_do || dynamic_cast<const http::TimedOut*>(&error);
    };
    // Holds the reason of the latest failed attempt. When neither image can be had, the caller
    // learns why the last one asked for failed.
    std::string failure;
    for (const std::string image : {"jre", "jdk"}) {
        http::Request request;
        request.url = read_services<JavaService>("java").address + "/v3/assets/latest/" + java +
                      "/hotspot?architecture=" + std::string(this_system.java_service_architecture) +
                      "&image_type=" + image + "&os=" + std::string(this_system.java_service_system) +
                      "&vendor=eclipse";
        if (another_would_do) request.idle_limit = longest_silence;
        const std::string manifest = "Java-" + image + "-Manifest konnte nicht ";
        std::optional<http::Response> response;
        try {
            response = web.send_guarded_request({}, request, stop,
                                                another_would_do ? http::Admission::awaited_unless_paused
                                                                 : http::Admission::awaited);
        } catch (const Error& error) {
            failure = manifest + "angefragt werden: " + error.what();
            if (gives_up_after(error)) break;
            continue;
        }
        // The service did answer, so the development kit is still asked for, even where another
        // Java would do.
        if (response->status() >= 400) {
            failure = manifest + "geladen werden: " + response->status_text();
            continue;
        }
        try {
            auto assets = response->json<std::vector<AdoptiumAsset>>();
            // The first asset is the newest build. An empty list is no error of the request: the
            // loop goes on to the development kit.
            if (!assets.empty()) return std::move(assets[0].binary.package);
            failure = "Keine " + image + "-Assets für Java " + java + " verfügbar";
        } catch (const Error& error) {
            failure = manifest + "gelesen werden: " + error.what();
            if (gives_up_after(error)) break;
        }
    }
    throw Error(failure);
}

// Shared by those who wait for a turn and by the one whose download falls silent, so that both
// report the same.
constexpr const char* silent_service = "Java-Download: Zeitüberschreitung beim Empfangen von Daten";

} // namespace

/// Whoever fetches this Java may have more patience with the service than one for whom another would do.
OneAtATime::Turn JavaRuntimes::wait_for_download(const std::string& name, bool another_would_do,
                                                 std::stop_token stop) {
    // Without an alternative there is no limit on silence here: the wait ends with the turn or
    // with `stop`.
    if (!another_would_do) return downloads_.wait_for(name, stop);
    while (true) {
        if (auto turn = downloads_.take_if_free({name})) return std::move(*turn);
        if (!sleep_for(std::chrono::milliseconds(100), stop)) throw Stopped();
        // While `last_heard_` is the clock's maximum, the difference is negative and nobody gives
        // up. Once it is a real time, 5.1 seconds without news end the wait, and 4.9 don't.
        if (steady_clock::now() - last_heard_.load() > longest_silence) throw Error(silent_service);
    }
}

JavaRuntimeInfo JavaRuntimes::download_java_runtime(std::uint32_t major, std::stop_token stop,
                                                    std::string_view cause, bool another_would_do) {
    const std::string name = "jre-" + std::to_string(major);
    const OneAtATime::Turn turn = wait_for_download(name, another_would_do, stop);
    last_heard_ = steady_clock::now();
    remove_left_in_making(folder_, stop); // by a launcher that was killed, perhaps when all was done
    if (const std::optional<fs::path> program = find_java_in_dir(folder_ / name)) {
        // Throws when the program is damaged, which keeps a caller with an alternative from
        // downloading the same runtime again.
        if (another_would_do) return run_java(*program, "bundled", stop);
        // Asks the program itself instead of the remembered answer. If it doesn't run or tells
        // another version, the download below replaces it.
        if (JavaRuntimeInfo installed = find_installed_java(major, stop); installed.found) return installed;
    }

    const AdoptiumPackage package = choose_package(web_, major, stop, another_would_do);
    last_heard_ = steady_clock::now();
    if (package.checksum.empty()) throw Error("Java-Download: Die Prüfsumme fehlt");
    const FolderInMaking work(folder_);
    const fs::path archive = child_of(work.path(), package.name);

    std::uint32_t told = 0;
    auto tell = [&](std::uint32_t percent) { events_.send(java_download_event, percent, cause); };
    // `told` starts at 0 as well, so the callback doesn't repeat this one.
    tell(0);
    http::Request request;
    request.url = package.link;
    if (another_would_do) request.idle_limit = longest_silence;
    http::Expected expected;
    expected.sha256 = package.checksum;
    try {
        const auto fetch = [&] {
            web_.download({}, request, archive, expected, stop,
                          [&](std::uint64_t received, std::uint64_t total) {
                              last_heard_ = steady_clock::now();
                              if (total == 0) total = package.size.value_or(0);
                              // With no total from either side there are no percents: the page
                              // sees 0 and then 100.
                              if (total == 0) return;
                              // Whole percents, rounded down: 512 of 2048 bytes give 25. Many
                              // pieces fall on the same percent, and the comparison below sends
                              // one event for them.
                              const auto percent = static_cast<std::uint32_t>(received * 100 / total);
                              if (percent == told) return;
                              told = percent;
                              tell(percent);
                          });
        };
        // One attempt where another Java would do, up to three otherwise.
        another_would_do ? fetch() : http::with_three_attempts({.after_error_status = false}, stop, fetch);
    } catch (const http::TimedOut&) {
        throw Error(silent_service);
    } catch (const http::WrongFile&) {
        throw Error("Java-Download: Die Prüfsumme ist falsch");
    }
    last_heard_ = steady_clock::time_point::max(); // from here on the disk takes its time
    tell(100);

    // All in "java" itself, which may be a link to another disk.
    const fs::path runtime = folder_ / name;
    FolderInMaking unpacked(folder_);
    try {
        unpack_java_runtime(archive, unpacked.path(), stop);
    } catch (const fs::filesystem_error& error) {
        throw SystemError(error.code().value());
    }
    // Checked before the old runtime goes, so that an archive without a Java program leaves the
    // old one in place.
    if (!find_java_in_dir(unpacked.path())) throw Error("Java-Binary nach Extraktion nicht gefunden");
    // The old folder has to give up the name before the new one can take it.
    remove_folder(runtime);
    unpacked.appear_as(name, stop);
    // Looked up again because the path found above led through the passing name, which is gone by
    // now.
    const std::string program = find_java_in_dir(runtime).value_or(runtime);
    // The program may run too long to tell its version; then the requested major stands in. If it
    // fails to run, this throws, but the folder stays under its name.
    return {true, program, run_java(program, "bundled", stop).version.value_or(major), "bundled"};
}
