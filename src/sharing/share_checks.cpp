/*
 * Holds the rules that ids, codes and share records must meet before other code builds paths,
 * requests or files from them. The larger checks are made of the smaller ones: a resolved share is
 * checked as a share and as a manifest, and both of these check their profile. A check ends at the
 * first broken rule by throwing. No state is kept between calls.
 */
#include "sharing/share_checks.h"

#include "core/error.h"
#include "core/text/text.h"
#include "packs/data/data_paths.h"
#include "sharing/share_files.h"

#include <algorithm>
#include <set>

namespace sharing {
namespace {

bool is_within(std::uint64_t value, std::uint64_t least, std::uint64_t most) {
    return value >= least && value <= most;
}

// Spelled out for ASCII, since std::isalnum depends on the locale.
bool is_letter_or_digit(char c) {
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

} // namespace

void validate_share_id(std::string_view id) {
    if (!is_uuid(id)) throw Error("Ungültige Vorgangs-ID");
}

// Hyphens are dropped wherever they stand, but a space inside the code stays and is refused. Two
// spellings of one code come out equal, so results can be compared directly.
std::string normalize_share_code(std::string_view code) {
    std::string normal;
    for (const char c : trim(code)) {
        if (c != '-') normal += c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
    }
    // Without I, O, 0 and 1, which are mistaken for each other.
    if (normal.size() != 16 || normal.find_first_not_of("ABCDEFGHJKLMNPQRSTUVWXYZ23456789") != normal.npos) {
        throw Error("Der Profilcode muss aus 16 Buchstaben/Ziffern bestehen");
    }
    return normal;
}

bool is_valid_version(std::string_view version) {
    // The size is checked first, because front() needs a text that isn't empty. "1.20.1" passes;
    // ".1", "1..2" and "1/2" don't.
    return is_within(version.size(), 1, 96) && is_letter_or_digit(version.front()) &&
           version.find("..") == version.npos && std::ranges::all_of(version, [](char c) {
               return is_letter_or_digit(c) || c == '+' || c == '-' || c == '.' || c == '_';
           });
}

void validate_shared_profile(const SharedProfile& profile) {
    const bool good_name = !trim(profile.name).empty() && character_count(profile.name) <= 64 &&
                           !has_control_character(profile.name);
    // Only vanilla may come without a loader version. A version that is given must be valid for
    // vanilla too.
    const bool good_loader = profile.loaderVersion ? is_valid_version(*profile.loaderVersion)
                                                   : profile.loader == ModLoader::vanilla;
    if (!good_name || !is_valid_version(profile.version) || !good_loader) {
        throw Error("Profilname, Minecraft- oder Loader-Version ist ungültig/unvollständig");
    }
}

std::uint64_t add_to_share_size(std::uint64_t sum, const SharedFile& file) {
    // Subtracting instead of adding keeps a huge size from wrapping around. This needs `sum` to be
    // within largest_share, which holds when it starts at 0 and grows through this function alone.
    if (file.sizeBytes > largest_share - sum) throw Error("Profil ist größer als 512 MiB");
    return sum + file.sizeBytes;
}

void validate_share_manifest(const Manifest& manifest) {
    if (manifest.format != share_format || manifest.schemaVersion != share_schema_version ||
        manifest.files.size() > most_shared_files) {
        throw Error("Profilfreigabe hat ein unbekanntes Format oder zu viele Dateien");
    }
    validate_shared_profile(manifest.profile);
    std::set<std::string> paths;
    std::uint64_t size = 0;
    for (const SharedFile& file : manifest.files) {
        // The category is worked out anew from the path and must equal the listed one. Paths that
        // differ only in case count as duplicates. A manifest without files passes.
        if (share_category(file.path, Way::in) != file.category || !packs::is_sha256_hex(file.sha256) ||
            file.sizeBytes > largest_shared_file || !paths.insert(to_lower(file.path)).second) {
            throw Error("Ungültige oder doppelte Datei im Profilmanifest");
        }
        size = add_to_share_size(size, file);
    }
}

void validate_share(const Share& share) {
    validate_share_id(share.id);
    // Called for its check; the normal form isn't needed here.
    normalize_share_code(share.code);
    validate_shared_profile(share.profile());
    if (!packs::is_sha256_hex(share.archiveSha256) || !is_within(share.archiveSizeBytes, 1, largest_share) ||
        share.createdAt.empty() || share.expiresAt.empty()) {
        throw Error("Unvollständige Serverantwort für die Profilfreigabe");
    }
}

void validate_resolved_share(const Resolved& resolved) {
    validate_share(resolved.share);
    validate_share_manifest(resolved.manifest);
    // Both halves have passed their own checks by now, so this compares two valid profiles.
    if (resolved.share.revoked || resolved.share.profile() != resolved.manifest.profile) {
        throw Error("Freigabe ist widerrufen oder enthält widersprüchliche Metadaten");
    }
}

void validate_share_limits(const Limits& limits) {
    constexpr std::uint32_t usual_days = 30;
    // The least expiry is at most 30 days and the greatest at least 30, so the default of 30 lies
    // within the backend's range. Limits of 1 to 365 days pass with a default of 30, but not with
    // one of 14.
    const bool supported =
        limits.schemaVersion == share_schema_version && is_within(limits.maxArchiveBytes, 1, largest_share) &&
        is_within(limits.maxFileBytes, 1, largest_shared_file) &&
        is_within(limits.maxFiles, 1, most_shared_files) && is_within(limits.minExpiryDays, 1, usual_days) &&
        is_within(limits.maxExpiryDays, usual_days, 3650) && limits.defaultExpiryDays == usual_days &&
        limits.maxActiveShares > 0;
    if (!supported) throw Error("Nicht unterstützte Profilfreigabe-Limits");
}

} // namespace sharing
