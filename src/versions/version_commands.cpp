#include "versions/version_commands.h"

void add_version_commands(Commands& commands, VersionList& versions, JavaRuntimes& java, Profiles& profiles,
                          GamePreparation& preparation,
                          std::function<std::shared_ptr<void>(const std::string& profile_id)> begin_launch) {
    commands.add("get_versions", {}, [&](std::stop_token stop) { return versions.get_versions(stop); });

    commands.add("get_java_status", {}, [&](std::stop_token stop) { return java.detect_java_status(stop); });
    commands.add("get_java_installations", {},
                 [&](std::stop_token stop) { return java.list_java_installations(stop); });
    commands.add("download_java", {"majorVersion"}, [&](std::stop_token stop, std::uint32_t major) {
        return java.download_java_runtime(major, stop);
    });

    commands.add("repair_profile_files", {"profileId"},
                 [&, begin_launch = std::move(begin_launch)](std::stop_token stop, std::string profile_id) {
                     const Profile profile = profiles.find_profile(profile_id);
                     const std::shared_ptr<void> launch = begin_launch ? begin_launch(profile_id) : nullptr;
                     GamePreparation::Options repair;
                     repair.check = FileCheck::digest;
                     repair.prepares_only = true;
                     preparation.prepare(profile, repair, stop);
                     return std::string("Profil-Reparatur abgeschlossen.");
                 });
}
