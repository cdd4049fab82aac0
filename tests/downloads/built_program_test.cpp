// The built program's downloads: over its end, and in a single call.
#include "app/program.h"
#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "stand_ins/pretended_loaders.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

#include <set>

namespace {

// Every launcher started by one test gets the same folder and the same pretended internet, so a
// later one finds what an earlier one left on the disk.
class BuiltQueueTest : public testing::Test {
protected:
    // Without arguments the program stays and takes commands through its pipe. With "call" and a
    // command it does that one thing and ends.
    std::unique_ptr<Program> start(std::vector<std::string> arguments = {}) {
        return std::make_unique<Program>(folder, std::move(arguments), Process::Stream::pipe,
                                         launcher_program(), internet.environment(Environment::of_process()));
    }
    /// The next state of the list that holds this text.
    static json::Value wait_for(Program& program, std::string_view text) {
        for (;;) {
            const std::string line = program.line();
            // An empty line means that no more output will come. Without this check the loop would
            // spin forever on a launcher that has died.
            if (line.empty()) throw std::runtime_error("the launcher has ended");
            if (line.find("download-manager-update") != std::string::npos &&
                line.find(text) != std::string::npos)
                return json::parse(line);
        }
    }
    static json::Object java(int major) {
        return {{"request", json::Object{{"kind", "java"}, {"majorVersion", major}}}};
    }
    std::set<std::string> names_in_data() {
        std::set<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(data))
            names.insert(entry.path().filename());
        return names;
    }

    PretendedInternet internet;
    TemporaryFolder folder;
    std::filesystem::path data = folder / "data/torvane-launcher";
    std::filesystem::path file = data / "downloads.json";
};

} // namespace

TEST_F(BuiltQueueTest, FinishesWhatAKilledLauncherLeft) {
    const std::string archive = publish_java(internet, 21);
    // Promises the whole length but sends 55 percent of it: of 1000 bytes, 550 arrive and the
    // download then waits. That gives the test time to kill the launcher halfway.
    PretendedAnswer stuck{.body = archive.substr(0, archive.size() * 55 / 100)};
    stuck.headers = {{"Content-Length", std::to_string(archive.size())}};
    internet.answer("files.example.net", "/jre-21.tar.gz", stuck);
    auto launcher = start();
    launcher->call("enqueue_download", java(21));
    // The open "(5" matches any figure from 50 to 59 percent, so the test doesn't depend on how
    // the progress is cut into steps.
    wait_for(*launcher, "Java 21 wird heruntergeladen (5");
    launcher->process().kill();
    // The process must be gone before the next one opens the same folder.
    launcher->process().wait();
    // Counts the entries below java. One is there after the kill, and one again at the end, so the
    // remains of the broken download don't pile up beside the finished runtime.
    const auto left = [&] { return std::distance(std::filesystem::directory_iterator(data / "java"), {}); };
    EXPECT_EQ(left(), 1);
    // As if it had been killed while it stored the list.
    write_file_atomic(data / ("downloads." + random_uuid() + ".tmp"), "[");

    publish_java(internet, 21);
    launcher = start();
    wait_for(*launcher, "Download abgeschlossen");
    EXPECT_EQ(launcher->end(), 0);
    EXPECT_TRUE(std::filesystem::exists(data / "java/jre-21/jdk/bin/java"));
    EXPECT_EQ(left(), 1);
    // The exact set of names also proves that the temporary file written above has been cleared
    // away.
    EXPECT_EQ(names_in_data(), (std::set<std::string>{"downloads.json", "java", "java-versions.json",
                                                      "launcher.lock", "profiles.json"}));
}

TEST_F(BuiltQueueTest, NoListIsOlderThanTheEventBeforeIt) {
    auto launcher = start();
    std::string calls;
    constexpr int count = 60;
    for (int i = 0; i < count; ++i) {
        const json::Object import{{"kind", "mrpackImport"}, {"mrpackPath", "/none"}};
        for (const auto& [command, arguments] :
             {std::pair("enqueue_download", json::Object{{"request", import}}),
              std::pair("get_downloads", json::Object())}) {
            calls += json::write_compact_json(json::Value(
                         json::Object{{"id", command}, {"command", command}, {"args", arguments}})) +
                     "\n";
        }
    }
    // A thread of its own sends the 120 lines while this one reads. If one thread did both, the
    // two pipes could fill up and each side would wait for the other.
    std::jthread caller([&] { launcher->send(calls); });
    std::string told;
    for (int answers = 0; answers < count;) {
        const std::string line = launcher->line();
        constexpr std::string_view event = R"({"event":"download-manager-update","payload":)",
                                   answer = R"({"id":"get_downloads","ok":)";
        ASSERT_NE(line, "");
        // Keeps the newest list with the closing brace of its line. An answer ends with its list
        // and the same brace, so ends_with compares the two lists without parsing them.
        if (line.starts_with(event)) told = line.substr(event.size());
        if (!line.starts_with(answer)) continue;
        ++answers;
        ASSERT_TRUE(told.empty() || line.ends_with(told)) << "answer: " << line << "\nevent: " << told;
    }
    caller.join();
    EXPECT_EQ(launcher->end(), 0);
}

TEST_F(BuiltQueueTest, ASingleCallStaysForItsOwnDownloads) {
    publish_java(internet, 17);
    publish_java(internet, 21);
    // A task that an earlier launcher left active. Merely asking for the list must not touch it,
    // so the file has to stay the same to the byte.
    const std::string left = R"([{"id":"a","label":"","request":{"kind":"java","majorVersion":17},)"
                             R"("status":"active","progress":40,"detail":"","createdAt":1}])";
    write_file_atomic(file, left);
    EXPECT_EQ(start({"call", "get_downloads"})->end(), 0);
    EXPECT_EQ(read_file(file), left);

    auto call = start({"call", "enqueue_download", json::write_compact_json(json::Value(java(21)))});
    // The answer comes while the task is still queued; the process then stays until the download
    // is done and reports progress on its error stream.
    EXPECT_EQ(json::parse(call->line()).text_at("status"), "queued");
    EXPECT_NE(call->errors().find("Java 21 ist installiert"), std::string::npos);
    EXPECT_EQ(call->end(), 0);
    const json::Value tasks = json::parse(read_file(file));
    // Holds for the task left over as well, which is why Java 17 is published too.
    for (const json::Value& task : *tasks.get<json::Array>()) EXPECT_EQ(task.text_at("status"), "completed");
}
