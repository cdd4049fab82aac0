/*
 * Runs the fuzz targets without a fuzzer, on the stored samples and on deeply nested inputs built
 * here. Both tests go through refusal_of, which gives the text of the Error, or nothing when the
 * input was taken.
 */
#include "core/error.h"
#include "core/files/files.h"
#include "fuzz/targets.h"
#include "stand_ins/launcher_program.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {

// Catches Error alone. The std::logic_error that a target throws for a broken promise gets through
// and fails the test, as does an unknown name.
std::string refusal_of(std::string_view name, const std::string& input) {
    const auto target = std::ranges::find(fuzz::targets(), name, &fuzz::Target::name);
    if (target == fuzz::targets().end()) throw std::logic_error("no such target");
    try {
        target->read(input);
    } catch (const Error& error) {
        return error.what();
    }
    return {};
}

// Samples that no longer pass would leave the fuzzer at the readers' first check.
TEST(FuzzCorpus, IsReadOrRefusedAsItsNamesSay) {
    for (const fuzz::Target& target : fuzz::targets()) {
        // Throws when the folder is missing, so a new target needs one of its own name.
        for (const fs::path& file :
             fs::directory_iterator(project_folder() / "tests/fuzz/corpus" / target.name)) {
            SCOPED_TRACE(file.string());
            const std::string refusal = refusal_of(target.name, read_file(file));
            EXPECT_EQ(!refusal.empty(), file.filename().string().starts_with("refused-")) << refusal;
        }
    }
}

// Longer than what the fuzzer tries.
TEST(FuzzCorpus, EndlessNestingIsRefused) {
    // The lists are never closed and so are broken anyway. What counts is that the reader gets to
    // its refusal before the stack runs out.
    const std::string lists(100'000, '[');
    const std::pair<const char*, std::string> cases[] = {
        {"record", lists},
        {"record", R"({"name":"a","shapes":[{"before the tag":)" + lists},
        {"bridge_line", R"({"token":)" + lists + "\n"},
        {"server_status", std::string("\xff\xff\x07\0\xa0\x8d\x06", 7) + R"({"description":)" + lists},
        {"modpack_index", R"({"unknown":)" + lists},
        {"manifest", R"({"pack":{"unknown":)" + lists},
        {"pack_file", "config/torvane_core/preferences.json\n" + lists},
        {"pack_file", "config/torvane_hud-client.toml\na = " + lists},
    };
    for (const auto& [target, input] : cases) EXPECT_NE(refusal_of(target, input), "") << input.substr(0, 50);
}

} // namespace
