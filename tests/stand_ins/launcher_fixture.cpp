/*
 * Runs a real launcher inside the test process, with its home in a temporary folder and its
 * requests going to the pretended internet. The first call that needs the launcher starts it, and
 * a listener then writes its events as lines into a shared list that heard() and wait_for() read.
 * Commands take the launcher's own command table, so a test sees results and errors as a caller of
 * the commands would. quit() ends the launcher but keeps folder and list, so a test can start it
 * again and go on.
 */
#include "stand_ins/launcher_fixture.h"

#include "accounts/microsoft_services.h"
#include "accounts/vault.h"
#include "app/launcher.h"
#include "core/http/address.h"
#include "stand_ins/pretended_browser.h"
#include "stand_ins/pretended_torvane.h"

#include <condition_variable>
#include <fstream>
#include <future>
#include <mutex>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

void json::PrintTo(const Value& value, std::ostream* out) { *out << write_compact_json(value); }

// Two locks, because starting is held while the launcher starts and resumes games, and the
// listener has to be able to write into heard meanwhile.
struct TestedLauncher::State {
    std::mutex hearing; // guards heard
    std::condition_variable changed;
    std::vector<std::string> heard;

    std::mutex starting; // guards what follows
    Events::Subscription listening;
    std::unique_ptr<Launcher> launcher;
};

TestedLauncher::TestedLauncher(PretendedInternet& internet)
    : environment(internet.environment(
          {{{"HOME", folder.path()}, {"PATH", "/usr/bin:/bin"}, {"XDG_RUNTIME_DIR", folder.path()}}})),
      data_dir(UserFolders::of(environment).launcher_data_dir()), internet_(internet),
      state_(std::make_unique<State>()) {
    // A free port for each launcher keeps tests that run side by side from wanting the same one.
    // It has to be set before launcher() hands the environment over.
    environment.variables["TORVANE_OIDC_REDIRECT_URI"] =
        "http://127.0.0.1:" + std::to_string(free_port()) + "/callback";
}

TestedLauncher::~TestedLauncher() { quit(); }

Launcher& TestedLauncher::launcher() {
    // Held until the start is complete, so threads that call at the same time get one launcher,
    // and none gets it before its games are resumed.
    std::lock_guard starting(state_->starting);
    if (state_->launcher) return *state_->launcher;
    state_->launcher = std::make_unique<Launcher>(environment);
    state_->listening = state_->launcher->events().listen("", [this](const Event& event) {
        std::lock_guard hearing(state_->hearing);
        // The single space between name and payload is what heard(event) searches for and cuts at.
        state_->heard.push_back(std::string(event.name) + " " + std::string(event.payload));
        state_->changed.notify_all();
    });
    // Comes after listen(), or the events of resumed games would be lost.
    state_->launcher->resume_games();
    return *state_->launcher;
}

Clock& TestedLauncher::clock() { return launcher().clock(); }

void TestedLauncher::quit() {
    // The launcher goes while the subscription still stands, so what it tells while ending is
    // heard too. No lock is taken, so no other thread may use the launcher now.
    state_->launcher.reset();
    state_->listening = {};
}

// Calls -----------------------------------------------------------------------------------------------------

json::Value TestedLauncher::call(const std::string& command, const json::Object& arguments,
                                 std::stop_token stop) {
    try {
        return json::parse(launcher().commands().run(command, arguments, stop));
    } catch (const std::runtime_error& error) {
        // The error becomes a JSON string, which looks the same as a command that returns this
        // text. Exceptions that aren't runtime errors pass through.
        return error.what();
    }
}

std::string TestedLauncher::call_text(const std::string& command, const json::Object& arguments) {
    try {
        return launcher().commands().run(command, arguments);
    } catch (const std::runtime_error& error) {
        return error.what();
    }
}

json::Value TestedLauncher::run(const std::string& command, const json::Object& arguments) {
    // Nothing is caught here, so a failed step ends the test instead of becoming a value that
    // nobody looks at.
    return json::parse(
        with_prefix(command + ": ", [&] { return launcher().commands().run(command, arguments); }));
}

// Events ----------------------------------------------------------------------------------------------------

std::vector<json::Value> TestedLauncher::heard(std::string_view event) {
    std::lock_guard lock(state_->hearing);
    std::vector<json::Value> payloads;
    for (const std::string& line : state_->heard) {
        // The added space keeps "download" from matching "download-progress". The cut leaves that
        // space in front of the payload, where JSON allows it: "game-status {}" is cut after 11
        // characters to " {}".
        if (line.starts_with(std::string(event) + " "))
            payloads.push_back(json::parse(line.substr(event.size())));
    }
    return payloads;
}

