// A user with profiles and a vault, and accounts to put into it.
#pragma once

#include "accounts/account_generation.h"
#include "accounts/stored_account.h"
#include "accounts/vault.h"
#include "core/events.h"
#include "profiles/profile_fixture.h"
#include "stand_ins/full_disk.h"
#include "stand_ins/pretended_microsoft.h"

class AccountTest : public ProfileTest {
protected:
    const std::filesystem::path vault_file = data / "vault.dat";
    const std::filesystem::path key_file = data / "vault.key";
    Vault vault{folders};

    void store(const std::vector<Account>& accounts) {
        vault.change([&](SavedAccounts& saved) {
            for (const Account& account : accounts) upsert_microsoft_account(saved, account);
        });
    }
};

/// The user online. Whatever a test does, no token may reach the log, an event or standard error.
class OnlineAccountTest : public AccountTest {
protected:
    PretendedInternet internet;
    PretendedMicrosoft microsoft{internet};
    http::Web web{internet.environment(environment), clock, log, folder / "pauses.json"};
    AccountGeneration generation;
    Events events;

    void TearDown() override {
        const std::string told = errors_.text() + logged() + heard();
        EXPECT_EQ(told.find("-token-"), std::string::npos) << told;
    }

    std::string logged() const { return read_file_if_present(data / "logs" / "launcher.log").value_or(""); }
    /// All events so far: "name payload" in a line each.
    std::string heard() const {
        std::lock_guard lock(mutex_);
        return heard_;
    }

private:
    CapturedErrors errors_;
    mutable std::mutex mutex_; // guards heard_
    std::string heard_;
    Events::Subscription listening_ = events.listen("", [this](const Event& event) {
        std::lock_guard lock(mutex_);
        heard_ += std::string(event.name) + " " + std::string(event.payload) + "\n";
    });
};
