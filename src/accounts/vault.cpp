#include "accounts/vault.h"

#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "core/files/folders.h"

#include <fcntl.h>

namespace {

constexpr std::size_t key_size = 32; // also the size of a vault.key that isn't wrapped yet
constexpr std::size_t nonce_size = 12;

/// The content of vault.dat.
struct VaultEnvelope {
    std::uint32_t version = 1;
    std::string nonce;
    std::string data; // the accounts as JSON, encrypted
};

struct VaultVersion {
    std::uint32_t version = 0;
};

[[noreturn]] void fail_damaged(const std::string& cause) {
    throw Error("vault.dat ist beschädigt (" + cause + "). Lösche vault.dat und melde dich erneut an.");
}

/// An error text must not quote what stands in the vault.
template <class Record>
Record read_unquoted(std::string_view text) {
    try {
        return json::read_record_text<Record>(text, json::Quotes::left_out);
    } catch (const json::ReadError& error) {
        fail_damaged(error.what());
    }
}

std::string decode(const std::string& text) {
    std::optional<std::string> bytes = from_base64(text);
    if (!bytes) fail_damaged("kein Base64");
    return *std::move(bytes);
}

} // namespace

template <>
struct json::Describe<VaultEnvelope> {
    using R = VaultEnvelope;
    static constexpr Field fields[] = {
        field<&R::version>(),
        field<&R::nonce>(),
        field<&R::data>(),
    };
    static constexpr Info info{"VaultEnvelope", fields};
};

template <>
struct json::Describe<VaultVersion> {
    static constexpr Field fields[] = {field<&VaultVersion::version>()};
    static constexpr Info info{"VaultEnvelope", fields};
};

Vault::Vault(const UserFolders& folders)
    : file_(folders.launcher_data_dir() / "vault.dat"), key_file_(folders.launcher_data_dir() / "vault.key"),
      protection_(folders) {}

SavedAccounts Vault::load_vault() const {
    // Before the file is read: when a writer stores them meanwhile, they find nothing left to do.
    std::vector<Change> kept;
    {
        std::lock_guard lock(kept_mutex_);
        kept = kept_;
    }
    SavedAccounts saved = read_vault_file();
    for (const Change& change : kept) change(saved);
    return saved;
}

void Vault::change(const Change& body) {
    std::lock_guard lock(update_mutex_);
    SavedAccounts saved = load_vault();
    body(saved);
    save_vault(saved);
}

void Vault::ensure_room() const {
    // As the vault is written: the free space tells nothing of quotas, of read-only disks and of those that
    // take no more files.
    TemporaryFile trial(file_, Access::owner_only);
    const int error = posix_fallocate(trial.descriptor(), 0, 1 << 20);
    if (error == ENOSPC || error == EDQUOT) throw SystemError(error);
    trial.flush_to_disk(); // a network disk may tell only now
}

bool Vault::change_or_keep(Change body) {
    std::lock_guard lock(update_mutex_);
    try {
        SavedAccounts saved = load_vault();
        body(saved);
        save_vault(saved);
        return true;
    } catch (const Error&) {
        std::lock_guard kept_lock(kept_mutex_);
        kept_.push_back(std::move(body));
        return false;
    }
}

void Vault::write_kept_changes() {
    {
        std::lock_guard lock(kept_mutex_);
        if (kept_.empty()) return;
    }
    try {
        change([](SavedAccounts&) {});
    } catch (const Error&) {
        // They stay in memory.
    }
}

void Vault::delete_vault_file() {
    for (const auto& forget : forget_) forget();
    std::lock_guard lock(update_mutex_);
    std::error_code error;
    std::filesystem::remove(file_, error);
    if (error) throw SystemError(error.value());
    {
        std::lock_guard kept_lock(kept_mutex_);
        kept_.clear();
    }
    if (!path_exists(key_file_, Links::followed)) return;
    try {
        load_vault_key();
    } catch (const Error&) {
        // It opens nothing any more, and would keep every later sign-in from being stored.
        std::filesystem::remove(key_file_, error);
    }
}

SavedAccounts Vault::read_vault_file() const {
    const std::optional<std::string> text = read_file_if_present(file_);
    if (!text) return {};
    // The version first: a later one may have other members.
    const std::uint32_t version = read_unquoted<VaultVersion>(*text).version;
    if (version != 1) {
        throw Error("Vault-Version " + std::to_string(version) + " wird nicht unterstützt" +
                    (version > 1
                         ? ": Ein neuerer Launcher hat vault.dat geschrieben. Bitte aktualisiere diesen."
                         : ""));
    }
    const auto envelope = read_unquoted<VaultEnvelope>(*text);
    const std::string key = load_vault_key();
    const std::string nonce = decode(envelope.nonce);
    if (nonce.size() != nonce_size) throw Error("Ungültige Nonce-Länge im Vault");
    const std::optional<std::string> plain = decrypt_aes_gcm(key, nonce, decode(envelope.data));
    if (!plain) throw Error("Vault konnte nicht entschlüsselt werden — Schlüssel geändert?");
    auto saved = read_unquoted<SavedAccounts>(*plain);
    normalize_saved_accounts(saved);
    return saved;
}

void Vault::save_vault(const SavedAccounts& saved) {
    const std::string key = load_vault_key();
    const std::string nonce = random_bytes(nonce_size);
    const std::string data = encrypt_aes_gcm(key, nonce, json::write_compact_json(saved));
    write_json_atomic(file_, VaultEnvelope{1, to_base64(nonce), to_base64(data)}, Access::owner_only);

    std::lock_guard lock(kept_mutex_);
    kept_.clear();
}

std::string Vault::load_vault_key() const {
    std::lock_guard lock(key_mutex_);
    const std::optional<std::string> content = read_file_if_present(key_file_);
    if (content && content->size() != key_size) {
        std::string key;
        try {
            key = protection_.unprotect(*content);
        } catch (const Error& error) {
            throw Error("Das System konnte den Vault-Schlüssel nicht öffnen. " + std::string(error.what()) +
                        " Stelle die Datei wieder her, oder lösche vault.key und vault.dat und melde dich "
                        "erneut an.");
        }
        if (key.size() == key_size) return key;
        throw Error(
            "Vault-Schlüssel ist beschädigt. Lösche vault.key und vault.dat und melde dich erneut an.");
    }
    // A new key would open nothing that is there.
    std::error_code error;
    if (!content && (std::filesystem::exists(file_, error) || error)) {
        throw Error(
            "vault.key fehlt. Stelle die Datei wieder her, oder lösche vault.dat und melde dich erneut an.");
    }
    const std::string key = content ? *content : random_bytes(key_size);
    write_file_atomic(key_file_, protection_.protect(key), Access::owner_only);
    return key;
}

Account resolve_native_session(const Vault& vault, std::string_view reference) {
    SavedAccounts saved;
    try {
        saved = vault.load_vault();
    } catch (const Error&) {
        throw Error("Gespeicherte Anmeldung konnte nicht gelesen werden.");
    }
    if (saved.microsoftAccounts.empty()) throw Error("Bitte mit Microsoft anmelden.");
    if (!reference.starts_with(native_session_prefix) || reference.size() == native_session_prefix.size()) {
        throw Error("Bitte einmal mit Microsoft neu anmelden.");
    }
    const Account* account = find_account_by_session(saved, reference.substr(native_session_prefix.size()));
    if (!account) throw Error("Anmeldung wurde geändert. Bitte die Ansicht aktualisieren.");
    return *account;
}
