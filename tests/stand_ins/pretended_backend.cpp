/*
 * Answers HTTP requests in tests out of users, friendships, messages, parties, worlds and store
 * items kept in memory. The constructor claims path prefixes under /api/ and turns the bearer of a
 * request into a user's name; State::answer() then takes the lock, enters that user and tries the
 * routes in the order of their registration. A handler gets a Call and either gives a Value, which
 * data() wraps, or throws a Refusal, which becomes an error answer. host_world(), sell() and
 * activity_of() reach the same state straight from a test, under the same lock.
 */
#include "stand_ins/pretended_backend.h"

#include "core/http/address.h"
#include "core/json/records.h"
#include "core/text/text.h"
#include "core/torvane_services.h"

#include <gtest/gtest.h>

#include <mutex>
#include <set>

namespace {

using json::Array;
using json::Object;
using json::Value;

const std::string now = "2026-09-02T12:00:00Z";

/// Thrown by a route.
struct Refusal {
    // answer() sends this as the HTTP status, and the code below as the error's "code" in the
    // body.
    int status;
    std::string code;
};

// What a handler gets to work with. It holds the request by reference, so it is good only while
// answer() runs. The body stays null unless the content type is exactly "application/json";
// handlers that read members count on an object there.
struct Call {
    std::string me;                 // the caller's id
    std::vector<std::string> holes; // what stands for each "*" of the route, decoded
    Value body;
    const PretendedRequest& request;
};

// Friends, blocked and owned hold ids, of users or of items. A friendship stands in the sets of
// both users, a block only in that of the user who made it. A null activity means that he does
// nothing, which GET /friends shows as "online".
struct User {
    Object profile;
    std::set<std::string> friends = {}, blocked = {}, owned = {};
    std::uint64_t coins = 1000;
    Value activity = {};
};

/// A request for friendship, an invitation or a message: from a user, to a user or a party.
struct Letter {
    std::string id, from, to, content = {};
    bool read = false;
};

// Serves for parties and for worlds. Only worlds use `more`: it holds the join code and whatever a
// test adds to the record.
struct Group {
    std::vector<std::string> members; // the first leads
    Object more = {};
};

// Compares piece by piece; a "*" takes exactly one piece, and the method with its space is the
// first piece, as in "GET ". The path is split before it is decoded, so an encoded slash doesn't
// part an id: "p%2F1" fills one hole and becomes "p/1". The holes count only when the result is
// true.
bool matches(std::string_view route, std::string_view asked, std::vector<std::string>& holes) {
    const std::vector<std::string_view> wanted = split(route, '/'), given = split(asked, '/');
    if (wanted.size() != given.size()) return false;
    // A route that failed halfway may have left holes here, which would shift the indexes for this
    // one.
    holes.clear();
    for (std::size_t i = 0; i < wanted.size(); ++i) {
        if (wanted[i] == "*")
            holes.push_back(percent_decode(given[i]));
        else if (wanted[i] != given[i])
            return false;
    }
    return true;
}

// Looks up an id that came from a request. An unknown one becomes a 404 for the caller, where a
// plain at() would throw something that answer() doesn't catch.
template <class T>
T& found(std::map<std::string, T>& things, const std::string& id, const char* code = "not_found") {
    if (!things.contains(id)) throw Refusal{404, code};
    return things.at(id);
}

/// Removes the letter with this id, which must be to the caller.
Letter take(std::vector<Letter>& letters, const Call& call) {
    const auto letter = std::ranges::find(letters, call.holes[0], &Letter::id);
    if (letter == letters.end()) throw Refusal{404, "not_found"};
    if (letter->to != call.me) throw Refusal{403, "forbidden"};
    // Copied first, because erasing ends the life of the element that the iterator points to.
    const Letter taken = *letter;
    letters.erase(letter);
    return taken;
}

// Keys in `more` win over those in the record. Only the top level is joined: a nested object is
// replaced as a whole.
Object joined(Object record, const Object& more) {
    for (const auto& [key, value] : more) record[key] = value;
    return record;
}

} // namespace

// The handlers capture `this`, so a State must stay where it was built; the backend holds it by a
// const pointer. Handlers and helpers don't lock by themselves: answer() or the test's entry point
// already holds the mutex, and locking it again from within would hang.
struct PretendedBackend::State {
    State() {
        add_users();
        add_friends();
        add_messages();
        add_parties();
        add_worlds();
        add_store();
    }

