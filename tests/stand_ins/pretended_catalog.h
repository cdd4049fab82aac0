// What the maker publishes, in the pretended internet: modpacks on its site; the catalogue, the mandatory
// mods and files on its content service.
#pragma once

#include "core/json/records.h"
#include "stand_ins/pretended_internet.h"
#include "stand_ins/pretended_jar.h"

#include <mutex>

class PretendedCatalog {
public:
    static inline const std::string site = "www.torvane.example", content = "content.torvane.example";

    explicit PretendedCatalog(PretendedInternet& internet);

    /// Gives the address under which these bytes can be had from now on:
    /// "/files/<name>" on the content service.
    std::string host_file(const std::string& name, const std::string& bytes);

    /// A resource pack for 1.20.4, newer than all before it. Its bytes are jar_of(release), hosted under the
    /// release's id. `changes` take the place of its members.
    void add_release(const std::string& project, const std::string& release, const std::string& filename,
                     const json::Object& changes = {});

    /// An entry for set_mandatory_mods or for a modpack's mods or files; the bytes are hosted under the name.
    json::Object mandatory_file(const std::string& filename, const std::string& bytes);
    json::Object modpack_mod(const std::string& id, const std::string& filename, const std::string& bytes);
    json::Object modpack_file(const std::string& path, const std::string& bytes);

    /// For every game version and loader.
    void set_mandatory_mods(const json::Array& mods);

    /// A Fabric pack "Pack <id>" for 1.20.4, in the place of the one with this id. Its archive answers 404.
    void set_modpack(const std::string& id, const json::Array& mods, const json::Array& files = {},
                     const json::Object& changes = {});
    /// What the site answers for it.
    json::Value detail_of(const std::string& id);

private:
    PretendedAnswer modpacks(const PretendedRequest& request);

    std::mutex mutex_; // guards what follows
    json::Array releases_;
    json::Object details_; // by the modpack's id
    PretendedInternet& internet_;
    PretendedService service_{internet_};
};
