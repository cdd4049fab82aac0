/*
 * Checks how saved Microsoft accounts fare with an old vault, a noisy sign-in window, two sign-ins
 * at once and a disk that refuses writes. The first three tests start the built program against a
 * pretended internet and talk to it in lines of JSON; the last calls a launcher whose data lies on
 * a small disk of its own. They judge by the answers, by the requests that reached the pretended
 * servers and by what is left in the files.
 */
#include "accounts/stored_account.h"
#include "accounts/vault.h"
#include "app/online_program.h"
#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/own_disks.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

#include <fstream>

namespace {

class AccountsOfProgram : public testing::Test {
protected:
    TemporaryFolder folder;
    // The same directory that OnlineProgram::data_dir() gives for this folder, so the program
    // finds what a test writes here.
    const std::filesystem::path data = folder / "data" / "torvane-launcher";
    PretendedInternet internet;
    PretendedMicrosoft microsoft{internet};
};

} // namespace

TEST_F(AccountsOfProgram, AVaultFromAnOlderLauncherIsTakenOverAndEmptied) {
    // The vault as it was before its key was wrapped.
    SavedAccounts saved;
    for (const char* name : {"anna", "ben"}) {
        Account account;
        account.username = name;
        account.uuid = PretendedMicrosoft::id_of(name);
        account.accessToken = "secret-access";
        account.refreshToken = "secret-refresh";
        account.loginClientId = "0000000000000000";
        account.sessionId = "session-of-" + std::string(name);
        // Ben goes in last and is expected to be the current account below, while anna keeps index
        // 0.
        upsert_microsoft_account(saved, account);
    }
    // 32 bytes make an AES-256 key, 12 the usual GCM nonce. The key is stored raw, so a size other
    // than 32 at the end shows that vault.key was rewritten.
    const std::string key = random_bytes(32), nonce = random_bytes(12);
    write_file_atomic(data / "vault.key", key);
    write_json_atomic(
        data / "vault.dat",
        json::Value(
            json::Object{{"version", 1},
                         {"nonce", to_base64(nonce)},
                         {"data", to_base64(encrypt_aes_gcm(key, nonce, json::write_compact_json(saved)))}}));

    OnlineProgram program(folder, internet, Process::Stream::pipe);
    json::Value profile = program.run("create_profile", {{"name", "linked"},
                                                         {"version", "1.21"},
                                                         {"loader", "vanilla"},
                                                         {"loaderVersion", nullptr},
                                                         {"javaVersion", nullptr}});
    // Ties the profile to anna, so that clearing the accounts has a reference to remove.
    profile["accountUuid"] = saved.microsoftAccounts[0].uuid;
    program.run("update_profile", {{"profile", profile}});

    const json::Value state = program.run("get_saved_accounts");
    const json::Array& accounts = *state.find("microsoftAccounts")->get<json::Array>();
    ASSERT_EQ(accounts.size(), 2u);
    EXPECT_EQ(accounts[0].text_at("accessToken"), "native-session:session-of-anna");
    EXPECT_TRUE(accounts[0].find("refreshToken")->is_null());
    EXPECT_EQ(accounts[1], *state.find("microsoftAccount"));

    program.run("clear_saved_microsoft_account");
    EXPECT_TRUE(program.run("get_saved_accounts").find("microsoftAccounts")->get<json::Array>()->empty());
    // Searches the whole text of the profiles, so that her id is found under whatever key it might
    // remain.
    EXPECT_EQ(json::write_compact_json(program.run("get_profiles")).find(saved.microsoftAccounts[0].uuid),
              std::string::npos);
    EXPECT_NE(read_file(data / "vault.key").size(), 32u);
    EXPECT_EQ(program.end(), 0);
    EXPECT_EQ(program.errors(), "");
}

TEST_F(AccountsOfProgram, AWindowFullOfWarningsSignsInWhenNobodyReadsThem) {
    OnlineProgram program(folder, internet, Process::Stream::pipe);
    const std::filesystem::path window = folder / "torvane-sign-in-window", usual = folder / "usual-window";
    // Must follow the construction of the program, which installs the window in this folder.
    std::filesystem::rename(window, usual);
    // A Linux pipe usually holds 65536 bytes, so these 100000 would block a window whose pipe
    // nobody empties. A line has 12 bytes: 8333 whole ones and a cut one, hence only the start is
    // compared below.
    write_file_atomic(window, "#!/bin/sh\nyes Gtk-WARNING | head -c 100000 >&2\nexec " + usual.string());
    std::filesystem::permissions(window, std::filesystem::perms::owner_all);

    EXPECT_EQ(program.sign_in().at("username"), "anna");
    EXPECT_EQ(program.end(), 0);
    EXPECT_TRUE(program.errors().starts_with("Gtk-WARNING\n"));
}

