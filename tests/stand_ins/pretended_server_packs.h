// The part of the maker's content service that binds partner servers to modpacks and keeps the sessions of
// launchers. It checks who is signed in and the signature of each proof; a wrong one fails the test.
#pragma once

#include "core/clock.h"
#include "stand_ins/pretended_catalog.h"
#include "stand_ins/pretended_torvane.h"

class PretendedServerPacks {
public:
    static inline const std::string base = "/api/server-bridge/v1/client/";

    PretendedServerPacks(PretendedInternet& internet, PretendedTorvane& torvane, PretendedCatalog& catalog);

    /// Publishes a modpack "skyblock" for 1.20.4 without a loader, and binds the server at this address and
    /// port 25565 to it. `changes` take the place of members of its manifest. Other servers have no pack.
    void bind(const std::string& address, const json::Array& mods, const json::Array& files = {},
              const json::Object& changes = {});

    /// The statements of the proofs that it has verified for this session.
    std::vector<json::Value> proofs(const std::string& lease);
    /// From now on these members stand in what it answers to a registration or a proof.
    void say(const json::Object& changes);

    Clock clock;

private:
    struct Session {
        std::string public_key;
        std::vector<json::Value> proofs = {};
    };

    PretendedAnswer answer(const PretendedRequest& request);
    json::Object register_session(const json::Value& body);
    json::Object verify_proof(Session& session, const json::Value& body);

    PretendedTorvane& torvane_;
    PretendedCatalog& catalog_;
    std::mutex mutex_; // guards the next three
    json::Object manifests_, changes_;
    std::map<std::string, Session> sessions_;
    PretendedService service_;
};
