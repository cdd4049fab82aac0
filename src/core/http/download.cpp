#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "core/http/request_guard.h"
#include "core/text/text.h"

namespace http {
namespace {

constexpr std::size_t piece_size = 64 << 10;

/// The digests that are known of a file, running along while it comes.
class Check {
public:
    explicit Check(const Expected& expected) : expected_(expected) {
        for (auto [kind, hex] :
             {std::pair(DigestKind::sha1, &expected.sha1), std::pair(DigestKind::sha256, &expected.sha256),
              std::pair(DigestKind::sha512, &expected.sha512)}) {
            if (!hex->empty()) digests_.emplace_back(Digest(kind), hex);
        }
    }

    void add(std::string_view bytes) {
        size_ += bytes.size();
        if (expected_.size && size_ > *expected_.size) fail_size();
        for (auto& [digest, hex] : digests_) digest.add(bytes);
    }

    void finish() {
        if (expected_.size && size_ != *expected_.size) fail_size();
        for (auto& [digest, hex] : digests_) {
            if (!equal_ignoring_ascii_case(digest.hex(), *hex)) throw WrongFile("the file's digest is wrong");
        }
    }

    std::uint64_t size() const { return size_; }

private:
    [[noreturn]] void fail_size() const {
        throw WrongFile("the file isn't " + std::to_string(*expected_.size) + " bytes long");
    }

    const Expected& expected_;
    std::uint64_t size_ = 0;
    std::vector<std::pair<Digest, const std::string*>> digests_;
};

} // namespace

void Web::download(const Client& client, const Request& request, const std::filesystem::path& target,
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
    check.finish();
    file.replace_target();
}

} // namespace http
