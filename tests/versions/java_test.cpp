/*
 * Runs JavaRuntimes against shell scripts that pose as Java, in a temporary data folder and with a
 * pretended internet. The first tests cover the search: which program fits a range, and when a
 * remembered version is trusted instead of starting the program again. The download tests add a
 * service that answers from the strings runtimes and kits, read at each request, so a test sets
 * them before it calls download_java_runtime. Steps within a test build on each other, because
 * answers are remembered both in the object and in a file in the data folder.
 */
#include "core/crypto/crypto.h"
#include "versions_fixture.h"

#include <fstream>
#include <future>

namespace {

// Far above the versions of real Java, so that a Java already on the machine doesn't fit.
constexpr JavaRange any_99{99, 99};

// Counts direct entries, hidden ones included, so leftovers of an unfinished download show up.
// With the error code, a missing folder gives the end iterator and thus 0 instead of an exception.
int entries_of(const std::filesystem::path& folder) {
    std::error_code missing;
    return static_cast<int>(std::distance(std::filesystem::directory_iterator(folder, missing), {}));
}

} // namespace

class JavaTest : public VersionsTest {
protected:
    std::filesystem::path own = data / "java";

    std::string find(std::optional<JavaRange> range) { return java.find_java_executable(range).path; }
    /// The runtimes' programs without what all paths have in common.
    std::string list() {
        std::string all;
        for (const JavaRuntimeInfo& runtime : java.list_java_installations()) {
            // Other runtimes appear by their source, such as "java_home:99", which keeps the
            // expected text free of the temporary folder's name.
            all += runtime.source == "bundled"
                       ? std::filesystem::path(runtime.path).lexically_relative(own).string()
                       : runtime.source;
            all += ":" + std::to_string(runtime.version.value_or(0)) + " ";
        }
        return all;
    }
};

TEST_F(JavaTest, ReadsVersions) {
    // In the old scheme "1.8.0_301" the major version is the second number, 8. Quoted words before
    // the version and quoted numbers after it must not be mistaken for it. A version such as
    // "21-ea" or one without its closing quote counts as unknown.
    const std::pair<const char*, std::optional<std::uint32_t>> cases[] = {
        {R"(openjdk version "17.0.2" 2022-01-18)", 17},
        {R"(java version "1.8.0_301")", 8},
        {R"(openjdk version "21" 2023-09-19)", 21},
        {R"(openjdk version "21-ea" 2023)", {}},
        {R"(openjdk version "17)", {}},
        {"a \"library\" is missing\nopenjdk version \"17.0.2\"\nBuild \"5\"", 17},
        {"", {}}};
    for (const auto& [output, major] : cases) EXPECT_EQ(parse_java_version(output), major) << output;
}

// Sets up one runtime for each way of fitting or failing, then asks for them by range. A given
// range takes the lowest bundled runtime that fits, 97 before 98; without a range the newest is
// taken.
TEST_F(JavaTest, FindsTheFirstThatFits) {
    environment.variables["JAVA_HOME"] = folder / "home";
    install_java(folder / "home", "99.0.1");
    install_java(own / "jre-98", "98");
    install_java(own / "jre-97/jdk-97.0.1+9-jre", "97.0.1");
    install_java(own / "jre-96", "95");
    install_program(own / "jre-94", "exit 0");
    install_program(own / "jre-90", "exit 1");
    install_java(own / ".torvane-in-making-1/folder", "89");
    install_java(own / "java93", "93");

    EXPECT_EQ(find(any_99), folder / "home/bin/java");
    EXPECT_EQ(find(JavaRange{97, 98}), own / "jre-97/jdk-97.0.1+9-jre/bin/java");
    EXPECT_EQ(java.find_java(JavaRange{94, 94}).version, 94u); // by its folder's name
    // None of these can be found: the program of 90 fails, 93 lies in a folder not named "jre-",
    // and jre-96 says it is 95, so name and program disagree and it serves neither number.
    for (std::uint32_t major : {90, 93, 95, 96}) {
        EXPECT_EQ(
            error_of([&] {
                find(JavaRange{major, major});
            }),
            "Java " + std::to_string(major) +
                " nicht gefunden. Bitte lade eine kompatible Java-Version in den Einstellungen herunter.");
    }
    // The list is wider than the search: it shows java93 and jre-96 too, with the version their
    // program tells. It leaves out jre-90, which doesn't run, and the folder that is still in the
    // making.
    EXPECT_EQ(list(), "java93/bin/java:93 jre-94/bin/java:94 jre-96/bin/java:95 "
                      "jre-97/jdk-97.0.1+9-jre/bin/java:97 jre-98/bin/java:98 java_home:99 ");
    environment.variables.erase("JAVA_HOME");
    EXPECT_EQ(java.detect_java_status().path, own / "jre-98/bin/java");

    install_java(own / "jre-98", "92"); // replaced, and asked again
    EXPECT_EQ(java.detect_java_status().version, 92u);

    // The next launcher needn't ask: the file may have changed where it doesn't show.
    const std::filesystem::path program = own / "jre-98/bin/java";
    const auto time = std::filesystem::last_write_time(program);
    std::string script = read_file(program);
    // The replacement has the same length, so the file's size doesn't give the change away.
    script.replace(script.find("92"), 2, "91");
    // Writing in place keeps the program executable. The temporary stream closes at the end of
    // this statement, so the old time is put back on a finished file; the other way round, closing
    // would change the time again.
    std::ofstream(program) << script;
    std::filesystem::last_write_time(program, time);
    // A second object on the same data folder acts as the next start of the launcher. It answers
    // 92 though the script now says 91, so the answer comes from the file.
    JavaRuntimes next(data, environment, web, events);
    EXPECT_EQ(next.detect_java_status().version, 92u);

    // Launchers before this one wrote 0 for a program that took too long.
    const std::filesystem::path known = data / "java-versions.json";
    json::Value remembered = json::parse(read_file(known));
    // A remembered 0 has to count as not known. The program is then started again and gives 91.
    for (auto& entry : *remembered.get<json::Object>()) entry.second = 0u;
    write_file_atomic(known, json::write_compact_json(remembered));
    JavaRuntimes updated(data, environment, web, events);
    EXPECT_EQ(updated.detect_java_status().version, 91u);
}

