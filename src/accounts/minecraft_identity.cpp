#include "accounts/minecraft_identity.h"

#include "accounts/microsoft_services.h"
#include "accounts/sign_in_answers.h"
#include "core/crypto/crypto.h"
#include "core/text/text.h"

using namespace std::chrono_literals;

namespace {

struct McProfile {
    std::string id;
};

} // namespace

template <>
struct json::Describe<McProfile> {
    static constexpr Field fields[] = {field<&McProfile::id>()};
    static constexpr Info info{"McProfile", fields};
};

void MinecraftIdentity::verify_minecraft_identity(const std::string& uuid, const std::string& access_token,
                                                  std::stop_token stop) {
    const std::uint64_t generation = generation_.checks();
    const std::string key = uuid + ":" + sha256_hex(access_token);
    const std::uint64_t checks_before = finished_;
    const OneAtATime::Turn turn = checks_.wait_for("", stop);
    check_generation(generation);
    const bool is_known = latest_ && latest_->key == key && latest_->generation == generation &&
                          (clock_.steady_now() < latest_->expiry || finished_ != checks_before);
    if (!is_known) {
        Answer answer{key, {}, clock_.steady_now(), generation};
        try {
            answer.failure = ask(uuid, access_token, stop);
            answer.expiry = clock_.steady_now() + 60s;
        } catch (const Error&) {
            answer.failure = std::current_exception(); // for those alone who have waited with it
        }
        check_generation(generation);
        latest_ = answer;
        ++finished_;
    }
    if (latest_->failure) std::rethrow_exception(latest_->failure);
}

void MinecraftIdentity::check_generation(std::uint64_t before) const {
    if (generation_.checks() != before) throw Error("Anmeldung wurde geändert. Bitte erneut versuchen.");
}

/// Gives what is wrong with the session; none when it is good. Throws when the service hasn't told.
std::exception_ptr MinecraftIdentity::ask(const std::string& uuid, const std::string& access_token,
                                          std::stop_token stop) {
    http::Request request;
    request.url = MicrosoftServices::get().minecraft + "/minecraft/profile";
    request.headers = {{"Authorization", "Bearer " + access_token}};
    // Whatever else fails at this host says nothing of this session, nor does another account's.
    const http::Client client{.counted_as = "session-" + sha256_hex(access_token) + ":"};
    const std::string_view not_checked = "Microsoft-Sitzung konnte nicht geprüft werden: ";
    http::Response response =
        with_prefix(not_checked, [&] { return web_.send_guarded_request(client, request, stop); });
    if (response.status() == 401 || response.status() == 403)
        return std::make_exception_ptr(
            SessionRefused("Microsoft-Sitzung wurde abgelehnt. Es erfolgt keine automatische Neuanmeldung."));
    if (response.status() == 404) throw Error(no_minecraft_profile);
    with_prefix(not_checked, [&] { response.fail_on_error_status(); });
    const McProfile profile = with_prefix("Microsoft-Sitzung konnte nicht gelesen werden: ",
                                          [&] { return response.json<McProfile>(json::Quotes::left_out); });
    if (is_same_uuid(uuid, profile.id)) return {};
    return std::make_exception_ptr(
        Error("Microsoft-Sitzung passt nicht zum gespeicherten Minecraft-Profil. Bitte erneut anmelden."));
}
