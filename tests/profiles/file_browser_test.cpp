/*
 * Checks how the files of a profile's game directory are listed, read, replaced, imported and
 * shown as a tree. The helpers turn listings and trees into one line of text, so that order, kind
 * and marks are compared at once, and errors are compared by their message. Many cases are about
 * paths: which ones are refused as invalid, which lie outside the game directory, and where links
 * are not followed.
 */
#include "profiles/file_browser.h"
#include "profiles/file_tree.h"
#include "profiles/profile_fixture.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace {

/// Works in the game directory of the one profile.
class FileBrowserTest : public ProfileTest {
protected:
    const std::string id = profiles.selected_profile().id;
    const fs::path game = game_dir(profiles.selected_profile());

    FileBrowserTest() { fs::create_directories(game); }

    // A folder's name gets a slash, and a space follows each entry.
    std::string names(const std::string& relative_path) {
        std::string names;
        for (const ProfileDirEntry& entry : list_profile_folder(profiles, id, relative_path)) {
            names += entry.name + (entry.isDir ? "/ " : " ");
        }
        return names;
    }
    // Here an exclamation mark stands behind what cannot be picked.
    std::string tree(const fs::path& root) {
        std::string text;
        for (const ProfileTreeEntry& entry : build_profile_tree_root(root)) {
            text += entry.path + (entry.directory ? "/" : "") + (entry.selectable ? " " : "! ");
        }
        return text;
    }
};

} // namespace

TEST_F(FileBrowserTest, ListsOneFolder) {
    EXPECT_EQ(names("missing"), "");
    for (const char* file : {"b", "a", "Ärger.txt", "A/x", "mods/m.jar", ".fabric/x", "line\nfeed", "w\\x"}) {
        make_file(game / file);
    }
    make_file(game / "bad\xff");
    fs::create_directory_symlink(game / "A", game / "link");
    // Folders come before files, and Ärger.txt comes last because its first byte lies above the
    // ASCII letters. The dot folder is left out, the link to a folder stands among the files, and
    // the byte that is not valid UTF-8 is replaced.
    EXPECT_EQ(names(""), "A/ mods/ a b bad\uFFFD line\nfeed link w\\x Ärger.txt ");
    EXPECT_EQ(names("."), names(""));
    EXPECT_EQ(names("mods\\"), "m.jar ");

    auto refused = [&](const std::string& path) { return error_of([&] { names(path); }); };
    // Two dots are refused anywhere in the path, even inside a name as in a..b, and with either
    // kind of slash.
    for (const char* path : {"mods/../A", "mods\\..\\A", "a..b"})
        EXPECT_EQ(refused(path), "Ungültiger Pfad.");
    EXPECT_EQ(refused(folder.path()), "Pfad liegt außerhalb des Spielverzeichnisses.");
    // An absolute path that doesn't exist gives an empty listing like any missing folder, while
    // the existing one above is refused.
    EXPECT_EQ(refused("/missing"), "");
    EXPECT_EQ(error_of([&] { list_profile_folder(profiles, "p1", ""); }), "Profil 'p1' nicht gefunden");
}

TEST_F(FileBrowserTest, ReadsAndReplacesTextFiles) {
    make_file(game / "config/a.txt", "old");
    // Exactly 2 MiB, 2 × 1024 × 1024 bytes, can still be read; one byte more is too large.
    make_file(game / "largest", std::string(2'097'152, 'a'));
    make_file(game / "larger", std::string(2'097'153, 'a'));
    make_file(game / "binary", "\xff");
    auto read = [&](const std::string& path) {
        return error_of([&] { read_profile_text_file(profiles, id, path); });
    };
    EXPECT_EQ(read_profile_text_file(profiles, id, "config\\a.txt"), "old");
    EXPECT_EQ(read("largest"), "");
    EXPECT_EQ(read("larger"), "Datei ist zu groß zum Anzeigen (max 2 MB).");
    EXPECT_EQ(read("binary"), "stream did not contain valid UTF-8");
    EXPECT_EQ(read("config"), "Datei nicht gefunden.");
    EXPECT_EQ(read("/etc/hostname"), "Pfad liegt außerhalb des Spielverzeichnisses.");
    // The profile is unknown too, so this shows that the path is checked first.
    EXPECT_EQ(error_of([&] { read_profile_text_file(profiles, "p1", "../x"); }), "Ungültiger Pfad.");

    write_existing_profile_file(profiles, id, "config/a.txt", "new\r\n");
    EXPECT_EQ(read_file(game / "config/a.txt"), "new\r\n");
    // Writing only replaces what exists; a missing file is an error and is not created.
    EXPECT_EQ(error_of([&] { write_existing_profile_file(profiles, id, "b.txt", ""); }),
              "Datei nicht gefunden.");
    EXPECT_FALSE(fs::exists(game / "b.txt"));
}

