/*
 * Exercises the launcher's self-update from the question for an offer, through the download of an
 * installer and its detached signature, to the check of that signature and the start of the
 * installer. A pretended internet supplies the manifests and files, while real signatures come
 * from the openssl command line. One test runs a built launcher as a process of its own and
 * follows the whole path; the others call single commands through a fixture, compare versions
 * directly, or give CheckedInstaller files written by hand. Downloads accept a signature without
 * judging it, so a wrong one shows up at the install step.
 */
#include "app/online_program.h"
#include "core/files/files.h"
#include "integrations/update/update_check.h"
#include "platform/installer.h"
#include "stand_ins/error_of.h"
#include "stand_ins/launcher_fixture.h"

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

const std::string content = "content.torvane.example", files = "files.example.net";
const std::string not_signed =
    "Das Update trägt keine gültige Signatur des Herausgebers und wird nicht gestartet.";

// Private key expected beside the launcher program. It signs the installers, and the public half
// handed to CheckedInstaller is derived from it.
fs::path publisher_key() { return launcher_program().replace_filename("test-publisher.pem"); }

/// What a distributor does, as the README has it.
std::string shell(const std::string& line, const std::string& first, const std::string& second = "") {
    Process::Options options;
    // The second "sh" becomes $0, so the two values arrive as $1 and $2. Quoted inside the line, a
    // path with spaces stays one word and is never parsed as shell code.
    options.arguments = {"sh", "-c", line, "sh", first, second};
    const FinishedProcess finished = run_process(options, 60s);
    // An ASSERT cannot be used in a function that returns a value, so a failed command is recorded
    // and its output is returned all the same.
    EXPECT_EQ(finished.exit.code, 0) << finished.errors;
    return finished.output;
}
fs::path make_key(const fs::path& file, const std::string& curve = "prime256v1") {
    shell(R"(openssl ecparam -name "$2" -genkey -noout -out "$1")", file, curve);
    return file;
}
std::string public_key(const fs::path& key) {
    // -w0 keeps base64 from wrapping, which gives the key as a single line.
    return shell(R"(openssl pkey -in "$1" -pubout -outform DER | base64 -w0)", key);
}
std::string signature_of(std::string_view bytes, const fs::path& key) {
    const TemporaryFolder folder;
    // openssl dgst gets a file name here, so the bytes go through a temporary file; the signature
    // comes back as raw binary output.
    put_file(folder / "installer", bytes);
    return shell(R"(openssl dgst -sha256 -sign "$1" "$2")", key, folder / "installer");
}

/// Notes in the file "ran" of the home folder how it was started.
const std::string installer_script = R"sh(#!/bin/sh
if flock -n "$HOME/data/torvane-launcher/launcher.lock" true; then lock=free; else lock=held; fi
streams=$(readlink /proc/$$/fd/0 /proc/$$/fd/1 /proc/$$/fd/2 | sort -u)
echo "$# arguments, lock $lock, $streams" >"$HOME/running" && mv "$HOME/running" "$HOME/ran"
exit
)sh";

class UpdateTest : public LauncherTest {
protected:
    void offer(const std::string& manifest) { internet.answer(content, "/api/update/*", {.body = manifest}); }
    json::Value download(const std::string& path) {
        return call("download_launcher_update", {{"url", "https://" + files + path}});
    }

    const fs::path updates = data_dir / "updates";
};

class InstallerTest : public testing::Test {
protected:
    // Writes the installer and, beside it under the same name plus ".sig", a signature that
    // matches exactly these bytes.
    void put(std::string_view bytes, const fs::path& key = publisher_key()) {
        put_file(file, bytes);
        put_file(folder / "installer.sig", signature_of(bytes, key));
    }
    // The check happens in the constructor, so building a temporary is enough. An empty result
    // means that nothing was thrown.
    std::string refusal(const fs::path& key = publisher_key()) {
        return error_of([&] { CheckedInstaller(file, public_key(key)); });
    }

