// A sign-in or a check of the accounts takes a while, and the user may sign out meanwhile. So such work notes
// a counter when it begins, and throws its result away when the counter has moved.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

/// The counter for sign-ins with one service.
class SignInCounter {
public:
    std::uint64_t now() const { return count_; }

    /// Cancels the sign-ins that are under way. A sign-out does this before it changes the vault.
    void cancel() {
        std::lock_guard lock(mutex_);
        ++count_;
    }

    /// Calls `store` unless the sign-in is cancelled; false then. A sign-out waits meanwhile, so that it
    /// finds and removes what was stored.
    template <class Store>
    bool store_unless_cancelled(std::uint64_t began_under, Store store) {
        std::lock_guard lock(mutex_);
        if (count_ != began_under) return false;
        store();
        return true;
    }

private:
    std::mutex mutex_; // taken before the vault's locks
    std::atomic<std::uint64_t> count_ = 0;
};

class AccountGeneration {
public:
    /// Moved by every sign-out and removal and by `cancel_microsoft_login`, not by a switch of accounts.
    SignInCounter microsoft;
    /// Moved by a sign-out from the maker's service and by the start of another sign-in there.
    SignInCounter maker;

    /// The counter for what services said about the accounts: the Minecraft session, their link. Moved after
    /// every sign-in, sign-out and switch, and when Microsoft rejects a renewal.
    std::uint64_t checks() const { return checks_; }
    void void_account_checks() { ++checks_; }

    /// The counter for their link alone.
    /// The end of the maker's session moves it, too, but keeps nobody from playing.
    std::uint64_t link_checks() const { return checks_ + ended_sessions_; }
    void void_link_checks() { ++ended_sessions_; }

private:
    std::atomic<std::uint64_t> checks_ = 0, ended_sessions_ = 0;
};
