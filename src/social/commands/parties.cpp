// Parties and the invitations to them. Their chat is in messages.cpp.
#include "social/commands/topics.h"

namespace {

// A user together with the time he joined. The time stays text as the backend wrote it; nothing
// here parses it.
struct PartyMember {
    SocialUser user;
    std::string joinedAt;
};

// The answer to creating a party, to asking for one's own and to accepting an invitation, so a
// change to this record touches all three commands.
struct Party {
    std::string id;
    std::string ownerId;
    bool allowPings = false;
    std::string createdAt;
    SocialUser owner;
    std::vector<PartyMember> members;
    // Empty when the backend names no limit; the description also lets the key be missing
    // altogether.
    std::optional<std::uint32_t> maxMembers;
};

// Here id names the invitation and partyId the party. Both are plain strings, so the compiler does
// not notice when they are mixed up: accepting and rejecting take the invitation's id.
struct PartyInvite {
    std::string id;
    std::string partyId;
    SocialUser fromUser;
    std::uint32_t memberCount = 0;
    std::string expiresAt;
    std::string createdAt;
};

} // namespace

template <>
struct json::Describe<PartyMember> {
    using R = PartyMember;
    static constexpr Field fields[] = {
        field<&R::user>(),
        field<&R::joinedAt>(),
    };
    static constexpr Info info{"PartyMember", fields};
};

template <>
struct json::Describe<Party> {
    using R = Party;
    static constexpr Field fields[] = {
        field<&R::id>(),
        field<&R::ownerId>(),
        field<&R::allowPings>(),
        field<&R::createdAt>(),
        field<&R::owner>(),
        field<&R::members>(),
        field<&R::maxMembers>().defaulted(),
    };
    static constexpr Info info{"Party", fields};
};

template <>
struct json::Describe<PartyInvite> {
    using R = PartyInvite;
    static constexpr Field fields[] = {
        field<&R::id>(),          field<&R::partyId>(),   field<&R::fromUser>(),
        field<&R::memberCount>(), field<&R::expiresAt>(), field<&R::createdAt>(),
    };
    static constexpr Info info{"PartyInvite", fields};
};

// The handlers hold api by reference and run long after this function has returned, so api must
// outlive the registered commands. For the same reason no handler may capture a local of this
// function by reference.
void social::add_party_commands(Commands& commands, SocialApi& api) {
    // The request has no settings to carry, so its body is an empty object. The new party comes
    // back as the answer.
    commands.add("social_create_party", {},
                 [&](std::stop_token stop) { return api.post<Party>("/parties", json::Object(), stop); });
    // Being in no party is a normal state: null data becomes an empty optional and not an error.
    commands.add("social_get_my_party", {},
                 [&](std::stop_token stop) { return get_if_any<Party>(api, "/parties/@me", stop); });
    // Disbanding deletes the party itself, while leaving is a post below it. Both give the page no
    // record back.
    commands.add("social_disband_party", {"partyId"}, [&](std::stop_token stop, std::string party_id) {
        api.remove(api_path("/parties/{}", {party_id}), stop);
    });
    commands.add("social_leave_party", {"partyId"}, [&](std::stop_token stop, std::string party_id) {
        api.post(api_path("/parties/{}/leave", {party_id}), stop);
    });
    commands.add("social_transfer_party", {"partyId", "toUserId"},
                 [&](std::stop_token stop, std::string party_id, std::string to_user_id) {
                     api.post(api_path("/parties/{}/transfer", {party_id}),
                              json::Object{{"toUserId", to_user_id}}, stop);
                 });
    commands
        .add("social_set_party_pings", {"partyId", "allowPings"},
             [&](std::stop_token stop, std::string party_id, bool allow_pings) {
                 // Only the changed key is in the body. The command is ordered by party because a
                 // quick "on" then "off" must arrive in that sequence, or the pings would stay on;
                 // changes to two different parties need not wait for each other.
                 api.patch(api_path("/parties/{}", {party_id}), json::Object{{"allowPings", allow_pings}},
                           stop);
             })
        .in_order("party pings", {"partyId"});

    commands.add("social_invite_to_party", {"partyId", "toUserId"},
                 [&](std::stop_token stop, std::string party_id, std::string to_user_id) {
                     api.post(api_path("/parties/{}/invite", {party_id}),
                              json::Object{{"toUserId", to_user_id}}, stop);
                 });
    commands.add("social_get_party_invites", {}, [&](std::stop_token stop) {
        return api.get<std::vector<PartyInvite>>("/party-invites/@me", stop);
    });
    // Accepting returns the joined party, so the page needs no second request for it. Rejecting
    // returns nothing.
    commands.add("social_accept_party_invite", {"inviteId"},
                 [&](std::stop_token stop, std::string invite_id) {
                     return api.post<Party>(api_path("/party-invites/{}/accept", {invite_id}), stop);
                 });
    commands.add("social_reject_party_invite", {"inviteId"},
                 [&](std::stop_token stop, std::string invite_id) {
                     api.post(api_path("/party-invites/{}/reject", {invite_id}), stop);
                 });
}
