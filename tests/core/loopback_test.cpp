/*
 * Drives a LoopbackServer over real sockets: clients connect and write, next_request() accepts and
 * collects until a request is complete, too long or out of time, and answer() sends the reply and
 * ends the connection. The server works inside next_request(), so a test has to call it before a
 * client sees any effect.
 */
#include "core/loopback.h"

#include "core/error.h"
#include "stand_ins/pretended_browser.h"

#include <gtest/gtest.h>

#include <sys/resource.h>

#include <future>

using namespace std::chrono_literals;

namespace {

using Kind = LoopbackRequest::Kind;

class LoopbackTest : public testing::Test {
protected:
    // Port 0 lets the system pick a free port, which port_of() then tells the clients. The server
    // gets just a span of this member, so it must not outlive the fixture.
    const Descriptor listener = listen_on_loopback(0);

    // A request ends with a line break, holds at most 16 bytes, and two connections are kept at a
    // time.
    LoopbackServer lines(std::chrono::milliseconds time_for_request = 60s) {
        return {std::span(&listener, 1), {"\n", 16, time_for_request, 2, true}};
    }
    // The connection stays open after writing, so an incomplete request ends by running out of
    // time.
    Descriptor client(std::string_view says) {
        Descriptor connection = connect_to(port_of(listener));
        write_all(connection.number(), says);
        return connection;
    }
};

// A deadline for calls that are expected to bring nothing.
LoopbackServer::Time soon() { return std::chrono::steady_clock::now() + 100ms; }

} // namespace

TEST_F(LoopbackTest, TellsHowARequestEnded) {
    const std::tuple<std::string, Kind, std::string> cases[] = {
        {"one\ntwo\n", Kind::whole, "one\ntwo\n"},
        {"fifteen letters\n", Kind::whole, "fifteen letters\n"},
        {"sixteen letters!\n", Kind::too_long, "sixteen letters!"},
        {"half", Kind::unfinished, "half"},
        {"", Kind::unfinished, ""},
    };
    for (const auto& [says, kind, text] : cases) {
        // Unfinished requests have to wait out their time, so they get a short one; the others get
        // plenty, so a slow machine doesn't cut them off.
        LoopbackServer server = lines(kind == Kind::unfinished ? 500ms : 60s);
        const Descriptor connection = client(says);
        LoopbackRequest request = *server.next_request({});
        EXPECT_EQ(request.kind, kind) << says;
        EXPECT_EQ(request.text, text);
        request.answer("heard");
        // Returns once the server has closed its end, so this checks the closing as well.
        EXPECT_EQ(read_to_end(connection), "heard") << says;
    }
}

TEST_F(LoopbackTest, AHugeRequestGetsItsHugeAnswer) {
    LoopbackServer server = lines();
    const std::string huge(1 << 20, 'x');
    // Needs its own thread: a megabyte doesn't fit the socket buffers, so writing can block until
    // the server takes it in.
    auto answer = std::async(std::launch::async, [&] { return read_to_end(client(huge)); });
    LoopbackRequest request = *server.next_request({});
    EXPECT_EQ(request.text.size(), 16u);
    request.answer(huge + huge);
    EXPECT_EQ(answer.get().size(), 2 * huge.size());
}

TEST_F(LoopbackTest, ANewcomerTakesThePlaceOfTheOldestWhoHasntAsked) {
    LoopbackServer server = lines();
    const Descriptor silent = client(""), half = client("half"), first = client("first\n");
    LoopbackRequest unanswered = *server.next_request({});
    EXPECT_EQ(unanswered.text, "first\n");
    // With two places, the third client pushes out the oldest without a complete request, and gets
    // no answer.
    EXPECT_EQ(read_to_end(silent), "");

    write_all(half.number(), " two\n");
    LoopbackRequest second = *server.next_request({});
    EXPECT_EQ(second.text, "half two\n");

    const Descriptor turned_away = client("");
    while (!wait_readable(turned_away.number(), {}, 0ms)) EXPECT_FALSE(server.next_request({}, soon()));
    EXPECT_EQ(read_to_end(turned_away), "") << "all are being answered";

    // Answering frees the place that the next client needs.
    unanswered.answer("");
    const Descriptor next = client("next\n");
    EXPECT_EQ(server.next_request({})->text, "next\n");
}

TEST_F(LoopbackTest, GoesOnAfterALackOfDescriptors) {
    LoopbackServer server = lines();
    const Descriptor connection = client("patient\n");
    rlimit usual{};
    getrlimit(RLIMIT_NOFILE, &usual);
    // Descriptors 0 to 2 are normally taken, so none can be opened. The hard limit stays, or the
    // usual one couldn't be restored.
    const rlimit none_left{3, usual.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none_left);
    const bool came = server.next_request({}, soon()).has_value();
    // Restored before the first expectation, which might need a descriptor itself.
    setrlimit(RLIMIT_NOFILE, &usual);
    EXPECT_FALSE(came);
    EXPECT_EQ(server.next_request({})->text, "patient\n");
}

TEST_F(LoopbackTest, StopsWhenItIsAskedTo) {
    LoopbackServer server = lines();
    // The thread's destructor requests the stop and joins; without a deadline, the call ends just
    // by throwing Stopped.
    std::jthread serving([&](std::stop_token stop) { EXPECT_THROW(server.next_request(stop), Stopped); });
}
