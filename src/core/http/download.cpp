#include "core/files/files.h"
#include "core/http/request_guard.h"
#include "core/text/text.h"

namespace http {
namespace {

constexpr std::size_t piece_size = 64 << 10;

/// The digests that are known of a file, running along while it comes.
class Check {
public:
    explicit Check(const Expected& expected)
        : expected_(expected), digests_({expected.also.sha1 || !expected.sha1.empty(),
                                         expected.also.sha256 || !expected.sha256.empty(),
                                         expected.also.sha512 || !expected.sha512.empty()}) {}

    void add(std::string_view bytes) {
        digests_.add(bytes);
        if (expected_.size && size() > *expected_.size) fail_size();
    }

    Digests finish() {
        if (expected_.size && size() != *expected_.size) fail_size();
        const auto fits = [](const std::string& made, const std::string& expected) {
            return expected.empty() || equal_ignoring_ascii_case(made, expected);
        };
        Digests made = digests_.finish();
        if (!fits(made.sha1, expected_.sha1) || !fits(made.sha256, expected_.sha256) ||
            !fits(made.sha512, expected_.sha512))
            throw WrongFile("the file's digest is wrong");
        return made;
    }

    std::uint64_t size() const { return digests_.size(); }

private:
    [[noreturn]] void fail_size() const {
        throw WrongFile("the file isn't " + std::to_string(*expected_.size) + " bytes long");
    }

    const Expected& expected_;
    RunningDigests digests_;
};

} // namespace

Digests Web::download(const Client& client, const Request& request, const std::filesystem::path& target,
                      const Expected& expected, std::stop_token stop,
                      const std::function<void(std::uint64_t received, std::uint64_t total)>& received) {
    Response response = send(client, request, std::move(stop), Admission::awaited, Load::file);
    if (!response.ok()) throw ErrorStatus("HTTP " + response.status_text());
    std::uint64_t total =
        parse_number(response.header("Content-Length").value_or("")).value_or(expected.size.value_or(0));

    Check check(expected);
    TemporaryFile file(target);
    auto piece = std::make_unique_for_overwrite<char[]>(piece_size);
    while (std::size_t count = response.read(piece.get(), piece_size)) {
        std::string_view bytes(piece.get(), count);
        check.add(bytes);
        file.write(bytes);
        if (received) received(check.size(), total);
    }
    Digests digests = check.finish();
    file.replace_target();
    return digests;
}

} // namespace http
