/*
 * Answers what a running game asks of the store: the catalogue, the rewards, a recipient and an
 * action. Each request first goes through cosmetics::account_for_request; then it reads from the
 * social backend or posts to it. The catalogue also asks the cosmetics service what the account
 * owns. Actions go through change_store, so an answer that can't be read is told as an open
 * outcome.
 */
#include "store/game_requests.h"

#include "core/text/text.h"
#include "cosmetics/content_service.h"
#include "cosmetics/game_requests.h"
#include "store/store_change.h"
#include "store/store_overview.h"

namespace store {
namespace {

using Request = const bridge::BridgeRequest&;
using Game = const bridge::BridgeLaunchContext&;

json::Array owned_item_ids(http::Web& web, const Account& account, std::stop_token stop) {
    const cosmetics::UserCosmeticsV2 owned = cosmetics::fetch_user_cosmetics(
        web, without_hyphens(account.uuid), account.accessToken, stop, http::Admission::awaited);
    // Without this check, another user's items could be shown as owned by the active account.
    if (!is_same_uuid(owned.userUuid, account.uuid)) throw Error("Inventar gehoert nicht zum aktiven Konto");
    json::Array ids;
    for (const cosmetics::InventoryItem& entry : owned.inventory) ids.emplace_back(entry.item.id);
    // Variants join the items in one flat list, so the game looks up both kinds of id in the same
    // place.
    ids.insert(ids.end(), owned.ownedVariantIds.begin(), owned.ownedVariantIds.end());
    return ids;
}

json::Value carry_out_action(SocialApi& api, Request request, std::stop_token stop) {
    // Checked before the action is looked at, so nothing goes out without a valid id.
    if (!is_uuid(request.requestId)) throw Error("Ungueltige Vorgangskennung");
    const auto post = [&](const std::string& path, json::Object body) {
        // Added in one place, so that every action carries the id by which the backend can tell a
        // repeated request.
        body["requestId"] = request.requestId;
        return change_store<json::Value>(api, path, body, stop);
    };
    // The bridge's general fields take their meaning from the action: `value` is the expected
    // price, `uri` the item, and `query` the recipient of a gift or else the code.
    if (request.action == "purchase")
        return post("/store/purchase", {{"expectedPrice", request.value}, {"itemId", request.uri}});
    if (request.action == "gift") {
        return post(
            "/store/gifts",
            {{"expectedPrice", request.value}, {"itemId", request.uri}, {"recipientId", request.query}});
    }
    if (request.action == "redeem") return post("/store/rewards/redeem", {{"code", request.query}});
    if (request.action == "creator") return post("/store/creator-code", {{"code", request.query}});
    throw Error("Unbekannte Shopaktion");
}

} // namespace

// The handlers hold references to the vault, the API and the web, so these must outlive
// `requests`.
void add_store_requests(bridge::Requests& requests, const Vault& vault, SocialApi& api, http::Web& web) {
    requests.add("store-catalogue", [&](Request request, Game game, std::stop_token stop) {
        const Account account = cosmetics::account_for_request(vault, request, game);
        json::Value catalogue = json::to_json_value(fetch_store_overview(api, stop));
        // Set only after the overview has arrived. If either part fails, the game gets an error
        // and no catalogue with gaps.
        catalogue["ownedItemIds"] = owned_item_ids(web, account, stop);
        return catalogue;
    });
    requests.add("store-rewards", [&](Request request, Game game, std::stop_token stop) {
        cosmetics::account_for_request(vault, request, game);
        return api.get<json::Value>("/store/rewards", stop);
    });
    requests.add("store-recipient", [&](Request request, Game game, std::stop_token stop) {
        cosmetics::account_for_request(vault, request, game);
        return api.get<json::Value>(api_path("/store/recipients/resolve?query={}", {request.query}), stop);
    });
    requests.add("store-action", [&](Request request, Game game, std::stop_token stop) {
        cosmetics::account_for_request(vault, request, game);
        return carry_out_action(api, request, stop);
    });
}

} // namespace store
