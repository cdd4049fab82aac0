// The built program, talked to as the page does.
#pragma once

#include "core/environment.h"
#include "core/json/records.h"
#include "core/process.h"
#include "stand_ins/launcher_program.h"

#include <filesystem>
#include <string>

// Owns one child process and reads its streams on the caller's thread. Tests that want a clean end
// call end(), which closes the input first; the others reach the process through process().
class Program {
public:
    /// With user folders below this one.
    explicit Program(const std::filesystem::path& folder, std::vector<std::string> arguments = {},
                     Process::Stream errors = Process::Stream::pipe,
                     const std::filesystem::path& program = launcher_program(),
                     Environment environment = Environment::of_process())
        : process_([&] {
              Process::Options options;
              // The program's own path comes first, as argv[0], and the given arguments follow.
              options.arguments = {program};
              options.arguments.insert(options.arguments.end(), arguments.begin(), arguments.end());
              options.variables = std::move(environment.variables);
              // Set after the given variables, so that these win: the launcher then keeps its data
              // below the folder instead of in the user's home. Tests look for its files under
              // data there.
              options.variables["HOME"] = folder;
              options.variables["XDG_DATA_HOME"] = folder / "data";
              options.variables["XDG_CONFIG_HOME"] = folder / "config";
              options.variables["XDG_RUNTIME_DIR"] = folder;
              options.input = options.output = Process::Stream::pipe;
              options.errors = errors;
              return options;
          }()) {}

    void send(std::string_view text) { process_.write_input(text); }

    /// The next line, without its end; empty when there is none any more.
    std::string line() {
        // One read may bring several lines or part of one. From "a\nb\nc" this returns a and keeps
        // "b\nc" for the next call.
        for (;;) {
            std::size_t end = buffer_.find('\n');
            if (end != std::string::npos) {
                std::string found = buffer_.substr(0, end);
                buffer_.erase(0, end + 1);
                return found;
            }
            char piece[65536];
            std::size_t count = process_.read_output(piece, sizeof piece);
            // An unfinished last line stays in the buffer and is not returned. An empty result can
            // also be an empty line.
            if (count == 0) return {};
            buffer_.append(piece, count);
        }
    }

    /// The line that answers one call; events are passed over.
    std::string call(const std::string& command, json::Object arguments = {}) {
        // The id is 1 each time and the next line that isn't an event is taken for the answer, so
        // no earlier call may still be unanswered.
        send(json::write_compact_json(
                 json::Value(json::Object{{"id", 1}, {"command", command}, {"args", std::move(arguments)}})) +
             "\n");
        std::string answer;
        do answer = line();
        while (answer.starts_with(R"({"event")"));
        return answer;
    }

    // Reads until the stream ends, so it returns only when the program has ended or closed its
    // errors.
    std::string errors() {
        std::string text;
        char piece[4096];
        while (std::size_t count = process_.read_errors(piece, sizeof piece)) text.append(piece, count);
        return text;
    }

    int end() {
        // Closing the input tells the program that no more calls come. Without it, waiting could
        // last for ever.
        process_.close_input();
        return process_.wait()->code;
    }
    Process& process() { return process_; }

private:
    Process process_;
    std::string buffer_;
};
