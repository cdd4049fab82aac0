/*
 * Connects the page's account commands with the vault, the consents, the sign-in and the maker's
 * service. One AccountCommands holds references to these parts and is copied into the handlers, so
 * the parts must outlive the commands. The vault is the shared state: handlers load it afresh and
 * alter it through vault.change. A sign-out first cancels sign-ins under way, then changes the
 * vault, then voids what services have said about the accounts. Microsoft accounts go through
 * redact_account_for_ui on their way to the page.
 */
#include "accounts/account_commands.h"

#include "core/call_order.h"

namespace {

/// The command bodies share the parts that they work with.
struct AccountCommands {
    Vault& vault;
    AccountGeneration& generation;
    MicrosoftSignIn& sign_in;
    const ConsentLedger& consents;
    Profiles& profiles;
    DiagnosticLog& log;
    SocialNeighbour social;

    bool has_consent(const TorvaneAccount& account) const {
        return consents.has_current_consent(account.id, "torvane");
    }

    // A Torvane account without current consent is left out of the answer but stays in the vault.
    AccountsState get_saved_accounts() const {
        const SavedAccounts saved = vault.load_vault();
        AccountsState state;
        if (const Account* active = active_microsoft_account(saved)) {
            state.microsoftAccount = redact_account_for_ui(*active);
            state.activeMicrosoftUuid = active->uuid; // as in the list, however the vault has it
        }
        for (const Account& account : saved.microsoftAccounts) {
            state.microsoftAccounts.push_back(redact_account_for_ui(account));
        }
        if (saved.torvaneAccount && has_consent(*saved.torvaneAccount)) {
            state.torvaneAccount = saved.torvaneAccount;
        }
        return state;
    }

    // Empty for three reasons that the caller cannot tell apart: no account, no current consent,
    // or a vault that cannot be read.
    std::optional<TorvaneAccount> get_plain_torvane_account() const {
        try {
            const std::optional<TorvaneAccount> account = vault.load_vault().torvaneAccount;
            if (account && has_consent(*account)) return account;
        } catch (const Error&) {
            // get_saved_accounts tells what is wrong with the vault.
        }
        return std::nullopt;
    }

    void save_torvane_account(const TorvaneAccount& account) const {
        // Checked before the vault is touched, so a refusal leaves the account saved earlier as it
        // was.
        if (!has_consent(account)) {
            throw Error("CONSENT_REQUIRED: Für dieses Torvane-Konto liegt keine aktuelle Zustimmung vor.");
        }
        vault.change([&](SavedAccounts& saved) { saved.torvaneAccount = account; });
        generation.void_account_checks();
    }

    /// The active account after a change, told to the maker's service as well.
    /// The change stands, whatever that service says.
    Account announce(const Account& active, std::stop_token stop) const {
        // The vault is changed by now, so the call counts as done before the slow request begins.
        // A stop during that request only ends the telling; the account is still returned.
        call_has_taken_effect();
        try {
            social.sync_torvane_account_link(active, stop);
        } catch (const std::runtime_error&) {
            // Failed or stopped: the next change of accounts tries again.
        }
        return redact_account_for_ui(active);
    }

    // Only a failure of the sign-in itself reaches the page as an error of that step. A failed
    // link is logged and passed over. The vault is asked once more at the end, so that an account
    // removed during the link is not reported as signed in.
    Account login_microsoft_sisu(std::stop_token stop) const {
        constexpr std::string_view category = "microsoft-login";
        log.write_diagnostic_log(category, "Microsoft-Anmeldung gestartet");
        Account account;
        try {
            account = redact_account_for_ui(sign_in.sign_in(stop));
        } catch (const std::runtime_error& error) {
            log.write_diagnostic_log(category,
                                     "Microsoft-Anmeldung fehlgeschlagen: " + std::string(error.what()));
            throw;
        }
        log.write_diagnostic_log(category,
                                 "Microsoft-Anmeldung ok: " + account.username + " (" + account.uuid + ")");
        // The redacted account holds no token; its accessToken only serves to find the stored
        // account in the vault. The link needs that stored one.
        const Account stored = resolve_native_session(vault, account.accessToken);
        try {
            social.sync_torvane_account_link(stored, stop);
            log.write_diagnostic_log(category, "Torvane-Verknüpfung synchronisiert");
        } catch (const std::runtime_error& error) {
            log.write_diagnostic_log(category,
                                     "Torvane-Verknüpfung fehlgeschlagen (Anmeldung bleibt gültig): " +
                                         std::string(error.what()));
        }
        resolve_native_session(vault, account.accessToken); // the user may have signed out meanwhile
        return account;
    }

    // Leaves the sign-in counters alone, so a sign-in under way goes on. What services said about
    // the accounts is void, as it may concern the one that was active before.
    Account switch_microsoft_account(const std::string& uuid, std::stop_token stop) const {
        bool found = false;
        vault.change([&](SavedAccounts& saved) { found = set_active_microsoft_uuid(saved, uuid); });
        if (!found) throw Error("Dieses Microsoft-Konto ist nicht angemeldet.");
        generation.void_account_checks();
        // Read again, because the change has already ended. clear_saved_accounts is in no order
        // with this command and may have emptied the vault in between, hence the second check.
        const SavedAccounts saved = vault.load_vault();
        const Account* active = find_stored_microsoft_account(saved, uuid);
        if (!active) throw Error("Das Konto konnte nach dem Wechsel nicht gelesen werden.");
        return announce(*active, stop);
    }

