/*
 * Streams a body or a local file piece by piece into a temporary file beside the target, measuring
 * and digesting on the way; the target's name is taken only through keep. Both constructors of
 * ReceivedFile hand a reading function to the same receive, so what comes from the web and from
 * the disk passes the same checks. Web::download makes one attempt, while download_with_retries
 * builds a new ReceivedFile in each attempt and hands over the one that came through.
 */
#include "core/http/download.h"

#include "core/tasks/tasks.h"
#include "core/text/text.h"

#include <fcntl.h>

namespace http {
namespace {

using Fault = WrongFile::Fault;

constexpr std::size_t piece_size = 64 << 10;

struct KnownDigest {
    std::string Digests::*made;
    std::string Expected::*hex;
    std::size_t digits;
    Fault fault;
};

// The longest digest stands first because receive goes through them in this order and throws at
// the first that differs.
constexpr KnownDigest known_digests[] = {{&Digests::sha512, &Expected::sha512, 128, Fault::sha512},
                                         {&Digests::sha256, &Expected::sha256, 64, Fault::sha256},
                                         {&Digests::sha1, &Expected::sha1, 40, Fault::sha1}};

[[noreturn]] void fail_size(const Expected& expected) {
    throw WrongFile(Fault::size, "the file isn't " + std::to_string(*expected.size) + " bytes long");
}

void check_largest_size(const Expected& expected, std::uint64_t size) {
    // Without a limit the size is compared with itself, which is never greater, so the limit is
    // dereferenced below only when there is one.
    if (size > expected.largest_size.value_or(size))
        throw WrongFile(Fault::too_large,
                        "the file is longer than " + std::to_string(*expected.largest_size) + " bytes");
}

} // namespace

Expected expected_digest(std::string_view hex) {
    hex = trim(hex);
    Expected expected;
    for (const KnownDigest& known : known_digests) {
        // The lengths differ, so at most one field is filled: 64 digits go to sha256, while 50
        // leave all three empty and nothing is compared later.
        if (hex.size() == known.digits) expected.*known.hex = hex;
    }
    return expected;
}

ReceivedFile::ReceivedFile(Response& response, const Destination& destination) {
    const std::optional<std::uint64_t> announced =
        parse_number(response.header("Content-Length").value_or(""));
    // Refuses by the announced length before a temporary file is made. An unknown length counts as
    // 0 here and is left to the check of each piece.
    check_largest_size(destination.expected, announced.value_or(0));
    receive(destination, announced.value_or(destination.expected.size.value_or(0)),
            [&](char* into, std::size_t size) { return response.read(into, size); });
}

ReceivedFile::ReceivedFile(const std::filesystem::path& source, const Destination& destination,
                           std::stop_token stop) {
    // A pipe must not make it wait.
    const Descriptor opened = open_file(source, O_RDONLY | O_NONBLOCK);
    receive(destination, destination.expected.size.value_or(0), [&](char* into, std::size_t size) {
        if (stop.stop_requested()) throw Stopped();
        return read_some(opened.number(), into, size);
    });
}

void ReceivedFile::receive(const Destination& destination, std::uint64_t total,
                           const std::function<std::size_t(char*, std::size_t)>& read) {
    const Expected& expected = destination.expected;
    // A digest is computed when the caller also wants it or when there is one to compare it with.
    RunningDigests running({expected.also.sha1 || !expected.sha1.empty(),
                            expected.also.sha256 || !expected.sha256.empty(),
                            expected.also.sha512 || !expected.sha512.empty()});
    file_ = std::make_unique<TemporaryFile>(destination.target, Access::everybody, destination.at_link);
    auto piece = std::make_unique_for_overwrite<char[]>(piece_size);
    while (const std::size_t count = read(piece.get(), piece_size)) {
        const std::string_view bytes(piece.get(), count);
        running.add(bytes);
        check_largest_size(expected, running.size());
        // Stops at the first piece that goes beyond the expected size, before it is written.
        // Without an expected size the running size is compared with itself and passes.
        if (running.size() > expected.size.value_or(running.size())) fail_size(expected);
        file_->write(bytes);
        if (destination.received) destination.received(running.size(), total);
    }

    digests_ = running.finish();
    // The loop has caught a file that is too long; one that is too short shows only now, at the
    // end of the input.
    if (digests_.size != expected.size.value_or(digests_.size)) fail_size(expected);
    for (const KnownDigest& known : known_digests) {
        const std::string& hex = expected.*known.hex;
        if (!hex.empty() && !equal_ignoring_ascii_case(digests_.*known.made, hex))
            throw WrongFile(known.fault, "the file's digest is wrong");
    }
    // Comes last, so that the caller's check never sees a file of the wrong size or digest.
    if (destination.check) destination.check(file_->readable_path());
}

Digests ReceivedFile::keep() {
    file_->replace_target();
    return digests_;
}

Digests Web::download(const Client& client, const Request& request, const std::filesystem::path& target,
                      const Expected& expected, std::stop_token stop, const Progress& received) {
    Response response = request_file(client, request, std::move(stop));
    response.fail_unless_ok();
    return ReceivedFile(response, {target, expected, received, AtLink::followed}).keep();
}

void with_three_attempts(const Attempts& attempts, std::stop_token stop,
                         const std::function<void()>& attempt) {
    // Only the first two attempts run in here, followed by pauses of 500 ms and 1000 ms unless
    // told otherwise. The third stands behind the loop, so that what it throws reaches the caller.
    for (int number = 1; number < 3; ++number) {
        try {
            return attempt();
        } catch (const WrongFile&) {
            if (!attempts.after_wrong_file) throw;
        } catch (const ErrorStatus&) {
            if (!attempts.after_error_status) throw;
        } catch (const Failure&) {
        } catch (const Refused&) {
        }
        if (!sleep_for(number * attempts.pause, stop)) throw Stopped();
    }
    attempt();
}

ReceivedFile download_with_retries(Web& web, const Client& client, const std::string& url,
                                   const Destination& destination, std::stop_token stop,
                                   const Attempts& attempts) {
    std::optional<ReceivedFile> file;
    with_three_attempts(attempts, stop, [&] {
        Response response = web.request_file(client, {.url = url}, stop);
        response.fail_unless_ok(Wording::full);
        file.emplace(response, destination);
    });
    // An attempt that throws leaves this empty, but with_three_attempts returns only after one
    // that didn't, so there is a file to move out.
    return std::move(*file);
}

} // namespace http
