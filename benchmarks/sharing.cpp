// The largest share on its way through the built launcher, with the memory that it takes and how soon a
// cancel ends it; and an instance of another launcher, beside a copy that is flushed too.
#include "benchmarks/measures.h"

#include "sharing/sharing_player.h"
#include "stand_ins/error_of.h"

namespace {

// Eight mods of 66,060,288 bytes come to 504 MiB, and 2000 region files of 250,000 bytes to 500
// MB.
constexpr std::size_t file_size = 63 << 20, mod_count = 8, region_count = 2000;
constexpr int rounds = 3;

// Each step needs the one before: the draft from preparing is published, and the code from
// publishing is imported. The same draft is then published again to be cancelled.
void measure_share(SharingPlayer& player, PretendedInternet& internet, PretendedShares& shares) {
    const fs::path game = player.program->create_profile("Insel", "1.20.4");
    json::Array paths;
    for (std::size_t number = 0; number < mod_count; ++number) {
        const std::string path = "mods/" + std::to_string(number) + ".jar";
        put_file(game / path, random_bytes(file_size));
        paths.push_back(path);
    }

    json::Value draft;
    compare(
        "preparing the largest share", "zip -1", 1, [&] { draft = player.prepare(game, paths); },
        [&] {
            run_program({"zip", "-1", "-q", "-r", player.folder / "theirs.zip", "."}, game);
        });
    std::string code;
    std::printf("publishing it: %.0f ms\n",
                milliseconds([&] { code = player.publish(draft).text_at("code"); }));
    internet.forget_requests();
    std::printf("importing it: %.0f ms\n", milliseconds([&] { player.import(code); }));
    // Read before the trial of the cancel, so it covers preparing, publishing and importing.
    // 100,000 kilobytes are printed as 102 MB.
    std::printf("the launcher's memory at most: %ju MB\n",
                player.most_memory_in_kilobytes() * 1024 / 1'000'000);

    // Atomic, so that the function given to `shares` may set it from another thread than the one
    // that reads it.
    std::atomic<std::chrono::steady_clock::time_point> cancelled;
    // Holds back the answer to an upload for ten seconds and sends the cancel meanwhile. A
    // launcher that waited for that answer would show about 10,000 ms. The command is sent as a
    // raw line because publish is still waiting for its own answer.
    shares.meddle([&](const PretendedRequest& request, PretendedAnswer& answer) {
        if (request.method != "PUT") return;
        answer.delay_milliseconds = 10'000;
        cancelled = std::chrono::steady_clock::now();
        player.program->send(R"({"id":2,"command":"profile_share_cancel","args":{"operationId":")" +
                             operation_id + "\"}}\n");
    });
    // publish has to fail, and with this message. Any other ending throws, so that its time is not
    // printed as that of a cancel.
    const std::string said = error_of([&] { player.publish(draft); });
    if (!said.ends_with("Vorgang abgebrochen")) throw std::runtime_error("not cancelled: " + said);
    const std::chrono::duration<double, std::milli> took =
        std::chrono::steady_clock::now() - cancelled.load();
    std::printf("a cancel within a chunk: %.0f ms\n", took.count());
    // The function above refers to local variables, so it must be gone before they are.
    shares.meddle({});
}

void measure_instance(SharingPlayer& player) {
    const fs::path instance = player.folder / "data/multimc/instances/old", copy = player.folder / "copy";
    put_file(instance / "instance.cfg", "name=Alt");
    put_file(instance / "mmc-pack.json", R"({"components":[{"uid":"net.minecraft","version":"1.20.4"}]})");
    for (std::size_t number = 0; number < region_count; ++number) {
        put_file(instance / ".minecraft/saves/W/region" / std::to_string(number), random_bytes(250'000));
    }
    // Flushes the new files first; otherwise the timed part would also wait for their writing.
    run_program({"sync", "-f", instance});
    // Scanned once, ahead of the rounds, so the time is that of the import alone.
    const json::Object arguments = {{"instances", player.program->run("scan_all_external_launchers")},
                                    {"categories", json::Object{{"worlds", true}}}};
    compare(
        "importing an instance of 500 MB", "cp -r and sync", rounds,
        [&] { player.program->run("import_external_instances", arguments); },
        [&] {
            run_program({"cp", "-r", instance, copy});
            run_program({"sync", "-f", copy});
        },
        [&] { fs::remove_all(copy); });
}

} // namespace

// The player is declared last and so destroyed first, while the services it refers to still exist.
// The share is measured before the instance, so the instance has no part in the peak of memory.
void measure_sharing() {
    PretendedInternet internet;
    PretendedTorvane torvane(internet);
    PretendedShares shares(internet, torvane);
    SharingPlayer player(internet, torvane, "anna");
    measure_share(player, internet, shares);
    measure_instance(player);
}
