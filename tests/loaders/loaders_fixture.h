// The loader commands, with the parts that they use and a profile to install loaders for.
#pragma once

#include "loaders/loader_commands.h"
#include "stand_ins/pretended_game.h"
#include "stand_ins/pretended_loaders.h"
#include "versions/versions_fixture.h"

class LoadersTest : public VersionsTest {
protected:
    LoadersTest() {
        make_playable(minecraft);
        minecraft.publish();
        install_java(data / "java/jre-17", "17.0.2");
        add_loader_commands(commands, web, profiles, preparation, java, installation);
    }

    /// The command's result as JSON, or its error.
    std::string call(const std::string& command, const json::Object& arguments) {
        try {
            return commands.run(command, arguments);
        } catch (const Error& error) {
            return error.what();
        }
    }

    /// Chooses what the next two are about.
    void choose(ModLoader loader, const std::optional<std::string>& version) {
        profile = profiles.add_new_profile("p", minecraft.version, loader, version);
    }
    std::string install() { return call("install_loader", {{"profileId", profile.id}}); }
    std::string status() { return call("get_loader_install_status", {{"profileId", profile.id}}); }

    PretendedMinecraft minecraft{internet};
    Profile profile;
    LoaderInstallation installation{settings, downloads, java, web, environment};
    GamePreparation preparation{settings, profiles, versions, java, downloads, events, {}};
    Commands commands;
};
