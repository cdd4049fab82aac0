// Modrinth in the pretended internet: projects, versions, the search, lookups by digest, and the files. To
// make one thing fail, give the internet another answer for its path afterwards. Like the real one, it lists
// a modpack's versions for every loader, whichever is asked for.
//
//     PretendedModrinth modrinth(internet);
//     modrinth.add_project("alpha", "Alpha");
//     modrinth.add_version({.id = "V1", .project = "alpha", .filename = "a.jar"}); // its bytes: jar_of("V1")
#pragma once

#include "core/clock.h"
#include "core/json/records.h"
#include "stand_ins/pretended_internet.h"
#include "stand_ins/pretended_jar.h"

#include <mutex>
#include <thread>

class PretendedModrinth {
public:
    static inline const std::string api = "api.modrinth.com", cdn = "cdn.modrinth.com";

    struct Version {
        std::string id, project, filename;
        std::optional<std::string> bytes = {}; // none: jar_of(id)
        std::string type = "release";
        std::vector<std::string> game_versions = {"1.20.4"};
        std::vector<std::string> loaders = {"fabric"};
        json::Array dependencies = {};
        json::Object changes = {};      // members that take the place of the version's own
        json::Object file_changes = {}; // and of its file's
    };
    /// One of Version::dependencies; either id may be empty.
    static json::Value dependency(const std::string& project, const std::string& version = {},
                                  const std::string& type = "required");

    explicit PretendedModrinth(PretendedInternet& internet);

    void add_project(const std::string& id, const std::string& title, const std::string& type = "mod",
                     const json::Object& changes = {});
    /// It becomes the newest of its project, which is made when it is missing. Gives its file's address,
    /// which is "/data/<id>" on the cdn.
    std::string add_version(const Version& version);
    /// Its addresses answer 404 from now on. Its files still have updates: nobody says that they haven't.
    void withdraw(const std::string& project);
    /// What it tells of a version, for an answer of the test's own.
    json::Value version(const std::string& id) const;

    /// From now on it takes so many requests at once and then so many a second, and refuses all others. Until
    /// then it takes 300 and 5, as the real one does.
    void limit_requests(double at_once, double a_second);
    std::size_t refusals() const;
    /// Makes time fly, for the launcher and for the limit, until the thread is dropped.
    [[nodiscard]] std::jthread hurry(Clock& launchers);

private:
    struct Limit {
        double at_once, a_second, left;
        std::chrono::steady_clock::time_point at; // when so many were left
    };

    PretendedAnswer answer(const PretendedRequest& request);
    PretendedAnswer find(const PretendedRequest& request) const;
    json::Array versions_of(const std::string& project, const json::Value& game_versions,
                            const json::Value& loaders) const;
    json::Value search(const PretendedRequest& request) const;
    json::Value look_up(const json::Value& question, bool newest) const;

    Clock clock_;
    mutable std::recursive_mutex mutex_; // guards what follows
    Limit limit_{300, 5, 300, clock_.steady_now()};
    std::size_t refusals_ = 0;
    json::Object projects_; // by id
    json::Array versions_;  // the oldest first
    std::map<std::string, std::size_t> version_by_sha512_;
    PretendedInternet& internet_;
    PretendedService service_{internet_};
};
