// A pack as one ZIP file: "manifest.json", and each of the pack's own files as "files/<sha-256>". It holds no
// id and no links to profiles.
// The rules here are for both ways, so that all that is exported can be imported.
#pragma once

#include "core/crypto/running_digests.h"
#include "packs/data/data_manifest.h"
#include "packs/store/prepared_pack.h"

#include <functional>
#include <set>

namespace packs {

inline constexpr std::string_view portable_format = "torvane-sync-pack";
inline constexpr std::string_view portable_manifest = "manifest.json";
inline constexpr std::size_t most_archive_entries = most_data_entries + 1;

struct Portable {
    std::string format{portable_format};
    std::uint32_t schemaVersion = 1;
    PreparedPack pack;
    DataManifest data;

    /// Of its data and its templates.
    std::set<std::string> hashes() const;
};

inline std::string archive_name_of(const std::string& hash) { return "files/" + hash; }

/// The archive's entries but the manifest.
struct ArchivedFiles {
    std::map<std::string, Digests> by_name;
    /// Asked only for small files that have to be looked into.
    std::function<std::string(const std::string& hash)> read;
    /// Hears each file's stored form where that differs from what the archive holds.
    std::function<void(std::string_view bytes)> stored_anew = {};
};

/// Throws unless the manifest and the files belong together and all may enter a pack. Gives the manifest with
/// the hashes and sizes of the files' stored forms.
Portable check_portable(Portable portable, const ArchivedFiles& files);

} // namespace packs

template <>
struct json::Describe<packs::Portable> {
    using R = packs::Portable;
    static constexpr Field fields[] = {
        field<&R::format>(),
        field<&R::schemaVersion>(),
        field<&R::pack>(),
        field<&R::data>(),
    };
    static constexpr Info info = Info{"Portable", fields}.strict();
};
