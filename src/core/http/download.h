// Files from the web in single steps, for those who need more than Web::download: further attempts, the
// digests of what came, or a moment of their own choice at which the file gets its name.
//
//     http::download_with_retries(web, client, url, {target, {.sha1 = sha1}}, stop).keep();
#pragma once

#include "core/files/files.h"
#include "core/http/web.h"

namespace http {

/// What a digest of unnamed kind asks for: SHA-1, SHA-256 or SHA-512 by its length without the white space
/// around it; nothing for any other length.
Expected expected_digest(std::string_view hex);

/// Where a file is to lie, and what is looked at on its way there.
struct Destination {
    std::filesystem::path target;
    Expected expected = {};
    Progress received = {};
    AtLink at_link = AtLink::replaced;
    /// Looks into the file once all of it is as expected. What this throws, the file's arrival throws.
    std::function<void(const std::filesystem::path& file)> check = {};
};

/// A file that has come whole and as expected. It lies beside its target without a name, and is gone with
/// this object unless it is kept.
class ReceivedFile {
public:
    /// Streams the answer's body to the disk, whatever its status. Throws WrongFile (of several wrong digests
    /// the longest), Failure, SystemError or Stopped.
    ReceivedFile(Response& response, const Destination& destination);
    /// The same for a file that is on the disk already.
    ReceivedFile(const std::filesystem::path& source, const Destination& destination, std::stop_token stop);

    /// Its size, and the digests that were expected or also wanted.
    const Digests& digests() const { return digests_; }
    /// To look into it, to flush it, or to give it its name in another way than keep does.
    TemporaryFile& file() { return *file_; }
    /// Renames it over the target.
    Digests keep();

private:
    void receive(const Destination& destination, std::uint64_t total,
                 const std::function<std::size_t(char* into, std::size_t size)>& read);

    std::unique_ptr<TemporaryFile> file_;
    Digests digests_;
};

/// What is worth another attempt, beside a refusal of the guard and an answer that didn't come or broke off.
struct Attempts {
    std::chrono::milliseconds pause{500}; // before the second attempt; the third waits twice as long
    bool after_error_status = true;
    bool after_wrong_file = false;
};

/// Throws what the last attempt threw.
void with_three_attempts(const Attempts& attempts, std::stop_token stop,
                         const std::function<void()>& attempt);

/// Web::request_file and ReceivedFile, with three attempts. An error status is told in full.
ReceivedFile download_with_retries(Web& web, const Client& client, const std::string& url,
                                   const Destination& destination, std::stop_token stop,
                                   const Attempts& attempts = {});

} // namespace http
