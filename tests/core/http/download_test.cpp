/*
 * Checks downloads into files against a pretended internet: a single attempt with web.download,
 * and download_with_retries, which returns a received file that gets its name only with keep().
 * Each test sets up answers for hosts and paths, downloads, and then looks at the target, at the
 * digests or error, and at the requests the hosts saw. The common thread is that a target changes
 * only when the whole file has arrived and is as expected. Each test has its own folder, internet
 * and web, so pauses and connections don't carry over.
 */
#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "core/http/download.h"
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
    // The folder "files" doesn't exist at first, so a download has to create it.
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
                     // Progress has to grow with each call: no report without new bytes, and none
                     // that falls back. The last one equals the full size.
                     EXPECT_GT(received, last);
                     EXPECT_EQ(total, body.size());
                     last = received;
                 });
    EXPECT_EQ(last, body.size());
    // Compared outside of EXPECT_EQ, which would print 300000 random bytes on a failure.
    EXPECT_TRUE(read_file(target) == body);
    // A server that isn't offered compression sends the file as it is, so that size and digests
    // apply to the bytes received.
    EXPECT_EQ(internet.requests().at(0).headers.count("accept-encoding"), 0u);
}

TEST_F(Download, UnpacksNothing) {
    // The body isn't gzip at all, so any unpacking would fail. The chunks, however, belong to the
    // transfer and are undone: "6" announces six bytes and "0" the end, which leaves "packed".
    internet.answer(
        "a.example.net", "/",
        PretendedAnswer{.headers = {{"Content-Encoding", "gzip, gzip"}, {"Transfer-Encoding", "chunked"}},
                        .body = "6\r\npacked\r\n0\r\n\r\n"});
    web.download({}, {.url = "https://a.example.net/"}, target);
    EXPECT_EQ(read_file(target), "packed");
}

TEST_F(Download, MakesFurtherDigestsOnTheWay) {
    internet.answer("a.example.net", "/", PretendedAnswer{.body = "jar"});
    // SHA-256 is made for the comparison and SHA-1 because "also" asks for it. Nobody wants
    // SHA-512, so it stays empty.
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
    // "new file" has 8 bytes, so 7 and 9 miss it on either side. The wrong SHA-1 has the proper 40
    // digits, so that it fails by its value and not by its length. For /cut any failure will do,
    // as its words come from the transfer.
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
        // One entry means that the failed attempt has left no partial file beside the target.
        auto entries = std::filesystem::directory_iterator(target.parent_path());
        EXPECT_EQ(std::distance(begin(entries), end(entries)), 1) << one.path;
    }
}

TEST_F(Download, TellsWhatIsWrongWithAFileAndAsksForItOnce) {
    using enum http::WrongFile::Fault;
    internet.answer("a.example.net", "/", PretendedAnswer{.body = "new file"});
    // With several digests the strongest is judged first: if both are wrong, sha512 is named, and
    // sha1 only where SHA-512 fits. The 8 bytes exceed a largest size of 7, which is another fault
    // than a size that differs. The last case shows that blanks around a digest don't hide its
    // kind.
    const std::pair<http::Expected, http::WrongFile::Fault> cases[] = {
        {{.size = 9}, size},
        {{.largest_size = 7}, too_large},
        {{.sha1 = "00", .sha512 = digest_hex(DigestKind::sha512, "new file")}, sha1},
        {{.sha1 = "00", .sha512 = "00"}, sha512},
        {http::expected_digest(" " + sha256_hex("other file") + " "), sha256},
    };
    for (const auto& [expected, fault] : cases) {
        try {
            http::download_with_retries(web, {}, "https://a.example.net/", {target, expected}, {});
            ADD_FAILURE();
        } catch (const http::WrongFile& wrong) {
            EXPECT_EQ(wrong.fault, fault);
        }
    }
    // One request per case: a file that arrived whole but wrong isn't asked for again, unlike the
    // failures in the next test.
    EXPECT_EQ(internet.requests().size(), std::size(cases));
}

