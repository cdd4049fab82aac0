/*
 * Works out which record supplies each part of a version, then puts its files in place with four
 * steps that run together. ResolvedVersion settles what comes from the version and what from its
 * parent. VersionFiles collects the libraries once and shares them, unchanged, among the steps.
 * Client, libraries and assets tell their progress through ProgressInTurn and finish their step
 * there when they succeed; logging has no step. The class path is put together last, because it
 * depends on which jars exist by then.
 */
#include "versions/game_files.h"

#include "core/files/folders.h"
#include "core/tasks/tasks.h"
#include "versions/assets.h"
#include "versions/libraries.h"
#include "versions/logging_file.h"

#include <algorithm>

using Step = ProgressInTurn::Step;

namespace {

// The result refers into `own` or `parent`, so it must be copied before either changes. `missing`
// is the message of the Error when neither has the part.
template <class Part>
const Part& first_of(const std::optional<Part>& own, const std::optional<VersionDetail>& parent,
                     std::optional<Part> VersionDetail::*inherited, const char* missing) {
    if (own) return *own;
    if (parent && (*parent).*inherited) return *((*parent).*inherited);
    throw Error(missing);
}

/// Told in the libraries' order, whichever comes first.
class LibraryProgress {
public:
    LibraryProgress(const std::vector<GameLibrary>& libraries, ProgressInTurn& progress)
        : libraries_(libraries), progress_(progress), done_(libraries.size()) {
        for (const GameLibrary& library : libraries) total_ += library.size;
        // The one event that a version without libraries gets from here, as finish is then never
        // called.
        progress_.tell(Step::libraries, {"libraries", "", 0, 0, 30});
    }

    // `library` must be an element of libraries_ itself, not a copy: its index is worked out from
    // its address.
    void finish(const GameLibrary& library) {
        std::lock_guard lock(mutex_);
        done_[static_cast<std::size_t>(&library - libraries_.data())] = true;
        // Moves on across all finished libraries without a gap. If the second and third finish
        // first, nothing is told; when the first follows, all three are told in one go.
        for (; told_ < libraries_.size() && done_[told_]; ++told_) {
            bytes_ += libraries_[told_].size;
            // The libraries take the stretch from 30 to 85. Of four, the first gives 30 + 55 / 4 =
            // 43 and the last 30 + 55 = 85.
            const auto percent = static_cast<std::uint32_t>(30 + 55 * (told_ + 1) / libraries_.size());
            progress_.tell(Step::libraries, {"libraries", libraries_[told_].name, bytes_, total_, percent});
        }
    }

private:
    const std::vector<GameLibrary>& libraries_;
    ProgressInTurn& progress_;
    std::uint64_t total_ = 0;
    std::mutex mutex_; // guards what follows
    // Neighbouring elements of vector<bool> share bytes, so even different libraries may not be
    // marked without the lock.
    std::vector<bool> done_;
    std::size_t told_ = 0;
    std::uint64_t bytes_ = 0;
};

/// One version of the game, and what is known of its files.
class VersionFiles {
public:
    VersionFiles(GameDownloads& downloads, const ResolvedVersion& version, const GameFolders& folders,
                 const GameFilesOptions& options, ProgressInTurn& progress)
        : downloads_(downloads), version_(version), folders_(folders), options_(options), progress_(progress),
          libraries_(
              collect_libraries(version.version, version.parent ? &*version.parent : nullptr, folders)) {}

    void ensure_client(std::stop_token stop) {
        const DownloadEntry& client = version_.downloads.client;
        GameFile jar{folders_.client_jar(version_.jar_id), client.url, expected_file(client)};
        jar.pause = std::chrono::seconds(1);
        std::uint32_t told = 0;
        downloads_.ensure(jar, options_.check, stop, [&](std::uint64_t received, std::uint64_t total) {
            // Without a total there is no percentage to work out, and the division would fail.
            if (total == 0) return;
            // The client takes the stretch from 15 to 30: half of it received gives 15 + 7 = 22.
            // Since the lowest value is 15, the first one always differs from the 0 in `told`;
            // after that a repeated percentage is dropped.
            const auto percent = static_cast<std::uint32_t>(15 + 15 * received / total);
            if (percent == told) return;
            told = percent;
            progress_.tell(Step::client, {"client", jar.path.filename(), received, total, percent});
        });
        progress_.finish(Step::client);
    }

