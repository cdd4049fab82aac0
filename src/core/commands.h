// The commands that the page calls by name. A room adds each as an ordinary function:
//
//     commands.add("rename_world", {"profileId", "worldName", "newName"},
//                  [&](std::string profileId, std::string worldName, std::string newName) { ... });
//
// The table reads the arguments by their keys, refuses a bad one before the body runs, and writes the result.
// A body throws Error with the text that the user is to read. One that waits takes a std::stop_token first.
#pragma once

#include "core/json/records.h"

#include <functional>
#include <initializer_list>
#include <map>
#include <stop_token>
#include <string>

struct Command {
    /// An immediate command is quick and runs on the reading thread, so that later calls see its effect.
    bool immediate = false;
    /// From the object of arguments to the result as JSON text.
    std::function<std::string(const json::Value& arguments, std::stop_token stop)> run;
    /// Those of its arguments, in their order; an optional one ends with "?".
    std::vector<std::string> keys;
    /// The type of the result, and then of each argument.
    std::span<const json::Type::Of> types;

    /// For a command that sets something. Its call begins when the earlier calls have ended that name the
    /// same topic and have the same values under these keys; so the last one sent wins.
    Command& in_order(std::string topic, std::vector<std::string> by_keys = {});
    std::string order_topic = {}; // empty: calls run side by side
    std::vector<std::string> order_keys = {};

    /// For a command that gives what this event tells. An answer that such an event has overtaken is made
    /// anew, so that what the page hears last is how things are.
    std::string same_as_event = {};

    /// Runs on the reading thread before the task starts, for what the page's next call may change or cancel
    /// already, and may note that in the arguments.
    std::function<void(json::Object& arguments)> when_called = {};
};

class Commands {
public:
    using Keys = std::initializer_list<std::string_view>;

    /// Runs as a task, beside all other calls.
    template <class Body>
    Command& add(std::string_view name, Keys keys, Body body) {
        return insert(name, false, bind(name, keys, std::function(std::move(body))));
    }

    /// Answered before the next call is read.
    template <class Body>
    Command& add_immediate(std::string_view name, Keys keys, Body body) {
        return insert(name, true, bind(name, keys, std::function(std::move(body))));
    }

    /// In byte order.
    std::vector<std::string> names() const;

    /// Throws when there is no such command.
    const Command& find(std::string_view name) const;

    /// Runs a command to its end; for callers inside the program.
    std::string run(std::string_view name, const json::Value& arguments = json::Object(),
                    std::stop_token stop = {}) const;

private:
    using Run = decltype(Command::run);

    Command& insert(std::string_view name, bool immediate, Command command);
    static std::vector<std::string> marked_keys(Keys keys, std::initializer_list<bool> optional);
    static const json::Value& argument(const json::Value& arguments, std::string_view command,
                                       std::string_view key, bool optional);
    [[noreturn]] static void refuse(std::string_view command, std::string_view key,
                                    const std::string& reason);

    template <class T>
    static T read_argument(const json::Value& arguments, std::string_view command, std::string_view key) {
        const json::Value& value = argument(arguments, command, key, json::is_optional<T>);
        try {
            return json::read_record_value<T>(value);
        } catch (const json::ReadError& error) {
            refuse(command, key, error.what());
        }
    }

    template <class Result, class... Arguments>
    static Command bind(std::string_view name, Keys keys,
                        std::function<Result(std::stop_token, Arguments...)> body) {
        if (keys.size() != sizeof...(Arguments))
            throw std::logic_error(std::string(name) + ": one key for each argument");
        Run run = [name = std::string(name), keys = std::vector<std::string>(keys.begin(), keys.end()),
                   body = std::move(body)](const json::Value& given, std::stop_token stop) -> std::string {
            // The braces have the arguments read in their order, so that the first bad one is named.
            auto values = [&]<std::size_t... i>(std::index_sequence<i...>) {
                return std::tuple<std::remove_cvref_t<Arguments>...>{
                    read_argument<std::remove_cvref_t<Arguments>>(given, name, keys[i])...};
            }
            (std::index_sequence_for<Arguments...>());
            return std::apply(
                [&](auto&... value) -> std::string {
                    if constexpr (std::is_void_v<Result>) {
                        body(stop, std::move(value)...);
                        return "null";
                    } else {
                        return json::write_compact_json(body(stop, std::move(value)...));
                    }
                },
                values);
        };
        return {false, std::move(run),
                marked_keys(keys, {json::is_optional<std::remove_cvref_t<Arguments>>...}),
                json::types_of<std::remove_cvref_t<Result>, std::remove_cvref_t<Arguments>...>};
    }

    template <class Result, class... Arguments>
    static Command bind(std::string_view name, Keys keys, std::function<Result(Arguments...)> body) {
        return bind(name, keys,
                    std::function<Result(std::stop_token, Arguments...)>(
                        [body = std::move(body)](std::stop_token, Arguments... values) -> Result {
                            return body(std::forward<Arguments>(values)...);
                        }));
    }

    std::map<std::string, Command, std::less<>> commands_;
};
