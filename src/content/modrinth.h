// The client of Modrinth. Lookups wait for their turn at the request guard, unless a command that is this one
// request says otherwise. Modrinth itself takes a few hundred requests a minute and refuses the others: that
// is told at once, but a patient client waits. The records are in modrinth_records.h.
#pragma once

#include "content/patience.h"
#include "content/platform_access.h"

#include <map>

namespace content {

struct ModrinthFile;
struct ModrinthMod;
struct ModrinthModDetail;
struct ModrinthVersion;

/// Modrinth has answered, and the project has no version for this game and loader.
class NoFittingVersion : public Error {
public:
    using Error::Error;
};

/// What a lookup by digest tells of a version.
struct VersionOfFile {
    std::optional<std::string> id, project_id, name;
    json::Value record; // all of it, to be read as a ModrinthVersion
};
/// By SHA-512.
using VersionsOfFiles = std::map<std::string, VersionOfFile>;

class Modrinth {
public:
    using enum http::Admission;

    Modrinth(const PlatformAccess& access, const Clock& clock);

    /// For one piece of work that asks for many things.
    /// Its threads share the client, and with it one patience.
    Modrinth patient() const;

    ModrinthModDetail fetch_modrinth_project(const std::string& project_id, std::stop_token stop,
                                             http::Admission admission = awaited) const;
    /// Those that there are, in any order, by one request for 200 of them.
    std::vector<ModrinthModDetail> fetch_modrinth_projects(const std::vector<std::string>& project_ids,
                                                           std::stop_token stop) const;
    ModrinthVersion fetch_modrinth_version(const std::string& version_id, std::stop_token stop) const;
    /// The same as fetch_modrinth_projects. Other texts may be among the ids, such as a project's name.
    std::vector<ModrinthVersion> fetch_modrinth_versions(std::vector<std::string> version_ids,
                                                         std::stop_token stop,
                                                         http::Admission admission = awaited) const;
    /// In Modrinth's order: the newest first.
    std::vector<ModrinthVersion> fetch_modrinth_project_versions(const std::string& project_id,
                                                                 const GameFilter& filter,
                                                                 std::stop_token stop,
                                                                 http::Admission admission = awaited) const;
    /// The newest release, else beta, else anything; the channel "beta" puts betas first.
    /// Throws NoFittingVersion.
    ModrinthVersion pick_modrinth_version(const std::string& project_id, const GameFilter& filter,
                                          std::string_view channel, std::stop_token stop) const;
    /// When Modrinth doesn't take the conditions, it is asked without them and the hits are sifted here.
    std::vector<ModrinthMod> query_modrinth_search(const Search& search, std::stop_token stop,
                                                   http::Admission admission = awaited) const;

    /// The versions that these files belong to. Throws NoAnswer.
    VersionsOfFiles find_versions_of_files(const std::vector<std::string>& sha512s,
                                           std::stop_token stop) const;
    /// The same for the newest fitting versions of their projects.
    VersionsOfFiles find_newest_versions(const std::vector<std::string>& sha512s, const GameFilter& filter,
                                         std::stop_token stop) const;
    /// The same for resource packs and shader packs. Of a project that has only published mods and data packs
    /// for this game, nothing but its id is told.
    VersionsOfFiles find_newest_packs(const std::vector<std::string>& sha512s,
                                      const std::string& game_version, std::stop_token stop) const;

    /// One attempt, checked against the published SHA-512. The caller keeps the file.
    http::ReceivedFile download_modrinth_file(const ModrinthFile& file, const std::filesystem::path& target,
                                              std::stop_token stop, WantedDigests also = {}) const;

private:
    template <class T, class AskForOne>
    std::vector<T> ask_for_many(const std::string& path, const std::vector<std::string>& ids,
                                std::stop_token stop, http::Admission admission, AskForOne ask_for_one) const;
    VersionsOfFiles ask_about_files(const std::string& path, json::Object question,
                                    const std::vector<std::string>& sha512s, std::stop_token stop) const;

    http::Response send(const http::Request& request, std::stop_token stop, http::Admission admission) const;
    template <class T>
    T ask(const http::Request& request, std::stop_token stop, http::Admission admission) const {
        return PlatformAccess::read<T>(send(request, std::move(stop), admission));
    }

    const PlatformAccess& access_;
    const Clock& clock_;
    const std::string api_;
    std::shared_ptr<Patience> patience_; // none: a refusal is told at once
};

bool modrinth_hit_fits(const ModrinthMod& hit, std::string_view project_type, const GameFilter& filter);

} // namespace content