    void ensure_libraries(std::stop_token stop) {
        LibraryProgress told(libraries_, progress_);
        for_each_parallel(
            libraries_, options_.parallel, stop, [&](const GameLibrary& library, std::stop_token inner) {
                // A file without an address is made by a loader's installer.
                if (library.jar && !library.jar->url.empty())
                    downloads_.ensure(*library.jar, options_.check, inner);
                if (library.natives) {
                    downloads_.ensure(*library.natives, options_.check, inner);
                    // Unpacking needs the archive in place, so it follows ensure in the same task.
                    // The library counts as finished after both.
                    unpack_natives(library, folders_.natives(version_.id), options_.check, inner);
                }
                told.finish(library);
            });
        // Not reached when a library fails, so the events of the assets then stay untold.
        progress_.finish(Step::libraries);
    }

    void ensure_all_assets(std::stop_token stop) {
        ensure_assets(downloads_, version_.asset_index, folders_, options_.parallel, options_.check, stop,
                      [&](const LauncherDownloadProgress& told) { progress_.tell(Step::assets, told); });
        progress_.finish(Step::assets);
    }

    // Returns an empty string when there is no logging file to pass to Java: neither record names
    // one, or has_safe_logging is true of the libraries.
    std::string ensure_logging(std::stop_token stop) {
        const std::optional<VersionLogging>& own = version_.version.logging; // a loader's is empty
        // An own entry without a client part counts like none, and the parent's is taken. A
        // version without a parent keeps its own, whatever it holds.
        const bool inherits = version_.parent && (!own || !own->client);
        const std::optional<VersionLogging>& logging = inherits ? version_.parent->logging : own;
        if (!logging || !logging->client || has_safe_logging(libraries_)) return {};
        return ensure_logging_file(downloads_, *logging->client, folders_, options_.check, stop);
    }

    // To be called after the steps: a jar that isn't on the disk is left out, which may befall one
    // without an address. The client jar goes in last and without that look.
    std::vector<std::string> class_path() const {
        std::vector<std::string> paths;
        for (const GameLibrary& library : libraries_) {
            if (library.jar && path_exists(library.jar->path, Links::followed))
                add_classpath_entry(paths, library.jar->path);
        }
        if (options_.client_in_class_path) add_classpath_entry(paths, folders_.client_jar(version_.jar_id));
        return paths;
    }

private:
    GameDownloads& downloads_;
    const ResolvedVersion& version_;
    const GameFolders& folders_;
    const GameFilesOptions& options_;
    ProgressInTurn& progress_;
    const std::vector<GameLibrary> libraries_;
};

} // namespace

// The later members are initialised from `id`, `version` and `parent`, not from the parameters,
// which have been moved from. That works because those three are declared first in the class; keep
// that order. A version that inherits from "1.20.1" gets that as its jar_id and so shares the
// parent's client jar.
ResolvedVersion::ResolvedVersion(std::string version_id, VersionDetail record,
                                 std::optional<VersionDetail> parent_record)
    : id(std::move(version_id)), version(std::move(record)), parent(std::move(parent_record)),
      downloads(first_of(version.downloads, parent, &VersionDetail::downloads,
                         "Keine Client-Downloads in der Version gefunden")),
      asset_index(first_of(version.assetIndex, parent, &VersionDetail::assetIndex,
                           "Kein Asset-Index in der Version gefunden")),
      assets_name(first_of(version.assets, parent, &VersionDetail::assets,
                           "Kein Assets-Feld in der Version gefunden")),
      jar_id(version.inheritsFrom.value_or(id)) {
    if (parent && parent->javaVersion) java_major = parent->javaVersion->majorVersion;
    // Comes second so that the version's own Java overrides its parent's.
    if (version.javaVersion) java_major = version.javaVersion->majorVersion;
}

GameFilesResult ensure_game_files(GameDownloads& downloads, const ResolvedVersion& version,
                                  const GameFolders& folders, const GameFilesOptions& options,
                                  ProgressInTurn& progress, std::stop_token stop) {
    VersionFiles files(downloads, version, folders, options, progress);
    GameFilesResult result;
    // The bodies refer to `files` and `result`, and just one of them writes to `result`, so it
    // needs no lock.
    const std::vector<Tasks::Body> steps = {
        [&](std::stop_token inner) { files.ensure_client(inner); },
        [&](std::stop_token inner) { files.ensure_libraries(inner); },
        [&](std::stop_token inner) { files.ensure_all_assets(inner); },
        [&](std::stop_token inner) { result.logging_argument = files.ensure_logging(inner); },
    };
    run_together(stop, steps);
    result.class_path = files.class_path();
    return result;
}
