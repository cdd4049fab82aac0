/*
 * Turns a received line into a BridgeRequest and finds the handler that may answer it. Parsing
 * comes first, then admit compares the capability and looks up the command; the caller runs the
 * handler that it returns.
 */
#include "bridge/requests.h"

#include "core/error.h"
#include "core/json/records.h"

#include <openssl/crypto.h>

template <>
struct json::Describe<bridge::BridgeRequest> {
    using R = bridge::BridgeRequest;
    static constexpr Field fields[] = {
        field<&R::token>(),
        field<&R::cmd>(),
        field<&R::address>(),
        field<&R::port>(),
        field<&R::leaseId>(),
        field<&R::sessionId>(),
        field<&R::query>().defaulted(),
        field<&R::action>().defaulted(),
        field<&R::uri>().defaulted(),
        field<&R::deviceId>().defaulted(),
        field<&R::value>().defaulted(),
        field<&R::requestId>().defaulted(),
    };
    static constexpr Info info = Info{"Request", fields}.strict().only_as_object();
};

namespace bridge {

BridgeRequest read_bridge_request(std::string_view received) {
    try {
        // Bytes behind the first line break are ignored, and a text without one is refused as
        // incomplete.
        const std::size_t end = received.find('\n');
        if (end != received.npos) return json::read_record_text<BridgeRequest>(received.substr(0, end));
    } catch (const Error&) {
        // A stranger isn't told what is wrong with it.
    }
    throw Error("Ungültige Core-Anfrage");
}

void Requests::add(std::string name, Handler handler) {
    // emplace leaves the first handler in place. A second one of the same name is a mistake in the
    // program, hence no Error.
    if (!handlers_.emplace(name, std::move(handler)).second) throw std::logic_error(name + ": added twice");
}

const Requests::Handler& Requests::admit(const BridgeRequest& request, std::string_view capability) const {
    // In constant time, so that no program learns it letter by letter.
    const bool is_capable = request.token.size() == capability.size() &&
                            CRYPTO_memcmp(request.token.data(), capability.data(), capability.size()) == 0;
    const auto found = handlers_.find(request.cmd);
    // One text for both cases, so the answer doesn't tell a stranger whether the command exists.
    if (!is_capable || found == handlers_.end()) throw Error("Ungültige Core-Berechtigung");
    return found->second;
}

} // namespace bridge
