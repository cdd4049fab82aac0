/*
 * Talks to the server of the built-in images over real sockets and checks its raw HTTP answers.
 * The port is known only from the address that builtin_asset_url returns, so the fixture asks for
 * one before it connects. Requests are written by hand, which allows malformed, unfinished and
 * silent ones.
 */
#include "core/crypto/crypto.h"
#include "core/png.h"
#include "cosmetics/asset_server.h"
#include "stand_ins/pretended_browser.h"

#include <gtest/gtest.h>

#include <sys/socket.h>

namespace {

class AssetServerTest : public testing::Test {
protected:
    // Declared before server, which is built on it and so must be destroyed first.
    Tasks tasks;
    cosmetics::AssetServer server{tasks};
    const std::string path = "/cosmetics/assets/vanilla-migrator";

    Descriptor connect() {
        const std::string url = server.builtin_asset_url("vanilla-migrator").value();
        // The last colon is the one before the port. stoi stops at the first character that is no
        // digit, so the path behind it needs no cutting.
        return connect_to(static_cast<std::uint16_t>(std::stoi(url.substr(url.rfind(':') + 1))));
    }
    static void send_text(const Descriptor& connection, std::string_view text) {
        // If the server has closed the connection already, the flag keeps SIGPIPE from ending the
        // tests.
        send(connection.number(), text.data(), text.size(), MSG_NOSIGNAL);
    }
    std::string answer_to(const std::string& request) {
        const Descriptor connection = connect();
        send_text(connection, request);
        // Closes the sending half only: the server sees that no more will come, which an empty
        // request needs to be answered, and the answer can still be read.
        shutdown(connection.number(), SHUT_WR);
        return read_to_end(connection);
    }
};

TEST_F(AssetServerTest, ServesElevenDifferentImages) {
    std::set<std::string> images;
    for (const std::string id :
         {"free-torvane-starter", "free-torvane-veteran", "vanilla-minecon-2011", "vanilla-minecon-2012",
          "vanilla-minecon-2013", "vanilla-minecon-2015", "vanilla-minecon-2016", "vanilla-migrator",
          "starter-hat-torvane-cap", "starter-back-adventurer-pack", "starter-wings-aether"}) {
        const std::string answer = browse(server.builtin_asset_url(id).value());
        const std::string png = answer.substr(answer.find("\r\n\r\n") + 4);
        EXPECT_EQ(
            answer.substr(0, answer.size() - png.size()),
            "HTTP/1.1 200 OK\r\nContent-Type: image/png\r\nContent-Length: " + std::to_string(png.size()) +
                "\r\nCache-Control: no-store\r\nConnection: close\r\n\r\n");
        EXPECT_EQ(png_size(png), (ImageSize{64, id.starts_with("starter-") ? 64u : 32u})) << id;
        // A PNG starts with 8 bytes of signature, 8 of chunk length and type and 8 of width and
        // height. Bytes 24 and 25 are therefore the bit depth, 08, and the colour type, 06.
        EXPECT_EQ(to_hex(png.substr(24, 2)), "0806") << "8 bits each of red, green, blue and alpha";
        images.insert(png);
    }
    // A set keeps equal images once, so 11 entries mean that no two are the same.
    EXPECT_EQ(images.size(), 11u);
    EXPECT_EQ(server.builtin_asset_url("vanilla-minecon-2014"), std::nullopt);
}

TEST_F(AssetServerTest, KnowsNothingElse) {
    const std::string end = " HTTP/1.1\r\n\r\n";
    // The path has to match to the letter: a query, capitals or an encoded hyphen are enough for a
    // 404. An overlong method and a header of 1 MiB get the same answer as an unknown name.
    const std::string requests[] = {
        "",
        "GET\r\n" + path + end,
        "GET /cosmetics/assets/" + end,
        "GET " + path + "?v=1" + end,
        "GET /COSMETICS/assets/vanilla-migrator" + end,
        "GET /cosmetics/assets/vanilla%2Dmigrator" + end,
        "GET /cosmetics/assets/../../../etc/passwd" + end,
        "GET \xff\xfe" + end,
        std::string(1024, 'G') + " " + path + end,
        "GET " + path + " HTTP/1.1\r\nX: " + std::string(1 << 20, 'x') + "\r\n\r\n",
    };
    for (const std::string& request : requests) {
        EXPECT_EQ(answer_to(request),
                  "HTTP/1.1 404 Not Found\r\nContent-Type: text/plain\r\nContent-Length: 9\r\n"
                  "Connection: close\r\n\r\nnot found")
            << request.substr(0, 60);
    }
    // The method isn't looked at, so POST gets the image too.
    EXPECT_TRUE(answer_to("POST " + path + end).starts_with("HTTP/1.1 200 OK"));
}

TEST_F(AssetServerTest, ASlowOrSilentClientHoldsUpNobody) {
    const Descriptor silent = connect(), slow = connect();
    // 22 characters reach to "vani" in the name, so this request can't be answered yet.
    send_text(slow, "GET " + path.substr(0, 22));
    // A request without an HTTP version is answered as well.
    const std::string image = answer_to("GET " + path + "\r\n\r\n");
    EXPECT_TRUE(image.starts_with("HTTP/1.1 200 OK"));
    // Had the server waited for either, this one's time would be over.
    send_text(slow, path.substr(22) + " HTTP/1.1\r\nCookie: " + std::string(9000, 'c') + "\r\n\r\n");
    EXPECT_TRUE(read_to_end(slow) == image);
}

TEST_F(AssetServerTest, StartsOnce) {
    std::vector<std::string> urls(8);
    // Eight threads ask for the first address at the same time. Equal addresses mean that they all
    // got the same port, and so the same server.
    for_each_parallel(urls, 8, {}, [&](std::string& url, std::stop_token) {
        url = server.builtin_asset_url("vanilla-migrator").value();
    });
    EXPECT_EQ(std::ranges::count(urls, urls[0]), 8);
}

} // namespace
