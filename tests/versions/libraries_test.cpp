/*
 * Feeds small version records to collect_libraries and checks which jars and natives come out,
 * then tests maven paths, the unpacking of natives and the question about log4j. The helpers nest:
 * artifact() goes into library(), whose text goes into record(), and needed() flattens the result
 * into one line of file names. That line keeps the order of the result, so comparing it checks the
 * order too. The tests share no state; the one that writes files has its own temporary folder.
 */
#include "core/archive/archive.h"
#include "core/files/files.h"
#include "stand_ins/temporary_folder.h"
#include "versions/libraries.h"
#include "versions/logging_file.h"

#include <gtest/gtest.h>

namespace {

VersionDetail record(const std::string& libraries) {
    // mainClass is there because a record without it can't be read.
    return json::read_record_text<VersionDetail>(R"({"id":"x","mainClass":"M","libraries":[)" + libraries +
                                                 "]}");
}

std::string artifact(const std::string& path, const std::string& url = "https://l/x") {
    return R"({"path":")" + path + R"(","sha1":"","size":5,"url":")" + url + R"("})";
}

/// A library whose jar is called like its version.
std::string library(const std::string& name, const std::string& more = "") {
    // The extra text follows the downloads member, so it must begin with a comma.
    return R"({"name":")" + name + R"(","downloads":{"artifact":)" + artifact(name + ".jar") + "}" + more +
           "}";
}

/// What is needed, one word for each file.
std::string needed(const VersionDetail& version, const VersionDetail* parent = nullptr) {
    std::string files;
    for (const GameLibrary& found : collect_libraries(version, parent, GameFolders("/g"))) {
        if (found.jar) files += found.jar->path.filename().string() + " ";
        if (found.natives) files += "natives:" + found.natives->path.filename().string() + " ";
    }
    return files;
}

} // namespace

TEST(Libraries, FollowTheRulesForThisSystem) {
    // Without rules a library is kept, but an empty list of rules drops it. Among matching rules
    // the last one decides: allow followed by disallow for linux drops the library, while a
    // disallow for osx doesn't apply and leaves the allow standing. Actions are compared with
    // their exact case, and a rule that names just an arch counts as matching.
    const std::pair<const char*, bool> cases[] = {
        {"null", true},
        {"[]", false},
        {R"([{"action":"allow"}])", true},
        {R"([{"action":"Allow"}])", false},
        {R"([{"action":"allow","os":{"name":"linux"}}])", true},
        {R"([{"action":"allow","os":{"name":"windows"}}])", false},
        {R"([{"action":"allow","os":{"arch":"x86"}}])", true},
        {R"([{"action":"allow"},{"action":"disallow","os":{"name":"linux"}}])", false},
        {R"([{"action":"allow"},{"action":"disallow","os":{"name":"osx"}}])", true},
    };
    for (auto [rules, kept] : cases)
        EXPECT_EQ(needed(record(library("org:b:1", std::string(R"(,"rules":)") + rules))) != "", kept)
            << rules;
}

TEST(Libraries, CountOnceWhereTheLoaderBringsItsOwn) {
    // gl:3:natives-linux has a classifier and so counts as another library than gl:3; the loader's
    // gl:4 replaces the plain one alone. For org:old the loader's jar wins, yet the game's natives
    // are still needed. In "n-${arch}" the placeholder becomes 64.
    const VersionDetail game = record(
        library("org:asm:9.3") + "," + library("org:gl:3:natives-linux") + "," + library("org:gl:3") + "," +
        R"({"name":"org:old:1","natives":{"linux":"n-${arch}"},"downloads":{"classifiers":{"n-64":)" +
        artifact("old-n.jar") + R"(},"artifact":)" + artifact("old.jar") + "}}");
    const VersionDetail loader = record(library("org:asm:9.6") + "," + library("org:gl:4") + "," +
                                        library("org:old:2") + R"(,{"name":"org:asm:9.9"})");
    // The loader's libraries come first, followed by what the game adds. Of the loader's two asm
    // entries the first one counts.
    EXPECT_EQ(needed(loader, &game),
              "org:asm:9.6.jar org:gl:4.jar org:old:2.jar org:gl:3:natives-linux.jar natives:old-n.jar ");
}

