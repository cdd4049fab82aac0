// Work on a profile takes turns, and is not taken for a game that starts.
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/pretended_minecraft.h"

#include <atomic>
#include <future>

using namespace std::chrono_literals;

namespace {

class TurnsTest : public LauncherTest {
protected:
    // The record has to be changed before it is published. The handler captures the jar by value,
    // since it runs long after the constructor has returned.
    TurnsTest() {
        // Each repair stands still at the game's jar until the test lets it go on.
        const std::string jar = "a jar";
        minecraft.record["downloads"]["client"] = minecraft.serve(minecraft.file_host, "/held.jar", jar);
        internet.answer(std::string(minecraft.file_host), "/held.jar", [this, jar](const PretendedRequest&) {
            eventually([this] { return released.load(); });
            return PretendedAnswer{.body = jar};
        });
        minecraft.publish();
    }

    // The call runs on another thread after this function has returned, so command and arguments
    // are copied. A future from std::async waits in its destructor, so a held repair must be
    // released before its future goes.
    std::future<json::Value> begin(const std::string& command, json::Object arguments) {
        return std::async(std::launch::async, [=, this] { return call(command, arguments); });
    }
    std::future<json::Value> repair(const std::string& id) {
        return begin("repair_profile_files", {{"profileId", id}});
    }
    // Counts beginnings, not repairs under way: a repair that has ended is still included.
    std::size_t repairs_begun() {
        return std::ranges::count_if(heard("download-progress"),
                                     [](const json::Value& told) { return told.text_at("stage") == "init"; });
    }

    PretendedMinecraft minecraft{internet};
    std::atomic<bool> released = false;
    const json::Value repaired = "Profil-Reparatur abgeschlossen.";
};

} // namespace

TEST_F(TurnsTest, SevenProfilesAreRepairedAtOnce) {
    std::vector<std::future<json::Value>> repairs;
    for (int i = 0; i < 7; ++i) repairs.push_back(repair(create_profile(std::to_string(i))));
    // None can finish before the release, so a limit of six at a time would leave the count at 6.
    EXPECT_TRUE(eventually([&] { return repairs_begun() == 7; }));
    released = true;
    for (auto& answer : repairs) EXPECT_EQ(answer.get(), repaired);
}

TEST_F(TurnsTest, WorkOnOneDirectoryWaitsAndReadingDoesNot) {
    const std::string id = create_profile("own");
    // The slash at the end writes the same directory differently. Turns must therefore go by the
    // directory, not by the profile or the text of its path.
    const std::string sharing = create_profile("sharing", {{"gameDir", game_dir(id).string() + "/"}});
    std::future<json::Value> first = repair(id);
    EXPECT_TRUE(eventually([&] { return repairs_begun() == 1; }));
    std::future<json::Value> again = repair(id), beside = repair(sharing);
    // An error would arrive as a string, so the null pointer means that the logs were answered
    // while the first repair stood still.
    EXPECT_EQ(call("get_profile_logs", {{"profileId", id}}).get<std::string>(), nullptr);
    EXPECT_EQ(again.wait_for(100ms), std::future_status::timeout);
    // The timeout alone proves little, as a repair that had begun would be held at the jar too.
    // The count shows that neither of the other two has begun.
    EXPECT_EQ(repairs_begun(), 1u);

    released = true;
    for (auto* answer : {&first, &again, &beside}) EXPECT_EQ(answer->get(), repaired);
}

TEST_F(TurnsTest, ADeletionWaitsForTheWorkUnderWay) {
    const std::string id = create_profile("p");
    std::future<json::Value> first = repair(id);
    EXPECT_TRUE(eventually([&] { return repairs_begun() == 1; }));
    std::future<json::Value> deletion = begin("delete_profile", {{"profileId", id}, {"deleteFiles", true}});
    // The repair cannot end before the release, so a deletion that answers by now has not waited
    // for it.
    EXPECT_EQ(deletion.wait_for(100ms), std::future_status::timeout);

    released = true;
    EXPECT_EQ(first.get(), repaired);
    EXPECT_EQ(deletion.get(), json::Value());
    EXPECT_FALSE(std::filesystem::exists(game_dir(id)));
}