    // Must stay declared before the path below, which is initialised from it.
    const TemporaryFolder folder;
    const fs::path file = folder / "installer";
};

} // namespace

TEST(BuiltUpdate, RunsOnlyThePublishersInstallerAndOnlyAfterTheLaunchersEnd) {
    TemporaryFolder folder;
    PretendedInternet internet;
    // The script reaches its exit before the appended 1 MiB of '#', so the padding is never run.
    // It makes the download long enough for several progress events.
    const std::string installer = installer_script + std::string(1 << 20, '#');
    internet.answer(content, "/api/update/latest", {.body = R"({"version":"0.8.0","platforms":{
        "linux-x86_64":{"url":"https://files.example.net/torvane.run?ticket=7"}}})"});
    internet.answer(files, "/torvane.run", {.body = installer});
    fs::create_symlink(launcher_program().replace_filename("launcher-with-test-key"),
                       folder / "torvane-launcher");
    const fs::path channel_file = folder / "data/torvane-launcher/installed_channel";

    OnlineProgram launcher(folder, internet);
    std::vector<std::uint64_t> percents;
    launcher.listener = [&](const std::string& event, const json::Value& payload) {
        if (event == "update-download-progress") percents.push_back(*payload.get<std::uint64_t>());
    };
    EXPECT_EQ(launcher.run("get_build_channel"), "latest");
    json::Value offer = launcher.run("check_for_launcher_update");
    EXPECT_EQ(offer["available"], json::Value(true));
    // Replaces the signature on offer and forgets earlier percentages, so that the checks see the
    // progress of the latest download alone.
    const auto download_signed_by = [&](const fs::path& key) {
        internet.answer(files, "/torvane.run.sig", {.body = signature_of(installer, key)});
        percents.clear();
        return launcher.run("download_launcher_update", {{"url", offer["downloadUrl"]}});
    };

    // A signature by a foreign key does not stop the download; the path is returned and the
    // refusal follows on installing.
    const json::Value path = download_signed_by(make_key(folder / "stranger.pem"));
    EXPECT_EQ(error_of([&] {
                  launcher.run("install_launcher_update", {{"path", path}});
              }),
              "install_launcher_update: " + not_signed);
    // A refused installer must not change the recorded channel either.
    EXPECT_FALSE(fs::exists(channel_file));

    // The same path comes back, so the second download takes the place of the refused one.
    EXPECT_EQ(download_signed_by(publisher_key()), path);
    // Asserted, because front() and back() on an empty vector would be undefined.
    ASSERT_GT(percents.size(), 2u);
    EXPECT_GT(percents.front(), 0u);
    EXPECT_EQ(percents.back(), 100u);
    // Looks for a neighbour pair whose left value is not smaller. Finding none means strictly
    // rising percentages: 10, 20 passes, 10, 10 would not.
    EXPECT_EQ(std::ranges::adjacent_find(percents, std::greater_equal()), percents.end());
    EXPECT_FALSE(fs::exists(folder / "ran"));

    // The channel is trimmed and "release" is stored as "stable", as the file shows below.
    EXPECT_EQ(launcher.run("install_launcher_update", {{"path", path}, {"channel", " release "}}), nullptr);
    EXPECT_EQ(launcher.line(), "") << "it ends although its input is open";
    EXPECT_EQ(launcher.process().wait()->code, 0);
    EXPECT_EQ(read_file(channel_file), "stable");
    // The installer starts independently of the launcher's end, so its mark has to be awaited. The
    // script renames a finished file to "ran", which is therefore complete as soon as it exists.
    ASSERT_TRUE(eventually([&] { return fs::exists(folder / "ran"); }));
    // sort -u folds the three standard streams into one line when they lead to the same place.
    // "lock free" shows that the launcher had already let go of its lock.
    EXPECT_EQ(read_file(folder / "ran"), "0 arguments, lock free, /dev/null\n");
}

