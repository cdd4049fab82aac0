// The built program, online and with a pretended sign-in window.
#pragma once

#include "app/program.h"
#include "stand_ins/pretended_browser.h"
#include "stand_ins/pretended_microsoft.h"
#include "stand_ins/pretended_torvane.h"

#include <deque>
#include <functional>
#include <stdexcept>

class OnlineProgram : public Program {
public:
    /// Lies and works in this folder.
    OnlineProgram(const std::filesystem::path& folder, const PretendedInternet& internet,
                  Process::Stream errors = Process::Stream::standard_error)
        : Program(folder, {}, errors, install(folder), online(internet)), folder_(folder) {}

    /// Of the launcher.
    std::filesystem::path data_dir() const { return folder_ / "data/torvane-launcher"; }

    /// Told of each call, and of each event while one of the methods below runs.
    std::function<void(const std::string& command, const json::Object& arguments)> caller;
    std::function<void(const std::string& event, const json::Value& payload)> listener;

    /// Calls a command and gives its result. Throws its error.
    json::Value run(const std::string& command, const json::Object& arguments = {}) {
        const json::Value said = answer_to(begin(command, arguments));
        if (const json::Value* result = said.find("ok")) return *result;
        throw Error(command + ": " + said.text_at("error"));
    }

    /// For calls that run side by side: sends one and gives its id.
    std::uint64_t begin(const std::string& command, const json::Object& arguments = {}) {
        if (caller) caller(command, arguments);
        events_.clear();
        const json::Object line{{"id", ++last_id_}, {"command", command}, {"args", arguments}};
        send(json::write_compact_json(json::Value(line)) + "\n");
        return last_id_;
    }
    /// Waits for the line that answers it, with "ok" or "error".
    json::Value answer_to(std::uint64_t id) {
        while (!answers_.contains(id)) next();
        return std::move(answers_.extract(id).mapped());
    }
    /// Whether its answer has passed by while one of the other methods ran.
    bool is_answered(std::uint64_t id) const { return answers_.contains(id); }

    /// Signs the next pretended player in. Gives him as launch_game wants him.
    json::Object sign_in() {
        const json::Value account = run("login_microsoft_sisu");
        json::Object player;
        for (const char* key : {"accessToken", "username", "uuid"}) player[key] = account.text_at(key);
        return player;
    }
    void sign_in_with_maker(PretendedTorvane& torvane, const std::string& user) {
        torvane.sign_in(user, std::bind_front(&OnlineProgram::run, this));
    }
    /// Makes a profile and selects it. Gives its game directory.
    std::filesystem::path create_profile(const std::string& name, const std::string& version,
                                         json::Object more = {{"loader", "vanilla"}}) {
        more["name"] = name;
        more["version"] = version;
        const std::string id = run("create_profile", more).text_at("id");
        run("select_profile", {{"profileId", id}});
        return data_dir() / "profiles" / id / ".minecraft";
    }

    /// Until an event's payload has this text under this key. It may have come before the last call's answer.
    void wait_for(const std::string& event, std::string_view key, std::string_view text) {
        for (;;) {
            while (events_.empty()) next();
            const json::Value said = std::move(events_.front());
            events_.pop_front();
            if (said.text_at("event") == event && said.text_at({"payload", key}) == text) return;
        }
    }

private:
    static Environment online(const PretendedInternet& internet) {
        Environment environment = internet.environment(Environment::of_process());
        environment.variables["TORVANE_OIDC_REDIRECT_URI"] =
            "http://127.0.0.1:" + std::to_string(free_port()) + "/callback";
        return environment;
    }
    static std::filesystem::path install(const std::filesystem::path& folder) {
        for (const char* program : {"torvane-launcher", "torvane-output-reader"}) {
            std::filesystem::copy_file(launcher_program().replace_filename(program), folder / program,
                                       std::filesystem::copy_options::skip_existing);
        }
        PretendedMicrosoft::install_window(folder);
        return folder / "torvane-launcher";
    }

    json::Value next() {
        const std::string text = line();
        if (text.empty()) throw std::runtime_error("the launcher has ended");
        json::Value said = json::parse(text);
        if (said.find("event")) {
            if (listener) listener(said.text_at("event"), *said.find("payload"));
            events_.push_back(said);
        }
        if (const json::Value* id = said.find("id"); id && id->get<std::uint64_t>())
            answers_[*id->get<std::uint64_t>()] = said;
        return said;
    }

    const std::filesystem::path folder_;
    std::uint64_t last_id_ = 100;                  // those below are for calls that a test writes itself
    std::map<std::uint64_t, json::Value> answers_; // that nobody has taken yet
    std::deque<json::Value> events_;               // since the last call, that nobody has waited for
};
