// Exporting a profile of worlds, which shrink, and jars, which don't, and unpacking it again, beside the
// usual programs at their fastest level.
#include "benchmarks/measures.h"
#include "core/archive/archive.h"
#include "core/crypto/crypto.h"
#include "core/environment.h"
#include "core/files/files.h"
#include "core/process.h"
#include "stand_ins/temporary_folder.h"

namespace fs = std::filesystem;

namespace {

// Each kind makes 75 × 4 MB = 300 MB, so both together are the 600 MB that the printed text names;
// change them together.
constexpr std::size_t file_size = 4'000'000, files_of_a_kind = 75;

// The generator starts from the file's number, so a number gives the same bytes in each run while
// different numbers give different worlds. Repeated block names shrink well, the three bytes after
// each name much less.
std::string world(std::size_t number) {
    static const char* const blocks[] = {"minecraft:stone", "minecraft:oak_log", "minecraft:water",
                                         "minecraft:chest"};
    std::string bytes;
    std::uint32_t state = static_cast<std::uint32_t>(number) + 1;
    // The size is looked at before a piece is added, and the longest piece has 17 + 3 bytes, so a
    // world can end up to 19 bytes past file_size. That stays far below the 2 * file_size that
    // unpack passes on.
    while (bytes.size() < file_size) {
        state = state * 1103515245 + 12345;
        // Shifting 32 bits by 30 leaves the top two, a number from 0 to 3: just the indexes of the
        // four names.
        bytes += blocks[state >> 30];
        bytes.append(reinterpret_cast<const char*>(&state), 3);
    }
    return bytes;
}

void make_profile(const fs::path& folder) {
    for (std::size_t number = 0; number < files_of_a_kind; ++number) {
        write_file_atomic(folder / "mods" / (std::to_string(number) + ".jar"), random_bytes(file_size));
        write_file_atomic(folder / "saves" / (std::to_string(number) + ".mca"), world(number));
    }
}

void pack(const fs::path& folder, const fs::path& target) {
    ZipWriter writer(target);
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder)) {
        if (!entry.is_regular_file()) continue;
        Digest digest(DigestKind::sha256); // the launcher lists one for each file
        // Names are taken relative to the folder, such as "saves/0.mca", so that unpack can put
        // them below another folder.
        writer.add_file(entry.path().lexically_relative(folder).native(), entry.path(),
                        ZipWriter::Method::deflated, {}, [&](std::string_view piece) { digest.add(piece); });
        // Nobody needs the text here, but finishing the digest belongs to the work that is timed.
        digest.hex();
    }
    writer.finish();
}

void unpack(const fs::path& archive, const fs::path& folder) {
    // Clearing the last round's files counts towards our time, as it does on unzip's side, where
    // remove_all also stands inside the timed work.
    fs::remove_all(folder);
    ArchiveReader reader(archive);
    while (const auto entry = reader.next()) {
        const fs::path target = path_inside(folder, entry->name).value();
        fs::create_directories(target.parent_path());
        reader.extract_to(target, 2 * file_size);
    }
}

void run(const fs::path& folder, std::vector<std::string> arguments) {
    Process::Options program;
    program.arguments = std::move(arguments);
    program.folder = folder;
    program.variables = Environment::of_process().variables;
    const Finished finished = run_process(std::move(program), std::chrono::minutes(10));
    // A failed program throws with what it wrote to its error output, so that its short run can't
    // pass for a fast one.
    if (finished.exit.code != 0) throw std::runtime_error(finished.errors);
}

} // namespace

void measure_archives() {
    const TemporaryFolder folder;
    const fs::path profile = folder / "profile";
    make_profile(profile);
    const std::string ours = folder / "ours.zip", theirs = folder / "theirs.zip";

    const auto pack_ours = [&] { pack(profile, ours); };
    compare("exporting 600 MB of worlds and jars with their digests", "zip -1", 3, pack_ours, [&] {
        // zip adds to an archive that already exists, so the last round's must go first. In the
        // first round there is none, and remove just returns false.
        fs::remove(theirs);
        run(profile, {"zip", "-1", "-q", "-r", theirs, "."});
    });
    // This has to come before the next comparison, in which bsdtar writes over the archive that
    // zip made.
    std::printf("  %ju kB; zip -1: %ju kB\n", fs::file_size(ours) / 1000, fs::file_size(theirs) / 1000);
    compare("the same", "bsdtar at level 1", 3, pack_ours, [&] {
        run(profile,
            {"bsdtar", "--format", "zip", "--options", "zip:compression-level=1", "-cf", theirs, "."});
    });
    // We and unzip both unpack ours.zip as the last pack_ours left it, so this comparison must
    // follow the others.
    compare(
        "unpacking it", "unzip", 3, [&] { unpack(ours, folder / "ours"); },
        [&] {
            fs::remove_all(folder / "theirs");
            run(folder, {"unzip", "-q", ours, "-d", "theirs"});
        });
}
