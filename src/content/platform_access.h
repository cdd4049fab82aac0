// What all requests to the mod platforms and to the maker's catalogue share: who asks, the key for
// CurseForge, and the texts of answers that are of no use.
#pragma once

#include "core/http/decode.h"
#include "core/http/download.h"
#include "settings/settings.h"

struct Profile;

namespace content {

/// Empty texts set no condition.
struct GameFilter {
    std::string game_version = {};
    std::string loader = {};

    /// A profile without a loader sets none.
    static GameFilter of(const Profile& profile);
    auto operator<=>(const GameFilter&) const = default;
};

struct Search {
    std::string query;
    std::string content_type;
    GameFilter filter = {};
    std::string sort = {}; // "downloads", "follows", "newest", "updated"; else by relevance
    std::uint32_t limit = 20;
    std::uint32_t offset = 0;
};

/// Where an address and its redirects may lead. One that a stranger has chosen, in a file that anybody can
/// make, must be public: see http::ensure_public_download_address.
enum class Addresses { any, only_public };

struct CurseForgeKey {
    std::string text;            // never shown, logged or stored
    std::string source = "none"; // "runtime": CURSEFORGE_API_KEY; "embedded": config/services.json
};

/// A platform was reached, and refuses to tell or sends what can't be read. That proves nothing of the files.
class NoAnswer : public Error {
public:
    using Error::Error;
};

class PlatformAccess {
public:
    PlatformAccess(http::Web& its_web, const Environment& environment, const Settings& settings);

    http::Web& web;

    /// It shows the key to CurseForge's own hosts, whose files can't be had without it, and to no other.
    http::Client mod_platform_client(std::optional<std::chrono::seconds> time_limit = {}) const;

    const CurseForgeKey& curseforge_key() const { return key_; }
    bool has_curseforge_key() const { return !key_.text.empty(); }
    /// Throws when there is none, or one that can't be sent.
    void require_curseforge_key() const;

    /// Any status comes back.
    http::Response send(const http::Request& request, std::stop_token stop,
                        http::Admission admission = http::Admission::awaited) const;
    template <class T>
    T ask(const http::Request& request, std::stop_token stop, http::Admission admission) const {
        return read<T>(send(request, std::move(stop), admission));
    }
    /// Throws for a status from 400 on, and for a body that is no T.
    template <class T>
    static T read(http::Response response) {
        response.fail_on_error_status(http::Wording::full);
        return decode<T>(response);
    }
    /// The same, for questions about many files at once. Throws NoAnswer.
    template <class T>
    static T read_lookup(http::Response response) {
        try {
            return read<T>(std::move(response));
        } catch (const Error& error) {
            throw NoAnswer(error.what());
        }
    }
    template <class T>
    static T decode(http::Response& response) {
        return http::decode<T>(response, http::BrokenBody::own_text);
    }

    /// Any address, with three attempts; a wrong file is one that failed. Without a digest, the content has
    /// to fit the file's name. Throws http::WrongFile, WrongContent, SystemError when it can't be stored, and
    /// another Error when it doesn't come.
    http::ReceivedFile download_with_retries(const std::string& url, const http::Destination& destination,
                                             std::stop_token stop, Addresses allowed = Addresses::any) const;

    /// How many lookups or downloads may run at once: what the user has set, from 1 to `most`.
    std::size_t download_concurrency_limit(std::uint32_t most) const;
    /// The same where each of them also writes a file.
    std::size_t write_concurrency_limit(std::uint32_t most) const;

private:
    std::size_t limit_by_settings(std::uint32_t most, bool writes) const;

    const Settings& settings_;
    const CurseForgeKey key_;
    std::optional<http::HostSecret> secret_;
};

/// An id as one part of an address's path. Throws for "." and "..".
std::string path_part(std::string_view id);
/// "?" and the query; nothing when it is empty.
std::string query_part(const http::Form& query);

} // namespace content
