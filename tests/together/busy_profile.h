// The built program with one profile in which every room has business: it holds one of the maker's modpacks,
// mandatory mods and the player's own files,
// a pack is applied to it at each launch, and a server wants a mod of it.
#pragma once

#include "app/online_program.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/pretended_backend.h"
#include "stand_ins/pretended_minecraft.h"
#include "stand_ins/pretended_modrinth.h"
#include "stand_ins/pretended_server_packs.h"

#include <atomic>

using json::Array, json::Object, json::Value;
using Names = std::vector<std::string>;
using Call = std::uint64_t;

class Gate {
public:
    void wait() const { is_open_.wait(false); }
    void open() {
        is_open_ = true;
        is_open_.notify_all();
    }

private:
    std::atomic<bool> is_open_ = false;
};

class BusyProfile : public testing::Test {
protected:
    BusyProfile();
    ~BusyProfile() override;

    void start();
    void quit();
    /// Ends the launcher in the middle of whatever it does, and its game, and starts the next one.
    enum class Ending { quit, kill };
    void interrupt(Ending ending);

    // Each of these brings a mod of its own, which the profile doesn't have yet.
    Call begin_update();      // new.jar, in the place of old.jar
    Call begin_application(); // alpha.jar
    Call begin_launch();      // core.jar, and the two above
    void begin_sync();        // chat.jar; the game asks for it
    Call begin_export();
    Call begin_deletion();
    /// "" when it succeeds.
    std::string failure_of(Call call);

    /// Starts the game as the profile is: what the works above bring is published only afterwards.
    void play_before_the_news();
    void publish_news();
    /// The game has the server's mod staged, which is installed when it ends.
    void stage_sync();
    void end_game();

    /// From now on, requests for this get their answer only when the gate is opened, or all are. That it is
    /// there is told at once.
    Gate& hold_up(const std::string& host, const std::string& path, PretendedAnswer answer);
    void hold_up_mod(const std::string& name);
    void wait_until_asked_for(const std::string& name);
    void release();

    /// A world that takes minutes to export, and no room on the disk.
    void add_huge_world();
    void wait_until_huge_world_is_read();

    bool is_listed();
    Names mods() const { return files_below(dir / "mods"); }
    void expect_players_files(const std::filesystem::path& game_dir);
    /// The stores can be read,
    /// and the profile is either gone with its files or plays with all that belongs to it.
    void expect_all_is_well();

    TemporaryFolder folder;
    const std::filesystem::path data_dir = folder / "data/torvane-launcher", exported = folder / "out/p.zip";
    PretendedInternet internet;
    PretendedMicrosoft microsoft{internet};
    PretendedMinecraft minecraft{internet};
    PretendedTorvane torvane{internet};
    PretendedBackend backend{internet, torvane};
    PretendedCatalog catalog{internet};
    PretendedModrinth modrinth{internet};
    PretendedServerPacks server_packs{internet, torvane, catalog};
    std::optional<OnlineProgram> launcher;
    Object player;
    std::string id, pack;
    std::filesystem::path dir;
    std::string sync_error; // the last that was heard

private:
    std::vector<std::shared_ptr<Gate>> gates_;
    bool was_killed_ = false;
};
