/*
 * Checks that the vault gives back the accounts it was given: a change seals them into the vault
 * file under a wrapped key, a load opens them again, and a file that can't be read is reported but
 * not overwritten. The vault file, its key and the secret belong together, and the tests damage or
 * remove them to see what the user is told. Others fill the disk, write from several threads or
 * kill the writer, and then compare what a load returns with what was changed.
 */
#include "accounts/account_fixture.h"
#include "core/crypto/crypto.h"

#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <thread>

namespace fs = std::filesystem;

namespace {

class VaultTest : public AccountTest {
protected:
    const fs::path secret_file = folders.settings / "torvane-launcher.secret";

    /// Writes the vault as some launcher may have, under a key that isn't wrapped yet.
    void write_vault_by_hand(const std::string& accounts, const std::string& nonce = std::string(12, 'n'),
                             int version = 1) {
        const std::string key(32, 'k');
        // Always sealed under twelve n's, whatever nonce was passed; the argument only changes
        // what the envelope claims. With eleven n's the data itself is still sound, so the error
        // must come from the nonce's length.
        const std::string sealed = encrypt_aes_gcm(key, std::string(12, 'n'), accounts);
        json::Value envelope =
            json::Object{{"version", version}, {"nonce", to_base64(nonce)}, {"data", to_base64(sealed)}};
        write_file_atomic(key_file, key);
        write_file_atomic(vault_file, json::write_compact_json(envelope));
    }

    std::string error_of_loading() {
        return error_of([&] { vault.load_vault(); });
    }
};

} // namespace

TEST_F(VaultTest, IsMadeByTheFirstChangeAndReadByItsOwnerAlone) {
    // Loading without a vault gives empty accounts and must not create a key.
    EXPECT_EQ(vault.load_vault(), SavedAccounts());
    EXPECT_FALSE(fs::exists(key_file));

    store({stored_account("anna")});
    const std::string first = read_file(vault_file);
    // Four line breaks make five lines: the braces and one line each for version, nonce and data,
    // with no line break at the end.
    EXPECT_EQ(std::count(first.begin(), first.end(), '\n'), 4);
    EXPECT_TRUE(first.starts_with("{\n  \"version\": 1,\n  \"nonce\": \"")) << first;
    EXPECT_TRUE(first.ends_with("\"\n}")) << first;
    // A raw key has 32 bytes, so another size shows that it was wrapped.
    EXPECT_NE(fs::file_size(key_file), 32u);

    // Adds no account and takes none away, yet the file is written anew.
    store({});
    EXPECT_NE(read_file(vault_file), first); // under a nonce of its own
    EXPECT_EQ(vault.load_vault().microsoftAccounts, std::vector{stored_account("anna")});
    for (const fs::path& file : {vault_file, key_file, secret_file}) {
        EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write) << file;
    }
}

TEST_F(VaultTest, TakesAndWrapsARawKey) {
    const Account anna = stored_account("anna");
    // A single account under "microsoftAccount" must come back as a list of one, and the unknown
    // member must not hinder the loading.
    write_vault_by_hand(json::write_compact_json(
        json::Value(json::Object{{"microsoftAccount", json::to_json_value(anna)}, {"unknown", "x"}})));
    // The first round meets the raw key and wraps it; the second has to manage with the wrapped
    // one. Eight k's in a row would betray the raw key.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(vault.load_vault().microsoftAccounts, std::vector{anna});
        EXPECT_GT(fs::file_size(key_file), 32u);
        EXPECT_EQ(read_file(key_file).find(std::string(8, 'k')), std::string::npos);
    }
}