    std::optional<Account> remove_microsoft_account(const std::string& uuid, std::stop_token stop) const {
        // Comes before the change of the vault. A sign-in that began under 4 finds 5 when it wants
        // to store and gives up; cancelled later, it could put the account back after the removal.
        // An unknown uuid cancels it as well.
        generation.microsoft.cancel();
        bool found = false;
        vault.change([&](SavedAccounts& saved) { found = drop_account_by_uuid(saved, uuid); });
        if (!found) throw Error("Dieses Microsoft-Konto ist nicht angemeldet.");
        generation.void_account_checks();
        // Only once the account is out of the vault, so that an unknown uuid, which throws above,
        // leaves the profiles' links alone.
        profiles.clear_profile_account_links(uuid);
        // The removal may have made another account the active one. That one is announced and
        // returned; with none left, the answer is empty.
        const SavedAccounts saved = vault.load_vault();
        const Account* active = active_microsoft_account(saved);
        if (!active) return std::nullopt;
        return announce(*active, stop);
    }

    void clear_saved_microsoft_account() const {
        generation.microsoft.cancel();
        // List and active uuid go in one change, so that nobody loads a vault whose active uuid
        // belongs to no account.
        vault.change([&](SavedAccounts& saved) {
            saved.microsoftAccounts.clear();
            saved.activeMicrosoftUuid.reset();
        });
        generation.void_account_checks();
        profiles.clear_all_account_links();
    }

    // Moves both counters, so a Microsoft sign-in under way ends too, though the stored Microsoft
    // accounts remain.
    void clear_saved_torvane_account(std::stop_token stop) const {
        generation.microsoft.cancel();
        generation.maker.cancel();
        social.disconnect(stop);
        vault.change([](SavedAccounts& saved) { saved.torvaneAccount.reset(); });
        generation.void_account_checks();
    }

    void clear_saved_accounts(std::stop_token stop) const {
        // First: the maker's service may take its time to hear of it, and no game may start meanwhile with an
        // account that is signed out. A damaged vault goes further down.
        pass_over_errors([&] { clear_saved_microsoft_account(); });
        generation.maker.cancel();
        social.disconnect(stop);
        // Removes the whole file instead of changing its content, which also works when the
        // content cannot be read.
        vault.delete_vault_file();
        generation.void_account_checks();
        // Done again because clear_saved_microsoft_account stops at its vault.change if the vault
        // is damaged, and then never reaches the links.
        profiles.clear_all_account_links();
    }
};

} // namespace

void add_account_commands(Commands& commands, Vault& vault, AccountGeneration& generation,
                          MicrosoftSignIn& sign_in, const ConsentLedger& consents, Profiles& profiles,
                          DiagnosticLog& log, SocialNeighbour social) {
    const AccountCommands c{vault, generation, sign_in, consents, profiles, log, std::move(social)};

    commands.add("get_saved_accounts", {}, [c] { return c.get_saved_accounts(); });
    commands.add("login_microsoft_sisu", {},
                 [c](std::stop_token stop) { return c.login_microsoft_sisu(stop); });
    // Immediate, as it has to take effect while login_microsoft_sisu is still running. It only
    // moves the counter and leaves the vault alone.
    commands.add_immediate("cancel_microsoft_login", {}, [c] { c.generation.microsoft.cancel(); });
    // Switching, removing and clearing share one order, so each finds the vault as the one before
    // left it. The sign-in is not among them: it may take long, and the counter guards it instead.
    commands
        .add("switch_microsoft_account", {"uuid"},
             [c](std::stop_token stop, std::string uuid) { return c.switch_microsoft_account(uuid, stop); })
        .in_order("Microsoft accounts");
    commands
        .add("remove_microsoft_account", {"uuid"},
             [c](std::stop_token stop, std::string uuid) { return c.remove_microsoft_account(uuid, stop); })
        .in_order("Microsoft accounts");
    commands.add("clear_saved_microsoft_account", {}, [c] { c.clear_saved_microsoft_account(); })
        .in_order("Microsoft accounts");

    commands.add("get_plain_torvane_account", {}, [c] { return c.get_plain_torvane_account(); });
    // An order of its own: saving and clearing the maker's account wait for each other, not for
    // the Microsoft commands.
    commands
        .add("save_torvane_account", {"account"},
             [c](TorvaneAccount account) { c.save_torvane_account(account); })
        .in_order("maker's account");
    commands
        .add("clear_saved_torvane_account", {},
             [c](std::stop_token stop) { c.clear_saved_torvane_account(stop); })
        .in_order("maker's account");
    // In neither order, so signing out of everything does not queue behind a slower command.
    commands.add("clear_saved_accounts", {}, [c](std::stop_token stop) { c.clear_saved_accounts(stop); });
}
