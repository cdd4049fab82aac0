// A whole launcher with a player signed in, and a game that a real Java runs.
#pragma once

#include "accounts/microsoft_services.h"
#include "accounts/vault.h"
#include "app/launcher.h"
#include "core/http/address.h"
#include "core/text/text.h"
#include "stand_ins/pretended_game.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

#include <condition_variable>
#include <mutex>

class LaunchTest : public testing::Test {
protected:
    LaunchTest() {
        make_playable(minecraft);
        minecraft.publish();
        store("anna");
        internet.answer(http::Address::parse(MicrosoftServices::get().minecraft).host, "/minecraft/profile",
                        [](const PretendedRequest& request) {
                            const std::string token = request.header("authorization");
                            const std::string player = token.substr(token.rfind('-') + 1);
                            return PretendedAnswer{.body = R"({"id":")" + player + R"("})"};
                        });
    }

    /// Signs a player in; the ids of a pretended player are his name.
    void store(const std::string& player) {
        Account account;
        account.username = account.uuid = account.sessionId = player;
        account.accessToken = "token-of-" + player;
        account.loginClientId = MicrosoftServices::get().clientId;
        account.issuedAt = static_cast<std::int64_t>(Clock().unix_seconds());
        Vault(folders).change([&](SavedAccounts& saved) { upsert_microsoft_account(saved, account); });
    }

    static json::Object player(const std::string& name) {
        return {{"accessToken", "native-session:" + name}, {"username", name}, {"uuid", name}};
    }

    /// The command's result; its error when it fails.
    json::Value call(const std::string& command, json::Object arguments = {}) {
        try {
            return json::parse(launcher.commands().run(command, arguments));
        } catch (const Error& error) {
            return error.what();
        }
    }

    /// Makes a profile and selects it; gives its id.
    std::string create_profile(const std::string& name, const json::Object& changes = {}) {
        json::Value profile =
            call("create_profile", {{"name", name}, {"version", minecraft.version}, {"loader", "vanilla"}});
        for (const auto& [key, value] : changes) profile[key] = value;
        call("update_profile", {{"profile", profile}});
        const std::string id = profile.text_at("id");
        call("select_profile", {{"profileId", id}});
        return id;
    }
    std::filesystem::path game_dir(const std::string& profile_id) const {
        return folders.launcher_data_dir() / "profiles" / profile_id / ".minecraft";
    }

    /// What the page hears, but for the progress: "game-status {...}" each.
    std::vector<std::string> heard() {
        std::lock_guard lock(mutex_);
        return heard_;
    }
    /// Waits for an event that holds this text, and gives it.
    std::string wait_for(std::string_view text) {
        std::unique_lock lock(mutex_);
        std::string found;
        changed_.wait_for(lock, std::chrono::seconds(60), [&] {
            for (const std::string& event : heard_) {
                if (event.find(text) != std::string::npos) found = event;
            }
            return !found.empty();
        });
        EXPECT_NE(found, "") << text;
        return found;
    }

    PretendedInternet internet;
    TemporaryFolder folder;
    PretendedMinecraft minecraft{internet};
    Environment environment = internet.environment(
        {{{"HOME", folder.path()}, {"PATH", "/usr/bin:/bin"}, {"TORVANE_CORE_PORT", "1"}}});
    UserFolders folders = UserFolders::of(environment);

private:
    std::mutex mutex_; // guards what follows
    std::condition_variable changed_;
    std::vector<std::string> heard_;

protected:
    Launcher launcher{environment};

private:
    Events::Subscription listening_ = launcher.events().listen("", [this](const Event& event) {
        if (event.name == "download-progress") return;
        {
            std::lock_guard lock(mutex_);
            heard_.push_back(std::string(event.name) + " " + std::string(event.payload));
        }
        changed_.notify_all();
    });
};
