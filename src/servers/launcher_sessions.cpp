/*
 * Keeps one launcher session per game and proves it to the service for as long as it lasts. `open`
 * registers a fresh public key, sends the first signed proof and then puts the session into the
 * game's slot. `joined` starts a background task that repeats the proof; `leave`, `forget` or the
 * next `open` empties or refills the slot and thereby ends that task. The slot's mutex covers the
 * exchange of sessions and not the requests, so a slow service doesn't hold up the other calls.
 */
#include "servers/launcher_sessions.h"

#include "accounts/torvane_tokens.h"
#include "core/launcher_version.h"
#include "core/tasks/clock_wait.h"
#include "core/text/identifier.h"
#include "core/text/text.h"
#include "core/with_text.h"
#include "servers/bridge_service.h"

namespace servers {

struct BridgeServerSession {
    std::string leaseId;
    std::string address, serverId, revision;
    std::uint16_t port = 0;
    const SigningKey key = SigningKey::generate(); // never leaves the process
    bool joined = false;
    // The moment just before the first proof was sent; the repeated ones count from it.
    std::chrono::steady_clock::time_point proved_at;
    // Ends the proof task. It is set when the session is replaced, when the game ends or when the
    // launcher quits.
    std::stop_source over;
};

namespace {

constexpr std::chrono::seconds pause_between_proofs(30);
constexpr std::uint64_t longest_attestation_ms = 120'000;
constexpr std::size_t largest_reply = 64 << 10;

struct CoreSessionSlot {
    std::mutex mutex; // guards session, and its `joined`; never held during a request
    std::shared_ptr<BridgeServerSession> session;

