// Runs all measures, or those whose names are given.
#include "benchmarks/measures.h"

#include <algorithm>
#include <cstdio>
#include <iostream>
#include <string_view>
#include <vector>

int main(int count, char** arguments) {
    // The names are compared as a whole, so one with a space, such as "game start", must be a
    // single argument. The order here is the order of the runs.
    const std::pair<std::string_view, void (*)()> measures[] = {
        {"start", measure_program_start},
        {"profiles", measure_profiles},
        {"records", measure_records},
        {"installed mods", measure_installed_mods},
        {"modpacks", measure_modpacks},
        {"large modpack", measure_large_modpack},
        {"packs", measure_packs},
        {"pack archive", measure_pack_archive},
        {"downloads", measure_downloads},
        {"first installation", measure_first_installation},
        {"game start", measure_game_start},
        {"sharing", measure_sharing},
        {"server status", measure_server_status},
        {"heavy player", measure_heavy_player},
    };
    const std::vector<std::string_view> wanted(arguments + 1, arguments + count);
    // All names are checked before the first measure runs, so a mistyped one shows at once and not
    // after minutes of work.
    for (const std::string_view name : wanted) {
        if (std::ranges::count(measures, name, [](const auto& measure) { return measure.first; }) > 0)
            continue;
        std::cerr << "There is no measure \"" << name << "\". These are:\n";
        for (const auto& measure : measures) std::cerr << "  " << measure.first << '\n';
        return 1;
    }
    std::setvbuf(stdout, nullptr, _IOLBF, 0); // each number shows at once, also through a pipe
    // Goes through the table and not through the arguments: a name given twice runs once, and
    // without any names all measures run.
    for (auto [name, measure] : measures) {
        if (wanted.empty() || std::find(wanted.begin(), wanted.end(), name) != wanted.end()) measure();
    }
}
