#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "core/http/web.h"
#include "core/tasks/tasks.h"
#include "stand_ins/pretended_internet.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

namespace {

class Download : public testing::Test {
protected:
    TemporaryFolder folder;
    PretendedInternet internet;
    Clock clock;
    DiagnosticLog log{folder, clock};
    http::Web web{internet.environment(), clock, log, folder / "network-backoff.json"};
    std::filesystem::path target = folder / "files/client.jar";
};

TEST_F(Download, StoresAFileThatIsAsExpected) {
    const std::string body = random_bytes(300000);
    internet.answer("a.example.net", "/", PretendedAnswer{.body = body});
    std::uint64_t last = 0;
    const http::Expected expected{.size = body.size(),
                                  .sha1 = digest_hex(DigestKind::sha1, body),
                                  .sha256 = sha256_hex(body),
                                  .sha512 = digest_hex(DigestKind::sha512, body)};
    web.download({}, {.url = "https://a.example.net/"}, target, expected, {},
                 [&](std::uint64_t received, std::uint64_t total) {
                     EXPECT_GT(received, last);
                     EXPECT_EQ(total, body.size());
                     last = received;
                 });
    EXPECT_EQ(last, body.size());
    EXPECT_TRUE(read_file(target) == body);
    EXPECT_EQ(internet.requests().at(0).headers.count("accept-encoding"), 0u);
}

TEST_F(Download, MakesFurtherDigestsOnTheWay) {
    internet.answer("a.example.net", "/", PretendedAnswer{.body = "jar"});
    const Digests made = web.download({}, {.url = "https://a.example.net/"}, target,
                                      {.sha256 = sha256_hex("jar"), .also = {.sha1 = true}});
    EXPECT_EQ(made.size, 3u);
    EXPECT_EQ(made.sha1, digest_hex(DigestKind::sha1, "jar"));
    EXPECT_EQ(made.sha256, sha256_hex("jar"));
    EXPECT_EQ(made.sha512, "");
}

TEST_F(Download, LeavesTheOldFileAloneWhenItFails) {
    internet.answer("a.example.net", "/", PretendedAnswer{.body = "new file"});
    internet.answer("a.example.net", "/gone", PretendedAnswer{.status = 404, .body = "new file"});
    internet.answer("a.example.net", "/cut",
                    PretendedAnswer{.body = std::string(200000, 'x'), .cut_off_after = 100000});
    struct Case {
        const char* path;
        http::Expected expected;
        const char* failure;
    };
    const Case cases[] = {
        {"/", {.size = 7}, "the file isn't 7 bytes long"},
        {"/", {.size = 9}, "the file isn't 9 bytes long"},
        {"/", {.size = 8, .sha1 = sha256_hex("new file").substr(0, 40)}, "the file's digest is wrong"},
        {"/", {.sha512 = sha256_hex("new file")}, "the file's digest is wrong"},
        {"/gone", {}, "HTTP 404 Not Found"},
        {"/cut", {}, nullptr},
    };
    write_file_atomic(target, "old file");
    for (const Case& one : cases) {
        try {
            web.download({}, {.url = std::string("https://a.example.net") + one.path}, target, one.expected);
            ADD_FAILURE() << one.path;
        } catch (const http::Failure& failure) {
            if (one.failure != nullptr) {
                EXPECT_STREQ(failure.what(), one.failure);
            }
        }
        EXPECT_EQ(read_file(target), "old file");
        auto entries = std::filesystem::directory_iterator(target.parent_path());
        EXPECT_EQ(std::distance(begin(entries), end(entries)), 1) << one.path;
    }
}

TEST_F(Download, FetchesThousandsOfFilesFromOneHost) {
    internet.answer("assets.example.net", "/*",
                    [](const PretendedRequest& request) { return PretendedAnswer{.body = request.path}; });
    run_parallel(4000, 64, {}, [&](std::size_t i, std::stop_token stop) {
        const std::string path = "/" + std::to_string(i);
        web.download({}, {.url = "https://assets.example.net" + path}, folder / "assets" / path.substr(1),
                     {.sha1 = digest_hex(DigestKind::sha1, path)}, stop);
    });
    auto entries = std::filesystem::directory_iterator(folder / "assets");
    EXPECT_EQ(std::distance(begin(entries), end(entries)), 4000);
    EXPECT_LE(internet.connections("assets.example.net"), 64u);
    EXPECT_EQ(web.send_guarded_request({}, {.url = "https://assets.example.net/index"}).text(), "/index");
}

} // namespace
