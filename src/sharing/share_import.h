// Makes a new profile of somebody's share, whole or not at all.
#pragma once

#include "cosmetics/outfits.h"
#include "profiles/profiles.h"
#include "sharing/share_client.h"
#include "sharing/share_operations.h"

namespace sharing {

/// `expected_sha256` is the archive's digest in the preview that the user has agreed to. Shared outfits join
/// the user's own.
Profile import_profile_share(const ShareOperation& operation, const ShareClient& client, Profiles& profiles,
                             cosmetics::Outfits& outfits, const std::string& code,
                             const std::string& expected_sha256, const std::string& name);

} // namespace sharing
