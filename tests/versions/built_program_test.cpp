// The built program, call by call, against the pretended internet.
#include "app/program.h"
#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "core/text/text.h"
#include "stand_ins/launcher_program.h"
#include "stand_ins/pretended_minecraft.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

namespace {

// Runs the launcher's own program for each call, in the same folder and with requests sent to the
// pretended internet. Memory does not last from one call to the next, so what a later call still
// knows has to come from the folder.
class BuiltProgramTest : public testing::Test {
protected:
    struct Answer {
        int code = 0;
        std::string result; // or the error
        std::vector<std::string> events;
    };

    // The error stream is read to its end first. Its lines that start with {"event" are kept apart
    // in order, and the rest are joined without line breaks. The answer line is then added to the
    // same string, so a failed call leaves its message in result and a good one its JSON. The exit
    // code comes last, once the program has ended.
    Answer call(const std::string& command, const std::string& arguments = "{}") {
        Program program(folder, {"call", command, arguments}, Process::Stream::pipe, launcher_program(),
                        internet.environment(Environment::of_process()));
        Answer answer;
        const std::string errors = program.errors();
        for (std::string_view line : split_lines(errors)) {
            if (line.starts_with("{\"event\""))
                answer.events.emplace_back(line);
            else
                answer.result += line;
        }
        answer.result += program.line();
        answer.code = program.end();
        return answer;
    }
    // Takes the paths and forgets them, so each use sees only what was asked since the one before.
    // Tests also call it just to start counting afresh.
    std::vector<std::string> requests() {
        std::vector<std::string> paths;
        for (const PretendedRequest& request : internet.requests()) paths.push_back(request.path);
        internet.forget_requests();
        return paths;
    }

    PretendedInternet internet;
    TemporaryFolder folder;
    std::filesystem::path data = folder / "data/torvane-launcher";
};

} // namespace

TEST_F(BuiltProgramTest, AsksForTheVersionsOnce) {
    PretendedMinecraft minecraft(internet);
    minecraft.publish();
    const Answer first = call("get_versions");
    EXPECT_EQ(first.result,
              R"([{"id":"1.20.4","type":"release","url":"https://piston-meta.mojang.com/1.20.4.json",)"
              R"("releaseTime":"2023-12-07T12:56:20+00:00"}])");
    // The second program has to find the list that the first one left behind; one request for both
    // proves it.
    EXPECT_EQ(call("get_versions").result, first.result);
    EXPECT_EQ(requests().size(), 1u);
}

TEST_F(BuiltProgramTest, DownloadsJavaOnce) {
    const std::string program = "#!/bin/sh\necho 'openjdk version \"21.0.2\"' >&2\n";
    const std::string archive =
        pack_tar_gz({{"jdk-21/bin/java", program, true}, {"jdk-21/lib/modules", std::string(3 << 20, 'm')}});
    // The search for a jre comes back empty, so the offer is found only if the program goes on to
    // another image type. Calling this again replaces the answer, here with another checksum.
    const auto offer_with = [&](const std::string& checksum) {
        const std::string offer =
            R"([{"binary":{"package":{"link":"https://files.example.net/jdk","name":"jdk.tar.gz","checksum":")" +
            checksum + R"("}}}])";
        internet.answer(
            "api.adoptium.net", "/v3/assets/latest/21/hotspot", [offer](const PretendedRequest& request) {
                return PretendedAnswer{.body = request.parameter("image_type") == "jre" ? "[]" : offer};
            });
    };
    // As long as a SHA-256 in hex, but not the archive's, so the download arrives whole and is
    // refused only for its checksum.
    offer_with(std::string(64, '0'));
    internet.answer("files.example.net", "/jdk", PretendedAnswer{.body = archive});

    Answer answer = call("download_java", R"({"majorVersion":21})");
    EXPECT_EQ(answer.code, 1);
    EXPECT_EQ(answer.result, "Java-Download: Die Prüfsumme ist falsch");
    // The folder itself may stay, but nothing unpacked from a refused archive may be in it, or a
    // later search could take it for a Java.
    EXPECT_TRUE(std::filesystem::is_empty(data / "java"));

    offer_with(sha256_hex(archive));
    answer = call("download_java", R"({"majorVersion":21})");
    // The path is made of the launcher's folder for the major version, jre-21, and the archive's
    // own top folder, jdk-21.
    EXPECT_EQ(answer.result, R"({"found":true,"path":")" + (data / "java/jre-21/jdk-21/bin/java").string() +
                                 R"(","version":21,"source":"bundled"})");
    EXPECT_EQ(answer.events.front(), R"({"event":"java-download-progress","payload":0})");
    EXPECT_EQ(answer.events.back(), R"({"event":"java-download-progress","payload":100})");
    requests();
    EXPECT_EQ(call("download_java", R"({"majorVersion":21})").code, 0);
    EXPECT_EQ(requests().size(), 0u);
}

TEST_F(BuiltProgramTest, RepairsExactlyWhatIsDamaged) {
    PretendedMinecraft minecraft(internet);
    for (int i = 0; i < 20; ++i) {
        minecraft.add_library("org.example:library" + std::to_string(i) + ":1",
                              "library " + std::to_string(i));
        minecraft.add_asset("asset" + std::to_string(i), "asset " + std::to_string(i));
    }
    // The returned hash is also the file's name; its first two characters name the folder that it
    // lies in.
    const std::string asset = minecraft.add_asset("sound", "a sound");
    minecraft.publish();
    const std::string created =
        call("create_profile", R"({"name":"p","version":"1.20.4","loader":"vanilla"})").result;
    const std::string repair = R"({"profileId":")" + json::parse(created).text_at("id") + R"("})";
    Answer answer = call("repair_profile_files", repair);
    EXPECT_EQ(answer.result, R"("Profil-Reparatur abgeschlossen.")");
    EXPECT_EQ(
        answer.events.back(),
        R"({"event":"download-progress","payload":{"stage":"ready","file":"","downloaded":0,"total":0,"percent":100}})");

    requests();
    // Two kinds of damage: the library shrinks from 9 bytes to 3, while "A sound" is as long as "a
    // sound", 7 bytes, so only its digest gives it away.
    std::filesystem::resize_file(data / "minecraft/libraries/org.example/library7/1.jar", 3);
    const std::string object = asset.substr(0, 2) + "/" + asset;
    write_file_atomic(data / "minecraft/assets/objects" / object, "A sound");
    EXPECT_EQ(call("repair_profile_files", repair).code, 0);
    std::vector<std::string> asked = requests();
    // Files may be fetched in any order, and where the asset's path sorts depends on its hash, so
    // both lists are sorted before they are compared.
    std::sort(asked.begin(), asked.end());
    std::vector<std::string> expected = {"/" + object, "/org.example/library7/1.jar"};
    std::sort(expected.begin(), expected.end());
    EXPECT_EQ(asked, expected);

    EXPECT_EQ(call("repair_profile_files", R"({"profileId":"none"})").result, "Profil nicht gefunden");
}
