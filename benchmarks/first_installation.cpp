// A game's files on their way to an empty disk: with us, and with curl for the same addresses. And how long
// we look at them when they are all there.
#include "benchmarks/measures.h"

#include "core/crypto/crypto.h"
#include "core/files/change_journals.h"
#include "core/files/files.h"
#include "profiles/running_games.h"
#include "stand_ins/pretended_minecraft.h"
#include "stand_ins/temporary_folder.h"
#include "versions/game_preparation.h"

#include <cstdio>
#include <random>
#include <stdexcept>

namespace fs = std::filesystem;

namespace {

// most_parallel is the same 16 that fetch_with_curl gives to curl; if they differ, the comparison
// tells little.
constexpr int asset_count = 4000, library_count = 60, rounds = 3;
constexpr std::size_t most_parallel = 16;

/// A launcher that has nothing yet but a Java.
class FreshLauncher {
public:
    // HOME and the data folder both lie in the given folder, so an empty folder makes a launcher
    // without any files, and a used one makes a launcher that finds the earlier installation.
    FreshLauncher(const PretendedInternet& internet, const fs::path& folder)
        : environment_(internet.environment({{{"HOME", folder}, {"XDG_DATA_HOME", folder / "data"}}})),
          folders_(UserFolders::of(environment_)) {
        // Starts from the default settings and changes just the two limits, then writes them to
        // the file before prepare can be called.
        LauncherSettings chosen = settings_.default_launcher_settings();
        chosen.maxConcurrentDownloads = chosen.maxConcurrentWrites = most_parallel;
        settings_.write_settings_file(chosen);
        profile_.id = profile_.name = "p";
        profile_.version = "1.20.4"; // for Java 17, which the system has
    }

    void prepare() { preparation_.prepare(profile_, {}, {}); }

private:
    // Members are built in the order in which they stand here, and many take references to earlier
    // ones: web_ needs the log, versions_ needs web_, preparation_ needs nearly all. Moving one up
    // can hand it an object that doesn't exist yet.
    const Environment environment_;
    const UserFolders folders_;
    Clock clock_;
    DiagnosticLog log_{folders_.launcher_data_dir(), clock_};
    Events events_;
    http::Web web_{environment_, clock_, log_, folders_.launcher_cache_dir() / "pauses.json"};
    Settings settings_{folders_.launcher_data_dir(), environment_, clock_, log_};
    RunningGames games_;
    ChangeJournals journals_{folders_.launcher_data_dir()};
    Profiles profiles_{folders_, settings_, clock_, log_, journals_, games_};
    GameDownloads downloads_{web_};
    VersionList versions_{folders_.launcher_data_dir(), clock_, web_, downloads_};
    JavaRuntimes java_{folders_.launcher_data_dir(), environment_, web_, events_};
    GamePreparation preparation_{settings_, profiles_, versions_, java_, downloads_, events_, {}};
    Profile profile_;
};

} // namespace

void measure_first_installation() {
    TemporaryFolder folder;
    PretendedInternet internet;
    PretendedMinecraft minecraft(internet);
    std::mt19937 random(1);
    // The mean is 75 KiB, and 4,000 times that makes about 307 MB. The libraries add 60 MiB.
    std::uniform_int_distribution<std::size_t> size(1 << 10, 149 << 10); // 300 MB of assets
    for (int i = 0; i < asset_count; ++i)
        minecraft.add_asset("asset" + std::to_string(i), random_bytes(size(random)));
    for (int i = 0; i < library_count; ++i)
        minecraft.add_library("org.example:library" + std::to_string(i) + ":1", random_bytes(1 << 20));
    minecraft.publish();

    // The first installation also tells curl what to fetch.
    FreshLauncher(internet, folder / "first").prepare();
    // Taken as a copy before the comparison, so that curl fetches what one installation asked for
    // and not the requests of later rounds.
    const std::vector<PretendedRequest> requests = internet.requests();
    for (int round = 0; round < rounds; ++round) {
        std::string list;
        for (const PretendedRequest& request : requests) {
            // The leading slash must go: appending an absolute path with / would replace the
            // folder, and curl would write to the root of the disk.
            const fs::path file = folder / ("curl" + std::to_string(round)) / request.path.substr(1);
            list += "url=https://" + request.host + request.path + "\noutput=" + file.string() + "\n";
        }
        write_file_atomic(folder / ("list" + std::to_string(round)), list);
    }
    // Each round gets a folder or a list of its own. Without that, our second round would find the
    // files of the first and have little to install.
    int round = 0, curl_round = 0;
    compare(
        "a first installation", "curl", rounds,
        [&] { FreshLauncher(internet, folder / std::to_string(round++)).prepare(); },
        [&] { fetch_with_curl(internet, folder / ("list" + std::to_string(curl_round++))); });

    // A new launcher on the folder that the very first installation filled: the files are there,
    // but nothing is in memory yet.
    FreshLauncher launcher(internet, folder / "first");
    // Both looks use the same launcher, so the second also has what the first left in its objects.
    for (const char* which : {"the first look", "every further look"}) {
        const double time = milliseconds([&] { launcher.prepare(); });
        std::printf("%s at a whole installation: %.1f ms\n", which, time);
    }
}
