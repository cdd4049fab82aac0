#include "versions/game_preparation.h"

#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/tasks/tasks.h"
#include "core/text/text.h"
#include "versions/assets.h"

#include <thread>

using Step = ProgressInTurn::Step;

namespace {

/// The plain texts among a record's arguments; those with conditions of their own are for other systems.
void add_texts(std::vector<std::string>& arguments, const std::vector<json::Value>& values) {
    for (const json::Value& value : values) {
        if (const std::string* text = value.get<std::string>()) arguments.push_back(*text);
    }
}

std::vector<std::string> jvm_arguments(const ResolvedVersion& version) {
    std::vector<std::string> arguments;
    if (version.parent && version.parent->arguments) add_texts(arguments, version.parent->arguments->jvm);
    if (version.version.arguments) add_texts(arguments, version.version.arguments->jvm);
    return arguments;
}

/// All game arguments in one text, as records had them before 1.13.
std::string old_game_arguments(const ResolvedVersion& version) {
    if (version.version.minecraftArguments) return *version.version.minecraftArguments;
    return version.parent ? version.parent->minecraftArguments.value_or("") : "";
}

std::vector<std::string> game_arguments(const ResolvedVersion& version) {
    std::vector<std::string> arguments;
    const std::string old = old_game_arguments(version);
    for (std::string_view word : split_white_space(old)) arguments.emplace_back(word);
    // A game without a loader names only what every game gets.
    if (version.parent && version.version.arguments) add_texts(arguments, version.version.arguments->game);
    return arguments;
}

bool is_forge(ModLoader loader) { return loader == ModLoader::forge || loader == ModLoader::neoforge; }

} // namespace

/// What is known while one profile is prepared.
struct GamePreparation::Run {
    const Profile& profile;
    const Options& options;
    const std::string version_id;
    const GameFolders folders;
    const std::size_t parallel;
    const std::shared_ptr<GameLogFile> log;
    ProgressInTurn& progress;
    const std::stop_token stop;

    void note(const std::string& text) const { log->write_game_log_line("launcher", text); }
};

GamePreparation::GamePreparation(const Settings& settings, Profiles& profiles, VersionList& versions,
                                 JavaRuntimes& java, GameDownloads& downloads, Events& events,
                                 LoaderInstaller loaders)
    : settings_(settings), profiles_(profiles), versions_(versions), java_(java), downloads_(downloads),
      events_(events), loaders_(std::move(loaders)) {}

PreparedGame GamePreparation::prepare(const Profile& profile, const Options& options,
                                      std::stop_token stop) try {
    if (profile.version.empty()) throw Error("Im Profil ist keine Minecraft-Version gesetzt");
    auto tell = [&](const LauncherDownloadProgress& progress) {
        emit_download_progress(events_, progress, options.cause);
    };
    const std::string version_id = installed_version_id(profile);
    const std::filesystem::path shared = settings_.resolve_game_dir();
    create_folders(shared);
    const std::filesystem::path game_dir = profiles_.make_game_dir(profile);
    ProgressInTurn progress(tell);
    Run run{profile,
            options,
            version_id,
            GameFolders(shared),
            parallel_downloads(settings_.load_settings_or_default()),
            std::make_shared<GameLogFile>(game_dir),
            progress,
            stop};
    // Crash help reads from the last start: a repair must not hide the crash before it.
    run.note((options.prepares_only ? "Vorbereitung von Profil '" : "Start Profil '") + profile.name + "' (" +
             profile.id + ") mit " + version_id);
    tell({"init", "", 0, 0, 5});
    if (options.check == FileCheck::digest) java_.ask_afresh();

    const ResolvedVersion version = resolve_version(run);
    progress.tell(Step::version, {"version", "", 0, 0, 15});
    progress.finish(Step::version);

    PreparedGame game;
    GameFilesOptions files;
    files.check = options.check;
    files.parallel = run.parallel;
    const bool has_old_arguments = !old_game_arguments(version).empty();
    // Forge brings the client along, changed; only its old versions start from the game's own.
    files.client_in_class_path = !is_forge(profile.loader) || !version.parent || has_old_arguments;
    GameFilesResult found;
    const std::vector<Tasks::Body> steps = {
        [&](std::stop_token inner) {
            game.java = ensure_java_to_play(run, version, inner);
            progress.finish(Step::java);
        },
        [&](std::stop_token inner) {
            found = ensure_game_files(downloads_, version, run.folders, files, progress, inner);
        },
    };
    run_together(stop, steps);
    tell({"launch", "", 0, 0, 98});
    run.note("Java: " + game.java.path);
    if (options.prepares_only) tell({"ready", "", 0, 0, 100});

    game.version_id = version_id;
    game.main_class = version.version.mainClass;
    game.class_path = std::move(found.class_path);
    game.jvm_arguments = jvm_arguments(version);
    if (!found.logging_argument.empty()) game.jvm_arguments.push_back(found.logging_argument);
    game.game_arguments = game_arguments(version);
    game.names_all_game_arguments = has_old_arguments;
    game.assets_name = version.assets_name;
    game.assets_dir = run.folders.assets();
    game.libraries_dir = run.folders.libraries();
    game.natives_dir = run.folders.natives(version_id);
    game.log = run.log;
    return game;
} catch (const SystemError& error) {
    // "Permission denied" doesn't tell where. The game's files lie in the folder that all profiles share.
    throw Error(to_valid_utf8(settings_.resolve_game_dir().native()) + ": " + error.what());
}

