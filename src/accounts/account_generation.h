// Two counters of what the user does with his accounts, by which work that takes a while finds out that it
// has been overtaken. Reading them takes no lock.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

class AccountGeneration {
public:
    /// A Microsoft sign-in that began under another value is cancelled. Raised by every sign-out and removal,
    /// before the vault is changed, and by the cancellation itself; a switch leaves it alone.
    std::uint64_t sign_in() const { return sign_in_; }
    void bump_account_generation() {
        std::lock_guard lock(mutex_);
        ++sign_in_;
    }

    /// Stores the result of a sign-in, unless it is cancelled (then it is false). A cancellation meanwhile
    /// waits, so that the sign-out that caused it finds the account in the vault.
    template <class Store>
    bool store_unless_cancelled(std::uint64_t began_under, Store store) {
        std::lock_guard lock(mutex_);
        if (sign_in_ != began_under) return false;
        store();
        return true;
    }

    /// What a service said about the accounts (their link, the Minecraft session) holds only as long as this
    /// value. Raised by every sign-in, sign-out, switch, disconnect and rejected renewal, after the vault has
    /// changed: a check that read the accounts before then counts as overtaken.
    std::uint64_t checks() const { return checks_; }
    void void_account_checks() { ++checks_; }

private:
    std::mutex mutex_; // taken before the vault's locks
    std::atomic<std::uint64_t> sign_in_ = 0;
    std::atomic<std::uint64_t> checks_ = 0;
};
