// Where a Microsoft account is signed in and renewed, and as whom the launcher asks there.
#pragma once

#include "core/json/records.h"
#include "core/services.h"

#include <string>
#include <vector>

struct MicrosoftServices {
    std::string clientId;
    std::string otherClientId;            // accounts that were signed in with it stay
    std::string titleId;                  // the launcher's at Xbox Live
    std::vector<std::string> signInHosts; // where the sign-in window may begin
    std::string redirect;                 // where it ends
    std::string token;
    std::string xboxDevice;
    std::string xboxSisu;
    std::string xboxUser;
    std::string xboxUserSite;
    std::string xboxXsts;
    std::string xboxParty; // parties: whom a token is meant for
    std::string xboxSignInParty;
    std::string minecraft;
    std::string minecraftParty;

    static const MicrosoftServices& get();

    std::string xbox_scope() const { return "service::" + xboxUserSite + "::MBI_SSL"; }
};

template <>
struct json::Describe<MicrosoftServices> {
    using R = MicrosoftServices;
    static constexpr Field fields[] = {
        field<&R::clientId>(),        field<&R::otherClientId>(), field<&R::titleId>(),
        field<&R::signInHosts>(),     field<&R::redirect>(),      field<&R::token>(),
        field<&R::xboxDevice>(),      field<&R::xboxSisu>(),      field<&R::xboxUser>(),
        field<&R::xboxUserSite>(),    field<&R::xboxXsts>(),      field<&R::xboxParty>(),
        field<&R::xboxSignInParty>(), field<&R::minecraft>(),     field<&R::minecraftParty>(),
    };
    static constexpr Info info{"MicrosoftServices", fields};
};

inline const MicrosoftServices& MicrosoftServices::get() {
    static const MicrosoftServices services = read_services<MicrosoftServices>("microsoft");
    return services;
}
