/*
 * Sends chosen usage events to the service, and on request has it delete the visitor's id, without
 * holding up the caller. analytics_track() and analytics_forget() merely start a Sending under
 * order_mutex_, and send_after() makes it wait for earlier ones. An event waits for the last
 * forgetting, a forgetting for everything under way; events have no order among themselves. The
 * sendings run apart, so they take their own copies of what they need.
 */
#include "integrations/analytics.h"

#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "core/launcher_version.h"
#include "core/text/text.h"
#include "core/torvane_services.h"
#include "platform/system_values.h"

namespace integrations {
namespace {

bool is_allowed_event(std::string_view name) {
    return is_one_of(name, "app_start", "feature_used", "game_launch_success", "game_launch_error",
                     "login_microsoft_success", "login_microsoft_error", "login_torvane_success",
                     "login_torvane_error");
}

// The limit counts bytes, not letters. A value of 81 bytes is left out whole rather than cut, and
// the event goes out without it.
bool keep_analytics_property(std::string_view key, std::string_view value) {
    return is_one_of(key, "feature", "error_code", "profile_loader", "minecraft_version") &&
           value.size() <= 80;
}

} // namespace

Analytics::Analytics(Foundation& base, const Settings& settings, const Vault& vault)
    : base_(base), settings_(settings), vault_(vault), id_file_(base.data_dir / "analytics-visitor-id") {}

void Analytics::analytics_track(const std::string& event, const Properties& properties) {
    if (!is_allowed_event(event) || !settings_.load_settings_or_default().analyticsEnabled) return;
    json::Object kept;
    for (const auto& [key, value] : properties) {
        if (keep_analytics_property(key, value)) kept[key] = value;
    }
    std::lock_guard lock(order_mutex_);
    send_after(last_forgetting_, [this, event, kept](std::stop_token stop) {
        // He may have withdrawn his consent while it waited.
        if (!settings_.load_settings_or_default().analyticsEnabled) return;
        ask_service("POST",
                    json::Object{{"app_version", launcher_version},
                                 {"event_name", event},
                                 {"platform", this_system.name},
                                 {"properties", kept},
                                 {"visitor_id", obtain_visitor_id()}},
                    stop);
    });
}

void Analytics::analytics_forget() {
    std::lock_guard lock(order_mutex_);
    // The list of sendings under way includes any earlier forgetting, so it is enough to keep the
    // newest one for later events to wait for.
    last_forgetting_ = {send_after(under_way_, [this](std::stop_token stop) {
        const std::optional<std::string> id = read_visitor_id();
        // The file goes only after the service has agreed. Otherwise the id stays, and a later
        // call can ask again with the same one.
        if (!id || !ask_service("DELETE", json::Object{{"visitor_id", *id}}, stop).ok()) return;
        std::error_code ignored;
        std::filesystem::remove(id_file_, ignored);
    })};
}

void Analytics::wait_for_all(std::stop_token stop) {
    std::unique_lock lock(order_mutex_);
    // Waits on a copy and without the lock, so that new events can still be added meanwhile; those
    // are not waited for.
    const std::vector<Sending> all = under_way_;
    lock.unlock();
    for (const Sending& sending : all) sending->wait(stop);
}

/// Under order_mutex_.
Analytics::Sending Analytics::send_after(std::vector<Sending> earlier, Tasks::Body send) {
    // Drops what is finished, or the list would grow with every event.
    std::erase_if(under_way_, [](const Sending& sending) { return sending->is_set(); });
    return under_way_.emplace_back(
        run_apart(base_.tasks, [earlier = std::move(earlier), send = std::move(send)](std::stop_token stop) {
            // A sending waits only for ones that were started before it, so two can't wait for
            // each other.
            for (const Sending& sending : earlier) sending->wait(stop);
            pass_over_errors([&] { send(stop); });
            // Also after a failed send: it says that this one is over, and those behind it may go
            // on.
            return true;
        }));
}

/// A blank file counts as none. Throws when the file is there and can't be read.
std::optional<std::string> Analytics::read_visitor_id() const {
    const std::string text = read_file_if_present(id_file_).value_or("");
    // Thrown rather than counted as none, so that obtain_visitor_id() doesn't write a new id over
    // the file.
    if (!is_valid_utf8(text)) throw Error("the visitor's id is no text");
    const std::string_view id = trim(text);
    return id.empty() ? std::nullopt : std::optional(std::string(id));
}

std::string Analytics::obtain_visitor_id() {
    std::lock_guard lock(id_mutex_);
    if (std::optional<std::string> id = read_visitor_id()) return *std::move(id);
    std::string id = random_uuid();
    // Stored before it is used, so that analytics_forget() can find the id under which events went
    // out.
    write_file_atomic(id_file_, id);
    return id;
}

http::Response Analytics::ask_service(const std::string& method, const json::Value& body,
                                      std::stop_token stop) {
    auto request =
        http::Request::json(method, TorvaneServices::get().content_api() + "/analytics/launcher", body);
    // The account is optional: without an active one, or when loading the vault fails, the request
    // goes out without the header.
    pass_over_errors([&] {
        const SavedAccounts saved = vault_.load_vault();
        const Account* active = active_microsoft_account(saved);
        if (active && !active->accessToken.empty())
            request.headers.emplace_back("Authorization", "Bearer " + active->accessToken);
    });
    const http::Client client{.time_limit = std::chrono::seconds(10),
                              .user_agent = "TorvaneLauncher/1.0",
                              .counted_as = "analytics:"};
    return base_.web.send_guarded_request(client, request, stop);
}

} // namespace integrations
