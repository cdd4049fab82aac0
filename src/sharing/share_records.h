// The records of a shared profile: what an archive says of itself, and what the social backend says of it.
#pragma once

#include "profiles/profile.h"

namespace sharing {

constexpr std::string_view share_format = "torvane-profile-share";
constexpr std::uint32_t share_schema_version = 1;

// Inclusive: a scan may return 512 files and fails on one more.
constexpr std::size_t most_shared_files = 512;
// The shift is done in `int` and only its result is widened. 64 << 20 is 67,108,864 and fits, but
// 2048 << 20 would not fit a 32-bit `int`, so a limit of 2 GiB or more needs a 64-bit operand.
constexpr std::uint64_t largest_shared_file = 64 << 20;
// Reached long before the other two limits together: eight files of the largest size fill it.
constexpr std::uint64_t largest_share = 512 << 20;     // its files together, and also its archive
constexpr std::uint64_t largest_description = 2 << 20; // a manifest, a draft, an answer of the backend

// The scan fills this by position with path, category and size and leaves the digest out. A new
// member among the first three would shift those values.
struct SharedFile {
    std::string path; // in the game directory
    std::string category;
    std::uint64_t sizeBytes = 0; // this and the digest are those of the content in the archive
    std::string sha256 = {};     // empty in a scan

    bool operator==(const SharedFile&) const = default;
};

// What a share says of the profile besides its files. Import creates the new profile from the
// version and loader but with a name of the user's choice. It is also filled by position, and as
// `name` and `version` are both strings, swapping them would still compile.
struct SharedProfile {
    std::string name;
    std::string version;
    ModLoader loader = ModLoader::vanilla;
    // Having none differs from an empty string: the two compare as unequal.
    std::optional<std::string> loaderVersion;

    bool operator==(const SharedProfile&) const = default;
};

struct Manifest {
    std::string format;
    // Starts at 0, which isn't `share_schema_version`, so a manifest that nobody filled in doesn't
    // pass for a current one.
    std::uint32_t schemaVersion = 0;
    SharedProfile profile;
    std::vector<SharedFile> files = {};

    // The order of the files counts: the same files in another order make an unequal manifest.
    bool operator==(const Manifest&) const = default;
};

/// A share that is packed and can be published.
struct Draft {
    // Also the idempotency key when the draft is published, so it must stay the same for as long
    // as the draft exists.
    std::string draftId;
    std::string archiveSha256;
    // Decides how many chunks are sent, and the published share must repeat it exactly.
    std::uint64_t archiveSizeBytes = 0;
    Manifest manifest;
};

/// A published share.
struct Share {
    std::string id;
    // What a user enters to import; it is normalised before it goes into the download's URL.
    std::string code;
    std::string name;
    std::string version;
    ModLoader loader = ModLoader::vanilla;
    std::optional<std::string> loaderVersion;
    // Import compares this with the digest from the preview and then with the downloaded bytes;
    // publishing compares it with the draft's.
    std::string archiveSha256;
    std::uint64_t archiveSizeBytes = 0;
    std::string createdAt;
    std::string expiresAt;
    // Publishing takes a fresh share that has this set for an error.
    bool revoked = false;

    // Gathers the four members so that they can be compared with a manifest's profile at once. By
    // position, so the order must follow SharedProfile.
    SharedProfile profile() const { return {name, version, loader, loaderVersion}; }
};

struct SharePage {
    std::vector<Share> shares;
    // The end is told by this, not by the number of shares on the page.
    std::optional<std::string> nextCursor; // none on the last page
};

/// What a code stands for: the preview of an import.
struct Resolved {
    // Import takes the archive's size and digest and the profile's version and loader from here,
    // and the list of files from the manifest.
    Share share;
    Manifest manifest;
};

/// What the backend accepts.
struct Limits {
    // The zeros are strict defaults: with a maximum of 0 days or 0 bytes, the check before an
    // upload refuses rather than lets through.
    std::uint32_t schemaVersion = 0;
    std::uint64_t maxArchiveBytes = 0;
    std::uint64_t maxFileBytes = 0;
    std::uint64_t maxFiles = 0;
    std::uint32_t minExpiryDays = 0;
    std::uint32_t maxExpiryDays = 0;
    std::uint32_t defaultExpiryDays = 0;
    std::uint32_t maxActiveShares = 0;
};

} // namespace sharing

// The list isn't derived from the struct: a new member has to be added here too, or JSON leaves it
// out. The same holds for the descriptions below.
template <>
struct json::Describe<sharing::SharedFile> {
    using R = sharing::SharedFile;
    static constexpr Field fields[] = {field<&R::path>(), field<&R::category>(), field<&R::sizeBytes>(),
                                       field<&R::sha256>()};
    // The records that make up a manifest or a draft are strict, each by its own description.
    static constexpr Info info = Info{"SharedFile", fields}.strict();
};

template <>
struct json::Describe<sharing::SharedProfile> {
    using R = sharing::SharedProfile;
    static constexpr Field fields[] = {field<&R::name>(), field<&R::version>(), field<&R::loader>(),
                                       field<&R::loaderVersion>()};
    static constexpr Info info = Info{"SharedProfile", fields}.strict();
};

template <>
struct json::Describe<sharing::Manifest> {
    using R = sharing::Manifest;
    static constexpr Field fields[] = {field<&R::format>(), field<&R::schemaVersion>(), field<&R::profile>(),
                                       field<&R::files>()};
    static constexpr Info info = Info{"Manifest", fields}.strict();
};

template <>
struct json::Describe<sharing::Draft> {
    using R = sharing::Draft;
    static constexpr Field fields[] = {field<&R::draftId>(), field<&R::archiveSha256>(),
                                       field<&R::archiveSizeBytes>(), field<&R::manifest>()};
    static constexpr Info info = Info{"Draft", fields}.strict();
};

template <>
struct json::Describe<sharing::Share> {
    using R = sharing::Share;
    static constexpr Field fields[] = {field<&R::id>(),
                                       field<&R::code>(),
                                       field<&R::name>(),
                                       field<&R::version>(),
                                       field<&R::loader>(),
                                       field<&R::loaderVersion>(),
                                       field<&R::archiveSha256>(),
                                       field<&R::archiveSizeBytes>(),
                                       field<&R::createdAt>(),
                                       field<&R::expiresAt>(),
                                       field<&R::revoked>()};
    // Not strict, unlike the manifest's records; nor are the other answers of the backend below.
    static constexpr Info info{"Share", fields};
};

template <>
struct json::Describe<sharing::SharePage> {
    using R = sharing::SharePage;
    static constexpr Field fields[] = {field<&R::shares>(), field<&R::nextCursor>()};
    static constexpr Info info{"SharePage", fields};
};

template <>
struct json::Describe<sharing::Resolved> {
    using R = sharing::Resolved;
    // The nested manifest keeps its own strict description, although this one isn't strict.
    static constexpr Field fields[] = {field<&R::share>(), field<&R::manifest>()};
    static constexpr Info info{"Resolved", fields};
};

template <>
struct json::Describe<sharing::Limits> {
    using R = sharing::Limits;
    static constexpr Field fields[] = {field<&R::schemaVersion>(),     field<&R::maxArchiveBytes>(),
                                       field<&R::maxFileBytes>(),      field<&R::maxFiles>(),
                                       field<&R::minExpiryDays>(),     field<&R::maxExpiryDays>(),
                                       field<&R::defaultExpiryDays>(), field<&R::maxActiveShares>()};
    static constexpr Info info{"Limits", fields};
};
