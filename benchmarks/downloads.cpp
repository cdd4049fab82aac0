// Thousands of small files from one server, as when a game is first installed: with us, and with curl.
#include "benchmarks/file_server.h"
#include "benchmarks/measures.h"

#include "core/files/file_digests.h"
#include "core/files/files.h"
#include "core/http/web.h"
#include "core/tasks/tasks.h"
#include "stand_ins/temporary_folder.h"

#include <random>
#include <stdexcept>
#include <thread>

namespace fs = std::filesystem;

namespace {

// The same number of callers goes to run_parallel and to curl's --parallel-max, so that both sides
// work equally wide.
constexpr std::size_t file_count = 4000, callers = 16;
constexpr int rounds = 9;

struct File {
    std::string path; // "0f/0f8c…": named like the game's assets by its digest
    std::string sha1;
    std::size_t size;
};

// The fixed seed gives the same sequence of sizes in each run, which keeps the runs comparable.
// The files are stored below the folder under the paths that are later asked for.
std::vector<File> make_files(const fs::path& folder) {
    std::mt19937 random(1);
    // Both ends are included: from 1 KiB to 30 KiB.
    std::uniform_int_distribution<std::size_t> size(1 << 10, 30 << 10);
    std::vector<File> files;
    for (std::size_t i = 0; i < file_count; ++i) {
        const std::string content = random_bytes(size(random));
        const std::string sha1 = digest_hex(DigestKind::sha1, content);
        // The first two hex digits name the subfolder, so the 4,000 files spread over at most 256
        // folders, about 16 in each.
        files.push_back({sha1.substr(0, 2) + "/" + sha1, sha1, content.size()});
        TemporaryFile file(folder / files.back().path);
        file.write(content);
        file.replace_target();
    }
    return files;
}

// Clock, log and web are made anew in each call, so no round profits from objects of the one
// before. Their making is part of the measured time.
void fetch_with_us(const std::string& server, const std::string& certificate, const std::vector<File>& files,
                   const fs::path& into) {
    Clock clock;
    DiagnosticLog log(into, clock);
    Environment environment;
    // The server's certificate is signed by itself, so it has to be named here as one to trust.
    // For the plain address it plays no part.
    environment.variables["SSL_CERT_FILE"] = certificate;
    http::Web web(environment, clock, log, into / "pauses.json");
    run_parallel(files.size(), callers, {}, [&](std::size_t i, std::stop_token stop) {
        web.download({}, {.url = server + files[i].path}, into / files[i].path,
                     {.size = files[i].size, .sha1 = files[i].sha1}, stop);
    });
}

// Reads the files back and throws at the first whose SHA-1 differs from the one it was made with.
// It runs after compare, so this reading isn't in the times.
void check(const std::vector<File>& files, const fs::path& folder) {
    for (const File& file : files) {
        if (read_digests(folder / file.path, {.sha1 = true}).sha1 != file.sha1)
            throw std::runtime_error("damaged: " + file.path);
    }
}

} // namespace

void measure_downloads() {
    TemporaryFolder folder;
    fs::permissions(folder, fs::perms(0755)); // nginx reads as another user when root starts it
    const std::vector<File> files = make_files(folder / "files");
    const FileServer server(folder);
    for (const std::string& address : {server.plain(), server.encrypted()}) {
        // Both counters go up once per call, and compare calls each side `rounds` times. So the
        // rounds write to us/0 to us/8 and curl/0 to curl/8, and curl finds a list for each.
        int round = 0, curl_round = 0;
        auto target = [&](const char* whose, int number) { return folder / whose / std::to_string(number); };
        // curl reads its addresses and targets from a file, written beforehand.
        for (int i = 0; i < rounds; ++i) {
            std::string list;
            // curl pairs each output with the url before it, so the two lines must stay together
            // and in this order.
            for (const File& file : files)
                list += "url=" + address + file.path +
                        "\noutput=" + (target("curl", i) / file.path).string() + "\n";
            // The second pass writes over the lists of the first, now with the encrypted
            // addresses.
            write_file_atomic(folder / ("list" + std::to_string(i)), list);
        }
        // The part before the colon, "http" or "https", tells the two passes apart in the output.
        compare(
            "4,000 files from " + address.substr(0, address.find(':')), "curl", rounds,
            [&] { fetch_with_us(address, server.certificate(), files, target("us", round++)); },
            [&] {
                run_program({"curl", "--silent", "--parallel", "--parallel-max", std::to_string(callers),
                             "--create-dirs", "--cacert", server.certificate(), "--config",
                             (folder / ("list" + std::to_string(curl_round++))).string()});
            });
        for (int i = 0; i < rounds; ++i) {
            check(files, target("us", i));
            check(files, target("curl", i));
        }
        // The encrypted pass counts its rounds from 0 again and would otherwise meet the files of
        // the plain one.
        fs::remove_all(folder / "us");
        fs::remove_all(folder / "curl");
    }
}
