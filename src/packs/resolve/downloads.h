// The files of releases on their way into a pack's store, during one application. published.json in the
// pack's folder notes which stored file has which published digest, so that none is fetched again. Several
// threads may fetch at once.
#pragma once

#include "packs/resolve/platforms.h"
#include "packs/store/pack_folder.h"

namespace packs {

class Downloads {
public:
    Downloads(const Context& context, const PackFolder& folder);
    /// Notes what has come, also when the application has failed.
    ~Downloads();

    /// Each gives the file's SHA-256. `place` is the file's target in the game directory. If the right file
    /// is there already, the store isn't looked at; otherwise the store holds a whole copy afterwards.
    std::string fetch(const content::ModrinthVersion& version, const content::ModrinthFile& file,
                      const std::filesystem::path& place, std::stop_token stop);
    std::string fetch(const content::CurseForgeFile& file, const std::filesystem::path& place,
                      std::stop_token stop);
    std::string fetch(const content::TorvaneCatalogContent& release, const std::filesystem::path& place,
                      std::stop_token stop);
    /// Of an old list's entry; it passes through the folder "mod_cache", which all packs share.
    std::string fetch_pack_mod_into_cache(const content::TorvaneModpackMod& mod,
                                          const std::filesystem::path& place, std::stop_token stop);

private:
    /// Without a `published` digest, the file is known by its `address`, and only during this application.
    std::string fetch_once(const std::string& published, const std::string& address,
                           const std::filesystem::path& place, const std::stop_token& stop,
                           const std::function<Digests()>& add_to_store);
    bool is_at_hand(const std::string& hash, const std::filesystem::path& place,
                    const std::stop_token& stop) const;
    void fill_cache(const content::TorvaneModpackMod& mod, const std::filesystem::path& cached,
                    const std::stop_token& stop) const;

    using Hashes = std::map<std::string, std::string>; // by published digest

    const Context& context_;
    const ContentStore& files_;
    const std::filesystem::path notes_file_;
    const Hashes noted_;
    AskedOnce<std::string> fetched_;
    std::mutex mutex_; // guards added_
    Hashes added_;
};

} // namespace packs
