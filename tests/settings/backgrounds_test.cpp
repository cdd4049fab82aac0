/*
 * Fills the backgrounds folder with pictures, videos and look-alikes, then checks which names the
 * launcher lists, in what order and with what kind and size.
 */
#include "stand_ins/launcher_fixture.h"

using Backgrounds = LauncherTest;

TEST_F(Backgrounds, AreThePlainPicturesAndVideosOfTheirFolder) {
    EXPECT_EQ(call_text("list_launcher_backgrounds"), "[]");
    const std::filesystem::path backgrounds = data_dir / "backgrounds";
    // Upper-case Z is expected before lower-case a.
    for (const char* name : {"a.webm", "Z.JPG", "notes.txt", "png", "folder.png/inner.png"})
        put_file(backgrounds / name, "123");
    std::filesystem::create_symlink("Z.JPG", backgrounds / "link.png");
    EXPECT_EQ(
        call_text("list_launcher_backgrounds"),
        R"([{"name":"Z.JPG","kind":"image","sizeBytes":3},{"name":"a.webm","kind":"video","sizeBytes":3}])");
}