TEST_F(JavaTest, ALauncherWaitsOnceForOneThatHangs) {
    environment.variables["JAVA_HOME"] = folder / "home";
    // Each start adds a line to "runs", so the file's length tells how often the program was
    // tried.
    install_program(folder / "home", "echo run >> " + (folder / "runs").string() + "; sleep 1000");
    install_java(own / "jre-99", "99");
    for (const char* runs : {"run\n", "run\nrun\n"}) {
        // Each turn is a new launcher with a limit of half a second. Within one launcher the
        // second question doesn't start the hanging program again, but the next launcher gives it
        // another chance, hence two lines after the second turn.
        JavaRuntimes hasty(data, environment, web, events, std::chrono::milliseconds(500));
        EXPECT_EQ(hasty.find_java_executable(any_99).path, own / "jre-99/bin/java");
        EXPECT_EQ(hasty.detect_java_status().version, std::nullopt);
        EXPECT_EQ(read_file(folder / "runs"), runs);
    }
    install_java(folder / "home", "99.0.1"); // mended
    EXPECT_EQ(find(any_99), folder / "home/bin/java");
}

TEST_F(JavaTest, AsksARealJava) {
    // Java and the system's loader mention these before the version.
    environment.variables["JAVA_TOOL_OPTIONS"] = "-Dx=y";
    environment.variables["LD_PRELOAD"] = "/no/such/library.so";
    // This needs a real Java, 8 or newer, on the machine; the fixture's PATH holds just /usr/bin
    // and /bin.
    const JavaRuntimeInfo found = java.find_java_executable(JavaRange{8, {}});
    EXPECT_TRUE(found.found);
    EXPECT_GE(found.version.value_or(0), 8u);
}

class JavaDownloadTest : public JavaTest {
protected:
    JavaDownloadTest() {
        internet.answer(
            "api.adoptium.net", "/v3/assets/latest/21/hotspot", [this](const PretendedRequest& request) {
                // Joined into one text, the three parameters are checked with a single comparison.
                EXPECT_EQ(request.parameter("os") + request.parameter("architecture") +
                              request.parameter("vendor"),
                          "linuxx64eclipse");
                return PretendedAnswer{.body = request.parameter("image_type") == "jre" ? runtimes : kits};
            });
    }
    /// An answer that offers this archive.
    std::string package(const std::string& archive, const std::string& name = "jdk.tar.gz",
                        std::string checksum = {}) {
        // Without a given checksum the archive gets its true one; a test passes its own to provoke
        // a mismatch.
        if (checksum.empty()) checksum = sha256_hex(archive);
        internet.answer("files.example.net", "/jdk", PretendedAnswer{.body = archive});
        // The second package has "x" for a link, so a download that took it instead of the first
        // would fail.
        return R"([{"binary":{"package":{"link":"https://files.example.net/jdk","name":")" + name +
               R"(","checksum":")" + checksum +
               R"("}},"version":{}},{"binary":{"package":{"link":"x","name":"x","checksum":"x"}}}])";
    }
    std::string archive(const std::string& program = "bin/java") {
        // The link in legal/sql stays inside the unpacked folder and must work. The other two must
        // not be created: one climbs four folders from jdk-21/legal, though two already reach the
        // top of the archive, and one is absolute. The script writes to the error stream, as "java
        // -version" does.
        return pack_tar_gz({{"jdk-21/" + program, "#!/bin/sh\necho 'openjdk version \"21.0.2\"' >&2\n", true},
                            {"jdk-21/legal/base/LICENSE", "license"},
                            {"jdk-21/legal/sql/LICENSE", "", false, "../base/LICENSE"},
                            {"jdk-21/legal/out", "", false, "../../../../outside"},
                            {"jdk-21/legal/absolute", "", false, "/etc/passwd"}});
    }

    std::string runtimes = "[]", kits = "[]"; // what the service offers for Java 21
};