TEST_F(VaultTest, WhatCannotBeReadIsLeftAlone) {
    store({stored_account("anna")});
    const std::string whole = read_file(vault_file), key = read_file(key_file),
                      secret = read_file(secret_file);

    struct Case {
        const char* what;
        std::string text; // a part of the error that tells the user where he stands
        std::function<void()> damage;
    };
    // The version is judged before the other members: version 3 without nonce and data is told as
    // written by a newer launcher, not as damaged.
    const std::vector<Case> cases = {
        {"cut short", "Lösche vault.dat und melde dich erneut an.",
         [&] { write_file_atomic(vault_file, whole.substr(0, whole.size() / 2)); }},
        {"empty", "Lösche vault.dat und melde dich erneut an.", [&] { write_file_atomic(vault_file, ""); }},
        {"no Base64", "Lösche vault.dat und melde dich erneut an.",
         [&] { write_file_atomic(vault_file, R"({"version":1,"nonce":"????","data":""})"); }},
        {"a changed byte", "Vault konnte nicht entschlüsselt werden — Schlüssel geändert?",
         [&] {
             std::string changed = whole;
             // The last quote closes the data, so ten characters before it lies a Base64 digit
             // ahead of any padding. Exchanging it for another digit keeps JSON and Base64 valid,
             // and only the decryption can fail.
             char& digit = changed[whole.rfind('"') - 10];
             digit = digit == 'A' ? 'B' : 'A';
             write_file_atomic(vault_file, changed);
         }},
        {"a later version with other members",
         "Vault-Version 3 wird nicht unterstützt: Ein neuerer Launcher hat vault.dat geschrieben. Bitte "
         "aktualisiere diesen.",
         [&] { write_file_atomic(vault_file, R"({"version":3,"sealed":[]})"); }},
        {"a later version",
         "Vault-Version 2 wird nicht unterstützt: Ein neuerer Launcher hat vault.dat geschrieben. Bitte "
         "aktualisiere diesen.",
         [&] { write_vault_by_hand("{}", "", 2); }},
        {"a wrong nonce", "Ungültige Nonce-Länge im Vault",
         [&] { write_vault_by_hand("{}", std::string(11, 'n')); }},
        {"no accounts inside", "Lösche vault.dat und melde dich erneut an.",
         [&] { write_vault_by_hand(R"({"socialRefreshToken":["secret-token"]})"); }},
        {"a token in a wrong place", "Lösche vault.dat und melde dich erneut an.",
         [&] { write_vault_by_hand(R"({"microsoftAccounts":"secret-token"})"); }},
        {"another user", "melde dich erneut an.",
         [&] { write_file_atomic(secret_file, std::string(32, 'x')); }},
        {"a copied folder", "melde dich erneut an.", [&] { fs::remove(secret_file); }},
        {"no key", "vault.key fehlt", [&] { fs::remove(key_file); }},
        {"a damaged key", "melde dich erneut an.", [&] { write_file_atomic(key_file, "damaged"); }},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        // All three files are restored, since some cases replace the key or the secret as well.
        write_file_atomic(vault_file, whole);
        write_file_atomic(key_file, key);
        write_file_atomic(secret_file, secret);
        c.damage();
        const std::string damaged = read_file(vault_file);

        EXPECT_NE(error_of_loading().find(c.text), std::string::npos) << error_of_loading();
        // Two of the sealed texts carry this token where it doesn't belong; the error may not
        // quote it.
        EXPECT_EQ(error_of_loading().find("secret-token"), std::string::npos) << error_of_loading();
        // A change has to fail just as loading does. If it began with empty accounts instead, it
        // would write over a vault that might still be rescued.
        EXPECT_EQ(error_of([&] { vault.change([](SavedAccounts&) {}); }), error_of_loading());
        EXPECT_EQ(read_file(vault_file), damaged);
    }
    // A missing vault is no error as long as nothing is there to be read, unlike a missing key
    // beside an existing vault.
    fs::remove(vault_file);
    write_file_atomic(key_file, key);
    write_file_atomic(secret_file, secret);
    EXPECT_EQ(vault.load_vault(), SavedAccounts());
}

TEST_F(VaultTest, NoChangeIsLost) {
    {
        // The threads are joined at the end of this block, before the accounts are counted. Two
        // changes that started from the same state would lose an account and leave fewer than 8.
        std::vector<std::jthread> threads;
        for (int i = 0; i < 8; ++i)
            threads.emplace_back([&, i] { store({stored_account(std::to_string(i))}); });
    }
    EXPECT_EQ(vault.load_vault().microsoftAccounts.size(), 8u);
}

