// The folder of one pack in "prepared-packs". It comes into being with its first file. Whoever changes
// anything in it holds the PackStoreLock.
#pragma once

#include "packs/data/data_manifest.h"
#include "packs/store/content_store.h"
#include "packs/store/prepared_pack.h"

namespace packs {

class PackFolder {
public:
    PackFolder(std::filesystem::path its_path, FileDigests& digests)
        : path(std::move(its_path)), files(path / "files", digests) {}

    const std::filesystem::path path;
    const ContentStore files;

    std::filesystem::path backups() const { return path / "backups"; }

    /// Both are empty while their file is missing. A damaged one is an error, and stays as it is.
    PreparedPack load_prepared_pack() const;
    DataManifest load_data_manifest() const;

    void save_prepared_pack(const PreparedPack& pack) const;
    /// Refuses one that couldn't be loaded again.
    void save_data_manifest(const DataManifest& manifest) const;
};

} // namespace packs
