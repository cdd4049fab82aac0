// The Discord of this machine. Like the real one it wants a handshake first, asks whether the other side is
// still there, tells things that nobody has asked for, sends its frames in pieces, and refuses an activity
// with a text that is too short or too long.
#pragma once

#include "core/files/descriptor.h"
#include "core/json/records.h"
#include "core/text/text.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>

// One thread serves one connection after the other, while the test reads the records from its own.
// The mood and the counters are atomic, so a test may change or read them in the middle of a
// connection.
class PretendedDiscord {
public:
    // Silent takes everything and answers nothing; refusing greets but answers each activity with
    // an error. Babbling sends text that is no frame, and boasting announces a frame of
    // 4,294,967,295 bytes that doesn't follow.
    enum class Mood { friendly, silent, refusing, babbling, boasting };
    std::atomic<Mood> mood = Mood::friendly;
    std::atomic<int> connections = 0, open_connections = 0;

    explicit PretendedDiscord(const std::filesystem::path& path) {
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
        // The address is zeroed and one byte is spared, so the path stays terminated. A path too
        // long for it would be cut.
        path.native().copy(address.sun_path, sizeof address.sun_path - 1);
        EXPECT_EQ(bind(listener_.number(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
        // Listening begins before the thread does, so a client can connect as soon as the
        // constructor has returned.
        listen(listener_.number(), 8);
        thread_ = std::jthread([this](std::stop_token stop) {
            try {
                // The decrement runs after the loop's body, when client has gone out of scope. A
                // count of 0 therefore means that this side is closed too.
                for (;; --open_connections) {
                    wait_readable(listener_.number(), stop);
                    const Descriptor client(accept4(listener_.number(), nullptr, nullptr, SOCK_CLOEXEC));
                    ++open_connections;
                    ++connections;
                    // A client that hangs up ends serve with an error. Passing over it lets the
                    // loop take the next connection.
                    pass_over_errors([&] { serve(client.number(), stop); });
                }
            } catch (const Stopped&) {
            }
        });
    }

    /// All that it was given so far.
    std::vector<json::Value> activities() const {
        std::lock_guard lock(mutex_);
        return activities_;
    }
    /// The last of them; null before the first.
    json::Value shown() const {
        std::lock_guard lock(mutex_);
        return activities_.empty() ? json::Value() : activities_.back();
    }
    std::string client_id() const {
        std::lock_guard lock(mutex_);
        return client_id_;
    }

private:
    // Returns exactly count bytes, however many reads that takes. A read of 0 bytes means the
    // client has closed, and the error then ends serve.
    static std::string take(int client, std::size_t count, std::stop_token stop) {
        std::string bytes(count, '\0');
        for (std::size_t filled = 0; filled < count;) {
            wait_readable(client, stop);
            const std::size_t more = read_some(client, bytes.data() + filled, count - filled);
            if (more == 0) throw Error("gone");
            filled += more;
        }
        return bytes;
    }
    static std::uint32_t take_number(int client, std::stop_token stop) {
        std::uint32_t number = 0, shift = 0;
        // The lowest byte comes first: 2A 01 00 00 gives 42 + 256 = 298.
        for (const unsigned char byte : take(client, 4, stop)) number |= std::uint32_t{byte} << 8 * shift++;
        return number;
    }
    static void put(int client, std::string_view bytes) {
        // Without MSG_NOSIGNAL, writing to a client that has gone would raise SIGPIPE and end the
        // test program.
        send(client, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    }
    static void put_frame(int client, std::uint32_t kind, std::string_view body) {
        // Kind and length go out byte by byte, lowest first, so the reader can't count on getting
        // a header in one read.
        for (const std::uint32_t number : {kind, static_cast<std::uint32_t>(body.size())}) {
            for (int i = 0; i < 4; ++i) put(client, std::string(1, static_cast<char>(number >> 8 * i)));
        }
        put(client, body);
    }

    static bool has_fitting_texts(const json::Value& activity) {
        const json::Value* texts[] = {activity.find("details"), activity.find("state"),
                                      activity.find({"assets", "large_text"}),
                                      activity.find({"assets", "small_text"})};
        return std::ranges::all_of(texts, [](const json::Value* text) {
            // A missing text counts as length 2 and so fits. Lengths are in characters: 128 "ü"
            // pass although they take 256 bytes.
            const std::size_t length = text ? character_count(*text->get<std::string>()) : 2;
            return length >= 2 && length <= 128;
        });
    }

    void serve(int client, std::stop_token stop) {
        // The step of the loop also runs after continue, so exactly the first frame is taken as
        // the handshake.
        for (bool greeted = false;; greeted = true) {
            const std::uint32_t kind = take_number(client, stop);
            json::Value said = json::parse(take(client, take_number(client, stop), stop));
            const Mood now = mood;
            if (kind == 4) continue; // the answer to a ping
            EXPECT_EQ(kind, greeted ? 1u : 0u);
            if (now == Mood::babbling) put(client, "HTTP/1.1 400 Bad Request\r\n\r\n");
            if (now == Mood::boasting) put(client, std::string("\1\0\0\0\xff\xff\xff\xff", 8));
            const bool answers = now == Mood::friendly || now == Mood::refusing;

            // Held until the answers are written, so a test that sees a new activity knows that
            // its reply has been sent as well.
            std::lock_guard lock(mutex_);
            if (!greeted) {
                EXPECT_EQ(said["v"], json::Value(1));
                client_id_ = said.text_at("client_id");
                if (answers) put_frame(client, 1, R"({"cmd":"DISPATCH","evt":"READY","nonce":null})");
                continue;
            }
            EXPECT_EQ(said.text_at("cmd"), "SET_ACTIVITY");
            EXPECT_TRUE(said["args"]["pid"].get<std::uint64_t>());
            const bool fits = has_fitting_texts(said["args"]["activity"]);
            // Recorded whatever the mood, so tests can see what reached a silent or refusing
            // Discord. An activity with an unfitting text is not kept.
            if (fits) activities_.push_back(said["args"]["activity"]);
            if (!answers) continue;
            // A ping and an error with a null nonce come before the real reply. A client that
            // takes the next frame for its answer would believe that its activity was refused.
            put_frame(client, 3, "{}");
            put_frame(client, 1, R"({"cmd":"DISPATCH","evt":"ERROR","nonce":null})");
            // The reply is the command itself sent back, its nonce included, with evt set to
            // "ERROR" or null.
            said["evt"] = now == Mood::refusing || !fits ? json::Value("ERROR") : json::Value();
            put_frame(client, 1, json::write_compact_json(said));
        }
    }

    const Descriptor listener_{socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    mutable std::mutex mutex_; // guards what follows
    std::string client_id_;
    std::vector<json::Value> activities_;
    // Declared last, so it is destroyed first: it is stopped and joined while the listener, the
    // mutex and the records still exist.
    std::jthread thread_;
};
