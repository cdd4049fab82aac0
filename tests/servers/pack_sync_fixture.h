// A game directory that joins servers and friends' worlds, whose packs are put in place there.
#pragma once

#include "app/launcher.h"
#include "app/rooms.h"
#include "core/text/text.h"
#include "folder_contents.h"
#include "ownership/game_files.h"
#include "servers/pack/server_pack_sync.h"
#include "stand_ins/error_of.h"
#include "stand_ins/pretended_catalog.h"
#include "stand_ins/pretended_jar.h"

namespace fs = std::filesystem;
using namespace servers;
using Kind = ownership::Bringer::Kind;

class PackSyncFixture : public LauncherTest {
protected:
    PackFile file(const std::string& target, const std::string& bytes) {
        return {target, fs::path(target).filename(), sha256_hex(bytes), 0,
                catalog.host_file(sha256_hex(bytes), bytes)};
    }
    static Manifest manifest_of(std::vector<PackFile> files) {
        return {1,        "s", "p",   "127.0.0.1",      1,       "r",  "c", "1.20.4",
                "fabric", "",  false, std::move(files), nullptr, false};
    }
    /// As a game sees it that starts now.
    PackSync sync_of(std::vector<PackFile> files) {
        return {manifest_of(std::move(files)), dir,
                bridge::read_mod_digests(bridge::list_profile_mods(dir), digests, {}), digests};
    }
    static std::string map_mod(char version) {
        return zip_of({{"fabric.mod.json", R"({"id":"map"})"}, {"version", std::string(1, version)}});
    }
    /// A friend's world that wants these versions of the mod.
    void visit_world_with_maps(const std::string& versions, const std::function<std::string(char)>& name_of) {
        std::vector<PackFile> mods{file("mods/chat.jar", "chat")};
        for (const char version : versions)
            mods.push_back(file("mods/" + name_of(version), map_mod(version)));
        ASSERT_EQ(synchronise(sync_of(mods)), "");
        EXPECT_TRUE(sync_of(mods).list_server_pack_changes().empty()) << "or it never ends";
    }
    /// Gives the error.
    std::string synchronise(const PackSync& sync,
                            const std::function<void(const fs::path& staging)>& between = {}) {
        return error_of([&] {
            const StagingFolder staging(dir);
            sync.prepare_server_pack(staging, launcher().web(), {.follows_redirects = false}, {});
            if (between) between(staging.path());
            Rooms& rooms = launcher().rooms();
            const OneAtATime::Turn turn = rooms.profiles.store.take_turns({dir}, {});
            ownership::GameFiles files(rooms.packs.context.base, dir, rooms.profiles.store.playing_in(dir),
                                       turn);
            sync.apply_prepared_server_pack(staging, files, {});
        });
    }

    /// As others than a server do.
    void work(const std::function<void(ownership::GameFiles&)>& change) {
        Rooms& rooms = launcher().rooms();
        const OneAtATime::Turn turn = rooms.profiles.store.take_turns({dir}, {});
        ownership::GameFiles files(rooms.packs.context.base, dir, rooms.profiles.store.playing_in(dir), turn);
        change(files);
    }
    ownership::Arrival arrival(const std::string& target, const std::string& bytes) {
        put_file(folder / "fetched", bytes);
        return {{target, {.sha256 = sha256_hex(bytes)}}, FileChange::MoveOf{folder / "fetched"}};
    }

    /// What the player installs, a platform knows.
    void bring(Kind kind, const std::string& target, const std::string& bytes) {
        ownership::Arrival file = arrival(target, bytes);
        if (kind == Kind::player)
            file.origin = {fs::path(target).filename(), "mods", "modrinth", "map", "Map", {}, {}, "mod"};
        work([&](ownership::GameFiles& files) { files.bring({kind}, std::move(file), {}); });
    }

    PretendedCatalog catalog{internet};
    FileDigests digests;
    const fs::path dir = folder / "game";
};