    PretendedAnswer answer(const std::string& name, const PretendedRequest& request);
    void on(std::string route, std::function<Value(const Call&)> handler) {
        routes.emplace_back(std::move(route), std::move(handler));
    }
    void add_users();
    void add_friends();
    void add_messages();
    void add_parties();
    void add_worlds();
    void add_store();

    std::string meet(const std::string& name);
    // One counter serves all kinds, so a number isn't used twice: "request-1" may be followed by
    // "message-2".
    std::string new_id(const std::string& kind) { return kind + "-" + std::to_string(++made); }
    Value user(const std::string& id) { return users.at(id).profile; }
    Value message(const Letter& letter);
    Value members(const Group& group);
    Value party(const std::string& id);
    Value world(const std::string& id, const std::string& reader);
    Value wallet(const std::string& id) { return Object{{"balance", users.at(id).coins}, {"ledger", 7}}; }

    std::mutex mutex;                                                              // guards what follows
    std::vector<std::pair<std::string, std::function<Value(const Call&)>>> routes; // the first that matches
    int made = 0;
    std::map<std::string, User> users;
    std::vector<Letter> requests, invites, messages; // an invitation's content is its party
    std::map<std::string, Group> parties, worlds;
    std::map<std::string, Object> items;
};

PretendedAnswer PretendedBackend::State::answer(const std::string& name, const PretendedRequest& request) {
    // A wrong scope is noted as a test failure, but the request is still answered.
    EXPECT_EQ(request.parameter("serviceScope"), TorvaneServices::get().clientId) << request.path;
    // Cuts off "/api" and the query. For "/api/friends?x=1" the "?" is at 12, so 8 characters from
    // 4 on give "/friends". Without a "?" the count is huge, and substr() stops at the end of the
    // path.
    const std::string asked = request.method + " " + request.path.substr(4, request.path.find('?') - 4);
    const bool is_json = request.header("content-type") == "application/json";
    std::lock_guard lock(mutex);
    // meet() enters the caller before a handler runs, which is why handlers may use
    // users.at(call.me) without a check.
    Call call{meet(name), {}, is_json ? json::parse(request.body) : Value(), request};
    try {
        for (const auto& [route, handler] : routes) {
            if (matches(route, asked, call.holes)) return data(handler(call));
        }
    } catch (const Refusal& refusal) {
        const Object error = {{"code", refusal.code}, {"message", "no"}};
        return {.status = refusal.status, .body = json::write_compact_json(Object{{"error", error}})};
    }
    // Reached only when no route matched; a refusal has returned above. The failure names the
    // method and path that lack a route.
    ADD_FAILURE() << "the pretended backend doesn't know " << asked;
    return {.status = 404};
}

// Gives the user's id, and enters him at his first appearance. try_emplace() leaves a known user
// as he is, so changes to his profile, coins or friends outlast later requests.
std::string PretendedBackend::State::meet(const std::string& name) {
    const std::string id = "id-of-" + name;
    const Object privacy = {{"presence", "friends"}, {"partyInvites", "friends"}, {"messages", "everyone"}};
    users.try_emplace(
        id, User{{{"id", id}, {"username", name}, {"displayName", "The " + name}, {"privacy", privacy}}});
    return id;
}

void PretendedBackend::State::add_users() {
    on("GET /users/@me", [this](const Call& call) { return user(call.me); });
    // Merges the body into the profile, so keys that it doesn't name keep their values.
    on("PATCH /users/@me", [this](const Call& call) {
        Object& profile = users.at(call.me).profile;
        return profile = joined(profile, *call.body.get<Object>());
    });
    // Unlike the route above, this replaces the whole privacy object: settings that the body
    // leaves out are gone.
    on("PATCH /users/@me/privacy",
       [this](const Call& call) { return users.at(call.me).profile["privacy"] = call.body; });
    // Finds a part of the display name, with case: "anna" finds "The anna", "Anna" doesn't. Only
    // users who have been met can be found, the caller among them, and an empty q finds them all.
    on("GET /users/search", [this](const Call& call) {
        Array hits;
        for (const auto& [id, other] : users) {
            if (user(id).text_at("displayName").find(call.request.parameter("q")) != std::string::npos)
                hits.push_back(other.profile);
        }
        return hits;
    });
    on("GET /users/*", [this](const Call& call) { return found(users, call.holes[0]).profile; });
    on("GET /user/capabilities", [](const Call&) {
        return Object{{"capabilities", Array{"store", "capes"}}};
    });
    on("PUT /me/activity", [this](const Call& call) { return users.at(call.me).activity = call.body; });
    on("DELETE /me/activity", [this](const Call& call) { return users.at(call.me).activity = nullptr; });
}