TEST(UpdateVersions, AreComparedByNumbersAndThenByPreRelease) {
    const std::vector<std::vector<std::string>> ascending = {
        {"", "v", "x.y"},
        {"V1.0"},
        {"0.7", "0.7.4294967296"},
        {"0.7.13-beta"},
        {"0.7.13", "v0.7.13", "0.07.+13"},
        {"0.7.13.0"},
        {"0.7.14-beta"},
        {"0.8.0-1"},
        {"0.8.0-alpha"},
        {"0.8.0-beta", "0.8.0-beta+5"},
        {"0.8.0-beta.2"},
        {"0.8.0-beta.11"},
        {"0.8.0-beta.x"},
        {"0.8.0"},
        {"0.10"},
        {"1.0", "vv1.0"},
    };
    // Compares every pair in both directions, equal rows included, so neither of two equal
    // versions may be newer than the other. For "0.10" against "0.8.0" the row index is higher,
    // hence true, although a text comparison would say the opposite.
    for (std::size_t i = 0; i < ascending.size(); ++i) {
        for (std::size_t j = 0; j < ascending.size(); ++j) {
            for (const std::string& remote : ascending[i]) {
                for (const std::string& own : ascending[j])
                    EXPECT_EQ(integrations::is_newer_version(remote, own), i > j) << remote << " for " << own;
            }
        }
    }
}

TEST_F(UpdateTest, AsksTheChannelOrTheAddressOfTheEnvironment) {
    offer(R"({"version":"1"})");
    // A null channel stands for no choice by the caller, which lets the settings decide.
    const auto asked = [&](json::Value channel) {
        run("check_for_launcher_update", {{"channel", channel}});
        return internet.requests().back().path;
    };
    put_file(data_dir / "settings.json", R"({"gameDir":"","updateChannel":"dev"})");
    EXPECT_EQ(asked(nullptr), "/api/update/dev");
    EXPECT_EQ(asked(" Beta_2 "), "/api/update/Beta_2");
    // An unusable channel leads to "latest" and not to the "dev" of the settings; the path never
    // contains the odd text.
    for (const char* odd : {"", "../admin", "bèta"}) EXPECT_EQ(asked(odd), "/api/update/latest");
    // Settings that cannot be parsed do not stop the check.
    put_file(data_dir / "settings.json", "{");
    EXPECT_EQ(asked(nullptr), "/api/update/latest");
    EXPECT_EQ(internet.requests().back().header("user-agent"), "TorvaneLauncher/0.7.13");

    // The launcher is ended before its environment changes, so that the next command meets the new
    // variable.
    quit();
    environment.variables["TORVANE_UPDATE_URL"] = "https://" + content + "/api/update/own.json";
    // The address from the environment is used whole, even against an explicitly given channel.
    EXPECT_EQ(asked("beta"), "/api/update/own.json");
}

