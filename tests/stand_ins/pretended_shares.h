// The share endpoints of the maker's social backend. Like the real ones they check the token, the scope and
// each chunk's digest, give a repeated Idempotency-Key its upload again,
// and send keys that the launcher doesn't know.
#pragma once

#include "core/json/value.h"
#include "stand_ins/pretended_torvane.h"

class PretendedShares {
public:
    PretendedShares(PretendedInternet& internet, PretendedTorvane& torvane);

    static std::string host();

    /// Publishes whatever it is given, as somebody else's share. Gives the share.
    json::Value add(const json::Value& manifest, std::string archive);

    /// Sees each answer before it goes, and may change it or do something meanwhile.
    using Meddler = std::function<void(const PretendedRequest&, PretendedAnswer&)>;
    void meddle(Meddler meddler);

private:
    struct Upload {
        std::string id, key;
        json::Value announced;
        std::map<std::uint64_t, std::string> chunks = {};
    };
    struct Published {
        std::string owner;
        json::Value share, manifest;
        std::string archive;
    };
    using Path = std::vector<std::string_view>; // below "/api/profile-shares"

    PretendedAnswer answer(const PretendedRequest& request);
    PretendedAnswer open_upload(const PretendedRequest& request);
    PretendedAnswer go_on_with_upload(const PretendedRequest& request, const Path& path,
                                      const std::string& user);
    PretendedAnswer by_code(const Path& path) const;
    json::Value publish(const std::string& owner, const json::Value& manifest, std::string archive);

    PretendedTorvane& torvane_;
    std::mutex mutex_; // guards what follows
    Meddler meddler_;
    std::vector<Upload> uploads_;
    std::vector<Published> published_;

    PretendedService service_;
};
