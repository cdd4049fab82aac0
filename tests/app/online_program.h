// The built program, online and with a pretended sign-in window.
#pragma once

#include "app/program.h"
#include "stand_ins/pretended_microsoft.h"

#include <functional>
#include <stdexcept>

class OnlineProgram : public Program {
public:
    /// Lies and works in this folder.
    OnlineProgram(const std::filesystem::path& folder, const PretendedInternet& internet)
        : Program(folder, {}, Process::Stream::standard_error, install(folder),
                  internet.environment(Environment::of_process())) {}

    /// Hears each event while one of the methods below runs.
    std::function<void(const std::string& event, const json::Value& payload)> listener;

    /// The command's result. Throws its error.
    json::Value call(const std::string& command, json::Object arguments = {}) {
        const json::Object call{{"id", 1}, {"command", command}, {"args", std::move(arguments)}};
        send(json::write_compact_json(json::Value(call)) + "\n");
        for (;;) {
            const json::Value said = next();
            if (const json::Value* result = said.find("ok")) return *result;
            if (said.find("error")) throw std::runtime_error(command + ": " + said.text_at("error"));
        }
    }

    /// Until an event's payload has this text under this key.
    void wait_for(const std::string& event, std::string_view key, std::string_view text) {
        for (;;) {
            const json::Value said = next();
            if (said.text_at("event") == event && said.text_at({"payload", key}) == text) return;
        }
    }

private:
    static std::filesystem::path install(const std::filesystem::path& folder) {
        std::filesystem::copy_file(LAUNCHER_PROGRAM, folder / "torvane-launcher",
                                   std::filesystem::copy_options::skip_existing);
        PretendedMicrosoft::install_window(folder);
        return folder / "torvane-launcher";
    }

    json::Value next() {
        const std::string text = line();
        if (text.empty()) throw std::runtime_error("the launcher has ended");
        json::Value said = json::parse(text);
        if (listener && said.find("event")) listener(said.text_at("event"), *said.find("payload"));
        return said;
    }
};
