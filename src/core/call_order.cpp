#include "core/call_order.h"

#include <utility>

namespace {

/// Of the call that this thread runs. The next call waits as long as it is there.
thread_local std::optional<std::promise<void>> place_in_line;

} // namespace

void call_has_taken_effect() { place_in_line.reset(); }

CallOrder::Run CallOrder::admit(const Command& command, const json::Object& arguments) {
    if (command.order_topic.empty()) return std::cref(command.run);
    std::erase_if(last_, [](const auto& line) {
        return line.second.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    });
    std::string line = command.order_topic;
    for (const std::string& key : command.order_keys) {
        const auto given = arguments.find(key);
        line += given == arguments.end() ? "null" : json::write_compact_json(given->second);
    }
    // A promise that is dropped wakes those who wait for it, however its call ends.
    auto place = std::make_shared<std::promise<void>>();
    std::shared_future<void> before = std::exchange(last_[line], place->get_future());
    return [&command, place, before](const json::Value& given, std::stop_token stop) {
        // Quitting stops the call before; this one must still come after it.
        if (before.valid()) before.wait();
        place_in_line = std::move(*place);
        const std::shared_ptr<void> leaving(nullptr, [](void*) { call_has_taken_effect(); });
        return command.run(given, stop);
    };
}
