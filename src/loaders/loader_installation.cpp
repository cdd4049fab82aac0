/*
 * Installs a profile's loader into the shared game folder in one of two ways, between which
 * install() chooses. For Fabric and Quilt it fetches a finished record and downloads the libraries
 * named there; for Forge and NeoForge it downloads an installer, runs it with Java and expects it
 * to write the record. Two files carry the state from one run to the next: the record in the
 * version's folder, and the installer in "tmp", which is left there while a run hasn't come to its
 * end. install() checks the versions and takes the turn first, and both ways rely on that.
 */
#include "loaders/loader_installation.h"

#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/process.h"
#include "core/tasks/tasks.h"
#include "core/text/text.h"
#include "loaders/loader_services.h"
#include "platform/utf8_locale.h"
#include "versions/game_folders.h"
#include "versions/game_version.h"
#include "versions/libraries.h"

namespace fs = std::filesystem;

namespace {

// A file that is missing or can't be removed raises no error here, so a cleanup inside a catch
// block doesn't replace the error that is on its way.
void remove_quietly(const fs::path& path) {
    std::error_code ignored;
    fs::remove(path, ignored);
}

/// Versions become parts of addresses and of names of files.
void refuse_path(const std::string& version) {
    // "1.20.1" passes; "1/2" throws, and so does "1..2", as two dots in a row are refused wherever
    // they stand.
    if (version.find_first_of("/\\") != std::string::npos || version.find("..") != std::string::npos)
        throw Error("Ungültige Version: " + version);
}

/// The libraries in a service's record. The rest of it is read when the game starts.
std::vector<VersionLibrary> read_libraries(const std::string& text) {
    const json::Value record = json::parse(text);
    const json::Value* libraries = record.find("libraries");
    // A missing member, or one that is no array, counts as a record without libraries.
    if (libraries == nullptr || libraries->get<json::Array>() == nullptr) return {};
    return json::read_record_value<std::vector<VersionLibrary>>(*libraries);
}

/// Installers refuse a folder in which no launcher has left its profiles.
void write_launcher_profiles_stub(const fs::path& shared) {
    const fs::path file = shared / "launcher_profiles.json";
    // A file that is there stays untouched, as it may hold the profiles of another launcher.
    if (!path_exists(file, Links::followed))
        write_file_atomic(file, R"({"profiles":{},"settings":{},"version":3})");
}

/// Installers take any jar of the game that is there, also one that was left half-written. Without the game's
/// record nobody knows whether it is whole.
void ensure_game_jar(GameDownloads& downloads, const fs::path& jar, const std::optional<VersionDetail>& game,
                     std::stop_token stop) {
    // With the jar gone, the installer has nothing doubtful to take.
    if (!game || !game->downloads) return remove_quietly(jar);
    const DownloadEntry& client = game->downloads->client;
    downloads.ensure({jar, client.url, expected_file(client)}, FileCheck::digest, stop);
}

} // namespace

LoaderInstallation::LoaderInstallation(const Settings& settings, GameDownloads& downloads, JavaRuntimes& java,
                                       http::Web& web, const Environment& environment,
                                       std::chrono::milliseconds installer_time)
    : settings_(settings), downloads_(downloads), java_(java), web_(web), environment_(environment),
      installer_time_(installer_time) {}

bool LoaderInstallation::is_installed(const Profile& profile) const {
    if (profile.loader == ModLoader::vanilla) return true;
    // This comes before any path is made, as installer_of dereferences the loader version.
    if (profile.version.empty() || !profile.loaderVersion) return false;
    // A launcher killed in the middle of a run can leave both files behind: the record is there,
    // but so is the installer, and the answer is false.
    if (!path_exists(record_of(profile), Links::followed)) return false;
    // An installer writes the record first. It goes itself when it has done the rest, too.
    return !path_exists(installer_of(profile).path, Links::followed);
}

std::string LoaderInstallation::install(const Profile& profile, const JavaRuntimeInfo& java,
                                        std::stop_token stop) {
    const std::string id = installed_version_id(profile);
    if (profile.loader == ModLoader::vanilla) return id;
    refuse_path(profile.version);
    // A missing loader version throws here at the latest, so the code below may dereference it.
    refuse_path(profile.loaderVersion.value());

    // Asked before the wait, to tell a repair from a race. Two calls for a Forge version that
    // isn't there yet both get false; the first installs it, and the second then finds it
    // installed and skips the run. Had it been there from the start, both would run the installer.
    const bool was_installed = is_installed(profile);
    // This decides who waits for whom: Forge and NeoForge share one turn for the whole game
    // folder, whereas two Fabric installations get in each other's way only over the same record.
    const bool has_installer = profile.loader == ModLoader::forge || profile.loader == ModLoader::neoforge;
    // All installers write the same tools, and each removes what another has half-written.
    const OneAtATime::Turn turn =
        installations_.wait_for(has_installer ? settings_.resolve_game_dir() : record_of(profile), stop);
    if (!has_installer)
        install_from_service(profile, stop);
    else if (was_installed || !is_installed(profile)) // else somebody has installed it meanwhile
        run_installer(profile, java, stop);
    return id;
}

