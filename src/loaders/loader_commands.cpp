/*
 * Joins the page's commands for mod loaders to the code that lists, checks and installs them. The
 * handlers hold the objects they are given by reference, so these must outlive the commands.
 */
#include "loaders/loader_commands.h"

#include "loaders/loader_versions.h"

std::string install_loader(const Profile& profile, GamePreparation& preparation, JavaRuntimes& java,
                           LoaderInstallation& installation, std::stop_token stop) {
    // Vanilla needs neither Java nor an installer, so it returns before either is looked for:
    // "1.20.4" gives "1.20.4".
    if (profile.loader == ModLoader::vanilla) return profile.version;
    if (!profile.loaderVersion) throw Error("Keine Loader-Version im Profil gesetzt");
    const JavaRange range = preparation.suitable_java(profile, stop);
    return installation.install(profile, java.find_java_executable(range, stop), stop);
}

void add_loader_commands(Commands& commands, http::Web& web, Profiles& profiles, GamePreparation& preparation,
                         JavaRuntimes& java, LoaderInstallation& installation) {
    commands.add("get_loader_versions", {"gameVersion", "loader"},
                 [&](std::stop_token stop, std::string game_version, std::string loader) {
                     // A name that belongs to no loader counts as vanilla, for which the list is
                     // empty.
                     const ModLoader known = loader_named(loader).value_or(ModLoader::vanilla);
                     return list_loader_versions(web, known, game_version, stop);
                 });

    commands.add("get_loader_install_status", {"profileId"}, [&](std::string profile_id) {
        return installation.is_installed(profiles.find_profile(profile_id));
    });

    commands.add("install_loader", {"profileId"}, [&](std::stop_token stop, std::string profile_id) {
        // The turn lasts as long as work lives, so the profile stays taken until the installation
        // has ended or thrown.
        const Profiles::AtWork work = profiles.take_turn(profile_id, stop);
        return install_loader(work.profile, preparation, java, installation, stop);
    });
}
