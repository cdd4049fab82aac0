// The services that turn a Microsoft sign-in into a Minecraft session (Microsoft's, Xbox Live's and the
// Minecraft services), in the pretended internet. They check what the real ones check: signatures and proof
// keys, challenges, and that each code and refresh token is used once. A wrong request is refused and fails
// the test; a refresh token that isn't good any more is just refused.
#pragma once

#include "core/json/value.h"
#include "platform/sign_in_window.h"
#include "stand_ins/pretended_internet.h"

#include <filesystem>
#include <map>
#include <mutex>
#include <string>

class PretendedMicrosoft {
public:
    explicit PretendedMicrosoft(PretendedInternet& internet);

    /// Who signs in next.
    void next_player(const std::string& name);
    /// His profile id.
    static std::string id_of(const std::string& player);

    /// The window, with a user who signs in at once.
    SignInWindow window();
    /// The same as a program, for a launcher that lies in this folder.
    static void install_window(const std::filesystem::path& folder);
    /// Where Microsoft sends the window from this sign-in page when the user has signed in.
    std::string redirect_after(const std::string& sign_in_address);

    /// A refresh token from an earlier sign-in.
    std::string refresh_token_of(const std::string& player);

private:
    struct SignIn {
        std::string player, challenge, device_token;
    };

    void answer(const std::string& address,
                PretendedAnswer (PretendedMicrosoft::*handler)(const PretendedRequest&, const json::Value&));
    PretendedAnswer device(const PretendedRequest& request, const json::Value& body);
    PretendedAnswer authenticate(const PretendedRequest& request, const json::Value& body);
    PretendedAnswer token(const PretendedRequest& request, const json::Value& body);
    PretendedAnswer authorize(const PretendedRequest& request, const json::Value& body);
    PretendedAnswer user(const PretendedRequest& request, const json::Value& body);
    PretendedAnswer xsts(const PretendedRequest& request, const json::Value& body);
    PretendedAnswer minecraft(const PretendedRequest& request, const json::Value& body);
    PretendedAnswer profile(const PretendedRequest& request, const json::Value& body);

    std::string issue(const std::string& kind, const std::string& player);
    std::string player_of(const std::string& kind, const std::string& token) const;
    void check_signature(const PretendedRequest& request, const json::Value& proof_key) const;

    std::mutex mutex_; // guards what follows
    std::string next_player_ = "anna";
    int issued_ = 0;
    std::map<std::string, std::string> players_;    // by token
    std::map<std::string, json::Value> proof_keys_; // by device token
    std::map<std::string, SignIn> sign_ins_;        // by Xbox Live's session id, and by code

    PretendedService service_;
};
