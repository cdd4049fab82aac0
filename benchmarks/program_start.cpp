// How long a page waits for the launcher: from the start of the program to its first answer.
#include "benchmarks/measures.h"

#include "app/program.h"
#include "stand_ins/temporary_folder.h"

#include <algorithm>
#include <cstdio>

void measure_program_start() {
    TemporaryFolder folder;
    {
        Program launcher(folder);
        for (int i = 0; i < 20; ++i)
            launcher.call("create_profile", {{"name", "p"}, {"version", "1.20.4"}, {"loader", "vanilla"}});
        launcher.end();
    }
    std::vector<double> times;
    for (int round = 0; round < 21; ++round) {
        std::optional<Program> launcher;
        times.push_back(milliseconds([&] { launcher.emplace(folder).call("get_profiles"); }));
        launcher->end();
    }
    std::ranges::sort(times);
    std::printf("from the program's start to its first answer, with 20 profiles: %.1f ms\n",
                times[times.size() / 2]);
}
