#include "cosmetics/game_requests.h"

#include "accounts/vault.h"
#include "bridge/launch_context.h"
#include "core/text/text.h"
#include "cosmetics/skins.h"

namespace cosmetics {
namespace {

constexpr std::size_t longest_uri = 256, longest_query = 160;
constexpr std::size_t most_listed_skins = 512;

} // namespace

Account account_for_request(const Vault& vault, const bridge::BridgeRequest& request,
                            const bridge::BridgeLaunchContext& game) {
    if (request.uri.size() > longest_uri || request.query.size() > longest_query ||
        has_control_character(request.uri) || has_control_character(request.query)) {
        throw Error("Ungueltige Eingabe");
    }
    SavedAccounts saved;
    try {
        saved = vault.load_vault();
    } catch (const Error&) {
        throw Error("Anmeldung nicht verfuegbar");
    }
    const Account* active = active_microsoft_account(saved);
    if (!active) throw Error("Bitte im Launcher bei Minecraft anmelden.");
    if (!is_same_uuid(active->uuid, game.account_uuid)) {
        throw Error("Das aktive Launcher-Konto passt nicht zu diesem Spiel. Bitte das passende Konto im "
                    "Launcher auswaehlen.");
    }
    return *active;
}

void add_skin_requests(bridge::Requests& requests, const Vault& vault, Skins& skins) {
    using Request = const bridge::BridgeRequest&;
    using Game = const bridge::BridgeLaunchContext&;

    requests.add("skin-list", [&](Request request, Game game, std::stop_token) -> json::Value {
        account_for_request(vault, request, game);
        SkinLibrary library = skins.library();
        if (library.skins.size() > most_listed_skins) library.skins.resize(most_listed_skins);
        return json::Object{{"currentId", json::to_json_value(library.currentSkinId)},
                            {"items", json::to_json_value(library.skins)}};
    });
    requests.add("skin-preview", [&](Request request, Game game, std::stop_token) {
        account_for_request(vault, request, game);
        return json::to_json_value(skins.load_ingame_skin_preview(request.uri));
    });
    requests.add("skin-apply", [&](Request request, Game game, std::stop_token stop) -> json::Value {
        const Account account = account_for_request(vault, request, game);
        skins.apply_skin(redact_account_for_ui(account).accessToken, request.uri, stop);
        return json::Object{{"appliedId", request.uri}};
    });
}

} // namespace cosmetics