void PretendedBackend::State::add_friends() {
    on("GET /friends", [this](const Call& call) {
        Array list;
        for (const std::string& id : users.at(call.me).friends) {
            const char* status = users.at(id).activity.is_null() ? "online" : "playing";
            list.push_back(
                Object{{"user", user(id)}, {"presence", Object{{"status", status}}}, {"since", now}});
        }
        return list;
    });
    on("GET /friends/requests/*", [this](const Call& call) {
        Array list;
        for (const Letter& open : requests) {
            // "incoming" lists the requests to the caller; any other word in this place lists
            // those from him.
            if ((call.holes[0] == "incoming" ? open.to : open.from) != call.me) continue;
            list.push_back(Object{{"id", open.id},
                                  {"fromUser", user(open.from)},
                                  {"toUser", user(open.to)},
                                  {"createdAt", now}});
        }
        return list;
    });
    // The checks run in this order: an unknown user gives 404, a block by the receiver 403, a
    // friendship 409, and an open request 409. Only a request in the same direction counts as open
    // already. found() comes first so that users.at(to) can't fail afterwards.
    on("POST /friends/requests", [this](const Call& call) {
        const std::string to = call.body.text_at("toUserId");
        if (found(users, to).blocked.contains(call.me)) throw Refusal{403, "blocked"};
        if (users.at(to).friends.contains(call.me)) throw Refusal{409, "already_friends"};
        for (const Letter& open : requests) {
            if (open.from == call.me && open.to == to) throw Refusal{409, "request_exists"};
        }
        requests.push_back({new_id("request"), call.me, to});
        return Object{{"id", requests.back().id}};
    });
    on("POST /friends/requests/*/accept", [this](const Call& call) {
        // take() refuses a request that is unknown or meant for somebody else before any
        // friendship is entered.
        const std::string from = take(requests, call).from;
        users.at(from).friends.insert(call.me);
        users.at(call.me).friends.insert(from);
        return Value();
    });
    on("POST /blocks", [this](const Call& call) {
        const std::string other = call.body.text_at("userId");
        // An unknown user is refused here, before anything has changed. The friendship then ends
        // on both sides, while the block is entered on the caller's side alone; unblocking doesn't
        // bring the friendship back.
        found(users, other).friends.erase(call.me);
        users.at(call.me).friends.erase(other);
        users.at(call.me).blocked.insert(other);
        return Value();
    });
    on("GET /blocks", [this](const Call& call) {
        Array list;
        for (const std::string& id : users.at(call.me).blocked)
            list.push_back(Object{{"user", user(id)}, {"blockedAt", now}});
        return list;
    });
    on("DELETE /blocks/*",
       [this](const Call& call) { return users.at(call.me).blocked.erase(call.holes[0]); });
}

Value PretendedBackend::State::message(const Letter& letter) {
    return Object{{"id", letter.id},           {"senderId", letter.from}, {"sender", user(letter.from)},
                  {"content", letter.content}, {"createdAt", now},        {"edited", false}};
}

void PretendedBackend::State::add_messages() {
    on("POST /messages", [this](const Call& call) {
        const std::string to = call.body.text_at("toUserId");
        if (found(users, to).blocked.contains(call.me)) throw Refusal{403, "forbidden"};
        messages.push_back({new_id("message"), call.me, to, call.body.text_at("content")});
        return message(messages.back());
    });
    on("GET /messages/unread", [this](const Call& call) {
        // Messages to a party carry its id as their receiver, so they don't count here.
        return Object{{"unreadCount", std::ranges::count_if(messages, [&](const Letter& letter) {
                           return letter.to == call.me && !letter.read;
                       })}};
    });
    on("GET /messages/*", [this](const Call& call) {
        Array list;
        for (const Letter& letter : messages) {
            // Comparing sets leaves the direction open: messages from the caller to the other user
            // and back both belong to the conversation, in the order in which they were sent.
            if (std::set{letter.from, letter.to} == std::set{call.me, call.holes[0]})
                list.push_back(message(letter));
        }
        return Object{{"messages", list}, {"hasMore", false}};
    });
    on("POST /messages/*/read", [this](const Call& call) {
        // Marks only what the other user sent to the caller. The |= keeps messages read that were
        // read before.
        for (Letter& letter : messages) letter.read |= letter.to == call.me && letter.from == call.holes[0];
        return Value();
    });
}

