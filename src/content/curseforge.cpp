/*
 * Builds the requests to CurseForge's API, sends them through PlatformAccess and unwraps the
 * records from the answers. Ordinary requests go through ask, which insists on the key and takes
 * the content out of its "data" envelope; the fingerprint lookup and the question for a download
 * address read their answers in their own way. Game version and loader are put into the query
 * where a filter is given, and a project's files are then checked once more here, because their
 * names can contradict their labels. A client keeps nothing between calls but the API's address
 * and its reference to the access.
 */
#include "content/curseforge.h"

#include "content/content_types.h"
#include "content/curseforge_records.h"
#include "content/many_projects.h"
#include "core/services.h"
#include "core/text/text.h"

#include <algorithm>

namespace {

/// Every answer has its content under this key.
template <class T>
struct Answer {
    T data;
};

struct CurseForgeFingerprintMatch {
    content::CurseForgeFile file;
};

struct CurseForgeFingerprintData {
    std::vector<CurseForgeFingerprintMatch> exactMatches;
};

} // namespace

template <class T>
struct json::Describe<Answer<T>> {
    static constexpr Field fields[] = {field<&Answer<T>::data>("data")};
    static constexpr Info info{"CurseForgeResponse", fields};
};

template <>
struct json::Describe<CurseForgeFingerprintMatch> {
    static constexpr Field fields[] = {field<&CurseForgeFingerprintMatch::file>()};
    static constexpr Info info{"CurseForgeFingerprintMatch", fields};
};

template <>
struct json::Describe<CurseForgeFingerprintData> {
    static constexpr Field fields[] = {field<&CurseForgeFingerprintData::exactMatches>().defaulted()};
    static constexpr Info info{"CurseForgeFingerprintData", fields};
};

