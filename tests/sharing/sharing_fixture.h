// Anna has a profile to share, and the maker's backend takes shares.
#pragma once

#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "core/text/text.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/pretended_shares.h"

namespace fs = std::filesystem;

// Preparing, publishing and cancelling share it, so cancel() meets whichever is running. It also
// serves as a well-formed ID that no share or draft has.
inline const std::string operation_id = "0f8c2d1e-5b7a-4c39-9e61-2a4b8d7c3f10";

/// "PUT /uploads/<id>/chunks/0" is `asks(request, "PUT", "/chunks/0")`.
inline bool asks(const PretendedRequest& request, std::string_view method, std::string_view end_of_path) {
    // Cuts off the query first. Without a ? find gives npos, and substr keeps the whole path.
    return request.method == method && request.path.substr(0, request.path.find('?')).ends_with(end_of_path);
}

/// Sets a member below the answer's "data".
inline void change_data(PretendedAnswer& answer, const std::vector<std::string>& keys,
                        const json::Value& value) {
    json::Value body = json::parse(answer.body);
    // Walks down one key at a time from data; without keys, data itself is replaced.
    json::Value* member = &body["data"];
    for (const std::string& key : keys) member = &(*member)[key];
    *member = value;
    answer.body = json::write_compact_json(body);
}

class SharingTest : public LauncherTest {
protected:
    // Members are built in this order: shares needs torvane, and game needs profile.
    PretendedTorvane torvane{internet};
    PretendedShares shares{internet, torvane};
    const std::string profile = create_profile("Insel");
    const fs::path game = game_dir(profile);
    const fs::path drafts = data_dir / "profile-share-drafts";

    void sign_in_anna() {
        sign_in_with_maker(torvane, "anna");
        // Signing in makes requests of its own, which would spoil the lists that tests compare.
        internet.forget_requests();
    }

    json::Value prepare(const json::Array& paths, const std::string& name = "Unsere Insel") {
        return call(
            "profile_share_prepare",
            {{"operationId", operation_id}, {"profileId", profile}, {"paths", paths}, {"name", name}});
    }
    json::Value cancel() { return call("profile_share_cancel", {{"operationId", operation_id}}); }

    std::vector<PretendedRequest> share_requests() {
        // Leaves out other traffic, such as token renewals.
        return internet.requests(PretendedShares::host(), "/api/profile-shares*");
    }
};
