/*
 * Registers the commands for versions, Java and repair, each a thin call into the object that does
 * the work. The handlers capture by reference, so those objects must live as long as the commands
 * can be called.
 */
#include "versions/version_commands.h"

void add_version_commands(Commands& commands, VersionList& versions, JavaRuntimes& java, Profiles& profiles,
                          GamePreparation& preparation) {
    commands.add("get_versions", {}, [&](std::stop_token stop) { return versions.get_versions(stop); });

    commands.add("get_java_status", {}, [&](std::stop_token stop) { return java.detect_java_status(stop); });
    commands.add("get_java_installations", {},
                 [&](std::stop_token stop) { return java.list_java_installations(stop); });
    commands.add("download_java", {"majorVersion"}, [&](std::stop_token stop, std::uint32_t major) {
        return java.download_java_runtime(major, stop);
    });

    commands.add("repair_profile_files", {"profileId"}, [&](std::stop_token stop, std::string profile_id) {
        // `work` lives until the handler returns, so the turn is held during the whole
        // preparation, which also reads its profile from there.
        const Profiles::AtWork work = profiles.take_turn_between_games(profile_id, stop);
        GamePreparation::Options repair;
        repair.check = FileCheck::digest;
        repair.prepares_only = true;
        preparation.prepare(work.profile, repair, stop);
        return std::string("Profil-Reparatur abgeschlossen.");
    });
}
