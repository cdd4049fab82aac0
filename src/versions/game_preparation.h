// Makes sure that all that a profile's game needs to start is on this machine: its version's record, its
// loader, its files and a Java that suits it. What is missing is fetched, all at once; the page hears of it
// in the order of the steps, by "download-progress".
#pragma once

#include "profiles/profiles.h"
#include "versions/game_files.h"
#include "versions/game_log_file.h"
#include "versions/java_runtimes.h"
#include "versions/version_list.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

/// What a command line is built from.
/// Arguments are templates: "${auth_player_name}" and the like are to be filled in.
struct PreparedGame {
    std::string version_id; // its folder in "versions"
    std::string main_class;
    std::vector<std::string> class_path;
    std::vector<std::string> jvm_arguments;  // those of the version's record
    std::vector<std::string> game_arguments; // what the record adds to the game's usual ones
    bool names_all_game_arguments = false;   // before 1.13 they stand in the place of the usual ones

    std::string assets_name;
    std::filesystem::path assets_dir;
    std::filesystem::path libraries_dir;
    std::filesystem::path natives_dir;

    JavaRuntimeInfo java;             // up to Java 8 it reads no argument files
    std::shared_ptr<GameLogFile> log; // open since the preparation began
};

/// What this room asks of the mod loaders. `app/rooms.cpp` joins them.
struct LoaderInstaller {
    std::function<bool(const Profile&)> is_installed;
    /// Installs the profile's loader into the shared game folder, anew when its record is damaged.
    std::function<void(const Profile&, const JavaRuntimeInfo& java, std::stop_token)> install;
};

class GamePreparation {
public:
    struct Options {
        FileCheck check = FileCheck::size; // a repair looks at digests too
        bool prepares_only = false;        // no start follows: the last event tells that all is ready
        std::string cause;                 // the queued download that wants it
    };

    GamePreparation(const Settings& settings, Profiles& profiles, VersionList& versions, JavaRuntimes& java,
                    GameDownloads& downloads, Events& events, LoaderInstaller loaders);

    /// The caller has the turn of the profile's game directory. Throws the text for the
    /// user; what was fetched by then stays and isn't fetched again.
    PreparedGame prepare(const Profile& profile, const Options& options, std::stop_token stop);

    /// The Java versions that suit the profile. Where its game version's name doesn't tell, the version's
    /// record is read, and fetched when it is missing.
    JavaRange suitable_java(const Profile& profile, std::stop_token stop);

private:
    struct Run;
    VersionDetail ensure_version_record(const GameFolders& folders, const std::string& id,
                                        std::stop_token stop);
    ResolvedVersion resolve_version(Run& run);
    void install_loader(Run& run);
    JavaRuntimeInfo ensure_java_to_play(Run& run, const ResolvedVersion& version, std::stop_token stop);
    JavaRuntimeInfo ensure_java(Run& run, JavaRange range, std::stop_token stop,
                                bool another_would_do = false);

    const Settings& settings_;
    Profiles& profiles_;
    VersionList& versions_;
    JavaRuntimes& java_;
    GameDownloads& downloads_;
    Events& events_;
    const LoaderInstaller loaders_;
};