JavaRange GamePreparation::suitable_java(const Profile& profile, std::stop_token stop) {
    const GameFolders folders(settings_.resolve_game_dir());
    std::optional<VersionDetail> record = read_version_record(folders.version_record(profile.version));
    if (!record && !knows_java_major(profile.version))
        record = ensure_version_record(folders, profile.version, stop);
    return java_range(profile, java_major_of(record));
}

VersionDetail GamePreparation::ensure_version_record(const GameFolders& folders, const std::string& id,
                                                     std::stop_token stop) {
    const std::filesystem::path file = folders.version_record(id);
    if (std::optional<VersionDetail> record = read_version_record(file)) return std::move(*record);
    try {
        versions_.find_version_in_manifest(id, file, stop);
    } catch (const Error&) {
        // What is wrong with a damaged record says more than that there is no other.
        if (!path_exists(file, Links::followed)) throw;
    }
    return json::read_record_text<VersionDetail>(read_file(file));
}

/// Reads the version's record and the one that it builds on. A loader that isn't there is installed before.
ResolvedVersion GamePreparation::resolve_version(Run& run) {
    std::optional<VersionDetail> record = read_version_record(run.folders.version_record(run.version_id));
    if (run.profile.loader != ModLoader::vanilla) {
        // Without the loader's version, the record is the plain game's: a modded world would lose its blocks.
        const bool is_installed = record && run.profile.loaderVersion && loaders_.is_installed(run.profile);
        // No record lists the changed game that an installer makes. So only the installer can repair it.
        const bool repairs = run.options.check == FileCheck::digest && is_forge(run.profile.loader);
        if (!is_installed || repairs) {
            try {
                install_loader(run);
            } catch (const Error& error) {
                run.note("Modloader-Installation fehlgeschlagen: " + std::string(error.what()));
                throw;
            }
            record.reset();
        }
    }
    if (!record) {
        try {
            record = ensure_version_record(run.folders, run.version_id, run.stop);
        } catch (const Error& error) {
            run.note("Version-Manifest konnte nicht geladen werden: " + std::string(error.what()));
            throw;
        }
    }
    std::optional<VersionDetail> parent;
    if (record->inheritsFrom) parent = ensure_version_record(run.folders, *record->inheritsFrom, run.stop);
    return ResolvedVersion(run.version_id, std::move(*record), std::move(parent));
}

void GamePreparation::install_loader(Run& run) {
    if (!run.profile.loaderVersion)
        throw Error("Keine Loader-Version im Profil gesetzt. Bitte Loader-Version auswählen.");
    const ResolvedVersion game(run.profile.version,
                               ensure_version_record(run.folders, run.profile.version, run.stop), {});
    // An installer takes its time. Most of what is to be fetched are assets, and they need no loader. It has
    // one connection and five minutes for its own files: on a slow line more than one beside it is too much.
    const std::size_t parallel = is_forge(run.profile.loader) ? 1 : run.parallel;
    const std::jthread ahead([&](std::stop_token enough) {
        try {
            ensure_assets(downloads_, game.asset_index, run.folders, parallel, FileCheck::size, enough,
                          [](auto&) {});
        } catch (const std::exception&) {
            // They are asked for again when it is their turn.
        }
    });
    const JavaRuntimeInfo java = ensure_java(run, java_range(run.profile, game.java_major), run.stop);
    loaders_.install(run.profile, java, run.stop);
}

JavaRuntimeInfo GamePreparation::ensure_java_to_play(Run& run, const ResolvedVersion& version,
                                                     std::stop_token stop) {
    const auto [range, wants_lowest] =
        java_to_play(run.profile, version.java_major, version.version.mainClass);
    if (wants_lowest && java_.find_java(range, stop).found) {
        try {
            return ensure_java(run, {range.lowest, range.lowest}, stop, true);
        } catch (const Error&) {
            // The log says why. Most games start with the one that was found, too.
        }
    }
    return ensure_java(run, range, stop);
}

JavaRuntimeInfo GamePreparation::ensure_java(Run& run, JavaRange range, std::stop_token stop,
                                             bool another_would_do) {
    // Of all that would do, the user's own choice comes first.
    if (run.profile.javaVersion == range.lowest) {
        const JavaRange chosen{range.lowest, range.lowest};
        if (JavaRuntimeInfo java = java_.find_java(chosen, stop); java.found) return java;
    }
    if (JavaRuntimeInfo java = java_.find_java(range, stop); java.found) return java;
    const std::string name = "Java " + std::to_string(range.lowest);
    run.note(name + " nicht gefunden, Download wird gestartet.");
    run.progress.tell(Step::java, {"java", name + " wird heruntergeladen…", 0, 0, 5});
    try {
        java_.download_java_runtime(range.lowest, stop, run.options.cause, another_would_do);
    } catch (const Error& error) {
        const std::string text = name + " konnte nicht heruntergeladen werden: " + error.what();
        run.note(text);
        throw Error(text);
    }
    if (JavaRuntimeInfo java = java_.find_java(range, stop); java.found) return java;
    run.note(name + " nach dem Download nicht gefunden.");
    throw Error(name + " nach dem Download nicht gefunden");
}
