// The archive of a profile, as the preview and the import read it: what it says about itself, what lies in
// it, and whether that is what its checksums tell.
#pragma once

#include "core/archive/archive.h"
#include "profiles/export_manifest.h"

struct PackedEntry {
    std::string name;
    ArchiveEntry::Kind kind = ArchiveEntry::Kind::file;
    std::uint64_t size = 0; // as the archive claims it
    std::string target;     // where to unpack it, below the folder that is given then; empty: nowhere
};

class PackedProfile {
public:
    /// Throws when it is no archive of a profile.
    explicit PackedProfile(const std::filesystem::path& archive, std::stop_token stop = {});

    const ExportManifest& manifest() const { return manifest_; }
    std::vector<PackedEntry>& entries() { return entries_; }

    /// Unpacks what has a target, and reads what has a checksum. Gives the names of the files whose content
    /// isn't what their checksum tells, or that are missing.
    std::vector<std::string> unpack_and_verify(const std::filesystem::path& folder,
                                               std::stop_token stop = {}) const;

private:
    ArchiveReader reader_;
    ExportManifest manifest_;
    std::vector<PackedEntry> entries_; // in the archive's order
};