TEST(Libraries, LieInRepositoriesUnderTheirNames) {
    // Slashes at the end of the repository shrink to one, and a fifth part of the name is ignored.
    // A name with fewer than three parts gives an empty path and address.
    const std::tuple<const char*, const char*, const char*, const char*> cases[] = {
        {"org.example:lib:1.2", "https://r//", "org/example/lib/1.2/lib-1.2.jar",
         "https://r/org/example/lib/1.2/lib-1.2.jar"},
        {"a:b:1:x:y", "https://r", "a/b/1/b-1-x.jar", "https://r/a/b/1/b-1-x.jar"},
        {"a:b", "https://r", "", ""}};
    for (auto [name, repository, path, url] : cases) {
        EXPECT_EQ(maven_path(name, repository).path, path);
        EXPECT_EQ(maven_path(name, repository).url, url);
    }
    // Just the first library yields a file: a:b:1 has no repository, a:b has no version, and c:d:1
    // has downloads with nothing in them.
    EXPECT_EQ(
        needed(record(
            R"({"name":"org.example:lib:1.2","url":"https://r"},{"name":"a:b:1"},{"name":"a:b","url":"https://r"},{"name":"c:d:1","downloads":{}})")),
        "lib-1.2.jar ");
}

TEST(Libraries, StayInTheirFolder) {
    for (const char* path : {"../x.jar", "/etc/x.jar", "a/../../x.jar", "a\\..\\..\\x.jar"}) {
        std::string text = artifact(path);
        // Doubles each backslash, since JSON would otherwise read it as an escape. Stepping by 2
        // passes both the new and the old one; a smaller step would find the same backslash again
        // and never end.
        for (std::size_t at = 0; (at = text.find('\\', at)) != text.npos; at += 2) text.insert(at, "\\");
        EXPECT_THROW(needed(record(R"({"name":"a:b:1","downloads":{"artifact":)" + text + "}}")), Error)
            << path;
    }
}

TEST(Libraries, UnpackNativesOnceAndRepairThem) {
    TemporaryFolder folder;
    // The last member lists the prefixes that are not unpacked.
    GameLibrary library{"a:b:1", 0, {}, GameFile{folder / "natives.jar", {}, {}}, {"META-INF/"}};
    ZipWriter archive(library.natives->path);
    archive.add_bytes("META-INF/MANIFEST.MF", "x");
    archive.add_bytes("libgl.so", "library");
    // The archive has to be finished before unpack_natives can read it.
    archive.finish();

    const std::filesystem::path natives = folder / "natives";
    auto unpacked = [&](FileCheck check) {
        unpack_natives(library, natives, check, {});
        return read_file(natives / "libgl.so");
    };
    EXPECT_EQ(unpacked(FileCheck::size), "library");
    EXPECT_FALSE(std::filesystem::exists(natives / "META-INF"));
    // Has the same 7 letters in capitals, so a check by size keeps it and only the digest reveals
    // the change. The "lib" further down has 3 bytes, which the size check does notice.
    write_file_atomic(natives / "libgl.so", "LIBRARY");
    EXPECT_EQ(unpacked(FileCheck::size), "LIBRARY");
    EXPECT_EQ(unpacked(FileCheck::digest), "library");
    write_file_atomic(natives / "libgl.so", "lib");
    EXPECT_EQ(unpacked(FileCheck::size), "library");
}

TEST(Libraries, TellWhetherLoggingIsSafe) {
    // Only log4j-core counts, so log4j-api gives false even at 2.17.0. The rows place the turning
    // point somewhere after 2.14.1 and no later than 2.17.0.
    const std::pair<const char*, bool> cases[] = {{"org.apache.logging.log4j:log4j-core:2.0-beta9", false},
                                                  {"org.apache.logging.log4j:log4j-core:2.14.1", false},
                                                  {"org.apache.logging.log4j:log4j-core:2.17.0", true},
                                                  {"org.apache.logging.log4j:log4j-api:2.17.0", false}};
    for (auto [name, safe] : cases) EXPECT_EQ(has_safe_logging({{name, 0, {}, {}, {}}}), safe) << name;
}