namespace content {
namespace {

constexpr const char* game_id_of_minecraft = "432";

// Keys are in lower case, as lookups need them. The transparent comparison lets a string_view be
// looked up without making a string of it.
const std::map<std::string, std::uint32_t, std::less<>> loader_types = {
    {"forge", 1}, {"fabric", 4}, {"quilt", 5}, {"neoforge", 6}};
const std::map<std::string, std::string> sort_fields = {
    {"follows", "2"}, {"updated", "3"}, {"downloads", "6"}, {"newest", "11"}};

// An empty version or a loader without a number adds nothing, so the query is then wider instead
// of failing.
void add_filter(http::Form& query, const GameFilter& filter) {
    if (!filter.game_version.empty()) query.emplace_back("gameVersion", filter.game_version);
    if (const std::uint32_t type = curseforge_mod_loader_type(filter.loader))
        query.emplace_back("modLoaderType", std::to_string(type));
}

// The body is an object with one list: the key "modIds" and the numbers 5 and 8 give
// {"modIds":[5,8]}.
template <class Number>
http::Request post_list(const std::string& url, const std::string& key, const std::vector<Number>& numbers) {
    return http::Request::json("POST", url, json::Object{{key, json::Array(numbers.begin(), numbers.end())}});
}

} // namespace

// Takes the first hash marked with algorithm 1. Without one the result is empty, and callers have
// to check the file by other means.
std::optional<std::string> CurseForgeFile::sha1() const {
    const auto found = std::ranges::find(hashes, 1u, &CurseForgeHash::algo);
    if (found == hashes.end()) return std::nullopt;
    return found->value;
}

// Any case is accepted. No known loader has the number 0, so add_filter can take it for "none".
std::uint32_t curseforge_mod_loader_type(std::string_view loader) {
    const auto found = loader_types.find(to_lower(loader));
    return found == loader_types.end() ? 0 : found->second;
}

// Labels can only rule a file out; among several labelled loaders the name decides. A file
// labelled Forge and Fabric and called "example-fabric-1.2.jar" fits "fabric" but not "forge". The
// filter's loader has to be in lower case, since it is compared exactly with words of the lowered
// name.
bool curseforge_file_fits(const CurseForgeFile& file, const GameFilter& filter) {
    if (!filter.game_version.empty() && std::ranges::count(file.gameVersions, filter.game_version) == 0)
        return false;
    if (filter.loader.empty()) return true;
    const auto is_labelled = [&](std::string_view loader) {
        return std::ranges::any_of(file.gameVersions, [&](const std::string& label) {
            return equal_ignoring_ascii_case(label, loader);
        });
    };
    if (!is_labelled(filter.loader)) return false;

    std::string name = to_lower_ascii(file.fileName);
    // Whatever isn't a letter or digit separates words: "example-fabric-1.2.jar" becomes "example
    // fabric 1 2 jar".
    std::ranges::replace_if(
        name, [](char c) { return (c < 'a' || c > 'z') && (c < '0' || c > '9'); }, ' ');
    // Searched for within words, too: "example-neoforge1.20.jar" has the word "neoforge1", which
    // the loop below wouldn't recognise. This only sets the default, so a separate word "forge"
    // still makes the file fit.
    bool names_another =
        filter.loader == "forge" && is_labelled("neoforge") && name.find("neoforge") != name.npos;
    for (const std::string_view word : split(name, ' ')) {
        // A name may also tell what a mod is about: "forgified-fabric-api" is for NeoForge.
        if (!loader_types.contains(word) || !is_labelled(word)) continue;
        // The wanted loader settles it wherever it stands in the name, even after another one.
        // Quilt is content with "fabric", but only here: the file must have been labelled for
        // Quilt to get this far.
        if (word == filter.loader || (word == "fabric" && filter.loader == "quilt")) return true;
        names_another = true;
    }
    // A name that tells no labelled loader leaves the decision to the labels.
    return !names_another;
}

CurseForge::CurseForge(const PlatformAccess& access)
    : access_(access), api_(services_section("curseforge").text_at("api")) {}

// The key is demanded before anything is sent, so a missing one throws without a request.
template <class T>
T CurseForge::ask(const http::Request& request, std::stop_token stop, http::Admission admission) const {
    access_.require_curseforge_key();
    return access_.ask<Answer<T>>(request, std::move(stop), admission).data;
}

CurseForgeMod CurseForge::fetch_curseforge_mod(std::uint64_t mod_id, std::stop_token stop,
                                               http::Admission admission) const {
    return ask<CurseForgeMod>({.url = api_ + "/mods/" + std::to_string(mod_id)}, stop, admission);
}

std::vector<CurseForgeMod> CurseForge::fetch_curseforge_mods(const std::vector<std::uint64_t>& mod_ids,
                                                             std::stop_token stop) const {
    // An empty list is answered before the key is demanded, so it works without one.
    if (mod_ids.empty()) return {};
    access_.require_curseforge_key();
    // Gives two ways of asking, for a list at once and for a single project. Both must use the
    // token they are handed, as stop has been moved away by then.
    return fetch_many_projects<CurseForgeMod>(
        mod_ids, std::move(stop),
        [&](const std::vector<std::uint64_t>& ids, std::stop_token inner) {
            return ask<std::vector<CurseForgeMod>>(post_list(api_ + "/mods", "modIds", ids), inner, awaited);
        },
        [&](std::uint64_t id, std::stop_token inner) { return fetch_curseforge_mod(id, inner); });
}

std::vector<CurseForgeFile> CurseForge::fetch_curseforge_files(const std::vector<std::uint64_t>& file_ids,
                                                               std::stop_token stop,
                                                               http::Admission admission) const {
    return ask<std::vector<CurseForgeFile>>(post_list(api_ + "/mods/files", "fileIds", file_ids), stop,
                                            admission);
}

CurseForgeFile CurseForge::fetch_curseforge_file(std::uint64_t file_id, std::stop_token stop,
                                                 std::string_view when_unknown) const {
    // A file that CurseForge doesn't know shows as an empty list, which becomes an error with the
    // caller's wording.
    std::vector<CurseForgeFile> files = fetch_curseforge_files(std::vector{file_id}, stop);
    if (files.empty()) throw Error(std::string(when_unknown));
    return std::move(files.front());
}

std::vector<CurseForgeFile> CurseForge::fetch_curseforge_mod_files(std::uint64_t mod_id,
                                                                   const GameFilter& filter,
                                                                   std::stop_token stop,
                                                                   http::Admission admission) const {
    // Only the first page is asked for. What is dropped below isn't replaced from a later page, so
    // fewer than 50 files, or none, may remain although older ones would fit.
    http::Form query = {{"pageSize", "50"}, {"index", "0"}};
    add_filter(query, filter);
    const std::string url = api_ + "/mods/" + std::to_string(mod_id) + "/files" + query_part(query);
    auto files = ask<std::vector<CurseForgeFile>>({.url = url}, stop, admission);
    // The query can't judge by file names as curseforge_file_fits does, so it is applied to the
    // answer as well.
    std::erase_if(files, [&](const CurseForgeFile& file) { return !curseforge_file_fits(file, filter); });
    return files;
}

std::vector<CurseForgeMod> CurseForge::query_curseforge_search(const Search& search, std::stop_token stop,
                                                               http::Admission admission) const {
    // Comes first so that a search without a key tells the user where to enter it.
    if (!access_.has_curseforge_key())
        throw Error("CurseForge API-Key nicht konfiguriert. Bitte in den Einstellungen hinterlegen.");
    access_.require_curseforge_key();
    // An unknown content type makes curseforge_class_id throw here, before a request is sent.
    http::Form query = {{"gameId", game_id_of_minecraft},
                        {"searchFilter", search.query},
                        {"classId", std::to_string(curseforge_class_id(search.content_type))},
                        {"pageSize", std::to_string(search.limit)},
                        {"index", std::to_string(search.offset)},
                        {"sortOrder", "desc"}};
    // A sort order that the table doesn't have is left out, and CurseForge then chooses the field.
    if (sort_fields.contains(search.sort)) query.emplace_back("sortField", sort_fields.at(search.sort));
    add_filter(query, search.filter);
    return ask<std::vector<CurseForgeMod>>({.url = api_ + "/mods/search" + query_part(query)}, stop,
                                           admission);
}

std::vector<CurseForgeFile>
CurseForge::find_files_by_fingerprint(const std::vector<std::uint32_t>& fingerprints,
                                      std::stop_token stop) const {
    if (fingerprints.empty()) return {};
    access_.require_curseforge_key();
    auto answer = PlatformAccess::read_lookup<Answer<CurseForgeFingerprintData>>(
        access_.send(post_list(api_ + "/fingerprints", "fingerprints", fingerprints), stop));
    std::vector<CurseForgeFile> files;
    // Only the files are handed on, without a link to the fingerprint that found them. The caller
    // has to match them up itself and can't rely on positions.
    for (CurseForgeFingerprintMatch& match : answer.data.exactMatches) files.push_back(std::move(match.file));
    return files;
}

std::string CurseForge::fetch_curseforge_download_url(const CurseForgeFile& file,
                                                      std::stop_token stop) const {
    std::string url = file.downloadUrl.value_or("");
    // A blank address counts as none. Asking needs both ids for the path, so a record that lacks
    // one goes straight to the error below.
    if (trim(url).empty() && file.modId != 0 && file.id != 0) {
        // A failure in here, a missing key included, is not to reach the caller as such: url stays
        // blank and the function ends with NoDownloadUrl.
        pass_over_errors([&] {
            access_.require_curseforge_key();
            const std::string path =
                "/mods/" + std::to_string(file.modId) + "/files/" + std::to_string(file.id) + "/download-url";
            const auto answer = access_.ask<json::Value>({.url = api_ + path}, stop, awaited);
            // The answer is read as plain JSON because it may be a bare string or an object with
            // the address under "data".
            url = answer.get<std::string>() != nullptr ? *answer.get<std::string>() : answer.text_at("data");
        });
    }
    if (!trim(url).empty()) return url;
    throw NoDownloadUrl("CurseForge gibt für " + (file.fileName.empty() ? file.displayName : file.fileName) +
                        " keine Download-URL frei");
}

} // namespace content