    // A request that names an older lease doesn't match, so a late "leave" from a former join
    // can't end the present session.
    bool holds(const bridge::BridgeRequest& request) const {
        return session && equal_ignoring_ascii_case(session->address, request.address) &&
               session->port == request.port && request.leaseId == session->leaseId;
    }
    // The caller holds the mutex. The stop comes before the pointer is let go, for the task has a
    // share of its own in the session and would otherwise go on proving it.
    void replace(std::shared_ptr<BridgeServerSession> next) {
        if (session) session->over.request_stop();
        session = std::move(next);
    }
};

std::string hyphenated_uuid(const std::string& uuid) {
    if (!is_uuid(uuid)) throw Error("Ungültige Minecraft-Identität");
    std::string digits = to_lower_ascii(replace_all(uuid, "urn:uuid:", ""));
    std::erase_if(digits, [](char sign) { return sign == '-' || sign == '{' || sign == '}'; });
    // Inserted from the back, so that a hyphen doesn't shift the places still to come. 32 digits
    // become groups of 8, 4, 4, 4 and 12.
    for (const std::size_t place : {20, 16, 12, 8}) digits.insert(place, "-");
    return digits;
}

/// Whether the service has said all of this.
bool confirms(const json::Value& data, const json::Object& expected) {
    // A missing or different member fails; further members in the reply do no harm.
    return std::ranges::all_of(expected, [&](const auto& member) {
        const json::Value* said = data.find(member.first);
        return said && *said == member.second;
    });
}

bool attestation_expiry_unacceptable(const std::uint64_t* expires_at, std::uint64_t now) {
    // The order matters: the numbers are unsigned, and an expiry in the past would wrap around in
    // the subtraction. With `now` at 1,000,000 an expiry of 1,120,000 is accepted and 1,120,001 is
    // not.
    return !expires_at || *expires_at <= now || *expires_at - now > longest_attestation_ms;
}

} // namespace

std::string LauncherSessions::open(const Game& game, const Manifest& server, std::stop_token stop) {
    const auto session = std::make_shared<BridgeServerSession>();
    session->address = server.address;
    session->port = server.port;
    session->serverId = server.serverId;
    session->revision = server.revision;

    const json::Object who{{"schemaVersion", 1},
                           {"minecraftUuid", hyphenated_uuid(game.account_uuid)},
                           {"profileId", game.profile.id}};
    // `who` stays as it is, because the reply must repeat those three members; version and key are
    // added to a copy and not compared.
    json::Object registration = who;
    registration["launcherVersion"] = launcher_version;
    registration["publicKey"] = to_base64url("\x04" + session->key.x() + session->key.y());
    const json::Value data = post_server_bridge_client("launcher-sessions", registration, stop);
    if (!confirms(data, who)) throw Error("Launcher-Sitzung gehört nicht zu diesem Profil");
    session->leaseId = data.text_at("sessionId");
    // The id becomes part of the path for the proofs, so it has to be a plain identifier before it
    // is used there.
    if (!is_plain_identifier(session->leaseId)) throw Error("Ungültige Launcher-Sitzung");
    session->proved_at = clock_.steady_now();
    send_launcher_proof(*session, stop);

    // The slot is filled only after the first proof has been confirmed. If anything before this
    // throws, the slot is left as it was.
    CoreSessionSlot& slot = game.state<CoreSessionSlot>();
    std::lock_guard lock(slot.mutex);
    slot.replace(session);
    return session->leaseId;
}

void LauncherSessions::forget(const Game& game) {
    CoreSessionSlot& slot = game.state<CoreSessionSlot>();
    std::lock_guard lock(slot.mutex);
    slot.replace(nullptr);
}

void LauncherSessions::joined(const Game& game, const bridge::BridgeRequest& request) {
    CoreSessionSlot& slot = game.state<CoreSessionSlot>();
    std::lock_guard lock(slot.mutex);
    // A repeated "joined" for the same lease ends here and starts no second task.
    if (!slot.holds(request) || slot.session->joined) return;
    // The task holds its own share of the session, which thus stays valid when the slot is
    // emptied. If the game has ended already, the callback runs at once and the loop finds its
    // token stopped.
    tasks_.start([this, session = slot.session, ended = game.ended](std::stop_token quitting) {
        const auto end = [&] { session->over.request_stop(); };
        const std::stop_callback with_game(ended, end), with_launcher(quitting, end);
        refresh_launcher_proof_loop(*session, session->over.get_token());
    });
    // Set after the start, so that a start that throws leaves the way open for another "joined".
    slot.session->joined = true;
}

void LauncherSessions::leave(const Game& game, const bridge::BridgeRequest& request) {
    CoreSessionSlot& slot = game.state<CoreSessionSlot>();
    std::lock_guard lock(slot.mutex);
    if (slot.holds(request)) slot.replace(nullptr);
}

/// Gives the reply's "data".
json::Value LauncherSessions::post_server_bridge_client(const std::string& path, const json::Object& body,
                                                        std::stop_token stop) {
    // An expired session is caught inside, apart from other failures: it leads to the request to
    // sign in, and the others to the text that the service can't be reached.
    std::optional<SocialTokens> tokens;
    with_text("Launcher-Nachweis nicht erreichbar", [&] {
        try {
            tokens = social_.fresh_tokens(stop);
        } catch (const SessionExpired&) {
            // There is none any more.
        }
    });
    if (!tokens) throw Error("Torvane-Anmeldung im Launcher erforderlich.");
    http::Request request = http::Request::json("POST", path, body);
    request.headers.emplace_back("Authorization", "Bearer " + tokens->access);
    http::Response response = with_text("Launcher-Nachweis nicht erreichbar",
                                        [&] { return ask_bridge_service(web_, request, stop); });
    if (!response.ok()) throw Error("Launcher-Nachweis konnte nicht bestätigt werden.");
    const std::string text = read_limited_body(response, largest_reply);
    const json::Value reply = with_text("Ungültiger Launcher-Nachweis", [&] { return json::parse(text); });
    // A reply without "data" gives an empty value; whether that will do is for the caller to
    // judge.
    return reply.find("data") ? *reply.find("data") : json::Value();
}

void LauncherSessions::send_launcher_proof(const BridgeServerSession& session, std::stop_token stop) {
    const json::Object where{
        {"schemaVersion", 1}, {"serverId", session.serverId}, {"revision", session.revision}};
    json::Object statement = where;
    statement["issuedAtMs"] = clock_.unix_milliseconds();
    statement["nonce"] = random_uuid();
    // Written once and then both signed and sent, since the signature holds for these exact bytes.
    // A second writing would bring the risk of a difference.
    const std::string payload = json::write_compact_json(statement);
    const json::Value data = post_server_bridge_client(
        "launcher-sessions/" + session.leaseId + "/presence",
        {{"payload", to_base64url(payload)}, {"signature", to_base64url(session.key.sign(payload))}}, stop);
    if (!confirms(data, where) || !confirms(data, {{"verified", true}}) ||
        attestation_expiry_unacceptable(data.find<std::uint64_t>("expiresAtMs"),
                                        clock_.unix_milliseconds())) {
        throw Error("Ungültige Bestätigung des Launcher-Nachweises.");
    }
}

void LauncherSessions::refresh_launcher_proof_loop(const BridgeServerSession& session, std::stop_token stop) {
    // The pause counts from the start of one proof to the start of the next. A game that joins 45
    // seconds after `open` is already past the first 30, so its first repeat is due at once. A
    // failed proof is passed over and the next one follows in its turn.
    for (auto last = session.proved_at; sleep_until(clock_, last + pause_between_proofs, stop);) {
        last = clock_.steady_now();
        // What a missing proof means is for the server to say.
        pass_over_errors([&] { send_launcher_proof(session, stop); });
    }
}

} // namespace servers
