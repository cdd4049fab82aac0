// The user's accounts on the disk: vault.dat holds them encrypted, and vault.key its key, which only this
// user can open. A vault that can't be read is never written over.
#pragma once

#include "accounts/account_records.h"
#include "platform/key_protection.h"
#include "platform/user_folders.h"

#include <filesystem>
#include <functional>
#include <mutex>
#include <vector>

class Vault {
public:
    explicit Vault(const UserFolders& folders);
    Vault(const Vault&) = delete;
    ~Vault() { write_kept_changes(); }

    /// Reads the file afresh; without one there are no accounts. Takes no lock that a writer holds.
    SavedAccounts load_vault() const;

    using Change = std::function<void(SavedAccounts&)>;

    /// Reads, changes and writes the accounts without another writer in between.
    /// When it throws, the file is as it was.
    void change(const Change& body);

    /// Before a token is spent that is good once: throws SystemError when the next one might find no room
    /// here, because the disk is full or read-only.
    void ensure_room() const;
    /// For a renewed token, whose predecessor is spent and which nobody can get a second time. While the
    /// vault can't be written, the change is kept in memory: load_vault shows it, and the next write takes it
    /// along. So the body may run several times, later, and on accounts that have changed: it compares before
    /// it replaces, and refers to nothing outside. False when the change is only in memory yet.
    bool change_or_keep(Change body);
    /// Tries again to write what is only in memory.
    void write_kept_changes();

    /// Forgets all accounts, those kept in memory too.
    void delete_vault_file();
    /// For one who has tokens of the vault in memory, and would store them again.
    /// Only while the rooms are made.
    void before_deletion(std::function<void()> forget) { forget_.push_back(std::move(forget)); }

private:
    SavedAccounts read_vault_file() const;
    void save_vault(const SavedAccounts& saved);
    std::string load_vault_key() const;

    const std::filesystem::path file_, key_file_;
    const KeyProtection protection_;
    std::vector<std::function<void()>> forget_;

    // In the order in which they are taken.
    std::mutex update_mutex_;       // from the reading of vault.dat to its writing
    mutable std::mutex kept_mutex_; // guards kept_; held for moments only
    std::vector<Change> kept_;      // what couldn't be written yet, oldest first
    mutable std::mutex key_mutex_;  // one at a time reads, makes or wraps vault.key
};

/// The stored account that the page means by "native-session:<sessionId>". Throws the text that tells the
/// user what to do when there is none.
Account resolve_native_session(const Vault& vault, std::string_view reference);