TEST_F(UpdateTest, OffersWhatIsNewerOrAskedForAndRunsHere) {
    const auto check = [&](bool forced) {
        return call_text("check_for_launcher_update", {{"forceChannelInstall", forced}});
    };
    // The version equals the running one, so forcing alone decides on "available". The unknown
    // "pages" is ignored, and the linux entry is chosen although another stands first.
    offer(R"({"version":"0.7.13","notes":"Neu","published_at":"heute","pages":2,
              "platforms":{"windows-exe":{"url":"w"},"linux-x86_64":{"url":"l","size":5}}})");
    const std::string rest = R"(,"currentVersion":"0.7.13","remoteVersion":"0.7.13","notes":"Neu",)"
                             R"("downloadUrl":"l","fileSize":5,"publishedAt":"heute"})";
    EXPECT_EQ(check(false), R"({"available":false)" + rest);
    EXPECT_EQ(check(true), R"({"available":true)" + rest);

    // Without an entry for this platform even a newer, forced version is not available, and the
    // missing fields come back empty or zero.
    offer(R"({"version":"9","platforms":{"windows-exe":{"url":"w","size":5}}})");
    EXPECT_EQ(check(true), R"({"available":false,"currentVersion":"0.7.13","remoteVersion":"9","notes":"",)"
                           R"("downloadUrl":"","fileSize":0,"publishedAt":""})");

    // Notes may be absent, as above, but an explicit null makes the whole answer invalid.
    offer(R"({"version":"9","notes":null})");
    EXPECT_EQ(check(false), "error decoding response body");
    // Trailing spaces keep the JSON valid, so it is the 2 MiB length that fails against the limit
    // of 1 MiB.
    offer(R"({"version":"9"})" + std::string(2 << 20, ' '));
    EXPECT_EQ(check(false), "the answer is longer than 1048576 bytes");
    internet.answer(content, "/api/update/*", {.status = 404, .body = R"({"version":"9"})"});
    EXPECT_TRUE(check(false).starts_with("HTTP status client error (404 Not Found)"));
}

TEST_F(UpdateTest, StoresTheInstallerUnderThePathsLastSegmentWithItsSignature) {
    // Each answer's body is the path that was asked for, so a stored file tells which request
    // filled it.
    internet.answer(files, "*",
                    [](const PretendedRequest& request) { return PretendedAnswer{.body = request.path}; });
    // Path to download, expected file name, expected request for the signature. In the first case
    // "#d/e" is cut off, ".sig" goes before the query, and the slashes of the query do not count
    // for the name. "%2F" stays undecoded and so cannot become a separator; an empty segment or
    // one with a colon gets the fixed name.
    const std::tuple<const char*, std::string, const char*> cases[] = {
        {"/a/setup.run?from=/b/c#d/e", "setup.run", "/a/setup.run.sig?from=/b/c"},
        {"/..%2Fup%20here", "..%2Fup%20here", "/..%2Fup%20here.sig"},
        {"/a/", "torvane-update", "/a/.sig"},
        {"", "torvane-update", "/.sig"},
        {"/c:setup", "torvane-update", "/c:setup.sig"},
    };
    for (const auto& [path, name, signature_path] : cases) {
        EXPECT_EQ(download(path), (updates / name).string());
        EXPECT_EQ(read_file(updates / (name + ".sig")), signature_path);
    }
    EXPECT_EQ(read_file(updates / "setup.run"), "/a/setup.run?from=/b/c");
    // Three different names, each with its signature: the last three cases overwrite one another.
    EXPECT_EQ(files_below(updates).size(), 6u);
}

TEST_F(UpdateTest, ADownloadThatFailsLeavesNothing) {
    const PretendedAnswer whole{.body = std::string(500, 'x')};
    // The 500 bytes serve as installer and as signature, while 5000 are too many for a signature.
    // The last case fails on the announced length, though a single byte follows.
    const std::tuple<PretendedAnswer, PretendedAnswer, const char*> cases[] = {
        {{.status = 404}, whole, "HTTP status client error (404"},
        {whole, {.status = 404}, "Die Signatur des Updates konnte nicht geladen werden: HTTP status"},
        {whole, {.body = std::string(5000, 'x')}, "Die Signatur des Updates konnte nicht geladen werden: "},
        {{.body = whole.body, .cut_off_after = 100}, whole, ""},
        {{.headers = {{"Content-Length", "9000000000"}}, .body = "x"}, whole, "the file is longer than"},
    };
    for (const auto& [installer, signature, error] : cases) {
        internet.answer(files, "/setup", installer);
        internet.answer(files, "/setup.sig", signature);
        const std::string text = *download("/setup").get<std::string>();
        // For the cut-off download the expected start is empty and matches any text, so the slash
        // tells an error from the path that a success would return.
        EXPECT_TRUE(text.starts_with(error) && !text.starts_with('/')) << text;
        EXPECT_EQ(files_below(updates), std::vector<std::string>());
    }
}

