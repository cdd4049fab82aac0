/*
 * Lets the page read the items and the wallet, buy an item and ask where to top up. The purchase
 * goes through change_store, which warns that the outcome is open when no readable answer comes.
 * The top-up uses the same one-minute request but reads the answer itself, without that warning.
 */
#include "store/store_commands.h"

#include "store/store_change.h"
#include "store/store_records.h"

namespace {

// Only the wallet is required. The rest is marked as defaulted, so that a purchase isn't reported
// as open just because a detail is missing.
struct StorePurchaseResponse {
    store::StoreWallet wallet; // after the purchase
    std::optional<std::string> itemId;
    std::vector<std::string> unlockedItemIds;
    std::optional<bool> owned;
};

// The address may come under any of three names; require_checkout_url settles which one counts.
struct StoreTopupLink {
    std::optional<std::string> checkoutUrl;
    std::optional<std::string> url;
    std::optional<std::string> portalUrl;
};

} // namespace

template <>
struct json::Describe<StorePurchaseResponse> {
    using R = StorePurchaseResponse;
    static constexpr Field fields[] = {
        field<&R::wallet>(),
        field<&R::itemId>().defaulted(),
        field<&R::unlockedItemIds>().defaulted(),
        field<&R::owned>().defaulted(),
    };
    static constexpr Info info{"StorePurchaseResponse", fields};
};

template <>
struct json::Describe<StoreTopupLink> {
    using R = StoreTopupLink;
    static constexpr Field fields[] = {
        field<&R::checkoutUrl>().defaulted(),
        field<&R::url>().defaulted(),
        field<&R::portalUrl>().defaulted(),
    };
    static constexpr Info info{"StoreTopupLink", fields};
};

namespace {

/// The first address that is there decides, also when it is blank.
std::string require_checkout_url(const StoreTopupLink& link) {
    // The order is checkoutUrl, url, portalUrl. A blank checkoutUrl beside a filled url therefore
    // ends in the error below, as does a link with none of the three.
    const std::string url = link.checkoutUrl.value_or(link.url.value_or(link.portalUrl.value_or("")));
    if (trim(url).empty()) throw Error("Der Shop-Checkout lieferte keine URL.");
    return url;
}

} // namespace

void store::add_store_commands(Commands& commands, SocialApi& api) {
    commands.add("social_get_store_items", {},
                 [&](std::stop_token stop) { return api.get<std::vector<StoreItem>>("/store/items", stop); });
    commands.add("social_get_store_wallet", {},
                 [&](std::stop_token stop) { return api.get<StoreWallet>("/store/wallet", stop); });
    commands.add("social_purchase_store_item", {"itemId"}, [&](std::stop_token stop, std::string item_id) {
        // Sends the item alone, without the expected price that the game's purchase carries.
        return change_store<StorePurchaseResponse>(api, "/store/purchase", {{"itemId", item_id}}, stop);
    });
    commands.add("social_get_store_topup_url", {}, [&](std::stop_token stop) {
        // Nothing is paid by asking where to pay.
        http::Response response = api.successful(payment_request("/store/topup", {}), stop);
        return require_checkout_url(SocialApi::read_body<Envelope<StoreTopupLink>>(response).data);
    });
}
