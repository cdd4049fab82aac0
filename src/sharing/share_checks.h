// What ids, codes and the records of a share must be, whether the page, a draft or the backend gives them.
// Each check throws the text for the user.
#pragma once

#include "sharing/share_records.h"

namespace sharing {

/// For the id of an operation, a draft, an upload, a share or a profile.
void validate_share_id(std::string_view id);

/// Sixteen capitals and digits, from a code as the user typed it: " abcd-efgh-jklm-npqr ".
std::string normalize_share_code(std::string_view code);

/// A version of the game or a loader. It becomes part of addresses and of the names of folders.
bool is_valid_version(std::string_view version);

void validate_shared_profile(const SharedProfile& profile);
void validate_share_manifest(const Manifest& manifest);
/// Whether it is revoked doesn't matter here.
void validate_share(const Share& share);
/// It is not revoked, and its two halves describe the same profile.
void validate_resolved_share(const Resolved& resolved);
void validate_share_limits(const Limits& limits);

/// The sum of a share's files, once this one is added.
std::uint64_t add_to_share_size(std::uint64_t sum, const SharedFile& file);

} // namespace sharing