TEST_F(UpdateTest, WithoutAPublishersKeyNothingIsInstalled) {
    // Files and signature are in order here; the refusal comes from the launcher having no key to
    // check them with.
    put_file(updates / "setup", installer_script);
    put_file(updates / "setup.sig", signature_of(installer_script, publisher_key()));
    EXPECT_EQ(
        call("install_launcher_update", {{"path", (updates / "setup").string()}}),
        "Dieser Launcher kennt keinen Schlüssel seines Herausgebers und installiert deshalb keine Updates.");
    EXPECT_FALSE(fs::exists(data_dir / "installed_channel"));
}

TEST_F(UpdateTest, InstallersGoAfterAWeek) {
    for (const char* name : {"old", "recent", "future", "folder/old"}) put_file(updates / name);
    // A week is 168 hours, so 169 goes and 167 stays. A time in the future counts as recent, and
    // folders are left alone with their contents, however old. "folder" comes after the file in
    // it, as creating an entry renews a folder's time.
    for (const auto& [name, age] : {std::pair("old", 169h),
                                    {"recent", 167h},
                                    {"future", -200h},
                                    {"folder/old", 999h},
                                    {"folder", 999h}}) {
        fs::last_write_time(updates / name, fs::file_time_type::clock::now() - age);
    }
    launcher();
    quit();
    EXPECT_EQ(files_below(updates), (std::vector<std::string>{"folder/old", "future", "recent"}));
}

TEST_F(InstallerTest, IsRefusedUnlessItIsTheProgramThatThePublisherHasSigned) {
    // No signature file exists yet, which gives a reading error instead of the refusal for a wrong
    // signature.
    put_file(file, installer_script);
    EXPECT_TRUE(refusal().starts_with("Die Signatur des Updates konnte nicht gelesen werden: "));
    for (const char* rubbish : {"", "no signature"}) {
        put_file(folder / "installer.sig", rubbish);
        EXPECT_EQ(refusal(), not_signed);
    }
    put(installer_script);
    EXPECT_EQ(refusal(), "");
    EXPECT_EQ(error_of([&] { CheckedInstaller(file, "no key"); }), not_signed);
    // A single added byte makes the signature, still the one of the shorter script, invalid.
    put_file(file, installer_script + "\n");
    EXPECT_EQ(refusal(), not_signed);

    // This signature does match the key passed along, so the refusal is due to the kind of key and
    // not to the bytes.
    const fs::path weak = make_key(folder / "weak.pem", "secp224r1");
    put(installer_script, weak);
    EXPECT_EQ(refusal(weak), not_signed);
    // Correctly signed, so it passes the signature check and is refused for its contents.
    put("MZ for another system");
    EXPECT_EQ(refusal(), "Das Update ist kein Programm für dieses System.");
}

TEST_F(InstallerTest, TheCheckedBytesRunAlsoWhenTheFileIsSwappedAndTheLauncherStays) {
    put("#!/bin/sh\nmkdir \"$HOME/checked\"\n");
    const CheckedInstaller checked(file, public_key(publisher_key()));
    // Swapped after the check but before the start: what runs must be the bytes that were checked,
    // not whatever the path holds by then.
    put_file(file, "#!/bin/sh\nmkdir \"$HOME/swapped\"\n");
    const auto start = std::chrono::steady_clock::now();
    // This process lives on in place of the launcher, so the installer has to start without its
    // end, once the 300 ms have passed.
    checked.hand_over({{{"HOME", folder.path()}}}, 300ms);
    ASSERT_TRUE(eventually([&] { return fs::exists(folder / "checked"); }));
    EXPECT_GE(std::chrono::steady_clock::now() - start, 300ms);
    EXPECT_FALSE(fs::exists(folder / "swapped"));
}