TEST_F(JavaDownloadTest, InstallsADevelopmentKitWhereThereIsNoRuntime) {
    // runtimes keeps its empty list, so the download has to ask a second time, for a development
    // kit.
    kits = package(archive());
    const JavaRuntimeInfo installed = java.download_java_runtime(21);
    EXPECT_EQ(json::write_compact_json(installed), R"({"found":true,"path":")" +
                                                       (own / "jre-21/jdk-21/bin/java").string() +
                                                       R"(","version":21,"source":"bundled"})");
    EXPECT_EQ(heard.front(), "java-download-progress 0");
    EXPECT_EQ(heard.back(), "java-download-progress 100");
    EXPECT_EQ(read_file(own / "jre-21/jdk-21/legal/sql/LICENSE"), "license");
    EXPECT_FALSE(std::filesystem::is_symlink(own / "jre-21/jdk-21/legal/out"));
    EXPECT_FALSE(std::filesystem::is_symlink(own / "jre-21/jdk-21/legal/absolute"));
    // Just jre-21 is left; the folder used while unpacking is gone.
    EXPECT_EQ(entries_of(own), 1);

    // Also when a launcher was killed just after it.
    write_file_atomic(own / ".torvane-in-making-1/folder/jdk.tar.gz", "");
    heard.clear();
    // Called to forget the requests so far, so that the check below sees those of the second
    // download call alone.
    requests();
    // The installed runtime is returned without a request or an event, and the leftover folder is
    // swept away all the same.
    EXPECT_EQ(java.download_java_runtime(21).path, installed.path);
    EXPECT_EQ(entries_of(own), 1);
    EXPECT_EQ(requests(), "");
    EXPECT_TRUE(heard.empty());
}

TEST_F(JavaDownloadTest, LeavesNothingBehindWhenItFails) {
    const std::string damaged = archive().substr(0, 200);
    // package() runs for all rows before the loop, and a later answer for the same address
    // replaces an earlier one. So the archive of the last row is the one served, and that row must
    // stay last; the two before it fail whatever bytes arrive.
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {"[]", "[]", "Keine jdk-Assets für Java 21 verfügbar"},
        {"[]", "{}",
         "Java-jdk-Manifest konnte nicht gelesen werden: invalid type: map, expected a sequence at line 1 "
         "column 1"},
        {package(archive(), "jdk.tar.gz", std::string(64, '0')), "",
         "Java-Download: Die Prüfsumme ist falsch"},
        {package(archive(), "../jdk.tar.gz"), "", "Ungültiger Pfad in den Spieldaten: ../jdk.tar.gz"},
        {package(archive("deep/down/bin/java")), "", "Java-Binary nach Extraktion nicht gefunden"},
    };
    for (const auto& [jre, jdk, text] : cases) {
        runtimes = jre;
        kits = jdk;
        EXPECT_EQ(error_of([&] { java.download_java_runtime(21); }), text);
        EXPECT_EQ(list().find("jre-21"), std::string::npos);
        EXPECT_EQ(entries_of(own), 0) << text;
    }
    // The checksum is taken from the shortened archive itself, so it matches and the failure comes
    // from unpacking.
    runtimes = package(damaged);
    EXPECT_NE(error_of([&] { java.download_java_runtime(21); }), "");
    EXPECT_FALSE(std::filesystem::exists(own / "jre-21"));
}