void LoaderInstallation::install_from_service(const Profile& profile, std::stop_token stop) {
    const GameFolders folders(settings_.resolve_game_dir());
    const fs::path file = folders.version_record(installed_version_id(profile));
    VersionDetail loader;
    std::string answer;
    // A record on disk saves the request, but its libraries are gone through below all the same,
    // so that missing ones are fetched again.
    if (std::optional<VersionDetail> record = read_version_record(file)) {
        loader = std::move(*record);
    } else {
        answer = fetch_loader_text(web_, profile.loader,
                                   "/" + percent_encode(profile.version) + "/" +
                                       percent_encode(*profile.loaderVersion) + "/profile/json",
                                   time_for_loader_record, stop);
        loader.libraries = read_libraries(answer);
    }
    // Collecting comes before the write, so that an answer at which it throws is not kept as a
    // record. An empty answer means that the record came from disk and needs no second writing.
    const std::vector<GameLibrary> libraries = collect_libraries(loader, nullptr, folders);
    if (!answer.empty()) write_file_atomic(file, answer); // it names no file outside that folder
    for_each_parallel(libraries, parallel_downloads(settings_.load_settings_or_default()), stop,
                      [&](const GameLibrary& library, std::stop_token inner) {
                          // A library without a jar or without an address has nothing to download.
                          if (library.jar && !library.jar->url.empty())
                              downloads_.ensure(*library.jar, FileCheck::size, inner);
                      });
}

void LoaderInstallation::run_installer(const Profile& profile, const JavaRuntimeInfo& java,
                                       std::stop_token stop) {
    constexpr std::size_t longest_output = 16 << 20;
    const fs::path shared = settings_.resolve_game_dir(), record = record_of(profile);
    const GameFolders folders(shared);
    // Empty when the game has no record here; ensure_game_jar then removes the jar instead of
    // checking it.
    const std::optional<VersionDetail> game = read_version_record(folders.version_record(profile.version));
    write_launcher_profiles_stub(shared);
    ensure_game_jar(downloads_, folders.client_jar(profile.version), game, stop);
    const GameFile installer = installer_of(profile);
    downloads_.ensure(installer, FileCheck::digest, stop);

    const std::string subject =
        profile.loader == ModLoader::forge ? "Forge installer " : "NeoForge installer ";
    Process::Options options;
    // Headless mode lets Java run without a display, and the last argument is the folder that the
    // installer is to fill.
    options.arguments = {java.path,      "-Djava.awt.headless=true", "-jar",
                         installer.path, "--installClient",          shared};
    options.folder = shared;
    options.variables = environment_.variables;
    ensure_utf8_locale(options.variables);
    FinishedProcess run;
    try {
        run = run_process(options, installer_time_, stop, longest_output);
    } catch (const Stopped&) {
        // The record is written early, so one from a stopped run may lack all the rest. Without
        // it, is_installed gives false.
        remove_quietly(record);
        throw;
    } catch (const SystemError& error) {
        throw Error(subject + "konnte nicht gestartet werden: " + error.what());
    }
    // A run that timed out or failed is treated like a stopped one, before the second run or any
    // of the errors below can leave this method.
    if (run.timed_out || run.exit.code != 0) remove_quietly(record);
    if (run.timed_out)
        throw Error(subject + "Timeout (5 Minuten überschritten — Netzwerkproblem oder JAR-Fehler)");
    // It packs jars and compares them with known digests. Some systems' Java packs other bytes, ours never.
    const bool packs_other_bytes = (run.output + run.errors).find("invalid outputs") != std::string::npos;
    // The second run starts over with a downloaded Java, still under the turn that install()
    // holds. If the source was already "bundled", there is no second run, and the result is judged
    // below.
    if (packs_other_bytes && java.source != "bundled") {
        const std::uint32_t major = required_java_major(profile, java_major_of(game));
        const JavaRuntimeInfo own =
            with_prefix("Java " + std::to_string(major) + " konnte nicht heruntergeladen werden: ",
                        [&] { return java_.download_java_runtime(major, stop); });
        return run_installer(profile, own, stop);
    }
    // The installer may go only now that the run is at its end, because is_installed takes a
    // record without an installer for a finished installation. After a failure the record is
    // already removed, so the answer stays false.
    remove_quietly(installer.path);
    if (run.exit.code != 0) {
        throw Error(subject + "fehlgeschlagen:\n" + to_valid_utf8(run.errors) + "\n" +
                    to_valid_utf8(run.output));
    }
    // An exit code of 0 isn't enough: without the record there is no version to start.
    if (!path_exists(record, Links::followed)) {
        const std::string id = installed_version_id(profile);
        throw Error(subject + "abgeschlossen, aber versions/" + id + "/" + id +
                    ".json wurde nicht erstellt. Mögliche Ursachen: Netzwerkfehler, fehlende Schreibrechte "
                    "oder incompatible Java-Version.");
    }
}

fs::path LoaderInstallation::record_of(const Profile& profile) const {
    return GameFolders(settings_.resolve_game_dir()).version_record(installed_version_id(profile));
}

GameFile LoaderInstallation::installer_of(const Profile& profile) const {
    // Forge's repository names a version together with its game, so "1.20.1" and "47.2.0" give
    // "1.20.1-47.2.0". NeoForge's version stands alone, as its first numbers tell the game. The
    // result serves twice, as the folder in the address and as part of the jar's name.
    const std::string version = profile.loader == ModLoader::forge
                                    ? profile.version + "-" + *profile.loaderVersion
                                    : *profile.loaderVersion;
    const std::string name = std::string(loader_name(profile.loader)) + "-" + version + "-installer.jar";
    GameFile installer{child_of(settings_.resolve_game_dir() / "tmp", name),
                       loader_address(profile.loader) + "/" + version + "/" + name,
                       {}};
    installer.in_repository = true;
    return installer;
}