TEST_F(Download, MakesThreeAttemptsAndNamesTheFileOnlyWhenItIsKept) {
    std::atomic<int> asked = 0;
    // The first attempt gets a 503, the second breaks off after 3 bytes, and the third gets the
    // whole file, as 0 means no cut.
    internet.answer("a.example.net", "/", [&](const PretendedRequest&) {
        const int attempt = ++asked;
        return PretendedAnswer{
            .status = attempt == 1 ? 503 : 200, .body = "new file", .cut_off_after = attempt == 2 ? 3u : 0u};
    });
    write_file_atomic(folder / "elsewhere", "not ours");
    std::filesystem::create_directories(target.parent_path());
    // The target is a link, to show that keep() puts the file in its place instead of writing
    // through it into "elsewhere".
    std::filesystem::create_symlink(folder / "elsewhere", target);
    // Only the pause is shortened; the number of attempts stays at its default.
    const http::Attempts quickly{.pause = std::chrono::milliseconds(1)};

    http::ReceivedFile file =
        http::download_with_retries(web, {}, "https://a.example.net/",
                                    {.target = target, .expected = {.also = {.sha1 = true}}}, {}, quickly);
    EXPECT_EQ(file.digests().size, 8u);
    EXPECT_EQ(file.digests().sha1, digest_hex(DigestKind::sha1, "new file"));
    // Until keep() the target still leads to the old content, while the new one can already be
    // read through readable_path().
    EXPECT_EQ(read_file(target), "not ours");
    EXPECT_EQ(read_file(file.file().readable_path()), "new file");
    file.keep();
    EXPECT_EQ(read_file(target), "new file");
    EXPECT_EQ(read_file(folder / "elsewhere"), "not ours");

    internet.answer("a.example.net", "/gone", PretendedAnswer{.status = 404});
    try {
        http::download_with_retries(web, {}, "https://a.example.net/gone", {target}, {}, quickly);
        ADD_FAILURE();
    } catch (const http::ErrorStatus& error) {
        EXPECT_EQ(error.status, 404);
        EXPECT_STREQ(error.what(),
                     "HTTP status client error (404 Not Found) for url (https://a.example.net/gone)");
    }
    // Even a 404 is tried three times before its status is reported.
    EXPECT_EQ(internet.requests("a.example.net", "/gone").size(), 3u);
}

TEST_F(Download, GivesASecretToItsOwnHostsAloneWhereverRedirectsLead) {
    // An entry without a leading dot means that host alone, one with a dot the hosts below it.
    const http::Client client{
        .secret = http::HostSecret{"x-key", "secret", {"api.example.net", ".files.example.net"}}};
    // "otherfiles" ends like the second entry but lacks its dot, and "sub.api" lies below a host
    // that is listed for itself alone. The third host shows that the secret comes back after a
    // stranger in between.
    const std::pair<std::string, bool> way[] = {{"api.example.net", true},
                                                {"otherfiles.example.net", false},
                                                {"edge.files.example.net", true},
                                                {"sub.api.example.net", false}};
    // Each host sends the client on to the next; the last one has no successor and delivers the
    // file.
    for (std::size_t i = 0; i + 1 < std::size(way); ++i) {
        internet.answer(
            way[i].first, "/",
            PretendedAnswer{.status = 302, .headers = {{"Location", "https://" + way[i + 1].first + "/"}}});
    }
    internet.answer("sub.api.example.net", "/", PretendedAnswer{.body = "file"});
    web.download(client, {.url = "https://api.example.net/"}, target);
    for (const auto& [host, is_told] : way)
        EXPECT_EQ(internet.requests(host).at(0).header("x-key"), is_told ? "secret" : "") << host;

    internet.forget_requests();
    // Without TLS not even a listed host is told the secret.
    web.download(client, {.url = "http://api.example.net/"}, target);
    EXPECT_EQ(internet.requests("api.example.net").at(0).header("x-key"), "");
}

TEST_F(Download, FetchesThousandsOfFilesFromOneHost) {
    // Each body is its own path, so an answer that reached the wrong request would fail by its
    // digest.
    internet.answer("assets.example.net", "/*",
                    [](const PretendedRequest& request) { return PretendedAnswer{.body = request.path}; });
    run_parallel(4000, 64, {}, [&](std::size_t i, std::stop_token stop) {
        const std::string path = "/" + std::to_string(i);
        // substr(1) drops the slash. With it the name would be an absolute path, which replaces
        // what stands to the left of it instead of being appended.
        web.download({}, {.url = "https://assets.example.net" + path}, folder / "assets" / path.substr(1),
                     {.sha1 = digest_hex(DigestKind::sha1, path)}, stop);
    });
    auto entries = std::filesystem::directory_iterator(folder / "assets");
    EXPECT_EQ(std::distance(begin(entries), end(entries)), 4000);
    // At most one connection for each of the 64 threads, so they have to be used again for the
    // 4000 files.
    EXPECT_LE(internet.connections("assets.example.net"), 64u);
    // After the rush, web still has to serve an ordinary request.
    EXPECT_EQ(web.send_guarded_request({}, {.url = "https://assets.example.net/index"}).text(), "/index");
}

} // namespace
