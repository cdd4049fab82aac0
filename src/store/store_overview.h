// All that the store inside the game shows, fetched at once.
#pragma once

#include "store/store_records.h"

#include <stop_token>

class SocialApi;

namespace store {

struct StoreOverview {
    std::vector<StoreItem> items;
    StoreWallet wallet;
    std::vector<std::string> capabilities;
};

/// The three reads run side by side; the first that fails ends the others, and its text is thrown.
StoreOverview fetch_store_overview(SocialApi& api, std::stop_token stop);

} // namespace store

template <>
struct json::Describe<store::StoreOverview> {
    using R = store::StoreOverview;
    static constexpr Field fields[] = {
        field<&R::items>(),
        field<&R::wallet>(),
        field<&R::capabilities>(),
    };
    static constexpr Info info{"StoreOverview", fields};
};