TEST_F(FileBrowserTest, CopiesFilesInUnderFreeNames) {
    auto import = [&](std::vector<std::string> sources, const std::string& to = "") {
        return copy_files_into_profile_folder(profiles, id, to, sources);
    };
    std::vector<std::string> sources;
    for (const char* name : {"options.txt", "README", ".env", "pack.tar.gz"}) {
        make_file(folder / "from" / name, "new");
        make_file(game / name, "old");
        sources.push_back(folder / "from" / name);
    }
    make_file(game / "options (2).txt");
    fs::create_symlink(folder / "from/README", folder / "from/link");
    // A folder, a link and a missing file are passed over without an error, and the result names
    // only the copied files.
    for (const char* skipped : {"from", "from/link", "missing"}) sources.push_back(folder / skipped);
    // The number goes before the last extension, hence pack.tar (2).gz; the leading dot of .env
    // does not begin one. For options.txt the 2 is taken, so it becomes 3.
    EXPECT_EQ(import(sources),
              (std::vector<std::string>{"options (3).txt", "README (2)", ".env (2)", "pack.tar (2).gz"}));
    EXPECT_EQ(read_file(game / "options.txt"), "old");
    EXPECT_EQ(read_file(game / "options (3).txt"), "new");

    const std::string source = folder / "from/README";
    EXPECT_EQ(error_of([&] { import({source}, "missing"); }), "Zielordner existiert nicht.");
    EXPECT_EQ(error_of([&] { import({source}, folder.path()); }),
              "Pfad liegt außerhalb des Spielverzeichnisses.");
    EXPECT_EQ(error_of([&] { import(std::vector(65, source)); }), "Höchstens 64 Dateien auf einmal.");
    // One byte more than 2 GiB, reached by setting the length without writing the content.
    fs::resize_file(folder / "from/README", 2'147'483'649);
    EXPECT_EQ(error_of([&] { import({source}); }), source + " ist zu groß.");
}

TEST_F(FileBrowserTest, NeverOverwritesUnderTheLastName) {
    make_file(folder / "x", "new");
    make_file(game / "x");
    // Takes the plain name and the numbers 2 to 999, after which the process id is the last number
    // tried. That name is taken as well, so the copy has to fail instead of replacing the file.
    for (int number = 2; number <= 999; ++number) make_file(game / ("x (" + std::to_string(number) + ")"));
    const fs::path last = game / ("x (" + std::to_string(getpid()) + ")");
    make_file(last, "kept");
    EXPECT_EQ(error_of([&] { copy_files_into_profile_folder(profiles, id, "", {folder / "x"}); }),
              "File exists (os error 17)");
    EXPECT_EQ(read_file(last), "kept");
}

TEST_F(FileBrowserTest, ShowsTheTreeWithWhatCannotBePicked) {
    for (const char* file : {"options.txt", "config/auth.json", "config/b/c.txt", "hs_err_pid1.log",
                             "logs/latest.log", "mods/a.jar", "w\\x"}) {
        make_file(game / file);
    }
    make_file(game / "bad\xff");
    fs::create_directory_symlink(game / "config", game / "link");
    // Folders and files are mixed by name, with a folder's content right behind it. The content of
    // logs is left out, the link is not entered, and w\x is shown with a slash but can't be
    // picked.
    EXPECT_EQ(
        tree(game),
        "bad\uFFFD! config/ config/auth.json! config/b/ config/b/c.txt hs_err_pid1.log! link! logs/! mods/ "
        "mods/a.jar options.txt w/x! ");
    // The directory is ignored when a profile is given; these are the 12 entries listed above.
    EXPECT_EQ(build_profile_file_tree(profiles, id, "/ignored").size(), 12u);

    auto failure = [&](std::optional<std::string> profile, std::optional<std::string> directory) {
        return error_of([&] { build_profile_file_tree(profiles, profile, directory); });
    };
    EXPECT_EQ(failure({}, {}), "Spielordner auswählen");
    EXPECT_EQ(failure("p1", {}), "Profil nicht gefunden");
    EXPECT_EQ(failure({}, folder / "missing"), "Spielordner nicht gefunden");
    EXPECT_EQ(failure({}, ""), "Spielordner nicht gefunden");
    // The message names the link itself, not the folder asked for beneath it.
    EXPECT_EQ(failure({}, game / "link/b"),
              "Verknüpfter Pfad wird nicht verändert: " + (game / "link").string());

    // A game directory that is itself a link is followed when it is found through its profile, but
    // refused when the same path is given as a directory.
    fs::rename(game, folder / "larger disk");
    fs::create_directory_symlink(folder / "larger disk", game);
    EXPECT_EQ(build_profile_file_tree(profiles, id, {}).size(), 12u);
    EXPECT_EQ(failure({}, game), "Verknüpfter Pfad wird nicht verändert: " + game.string());
}

TEST_F(FileBrowserTest, BoundsTheTree) {
    fs::path deep = folder / "deep";
    for (int level = 0; level < 32; ++level) deep /= "d";
    make_file(deep / "file");
    // 32 nested folders and the file in the deepest make 33 entries; a file one folder deeper goes
    // beyond the limit.
    EXPECT_EQ(build_profile_tree_root(folder / "deep").size(), 33u);
    make_file(deep / "d/file");
    EXPECT_EQ(error_of([&] { tree(folder / "deep"); }), "Ordnerstruktur ist zu tief");
}
