/*
 * Fills one mods folder with jars that are whole, cut, empty, prefixed, linked or piped, and
 * checks which of two sets each name lands in.
 */
#include "modpacks/mod_archives.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/pretended_jar.h"

#include <sys/stat.h>

namespace fs = std::filesystem;

TEST(ModArchives, OnlyWhatIsProvenToBeNoArchiveCountsAsBroken) {
    const TemporaryFolder game_dir;
    const fs::path mods = game_dir / "mods";
    const std::string jar = jar_of("a");
    put_file(mods / "whole.jar", jar);
    put_file(mods / "half.jar", jar.substr(0, jar.size() / 2));
    put_file(mods / "behind.jar", jar_of("another") + jar);
    put_file(mods / "empty.jar", "");
    fs::create_symlink("circle.jar", mods / "circle.jar");
    fs::create_symlink("/unplugged/disk.jar", mods / "away.jar");
    ASSERT_EQ(mkfifo((mods / "pipe.jar").c_str(), 0600), 0);

    // The two links and the pipe belong in neither set: a file that cannot be read gives no proof
    // of damage.
    const modpacks::ModArchives found = modpacks::find_broken_mod_archives(game_dir, {});
    EXPECT_EQ(found.broken, (std::set<std::string>{"empty.jar", "half.jar"}));
    EXPECT_EQ(found.whole, (std::set<std::string>{"behind.jar", "whole.jar"}));
}
