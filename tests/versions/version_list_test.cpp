/*
 * Checks how VersionList gets the list of game versions: from the service, from its cache file
 * while that is fresh, and from an old cache when the service's answer can't be read. The tests
 * steer it through the pretended answer, the clock and the cache file, and count requests to see
 * which way was taken. Further tests let several threads ask at once, and look up a single
 * version's record by name.
 */
#include "versions_fixture.h"

#include <future>
#include <latch>

namespace {

constexpr const char* manifest_path = "/mc/game/version_manifest_v2.json";

std::string entry(const std::string& id) {
    return R"({"id":")" + id + R"(","type":"release","url":"https://x/)" + id +
           R"(","releaseTime":"2024-01-01"})";
}

} // namespace

class VersionListTest : public VersionsTest {
protected:
    // The body is stored as given, so a test can also serve a list that can't be read.
    void answer(std::string body, int status = 200) {
        internet.answer("piston-meta.mojang.com", manifest_path,
                        PretendedAnswer{.status = status, .body = body});
    }
    std::string get_versions() {
        std::string ids;
        for (const McVersion& version : versions.get_versions()) ids += version.id + " ";
        return ids;
    }
    std::filesystem::path cache = data / "version_cache.json";
};

TEST_F(VersionListTest, AsksOnceInHalfAnHour) {
    answer(R"({"latest":{},"versions":[)" + entry("1.21") + "," + entry("1.20") + "]}");
    clock.set(std::chrono::system_clock::time_point(std::chrono::seconds(1'700'000'000)));
    EXPECT_EQ(get_versions(), "1.21 1.20 ");
    const std::string stored = read_file(cache);
    // The last two of the ten digits are left open, so the clock may move on by some seconds
    // before the list is stored.
    EXPECT_TRUE(stored.starts_with(R"({"fetched_at":17000000)")) << stored;
    EXPECT_TRUE(stored.ends_with(R"("versions":[)" + entry("1.21") + "," + entry("1.20") + "]}")) << stored;

    // 29 minutes are still within the half hour; the 2 minutes added below make 31, and the list
    // is fetched again.
    clock.advance(std::chrono::minutes(29));
    EXPECT_EQ(get_versions(), "1.21 1.20 ");
    EXPECT_EQ(internet.requests().size(), 1u);
    clock.advance(std::chrono::minutes(2));
    get_versions();
    EXPECT_EQ(internet.requests().size(), 2u);
    // The stored time now lies in the future. Without treating that as outdated, the old list
    // would stay in use until the clock caught up.
    clock.advance(-std::chrono::hours(5)); // the clock was set back
    get_versions();
    EXPECT_EQ(internet.requests().size(), 3u);
}

TEST_F(VersionListTest, TheLastListStandsInForOneThatCannotBeRead) {
    // The entry lacks its type. Column 26 is the brace that closes it: 13 characters up to the
    // list's bracket and 13 for the entry.
    answer(R"({"versions":[{"id":"1.21"}]})");
    EXPECT_EQ(error_of([&] { get_versions(); }), "missing field `type` at line 1 column 26");
    write_file_atomic(cache, R"({"versions":[)" + entry("1.19") + "]}");
    EXPECT_EQ(error_of([&] { get_versions(); }), "missing field `type` at line 1 column 26");
    // 5 seconds after 1970 is long outdated, so the service is asked first; after its failure the
    // age no longer matters. The unknown member "more" is ignored.
    write_file_atomic(cache, R"({"fetched_at":5,"more":1,"versions":[)" + entry("1.19") + "]}");
    testing::internal::CaptureStderr();
    EXPECT_EQ(get_versions(), "1.19 ");
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "Using cached versions (fetch failed: missing field `type` at line 1 column 26)\n");
}

TEST_F(VersionListTest, CallersAtTheSameTimeShareOneRequest) {
    // The delay keeps the first request open while the other threads arrive.
    internet.answer(
        "piston-meta.mojang.com", manifest_path,
        PretendedAnswer{.body = R"({"versions":[)" + entry("1.21") + "]}", .delay_milliseconds = 100});
    std::vector<std::future<std::string>> callers;
    for (int i = 0; i < 5; ++i)
        callers.push_back(std::async(std::launch::async, [&] { return get_versions(); }));
    for (auto& caller : callers) EXPECT_EQ(caller.get(), "1.21 ");
    EXPECT_EQ(internet.requests().size(), 1u);
}

TEST_F(VersionListTest, CallersAtTheSameTimeShareAFailure) {
    constexpr int count = 5;
    std::latch all_ask(count);
    internet.answer("piston-meta.mojang.com", manifest_path, [&](const PretendedRequest&) {
        // Holds back the answer until all five threads are about to ask, so none can fail before
        // the others have started.
        all_ask.wait();
        return PretendedAnswer{.body = "no list", .delay_milliseconds = 100};
    });
    std::vector<std::future<void>> callers;
    for (int i = 0; i < count; ++i) {
        callers.push_back(std::async(std::launch::async, [&] {
            all_ask.count_down();
            EXPECT_NE(error_of([&] { get_versions(); }), "");
        }));
    }
    for (auto& caller : callers) caller.get();
    // Not exactly 1: a thread may reach get_versions after the shared request has failed, and a
    // failure isn't kept, so it asks anew.
    EXPECT_LT(internet.requests().size(), static_cast<std::size_t>(count));
}

TEST_F(VersionListTest, FindsARecordByItsExactName) {
    internet.answer("x", "/1.21", PretendedAnswer{.body = "the record"});
    // The first entry named 1.20 has no address and decides the search, so the complete one after
    // it isn't used. Being incomplete, it doesn't keep 1.21 from being found.
    answer(R"({"versions":[{"id":"1.20"},)" + entry("1.20") + "," + entry("1.21") + "]}");
    const std::filesystem::path record = folder / "versions/record.json";
    for (const char* id : {"1.20", "1.21 ", "1.2"}) {
        EXPECT_EQ(error_of([&] { versions.find_version_in_manifest(id, record); }),
                  "Version '" + std::string(id) + "' nicht im Mojang Manifest gefunden");
    }
    // A failed search must not even create the folder for the record.
    EXPECT_FALSE(std::filesystem::exists(folder / "versions"));
    versions.find_version_in_manifest("1.21", record);
    EXPECT_EQ(read_file(record), "the record");
}