TEST_F(AccountsOfProgram, TwoCallsSignInByOneWindow) {
    OnlineProgram program(folder, internet, Process::Stream::pipe);
    // The ids 1 and 2 can't meet those of run(), which begin at 101.
    program.send(
        "{\"id\":1,\"command\":\"login_microsoft_sisu\"}\n{\"id\":2,\"command\":\"login_microsoft_sisu\"}\n");
    std::string statuses;
    std::vector<json::Value> accounts;
    // Events and answers share one stream and the answers may come in either order, so this reads
    // until it has both.
    while (accounts.size() < 2) {
        json::Value line = json::parse(program.line());
        if (line.find("event"))
            statuses += line.text_at("payload") + " ";
        else
            accounts.push_back(line["ok"]);
    }
    // Each status came once, although two calls were waiting: they shared one sign-in.
    EXPECT_EQ(statuses, "preparing window verifying ");
    EXPECT_EQ(accounts[0], accounts[1]);
    EXPECT_EQ(accounts[0].text_at("username"), "anna");
    EXPECT_EQ(accounts[0].text_at("accessToken"), "native-session:" + accounts[0].text_at("sessionId"));
    EXPECT_EQ(internet.requests("login.live.com", "/oauth20_authorize.srf").size(), 1u);

    const json::Value uuid = accounts[0].text_at("uuid");
    EXPECT_EQ(program.run("switch_microsoft_account", {{"uuid", uuid}}), accounts[0]);
    EXPECT_TRUE(program.run("remove_microsoft_account", {{"uuid", uuid}}).is_null());
    EXPECT_EQ(program.end(), 0);
}

TEST(AccountsOnADiskThatTakesNothing, AreThereWhenItTakesFilesAgain) {
    in_a_world_of_own_disks([] {
        PretendedInternet internet;
        PretendedMicrosoft microsoft(internet);
        PretendedTorvane torvane(internet);
        TestedLauncher launcher(internet);
        const std::filesystem::path data = launcher.data_dir;
        std::filesystem::create_directories(data);
        // Small enough to run out of space and, separately, of inodes. It is mounted before the
        // vault is written, as it would hide files already there.
        mount_disk("tmpfs", data, "size=4m,nr_inodes=200");
        Vault(UserFolders::of(launcher.environment)).change([&](SavedAccounts& saved) {
            Account anna = stored_account("anna"); // long ago
            anna.refreshToken = microsoft.refresh_token_of("anna");
            upsert_microsoft_account(saved, anna);
            saved.socialRefreshToken = torvane.refresh_token_of("anna");
        });
        const auto start_and_connect = [&] {
            // It renews the session before it looks for the skin.
            EXPECT_EQ(
                launcher.call("apply_skin", {{"token", "native-session:session-of-anna"}, {"skinId", "x"}}),
                "Skin nicht gefunden.");
            const json::Value connected = launcher.call("social_connect");
            launcher.quit();
            return connected;
        };

        // Changes the mounted disk in place, so the vault on it stays. Source and type are ignored
        // for MS_REMOUNT.
        const auto remount = [&](unsigned long flags, const char* options) {
            if (mount(nullptr, data.c_str(), nullptr, MS_REMOUNT | flags, options) != 0)
                throw NoDisk(options);
        };

        // 4 << 20 is 4194304 bytes, the whole size=4m. The vault already takes some of it, so the
        // write falls short and leaves no room.
        std::ofstream(data / "large") << std::string(4 << 20, 'x'); // all that there is
        // The second start shows that the first failure did not harm what was saved.
        for (int start = 0; start < 2; ++start)
            EXPECT_EQ(start_and_connect(), "No space left on device (os error 28)");
        std::filesystem::remove(data / "large");

        std::filesystem::create_directories(data / "many");
        // Each empty file takes an inode; the loop ends when one can't be opened, at the latest
        // near 200.
        for (int number = 0; std::ofstream(data / "many" / std::to_string(number)); ++number) continue;
        EXPECT_EQ(start_and_connect(), "No space left on device (os error 28)") << "no more files";
        std::filesystem::remove_all(data / "many");

        remount(MS_RDONLY, "");
        EXPECT_EQ(start_and_connect(), "Read-only file system (os error 30)");
        // Flags of 0 make it writable again, and size=0 lifts the limit of a tmpfs. Its reported
        // sizes are then zero, which must not be taken for a full disk.
        remount(0, "size=0"); // it tells no sizes
        EXPECT_EQ(start_and_connect().text_at("id"), "id-of-anna");
        // Five starts, yet one request for tokens: those that could not write must not each ask
        // for new ones.
        EXPECT_EQ(internet.requests("login.live.com", "/oauth20_token.srf").size(), 1u);
    });
}
