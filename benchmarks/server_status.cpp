// A list of fifty game servers, all asked at once, beside the slowest of them asked alone.
#include "benchmarks/measures.h"

#include "app/online_program.h"
#include "stand_ins/pretended_game_server.h"
#include "stand_ins/temporary_folder.h"

#include <deque>

// Server n answers after 10 × n ms. Asked one after another they would take 12,750 ms, asked
// together little more than the 500 ms of the last, which is the measure beside it.
void measure_server_status() {
    constexpr int server_count = 50, rounds = 5;
    const std::string status = PretendedGameServer::status_packet(R"({"description":"Insel","favicon":")" +
                                                                  std::string(10'000, 'A') + R"("})");
    // A deque leaves its elements where they are when it grows, so a running server is never
    // moved.
    std::deque<PretendedGameServer> servers;
    for (int number = 1; number <= server_count; ++number)
        servers.emplace_back(
            PretendedGameServer::Reply{.bytes = status, .delay = std::chrono::milliseconds(10 * number)});

    TemporaryFolder folder;
    PretendedInternet internet;
    OnlineProgram launcher(folder, internet);
    const auto address_of = [](const PretendedGameServer& server) {
        return json::Object{{"address", "127.0.0.1"}, {"port", server.port()}};
    };
    // Begins all the queries before it waits for the first answer; waiting within the first loop
    // would add up the delays. An answer without "ok" throws, so that a quick failure cannot pass
    // for a quick round.
    const auto ask_all = [&] {
        std::vector<std::uint64_t> calls;
        for (const PretendedGameServer& server : servers)
            calls.push_back(launcher.begin("query_server_status", address_of(server)));
        for (const std::uint64_t call : calls) {
            const json::Value said = launcher.answer_to(call);
            if (!said.find("ok")) throw std::runtime_error(said.text_at("error"));
        }
    };
    compare("the status of 50 servers", "of the slowest alone", rounds, ask_all,
            [&] { launcher.run("query_server_status", address_of(servers.back())); });
    launcher.end();
}
