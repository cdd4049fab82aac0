/*
 * Keeps the table of commands and runs them by name. The templates in the header wrap a body and
 * store it through insert; when the wrapper runs, it fetches each value through argument, and a
 * missing or bad one ends in refuse.
 */
#include "core/commands.h"

Command& Command::in_order(std::string topic, std::vector<std::string> by_keys) {
    order_topic = std::move(topic);
    order_keys = std::move(by_keys);
    return *this;
}

Command& Commands::insert(std::string_view name, bool immediate, Command command) {
    command.immediate = immediate;
    // A name that is taken keeps its first command. The reference returned stays valid while
    // others are added, as a map doesn't move its entries.
    const auto [entry, is_new] = commands_.emplace(name, std::move(command));
    if (!is_new) throw std::logic_error("two commands are called " + std::string(name));
    return entry->second;
}

// The size of marked is the index of the key at hand: keys a and b with false and true give "a"
// and "b?".
std::vector<std::string> Commands::marked_keys(Keys keys, std::initializer_list<bool> optional) {
    std::vector<std::string> marked;
    for (const std::string_view key : keys)
        marked.push_back(std::string(key) + (optional.begin()[marked.size()] ? "?" : ""));
    return marked;
}

std::vector<std::string> Commands::names() const {
    std::vector<std::string> names;
    for (const auto& [name, command] : commands_) names.push_back(name);
    return names;
}

const Command& Commands::find(std::string_view name) const {
    auto found = commands_.find(name);
    if (found == commands_.end()) throw Error("Command " + std::string(name) + " not found");
    return found->second;
}

std::string Commands::run(std::string_view name, const json::Value& arguments, std::stop_token stop) const {
    return find(name).run(arguments, stop);
}

const json::Value& Commands::argument(const json::Value& arguments, std::string_view command,
                                      std::string_view key, bool optional) {
    // Static, since the caller gets a reference that must outlive this call.
    static const json::Value none;
    if (const json::Value* value = arguments.find(key)) return *value;
    if (optional) return none;
    refuse(command, key, "command " + std::string(command) + " missing required key " + std::string(key));
}

void Commands::refuse(std::string_view command, std::string_view key, const std::string& reason) {
    throw Error("invalid args `" + std::string(key) + "` for command `" + std::string(command) +
                "`: " + reason);
}
