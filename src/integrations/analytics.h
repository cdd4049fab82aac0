// A few events of the launcher's use, told to the maker under a random id when the user has agreed to that.
// Nobody waits for the service, and nobody hears of a failure.
#pragma once

#include "accounts/vault.h"
#include "core/tasks/outcome.h"
#include "platform/foundation.h"
#include "settings/settings.h"

namespace integrations {

class Analytics {
public:
    using Properties = std::map<std::string, std::string>;

    Analytics(Foundation& base, const Settings& settings, const Vault& vault);

    /// Drops the event without consent, and whatever isn't on the lists of allowed events and properties.
    void analytics_track(const std::string& event, const Properties& properties);
    /// Has the service forget the id, and then forgets it too. Events that came before are sent before; those
    /// that come later wait, and get the next id.
    void analytics_forget();

    /// Until all that was asked for so far is sent or lost.
    void wait_for_all(std::stop_token stop);

private:
    using Sending = std::shared_ptr<Outcome<bool>>;

    Sending send_after(std::vector<Sending> earlier, Tasks::Body send);
    std::optional<std::string> read_visitor_id() const;
    std::string obtain_visitor_id();
    http::Response ask_service(const std::string& method, const json::Value& body, std::stop_token stop);

    Foundation& base_;
    const Settings& settings_;
    const Vault& vault_;
    const std::filesystem::path id_file_;

    std::mutex id_mutex_;                  // one at a time finds that there is no id and makes one
    std::mutex order_mutex_;               // guards what follows; held for moments only
    std::vector<Sending> last_forgetting_; // one at most
    std::vector<Sending> under_way_;
};

} // namespace integrations