std::vector<std::string> TestedLauncher::heard() {
    std::lock_guard lock(state_->hearing);
    // Filters a copy, so the progress lines stay available to heard(event) and wait_for().
    std::vector<std::string> lines = state_->heard;
    std::erase_if(lines, [](const std::string& line) {
        return line.starts_with("download-progress ") || line.starts_with("java-download-progress ");
    });
    return lines;
}

std::string TestedLauncher::wait_for(std::string_view text) {
    std::unique_lock lock(state_->hearing);
    std::string found;
    // Lines from before the call count as well, so call forget_events() first to wait for a
    // repetition. After 60 seconds the test is marked as failed but goes on with an empty string.
    state_->changed.wait_for(lock, 60s, [&] {
        for (const std::string& line : state_->heard) {
            if (line.find(text) != std::string::npos) found = line;
        }
        return !found.empty();
    });
    EXPECT_NE(found, "") << "never heard: " << text;
    return found;
}

void TestedLauncher::forget_events() {
    std::lock_guard lock(state_->hearing);
    state_->heard.clear();
}

// Profiles and accounts -------------------------------------------------------------------------------------

std::string TestedLauncher::create_profile(const std::string& name, const json::Object& changes) {
    json::Value profile =
        run("create_profile", {{"name", name}, {"version", "1.20.4"}, {"loader", "vanilla"}});
    for (const auto& [key, value] : changes) profile[key] = value;
    run("update_profile", {{"profile", profile}});
    const std::string id = profile.text_at("id");
    run("select_profile", {{"profileId", id}});
    return id;
}

fs::path TestedLauncher::game_dir(const std::string& profile_id) const {
    return data_dir / "profiles" / profile_id / ".minecraft";
}

void TestedLauncher::sign_in(const std::string& name) {
    // One answer serves all players, as it takes the id from the token: "token-of-anna" gives
    // "anna". A name with a hyphen would be cut, "anna-lena" to "lena".
    internet_.answer(http::Address::parse(MicrosoftServices::get().minecraft).host, "/minecraft/profile",
                     [](const PretendedRequest& request) {
                         const std::string token = request.header("authorization");
                         return PretendedAnswer{.body = R"({"id":")" + token.substr(token.rfind('-') + 1) +
                                                        R"("})"};
                     });
    Account account;
    account.username = account.uuid = account.sessionId = name;
    account.accessToken = "token-of-" + name;
    account.loginClientId = MicrosoftServices::get().clientId;
    // A clock of its own, because clock() would start the launcher, and a test may want to sign in
    // before that.
    account.issuedAt = static_cast<std::int64_t>(Clock().unix_seconds());
    Vault(UserFolders::of(environment)).change([&](SavedAccounts& saved) {
        upsert_microsoft_account(saved, account);
    });
}

json::Object TestedLauncher::player(const std::string& name) {
    // What follows the colon equals the sessionId that sign_in() stores for the same name.
    return {{"accessToken", "native-session:" + name}, {"username", name}, {"uuid", name}};
}

void TestedLauncher::sign_in_with_maker(PretendedTorvane& torvane, const std::string& user) {
    torvane.sign_in(user, [this](const std::string& command, const json::Object& arguments) {
        return run(command, arguments);
    });
}

// Files and waiting -----------------------------------------------------------------------------------------

void put_file(const fs::path& path, std::string_view content) {
    fs::create_directories(path.parent_path());
    // The stream is a temporary that closes with this statement, so the content is readable once
    // put_file() returns.
    std::ofstream(path, std::ios::binary) << content;
}

std::vector<std::string> files_below(const fs::path& folder) {
    std::vector<std::string> paths;
    if (!fs::exists(folder)) return paths;
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder)) {
        if (!entry.is_directory()) paths.push_back(entry.path().lexically_relative(folder));
    }
    // Directories are listed in no particular order, so tests could not compare the result without
    // this.
    std::ranges::sort(paths);
    return paths;
}

bool has_open(const fs::path& process, const fs::path& file) {
    std::error_code gone;
    // The entries of fd are links to the open files. The process may end during the walk, which
    // sets gone and gives false, while a single descriptor that closes is just passed over. The
    // file must be named as the kernel does, by its absolute path without links.
    for (fs::directory_iterator open(process / "fd", gone), end; !gone && open != end; open.increment(gone)) {
        if (std::error_code closed; fs::read_symlink(*open, closed) == file) return true;
    }
    return false;
}

bool eventually(const std::function<bool()>& is_true) {
    const auto end = std::chrono::steady_clock::now() + 60s;
    while (!is_true()) {
        // Looked at only between two questions, so a slow is_true can outlast the minute.
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(5ms);
    }
    return true;
}