TEST_F(JavaDownloadTest, OutlivesABrokenConnection) {
    const std::string whole = archive();
    runtimes = package(whole);
    int asked = 0;
    // Replaces the answer that package() registered. The first two replies break off after 100
    // bytes; the third has 0 here, which means it is sent whole.
    internet.answer("files.example.net", "/jdk", [&](const PretendedRequest&) {
        return PretendedAnswer{.body = whole, .cut_off_after = ++asked < 3 ? 100u : 0u};
    });
    EXPECT_EQ(java.download_java_runtime(21).version, 21u);
    EXPECT_EQ(asked, 3);
}

TEST_F(JavaDownloadTest, FailsWhenItsProgramCannotRunHere) {
    const std::string program = own / "jre-21/jdk/bin/java";
    // The system reports a missing interpreter as a missing file, although the script exists. What
    // a program prints itself is preferred to its exit code, as the 127 row shows. A shell killed
    // by a signal gives 128 plus its number: 132 for signal 4, ILL.
    const std::tuple<PackedFile, std::string> cases[] = {
        // As on a system that keeps its loader elsewhere, and in a folder that is mounted "noexec".
        {{"", "#!/no/such/loader\n", true}, "No such file or directory (os error 2)"},
        {{"", "#!/bin/sh\n", false}, "Permission denied (os error 13)"},
        {{"", "#!/bin/sh\necho 'Read how to run it.' >&2; exit 127\n", true}, "Read how to run it."},
        {{"", "#!/bin/sh\nkill -ILL $$\n", true}, "exit code: 132"},
    };
    // Taken by copy, because the file's name is filled in here.
    for (auto [file, said] : cases) {
        file.name = "jdk/bin/java";
        runtimes = package(pack_tar_gz({file}));
        EXPECT_EQ(error_of([&] { java.download_java_runtime(21); }), program + ": " + said);
        EXPECT_EQ(list().find("jre-21"), std::string::npos);
    }

    // Running out of time isn't a failure to start: the runtime is kept and counts as the 21 that
    // was asked for.
    runtimes = package(pack_tar_gz({{"jdk/bin/java", "#!/bin/sh\nsleep 1000\n", true}}));
    JavaRuntimes hasty(data, environment, web, events, std::chrono::milliseconds(500));
    EXPECT_EQ(hasty.download_java_runtime(21).version, 21u) << "it is only slow";
    EXPECT_EQ(hasty.find_java(JavaRange{21, 21}).path, program);
}

TEST_F(JavaDownloadTest, ReplacesARuntimeThatDoesNotStart) {
    runtimes = package(archive());
    write_file_atomic(own / "jre-21/bin/java", ""); // what a power cut leaves
    EXPECT_EQ(java.download_java_runtime(21).version, 21u);

    // The program told its version, and then one of its libraries was damaged.
    const std::filesystem::path library = folder / "library";
    // Starts only while the library file isn't empty. This program lies directly in jre-21 and is
    // found before the one in jdk-21 from the first download.
    install_program(own / "jre-21", "[ -s " + library.string() + " ] || exit 1; echo '\"21.0.1\"' >&2");
    write_file_atomic(library, "whole");
    EXPECT_EQ(java.download_java_runtime(21).path, own / "jre-21/bin/java");
    // The program's own file stays unchanged, so its remembered version still looks valid. The
    // download must really start the program to notice, and the new path proves that the runtime
    // was replaced.
    write_file_atomic(library, "");
    EXPECT_EQ(java.download_java_runtime(21).path, own / "jre-21/jdk-21/bin/java");
}

TEST_F(JavaDownloadTest, InstallsIntoAFolderOnAnotherDisk) {
    // /dev/shm is a file system of its own, and a rename can't cross from one file system to
    // another. Here the java folder is a link to it, so unpacking elsewhere and renaming at the
    // end would fail.
    const TemporaryFolder other_disk("/dev/shm");
    std::filesystem::create_directories(data);
    std::filesystem::create_directory_symlink(other_disk.path(), own);
    runtimes = package(archive());
    EXPECT_EQ(java.download_java_runtime(21).path, own / "jre-21/jdk-21/bin/java");
}

TEST_F(JavaDownloadTest, TwoCallersShareOneDownload) {
    runtimes = package(archive());
    // Whether the second caller joins the running download or comes after it, the archive may be
    // fetched once only.
    auto first = std::async(std::launch::async, [&] { return java.download_java_runtime(21).path; });
    auto second = std::async(std::launch::async, [&] { return java.download_java_runtime(21).path; });
    EXPECT_EQ(first.get(), second.get());
    EXPECT_EQ(internet.requests("files.example.net").size(), 1u);
}