TEST_F(VaultTest, KeepsARenewedTokenUntilItCanBeWritten) {
    // Changes the token only if it still is the expected one, and returns whether the change
    // reached the disk. The second renewal on the full disk thus works only if the first was kept:
    // "first", "second", "third".
    auto renew = [&](const std::string& from, const std::string& to) {
        return vault.change_or_keep([from, to](SavedAccounts& saved) {
            if (saved.socialRefreshToken == from) saved.socialRefreshToken = to;
        });
    };
    vault.change([](SavedAccounts& saved) { saved.socialRefreshToken = "first"; });
    const std::string on_disk = read_file(vault_file);
    {
        const FullDisk full;
        EXPECT_FALSE(renew("first", "second"));
        EXPECT_FALSE(renew("second", "third"));
    }
    EXPECT_EQ(vault.load_vault().socialRefreshToken, "third");
    EXPECT_EQ(read_file(vault_file), on_disk);

    // With room on the disk again, the next change writes what was kept. A new Vault reads it from
    // the files, not from this one's memory.
    store({});
    EXPECT_EQ(Vault(folders).load_vault().socialRefreshToken, "third");
    EXPECT_TRUE(renew("third", "fourth"));

    // When nobody writes any more, the end of the launcher does.
    {
        // The disk has room again before this vault is destroyed, so its end can still write the
        // kept token.
        Vault ending(folders);
        {
            const FullDisk full;
            EXPECT_FALSE(
                ending.change_or_keep([](SavedAccounts& saved) { saved.socialRefreshToken = "last"; }));
        }
    }
    EXPECT_EQ(vault.load_vault().socialRefreshToken, "last");
    EXPECT_TRUE(renew("last", "fourth"));

    // A sign-out that comes later has the last word.
    {
        const FullDisk full;
        EXPECT_FALSE(renew("fourth", "fifth"));
    }
    // The kept "fifth" must not come back once the token has been removed.
    vault.change([](SavedAccounts& saved) { saved.socialRefreshToken.reset(); });
    EXPECT_EQ(vault.load_vault().socialRefreshToken, std::nullopt);
}

TEST_F(VaultTest, DeletingItForgetsWhatWasKeptToo) {
    vault.delete_vault_file();
    store({stored_account("anna")});
    // Without its key the vault can't be changed, so the token is only kept, and deleting must
    // drop it along with the file.
    fs::remove(key_file);
    EXPECT_FALSE(vault.change_or_keep([](SavedAccounts& saved) { saved.socialRefreshToken = "kept"; }));
    vault.delete_vault_file();
    EXPECT_EQ(vault.load_vault(), SavedAccounts());

    // A data folder from another machine: forgetting its accounts makes room for new ones.
    store({stored_account("anna")});
    fs::remove(secret_file);
    EXPECT_NE(error_of_loading(), "");
    vault.delete_vault_file();
    store({stored_account("ben")});
    EXPECT_EQ(vault.load_vault().microsoftAccounts.size(), 1u);
}

TEST_F(VaultTest, IsWholeWhenItsWriterIsKilled) {
    // Uses the token as a counter, with a missing one read as 0, so the call below leaves 1.
    auto count_up = [&] {
        vault.change([](SavedAccounts& saved) {
            saved.socialRefreshToken = std::to_string(std::stoi(saved.socialRefreshToken.value_or("0")) + 1);
        });
    };
    count_up();
    int last = 1;
    // On a busy machine the writers get more time, until one has got somewhere.
    for (int milliseconds = 1; milliseconds <= 20 || (last == 1 && milliseconds < 300); ++milliseconds) {
        const pid_t writer = fork();
        if (writer == 0) {
            while (true) count_up();
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
        kill(writer, SIGKILL);
        // Only once the writer is gone is the vault read.
        waitpid(writer, nullptr, 0);
        const int now = std::stoi(vault.load_vault().socialRefreshToken.value());
        // Equal is allowed, as the writer may die before its first change is complete. A smaller
        // number would be a lost change.
        EXPECT_GE(now, last);
        last = now;
    }
    EXPECT_GT(last, 1);
}

TEST_F(VaultTest, ASessionReferenceLeadsToItsAccount) {
    auto error_for = [&](const std::string& reference) {
        return error_of([&] { resolve_native_session(vault, reference); });
    };
    // Without any account the reference isn't judged, so even a malformed one gets the request to
    // sign in.
    EXPECT_EQ(error_for("whatever"), "Bitte mit Microsoft anmelden.");
    store({stored_account("anna"), stored_account("ben")});
    EXPECT_EQ(resolve_native_session(vault, "native-session:session-of-anna"), stored_account("anna"));
    // The prefix counts with its case and needs a session after it; a well-formed reference to an
    // unknown session gets another text below.
    for (const char* reference :
         {"", "native-session:", "Native-session:session-of-anna", "session-of-anna"}) {
        EXPECT_EQ(error_for(reference), "Bitte einmal mit Microsoft neu anmelden.") << reference;
    }
    EXPECT_EQ(error_for("native-session:session-of-clara"),
              "Anmeldung wurde geändert. Bitte die Ansicht aktualisieren.");
    // A broken vault is told in general words here, not with the vault's own error.
    write_file_atomic(vault_file, "{");
    EXPECT_EQ(error_for("native-session:session-of-anna"),
              "Gespeicherte Anmeldung konnte nicht gelesen werden.");
}
