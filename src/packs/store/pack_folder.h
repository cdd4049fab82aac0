// The folder of one pack in "prepared-packs". It comes into being with its first file. Whoever changes
// anything in it holds the pack's PackStoreLock.
#pragma once

#include "packs/data/data_manifest.h"
#include "packs/store/content_store.h"
#include "packs/store/prepared_pack.h"

namespace packs {

/// A record of one pack can't be read. It names both, and a launch goes on without that pack.
class DamagedPack : public Error {
public:
    using Error::Error;
};

class PackFolder {
public:
    PackFolder(std::string pack_name, std::filesystem::path its_path, FileDigests& digests)
        : name(std::move(pack_name)), path(std::move(its_path)), files(path / "files", digests) {}

    const std::string name; // the pack's, for errors
    const std::filesystem::path path;
    const ContentStore files;

    std::filesystem::path backups() const { return path / "backups"; }
    /// What the entries became last time: files by game and entry.
    std::filesystem::path chosen() const { return path / "chosen.json"; }
    /// The SHA-256 of stored files, by the digests that were published for them.
    std::filesystem::path published() const { return path / "published.json"; }

    /// Both are empty while their file is missing. A damaged one throws DamagedPack, and stays as it is.
    PreparedPack load_prepared_pack() const;
    DataManifest load_data_manifest() const;

    void save_prepared_pack(const PreparedPack& pack) const;
    /// Refuses one that couldn't be loaded again.
    void save_data_manifest(const DataManifest& manifest) const;

    /// Runs the body, which reads this record of the pack, and throws DamagedPack for its error.
    template <class Body>
    auto reading(const std::filesystem::path& file, Body body) const {
        try {
            return body();
        } catch (const Error& error) {
            fail_damaged(file, error);
        }
    }

private:
    [[noreturn]] void fail_damaged(const std::filesystem::path& file, const Error& cause) const;
};

} // namespace packs