Value PretendedBackend::State::members(const Group& group) {
    Array list;
    for (const std::string& id : group.members) {
        // The list is still empty when the first member's role is chosen, so he becomes "host" and
        // the others "guest".
        list.push_back(
            Object{{"user", user(id)}, {"role", list.empty() ? "host" : "guest"}, {"joinedAt", now}});
    }
    return list;
}

// The id must be that of a party, since at() throws no Refusal. Handlers pass ids that they have
// just made, found or taken from an invitation.
Value PretendedBackend::State::party(const std::string& id) {
    const Group& group = parties.at(id);
    return Object{{"id", id},
                  {"ownerId", group.members[0]},
                  {"owner", user(group.members[0])},
                  {"allowPings", true},
                  {"createdAt", now},
                  {"members", members(group)}};
}

void PretendedBackend::State::add_parties() {
    // Gives the id of the party in the path, after making sure that it exists (else 404) and that
    // the caller is in it (else 403). The handlers below capture it by copy, because they outlive
    // this function's locals.
    const auto party_of = [this](const Call& call) {
        if (std::ranges::count(found(parties, call.holes[0]).members, call.me) == 0)
            throw Refusal{403, "forbidden"};
        return call.holes[0];
    };
    on("POST /parties", [this](const Call& call) {
        // Parties aren't removed, so their number gives a fresh id. A client must encode its
        // slash: "/parties/p%2F1/invite" fits the route, while "/parties/p/1/invite" has a piece
        // too many.
        const std::string id = "p/" + std::to_string(parties.size() + 1); // no id for a path as it is
        parties[id] = {{call.me}};
        return party(id);
    });
    on("GET /parties/@me", [this](const Call& call) {
        // Takes the first party in the order of the ids as text, where "p/10" comes before "p/2".
        for (const auto& [id, group] : parties) {
            if (std::ranges::count(group.members, call.me) > 0) return party(id);
        }
        return Value();
    });
    on("POST /parties/*/invite", [this, party_of](const Call& call) {
        // The parts are evaluated from left to right, so an invitation that party_of() refuses
        // uses up a number but isn't stored.
        invites.push_back({new_id("invite"), call.me, call.body.text_at("toUserId"), party_of(call)});
        return Value();
    });
    on("GET /party-invites/@me", [this](const Call& call) {
        Array list;
        for (const Letter& invite : invites) {
            if (invite.to != call.me) continue;
            list.push_back(Object{{"id", invite.id},
                                  {"partyId", invite.content},
                                  {"fromUser", user(invite.from)},
                                  {"memberCount", parties.at(invite.content).members.size()},
                                  {"expiresAt", now},
                                  {"createdAt", now}});
        }
        return list;
    });
    on("POST /party-invites/*/accept", [this](const Call& call) {
        const std::string id = take(invites, call).content;
        parties.at(id).members.push_back(call.me);
        return party(id);
    });
    on("POST /parties/*/messages", [this, party_of](const Call& call) {
        messages.push_back({new_id("message"), call.me, party_of(call), call.body.text_at("content")});
        return message(messages.back());
    });
    on("GET /parties/*/messages", [this, party_of](const Call& call) {
        const std::string id = party_of(call);
        Array list;
        for (const Letter& letter : messages) {
            if (letter.to == id) list.push_back(message(letter));
        }
        return Object{{"messages", list}, {"hasMore", false}};
    });
}

// The world's own `more` is joined last, so a test can replace any of these values through
// host_world(). The relay password depends on who reads: for "id-of-anna" it is
// "otp-of-id-of-anna".
Value PretendedBackend::State::world(const std::string& id, const std::string& reader) {
    const Group& group = found(worlds, id);
    return joined({{"id", id},
                   {"hostId", group.members[0]},
                   {"host", user(group.members[0])},
                   {"visibility", "friends"},
                   {"maxPlayers", 8},
                   {"relayRegion", "eu"},
                   {"status", "open"},
                   {"createdAt", now},
                   {"members", members(group)},
                   {"playerCount", group.members.size()},
                   {"relayOtp", "otp-of-" + reader}},
                  group.more);
}

