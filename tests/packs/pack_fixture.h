// A launcher with one pack, two Fabric profiles that are linked to it, and the platforms.
#pragma once

#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/pretended_curseforge.h"
#include "stand_ins/pretended_modrinth.h"

#include <gmock/gmock.h>

using json::Array, json::Object, json::Value;
using testing::EndsWith, testing::HasSubstr, testing::StartsWith;
using Names = std::vector<std::string>;
using Files = std::map<std::string, std::string>;

/// The contents of all files below a folder, by path.
Files contents_below(const std::filesystem::path& folder);
/// One member of each record of a list.
Names each(const Value& records, std::string_view key);

class PackTest : public LauncherTest {
protected:
    PackTest();

    /// The command for the pack: its result, or the text of its error.
    Value on_pack(const std::string& command, Object arguments = {});
    /// The same where both are texts.
    std::string say(const std::string& command, Object arguments = {});
    /// For the steps that lead up to what is tested: throws when the command fails.
    Value prepare(const std::string& command, Object arguments = {});

    /// Each is published later than the one before.
    void publish(PretendedModrinth::Version version);
    void add_entry(const std::string& project, const std::string& source = "modrinth",
                   const std::string& type = "mod");
    /// Publishes <project>.jar as "<project>-1" and adds its project.
    void add_mod(const std::string& project, const Array& dependencies = {});
    void add_template(const std::string& name, const std::string& content);
    void add_data(const std::string& path, const std::string& content, const std::string& strategy,
                  const std::string& game_version = "1.20.4");

    /// Throws when it fails. Gives the backup's id.
    std::string apply();
    std::string undo(const std::string& backup_id);
    /// As long as it is held, the profile's game counts as starting.
    std::shared_ptr<void> start_game(const std::string& profile_id);

    PretendedModrinth modrinth{internet};
    PretendedCurseForge curseforge{internet};
    std::string anna, ben, pack;
    std::filesystem::path anna_dir, ben_dir, pack_dir;

    const std::string undone = "Anwendung vollständig zurückgenommen";

private:
    int published_ = 1000;
};
