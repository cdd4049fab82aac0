/*
 * Ties server addresses to a modpack and checks how a launcher proves what it runs. bind puts the
 * pack into the catalog and keeps a manifest, which anyone may resolve by address. A signed-in
 * launcher then registers a public key, gets a lease for it, and posts statements to that lease's
 * address, signed with the matching private key. answer holds the mutex during all of this, so the
 * two session helpers don't lock. The statements are kept for the test to read.
 */
#include "stand_ins/pretended_server_packs.h"

#include "core/crypto/crypto.h"
#include "core/text/text.h"
#include "stand_ins/signature_check.h"

#include <gtest/gtest.h>

using json::Array, json::Object, json::Value;

namespace {

/// A digest over one line for each mod, sorted, and then one for each file.
std::string revision_of(const Array& mods, const Array& files) {
    // Multisets sort the lines and keep equal ones, so the order of the mods doesn't change the
    // digest, but a mod listed twice does.
    std::multiset<std::string> mod_lines, file_lines;
    for (const Value& mod : mods) {
        mod_lines.insert("mod\t" + mod.text_at("source") + "\t" + mod.text_at("sourceId") + "\t" +
                         mod.text_at("fileName") + "\t" + mod.text_at("fileHash") + "\n");
    }
    for (const Value& file : files) {
        file_lines.insert("file\t" + file.text_at("path") + "\t" + file.text_at("fileName") + "\t" +
                          file.text_at("fileHash") + "\ttrue\n");
    }
    std::string lines;
    // Two sets keep the mods first; sorted together, "file" would come before "mod".
    for (const auto* some : {&mod_lines, &file_lines}) {
        for (const std::string& line : *some) lines += line;
    }
    return sha256_hex(lines);
}

PretendedAnswer data(const Value& value) {
    return {.body = json::write_compact_json(Object{{"data", value}, {"traceId", "t"}})};
}

} // namespace

PretendedServerPacks::PretendedServerPacks(PretendedInternet& internet, PretendedTorvane& torvane,
                                           PretendedCatalog& catalog)
    : torvane_(torvane), catalog_(catalog), service_(internet) {
    service_.answer(PretendedCatalog::content, base + "*",
                    [this](const PretendedRequest& request) { return answer(request); });
}

// The address has to be in lower case, because answer lowers the one asked for before it looks
// here. Every call sets the same "skyblock" pack in the catalog.
void PretendedServerPacks::bind(const std::string& address, const Array& mods, const Array& files,
                                const Object& changes) {
    catalog_.set_modpack("skyblock", mods, files, {{"loader", "vanilla"}, {"loaderVersion", nullptr}});
    Object manifest = changes;
    // insert leaves members that are already there, so the test's changes win over these.
    manifest.insert({{"schemaVersion", 1},
                     {"serverId", "server-7"},
                     {"projectId", "project-skyblock"},
                     {"address", address},
                     {"port", 25565},
                     {"revision", revision_of(mods, files)},
                     {"clientPackId", "skyblock"},
                     {"minecraftVersion", "1.20.4"},
                     {"loader", "vanilla"},
                     {"loaderVersion", ""},
                     {"launcherRequired", false}});
    std::lock_guard lock(mutex_);
    manifests_[address] = manifest;
}

std::vector<Value> PretendedServerPacks::proofs(const std::string& lease) {
    std::lock_guard lock(mutex_);
    // at throws for a lease that was never given out. The test gets a copy, so later proofs don't
    // touch it.
    return sessions_.at(lease).proofs;
}

void PretendedServerPacks::say(const Object& changes) {
    std::lock_guard lock(mutex_);
    // Replaces what was said before instead of adding to it; an empty object takes it all back.
    changes_ = changes;
}

PretendedAnswer PretendedServerPacks::answer(const PretendedRequest& request) {
    const std::string path = request.path.substr(base.size());
    std::lock_guard lock(mutex_);
    if (path.starts_with("servers/resolve?")) {
        EXPECT_EQ(request.header("authorization"), "");
        const auto bound = manifests_.find(to_lower_ascii(request.parameter("address")));
        // The port is compared with this fixed one, not with the manifest's, so a changed "port"
        // there alters only what is told.
        if (bound == manifests_.end() || request.parameter("port") != "25565") return {.status = 404};
        return data(bound->second);
    }
    if (request.method != "POST" || torvane_.bearer_of(request).empty()) return {.status = 401};
    const Value body = json::parse(request.body);
    // merge doesn't overwrite, so what the test wants said has to be there before the real answer
    // is added.
    Object said = changes_;
    if (path == "launcher-sessions") said.merge(register_session(body));
    // The lease in the path picks the session, and with it the key that the proof is checked with.
    for (auto& [lease, session] : sessions_) {
        if (path == "launcher-sessions/" + lease + "/presence") said.merge(verify_proof(session, body));
    }
    return data(said);
}

Object PretendedServerPacks::register_session(const Value& body) {
    const std::string key = from_base64url(body.text_at("publicKey")).value_or("");
    // The key is a byte 4 and two coordinates of 32 bytes each, which verify_proof takes apart.
    // Text that can't be decoded becomes empty and fails here.
    EXPECT_TRUE(key.size() == 65 && key[0] == 4);
    EXPECT_NE(body.text_at("launcherVersion"), "");
    // This comes before the new session is stored, or the key would be found as its own duplicate.
    for (const auto& [lease, session] : sessions_) EXPECT_NE(session.public_key, key) << "a key is used once";
    const std::string lease = "Lease-" + std::to_string(sessions_.size() + 1);
    sessions_[lease] = {key};
    return {{"schemaVersion", *body.find("schemaVersion")},
            {"minecraftUuid", body.text_at("minecraftUuid")},
            {"profileId", body.text_at("profileId")},
            {"sessionId", lease}};
}

Object PretendedServerPacks::verify_proof(Session& session, const Value& body) {
    // The signature covers the decoded bytes, not their base64url text.
    const std::string payload = from_base64url(body.text_at("payload")).value_or("");
    const bool is_signed = is_signed_by(session.public_key.substr(1, 32), session.public_key.substr(33),
                                        payload, from_base64url(body.text_at("signature")).value_or(""));
    EXPECT_TRUE(is_signed);
    const Value statement = json::parse(payload);
    // A nonce may not return within a session. The comparison has to precede the push, or the
    // statement would meet itself.
    for (const Value& earlier : session.proofs)
        EXPECT_NE(earlier.text_at("nonce"), statement.text_at("nonce"));
    session.proofs.push_back(statement);
    // Server and revision are repeated from the signed statement, not from a manifest. A bad
    // signature fails the test and is also told as not verified.
    return {{"schemaVersion", *statement.find("schemaVersion")},
            {"serverId", statement.text_at("serverId")},
            {"revision", statement.text_at("revision")},
            {"verified", is_signed},
            {"expiresAtMs", clock.unix_milliseconds() + 90'000}};
}
