// The maker's social backend with what it keeps for its users: profiles, friends, blocks, messages, parties,
// shared worlds, activities and the store. Users sign in at the PretendedTorvane; "anna" has the id
// "id-of-anna". Like the real one it sends keys that the launcher doesn't know. A path that it doesn't know
// fails the test: answer that by internet.answer(PretendedBackend::host(), "/api/...", ...).
#pragma once

#include "core/json/value.h"
#include "stand_ins/pretended_torvane.h"

#include <cstdint>
#include <memory>
#include <string>

class PretendedBackend {
public:
    PretendedBackend(PretendedInternet& internet, PretendedTorvane& torvane);
    ~PretendedBackend();

    static std::string host();
    /// A successful answer with this as its data.
    static PretendedAnswer data(const json::Value& data);

    /// The user opens a world to others, as his game would. Gives its id; `more` joins its record.
    std::string host_world(const std::string& user, const std::string& join_code,
                           const json::Object& more = {});
    /// Puts an item into the store; `more` joins its record. Every user begins with 1000 coins.
    void sell(const std::string& item_id, std::uint64_t price, const json::Object& more = {});
    /// What the user's friends see him doing; null for nothing.
    json::Value activity_of(const std::string& user);

private:
    struct State;
    const std::unique_ptr<State> state_;
    PretendedService service_;
};