void PretendedBackend::State::add_worlds() {
    on("POST /sessions/join", [this](const Call& call) {
        for (auto& [id, group] : worlds) {
            // The code lies in `more`, where host_world() puts it, and so also shows in the
            // world's record.
            if (group.more["joinCode"] != call.body.text_at("code")) continue;
            group.members.push_back(call.me);
            return world(id, call.me);
        }
        throw Refusal{404, "not_found"};
    });
    on("GET /sessions/@me", [this](const Call& call) {
        for (const auto& [id, group] : worlds) {
            if (std::ranges::count(group.members, call.me) > 0) return world(id, call.me);
        }
        return Value();
    });
    on("GET /sessions/*", [this](const Call& call) { return world(call.holes[0], call.me); });
    // The data of the answer is the number of entries removed, 0 for a caller who wasn't in the
    // world.
    on("POST /sessions/*/leave",
       [this](const Call& call) { return std::erase(found(worlds, call.holes[0]).members, call.me); });
}

void PretendedBackend::State::add_store() {
    on("GET /store/items", [this](const Call& call) {
        Array list;
        for (const auto& [id, item] : items)
            list.push_back(joined(item, {{"owned", users.at(call.me).owned.contains(id)}}));
        return list;
    });
    on("GET /store/wallet", [this](const Call& call) { return wallet(call.me); });
    on("POST /store/purchase", [this](const Call& call) {
        const std::string id = call.body.text_at("itemId");
        const Value price = found(items, id, "item_not_found")["price"];
        const Value* expected = call.body.find("expectedPrice");
        User& buyer = users.at(call.me);
        // The price is compared only if the client sent one; it may then differ because sell() has
        // replaced the item since.
        if (expected && *expected != price) throw Refusal{409, "price_changed"};
        if (buyer.owned.contains(id)) throw Refusal{409, "already_owned"};
        // Must come before the subtraction, since coins are unsigned and would wrap around. With
        // 1000 coins, an item for 300 leaves 700, and one for 800 is then refused with 402.
        if (buyer.coins < *price.get<std::uint64_t>()) throw Refusal{402, "insufficient_funds"};
        buyer.coins -= *price.get<std::uint64_t>();
        buyer.owned.insert(id);
        return Object{{"wallet", wallet(call.me)}, {"itemId", id}, {"owned", true}};
    });
}

// "part" covers both "parties" and "party-invites", and "user" both "users/" and
// "user/capabilities". The handlers keep a reference to `torvane`, which must therefore outlive
// the requests. state_ is declared before service_ and so is destroyed after it. A request without
// a known bearer gets 401 and doesn't reach the state.
PretendedBackend::PretendedBackend(PretendedInternet& internet, PretendedTorvane& torvane)
    : state_(std::make_unique<State>()), service_(internet) {
    for (const std::string topic :
         {"user", "me/", "friends", "blocks", "messages", "part", "session", "store/"}) {
        service_.answer(host(), "/api/" + topic + "*", [this, &torvane](const PretendedRequest& request) {
            const std::string name = torvane.bearer_of(request);
            return name.empty() ? PretendedAnswer{.status = 401, .body = "{}"}
                                : state_->answer(name, request);
        });
    }
}

// Defined here because unique_ptr can delete a State only where the struct is complete.
PretendedBackend::~PretendedBackend() = default;

std::string PretendedBackend::host() { return http::Address::parse(TorvaneServices::get().social).host; }

PretendedAnswer PretendedBackend::data(const Value& data) {
    return {.body = json::write_compact_json(Object{{"data", data}, {"api", 2}})};
}

// Enters the user if he hasn't signed in yet, and makes him the first member and so the host. A
// "joinCode" in `more` would replace the one given.
std::string PretendedBackend::host_world(const std::string& user, const std::string& join_code,
                                         const Object& more) {
    std::lock_guard lock(state_->mutex);
    const std::string id = state_->new_id("world");
    state_->worlds[id] = {{state_->meet(user)}, joined({{"joinCode", join_code}}, more)};
    return id;
}

// Selling an id again replaces the item, while users who own it keep it.
void PretendedBackend::sell(const std::string& item_id, std::uint64_t price, const Object& more) {
    std::lock_guard lock(state_->mutex);
    state_->items[item_id] = joined({{"id", item_id},
                                     {"name", item_id},
                                     {"description", ""},
                                     {"price", price},
                                     {"category", "cape"},
                                     {"rarity", "common"}},
                                    more);
}

Value PretendedBackend::activity_of(const std::string& user) {
    std::lock_guard lock(state_->mutex);
    // meet() comes first so that a user who has sent no request yet gives null and doesn't make
    // at() throw.
    return state_->users.at(state_->meet(user)).activity;
}
