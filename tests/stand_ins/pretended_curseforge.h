// CurseForge in the pretended internet: projects, files, the search, lookups by fingerprint. Its API and its
// file host refuse whoever lacks the key.
// To make one thing fail, give the internet another answer for its path afterwards.
//
//     PretendedCurseForge curseforge(internet);
//     environment.variables["CURSEFORGE_API_KEY"] = PretendedCurseForge::key;
//     curseforge.add_file({.id = 42, .project = 7, .filename = "a.jar"}); // its bytes: jar_of("42")
#pragma once

#include "core/json/records.h"
#include "stand_ins/pretended_internet.h"
#include "stand_ins/pretended_jar.h"

#include <mutex>

class PretendedCurseForge {
public:
    static inline const std::string api = "api.curseforge.com", cdn = "edge.forgecdn.net",
                                    key = "key-for-curseforge";

    enum class Address {
        listed,     // in the file's record
        on_request, // at ".../download-url"
        withheld    // that answers 403: the file must be fetched by hand
    };
    struct File {
        std::uint64_t id = 0, project = 0;
        std::string filename;
        std::optional<std::string> bytes = {}; // none: jar_of(the id in decimal)
        Address address = Address::listed;
        std::vector<std::string> game_versions = {"1.20.4", "Fabric"};
        std::vector<std::uint64_t> needs = {}; // projects
        json::Object changes = {};             // members that take the place of its own
    };

    explicit PretendedCurseForge(PretendedInternet& internet);

    /// Classes: 6 mod, 12 resource pack, 17 world, 4471 modpack, 6552 shader pack, 6945 data pack.
    void add_project(std::uint64_t id, const std::string& name, std::uint64_t class_id = 6,
                     const json::Object& changes = {});
    /// It becomes the newest of its project, which is made when it is missing. Gives its address, which is
    /// "/files/<id>" on the cdn.
    std::string add_file(const File& file);

    /// So many requests get a 503 now, whatever they ask for.
    void stumble(std::size_t times);

private:
    PretendedAnswer answer(const PretendedRequest& request);
    json::Array search(const PretendedRequest& request) const;
    json::Array files_of(std::uint64_t project, const PretendedRequest& request) const;
    json::Array files_with(std::string_view member, const json::Value& values) const;

    std::recursive_mutex mutex_; // guards what follows
    std::size_t stumbles_ = 0;
    std::map<std::uint64_t, json::Value> projects_;
    json::Array files_;                              // the newest first
    std::map<std::uint64_t, std::string> addresses_; // by file; none for a withheld one
    PretendedService service_;
};
