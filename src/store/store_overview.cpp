#include "store/store_overview.h"

#include "core/tasks/tasks.h"
#include "social/social_api.h"

namespace store {

StoreOverview fetch_store_overview(SocialApi& api, std::stop_token stop) {
    api.fresh_tokens(stop); // once for all three, so that a session that has run out is told as that
    constexpr http::Admission awaited = http::Admission::awaited;
    StoreOverview overview;
    run_together(
        stop,
        {
            [&](std::stop_token reading) {
                overview.items = api.get<std::vector<StoreItem>>("/store/items", reading, awaited);
            },
            [&](std::stop_token reading) {
                overview.wallet = api.get<StoreWallet>("/store/wallet", reading, awaited);
            },
            [&](std::stop_token reading) { overview.capabilities = api.capabilities(reading, awaited); },
        });
    return overview;
}

} // namespace store
