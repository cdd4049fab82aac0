/*
 * Talks to Modrinth's web API: it searches, fetches projects and versions singly or in bulk,
 * recognises files by their SHA-512, and downloads them. Bulk questions run through ask_for_many,
 * which leaves batching and the retry one by one to fetch_many_projects; questions about hashes
 * all end in ask_about_files. The search and the hash questions go out through send, where a copy
 * made by patient() puts its Patience in between. Small pure helpers build the search conditions,
 * judge hits and choose a version's main file. The download goes to the web client directly and so
 * passes by send.
 */
#include "content/modrinth.h"

#include "content/content_types.h"
#include "content/many_projects.h"
#include "content/modrinth_records.h"
#include "core/services.h"
#include "core/text/text.h"

#include <algorithm>

namespace {

struct ModrinthSearchResponse {
    std::vector<content::ModrinthMod> hits;
};

} // namespace

// Has to be declared before the search below first decodes such a response, and outside the
// unnamed namespace, since a specialization belongs in a namespace that encloses its template.
template <>
struct json::Describe<ModrinthSearchResponse> {
    static constexpr Field fields[] = {field<&ModrinthSearchResponse::hits>()};
    static constexpr Info info{"ModrinthSearchResponse", fields};
};

namespace content {
namespace {

using Texts = std::vector<std::string>;

/// Each condition in a list of its own: all must hold.
std::vector<Texts> build_modrinth_search_facets(const std::string& project_type, const GameFilter& filter) {
    // The outer list joins its conditions with "and", an inner one would join with "or". For a
    // mod, "1.20.1" and "Fabric" this gives
    // [["project_type:mod"],["versions:1.20.1"],["categories:fabric"]]. A blank version or loader
    // adds no condition, so it restricts nothing.
    std::vector<Texts> facets = {{"project_type:" + project_type}};
    if (const std::string version(trim(filter.game_version)); !version.empty())
        facets.push_back({"versions:" + version});
    if (const std::string_view loader = trim(filter.loader); !loader.empty())
        facets.push_back({"categories:" + to_lower_ascii(loader)});
    return facets;
}

std::string sort_index(const std::string& sort) {
    // Any word but these four, an empty one included, sorts by relevance, so a caller's text never
    // reaches the query unchecked.
    return sort == "downloads" || sort == "updated" || sort == "newest" || sort == "follows" ? sort
                                                                                             : "relevance";
}

/// What resource packs and shader packs are made for. All others are mod loaders, or "datapack".
constexpr std::string_view loaders_of_packs[] = {"minecraft", "iris", "optifine", "canvas", "vanilla"};

/// A number in base 62 of 64 bits. Modrinth refuses to look for several when one can't be any.
bool may_be_an_id(const std::string& text) {
    constexpr std::string_view digits = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
    // Eleven digits are enough for 64 bits: 62^10 is about 8.4e17 and 62^11 about 5.2e19, with
    // 2^64 (about 1.8e19) between them. Passing is no proof, as the largest eleven-digit texts lie
    // beyond 64 bits.
    return !text.empty() && text.size() <= 11 && text.find_first_not_of(digits) == text.npos;
}

std::optional<std::string> text_under(const json::Value& object, std::string_view key) {
    const std::string* text = object.find<std::string>(key);
    return text != nullptr ? std::optional(*text) : std::nullopt;
}

} // namespace

// The first file marked as primary, else the first of all, else null for a version without files.
// The pointer leads into files, so it is good only while this version lives and its list stays
// unchanged.
const ModrinthFile* ModrinthVersion::main_file() const {
    const auto primary = std::ranges::find(files, true, &ModrinthFile::primary);
    if (primary != files.end()) return &*primary;
    return files.empty() ? nullptr : &files.front();
}

bool ModrinthVersion::is_mod_or_data_pack() const {
    // One pack loader among them is enough to make it no mod: {"fabric", "iris"} gives false. A
    // version that names no loader gives false as well.
    return !loaders.empty() && std::ranges::find_first_of(loaders, loaders_of_packs) == loaders.end();
}

// Applies the conditions of build_modrinth_search_facets to a hit on this side, for the search
// that had to go without them. Both must change together, or the two ways of searching give
// different results. Loaders are compared without regard to case, because the facets lower theirs;
// versions must match exactly.
bool modrinth_hit_fits(const ModrinthMod& hit, std::string_view project_type, const GameFilter& filter) {
    const std::string_view version = trim(filter.game_version), loader = trim(filter.loader);
    const auto is_the_loader = [&](const std::string& category) {
        return equal_ignoring_ascii_case(category, loader);
    };
    return hit.project_type == project_type &&
           (version.empty() || std::ranges::count(hit.versions, version) > 0) &&
           (loader.empty() || std::ranges::any_of(hit.categories, is_the_loader));
}

Modrinth::Modrinth(const PlatformAccess& access, const Clock& clock)
    : access_(access), clock_(clock), api_(services_section("modrinth").text_at("api")) {}

Modrinth Modrinth::patient() const {
    Modrinth patient(*this);
    // The original keeps its own behaviour. Copies of the patient one share this Patience through
    // the pointer, and with it whatever it has learnt.
    patient.patience_ = std::make_shared<Patience>(clock_);
    return patient;
}

http::Response Modrinth::send(const http::Request& request, std::stop_token stop,
                              http::Admission admission) const {
    if (!patience_) return access_.send(request, std::move(stop), admission);
    // The caller's admission counts only without a Patience; with one, awaited_unless_paused takes
    // its place. stop is not moved here, since the lambda still refers to it.
    return patience_->ask([&] { return access_.send(request, stop, awaited_unless_paused); }, stop);
}

ModrinthModDetail Modrinth::fetch_modrinth_project(const std::string& project_id, std::stop_token stop,
                                                   http::Admission admission) const {
    return ask<ModrinthModDetail>({.url = api_ + "/project/" + path_part(project_id)}, stop, admission);
}

// Results come in the order in which the batches finish, and ids that can't be had are missing, so
// callers must match by id and not by position. 450 ids become three requests of 200, 200 and 50.
template <class T, class AskForOne>
std::vector<T> Modrinth::ask_for_many(const std::string& path, const Texts& ids, std::stop_token stop,
                                      http::Admission admission, AskForOne ask_for_one) const {
    const auto ask_for_all = [&](const Texts& some, std::stop_token inner) {
        const http::Form query = {{"ids", json::write_compact_json(some)}};
        return ask<std::vector<T>>({.url = api_ + path + query_part(query)}, inner, admission);
    };
    return fetch_many_projects<T>(ids, std::move(stop), ask_for_all, ask_for_one);
}

std::vector<ModrinthModDetail> Modrinth::fetch_modrinth_projects(const Texts& project_ids,
                                                                 std::stop_token stop) const {
    return ask_for_many<ModrinthModDetail>(
        "/projects", project_ids, std::move(stop), awaited,
        [&](const std::string& id, std::stop_token inner) { return fetch_modrinth_project(id, inner); });
}

ModrinthVersion Modrinth::fetch_modrinth_version(const std::string& version_id, std::stop_token stop) const {
    return ask<ModrinthVersion>({.url = api_ + "/version/" + path_part(version_id)}, stop, awaited);
}

std::vector<ModrinthVersion> Modrinth::fetch_modrinth_versions(Texts version_ids, std::stop_token stop,
                                                               http::Admission admission) const {
    // One impossible id would cost the whole batch its answer, so such ids are dropped first and
    // are simply missing from the result. When none is left, no request is made.
    std::erase_if(version_ids, [](const std::string& id) { return !may_be_an_id(id); });
    return ask_for_many<ModrinthVersion>(
        "/versions", version_ids, std::move(stop), admission,
        [&](const std::string& id, std::stop_token inner) { return fetch_modrinth_version(id, inner); });
}

std::vector<ModrinthVersion> Modrinth::fetch_modrinth_project_versions(const std::string& project_id,
                                                                       const GameFilter& filter,
                                                                       std::stop_token stop,
                                                                       http::Admission admission) const {
    // An empty part of the filter asks for no restriction, so an empty filter gives the versions
    // for every game and loader.
    http::Form query;
    if (!filter.game_version.empty())
        query.emplace_back("game_versions", json::write_compact_json(Texts{filter.game_version}));
    if (!filter.loader.empty()) query.emplace_back("loaders", json::write_compact_json(Texts{filter.loader}));
    const std::string url = api_ + "/project/" + path_part(project_id) + "/version" + query_part(query);
    return ask<std::vector<ModrinthVersion>>({.url = url}, stop, admission);
}

ModrinthVersion Modrinth::pick_modrinth_version(const std::string& project_id, const GameFilter& filter,
                                                std::string_view channel, std::stop_token stop) const {
    std::vector<ModrinthVersion> versions = fetch_modrinth_project_versions(project_id, filter, stop);
    // An empty list is a real answer and gets a type of its own: callers such as find_on_modrinth
    // tell "there is none" from a failed request by it.
    if (versions.empty())
        throw NoFittingVersion("Keine kompatible Modrinth-Version für Projekt " + project_id + " gefunden");
    // For "beta" the order is beta, release, beta; for any other channel release, release, beta.
    // The repeated type finds nothing new and does no harm. Within a type the first in Modrinth's
    // order wins, and if there are only others, such as alphas, the first of the list is taken.
    for (const std::string_view type : {channel == "beta" ? "beta" : "release", "release", "beta"}) {
        const auto found = std::ranges::find(versions, type, &ModrinthVersion::version_type);
        if (found != versions.end()) return std::move(*found);
    }
    return std::move(versions.front());
}

std::vector<ModrinthMod> Modrinth::query_modrinth_search(const Search& search, std::stop_token stop,
                                                         http::Admission admission) const {
    const std::string project_type = modrinth_project_type(search.content_type);
    http::Form query = {
        {"query", search.query},
        {"facets", json::write_compact_json(build_modrinth_search_facets(project_type, search.filter))},
        {"index", sort_index(search.sort)},
        {"limit", std::to_string(search.limit)},
        {"offset", std::to_string(search.offset)}};
    // Reads query anew at each call, so the second request lacks the facets once they are erased
    // below.
    const auto request = [&] { return http::Request{.url = api_ + "/search" + query_part(query)}; };

    std::optional<http::Response> sifted;
    try {
        sifted = send(request(), stop, admission);
    } catch (const http::TimedOut&) {
        throw; // it would be as silent once more
    } catch (const Error&) {
    }
    // Only a failed request or a refusing status leads to the second try. A good status whose body
    // can't be decoded throws from here to the caller.
    if (sifted && sifted->ok()) return PlatformAccess::decode<ModrinthSearchResponse>(*sifted).hits;
    sifted.reset();

    std::erase_if(query, [](const auto& pair) { return pair.first == "facets"; });
    std::vector<ModrinthMod> hits = ask<ModrinthSearchResponse>(request(), stop, admission).hits;
    // Limit and offset were applied before this sifting, so a page may come back short: of 20 hits
    // perhaps 5 fit. A short page therefore doesn't mean that there are no more.
    std::erase_if(
        hits, [&](const ModrinthMod& hit) { return !modrinth_hit_fits(hit, project_type, search.filter); });
    return hits;
}

VersionsOfFiles Modrinth::find_versions_of_files(const Texts& sha512s, std::stop_token stop) const {
    return ask_about_files("/version_files", {}, sha512s, stop);
}

VersionsOfFiles Modrinth::find_newest_versions(const Texts& sha512s, const GameFilter& filter,
                                               std::stop_token stop) const {
    json::Object question;
    // "vanilla" stands for playing without a loader, so it is no condition to ask for.
    if (!filter.loader.empty() && filter.loader != "vanilla")
        question["loaders"] = json::Array{filter.loader};
    if (!filter.game_version.empty()) question["game_versions"] = json::Array{filter.game_version};
    return ask_about_files("/version_files/update", std::move(question), sha512s, stop);
}

VersionsOfFiles Modrinth::find_newest_packs(const Texts& sha512s, const std::string& game_version,
                                            std::stop_token stop) const {
    // Asks without a loader first. Where the newest version turns out to be a mod or data pack,
    // its hash is asked about again with the pack loaders only.
    VersionsOfFiles newest = find_newest_versions(sha512s, {game_version}, stop);
    Texts hidden; // by a mod or data pack that was published later
    for (auto& [sha512, version] : newest) {
        pass_over_errors([&] {
            if (!json::read_record_value<ModrinthVersion>(version.record).is_mod_or_data_pack()) return;
            // Keeps just the project's id, so that the file still counts as known if the second
            // question finds no pack for it. An entry whose record can't be read stays as it came.
            version = {{}, version.project_id, {}, {}};
            hidden.push_back(sha512);
        });
    }
    json::Object question{{"loaders", json::Array(std::begin(loaders_of_packs), std::end(loaders_of_packs))}};
    if (!game_version.empty()) question["game_versions"] = json::Array{game_version};
    VersionsOfFiles packs = ask_about_files("/version_files/update", std::move(question), hidden, stop);
    // merge moves over only the hashes that packs lacks: an answer to the second question wins
    // over the emptied entry, and all others come from the first.
    packs.merge(newest);
    return packs;
}

VersionsOfFiles Modrinth::ask_about_files(const std::string& path, json::Object question,
                                          const Texts& sha512s, std::stop_token stop) const {
    // Nothing to ask about costs no request; find_newest_packs relies on this when no pack was
    // hidden.
    if (sha512s.empty()) return {};
    question["hashes"] = json::Array(sha512s.begin(), sha512s.end());
    question["algorithm"] = "sha512";
    auto answer = PlatformAccess::read_lookup<json::Object>(
        send(http::Request::json("POST", api_ + path, question), stop, awaited));

    VersionsOfFiles versions;
    // Goes by the hashes asked for, so anything else in the answer is ignored. Hashes that
    // Modrinth doesn't know are missing from the result.
    for (const std::string& sha512 : sha512s) {
        const auto found = answer.find(sha512);
        if (found == answer.end()) continue;
        json::Value& version = found->second;
        // The braces evaluate from left to right: the three texts are copied out before the record
        // itself is moved away.
        versions[sha512] = {text_under(version, "id"), text_under(version, "project_id"),
                            text_under(version, "name"), std::move(version)};
    }
    return versions;
}

http::ReceivedFile Modrinth::download_modrinth_file(const ModrinthFile& file,
                                                    const std::filesystem::path& target, std::stop_token stop,
                                                    WantedDigests also) const {
    http::Response response =
        access_.web.request_file(access_.mod_platform_client(), {.url = file.url}, stop);
    response.fail_unless_ok(http::Wording::full);
    // Asked for whatever the caller wants, because the comparison below needs it.
    also.sha512 = true;
    http::ReceivedFile received(response, {target, {.also = also}});
    // A file for which Modrinth gives no SHA-512 is handed over uncompared. Hex digits may differ
    // in case.
    if (file.hashes.sha512 && !equal_ignoring_ascii_case(*file.hashes.sha512, received.digests().sha512))
        throw http::WrongFile(http::WrongFile::Fault::sha512,
                              "Download-Prüfsumme stimmt nicht mit Modrinth überein.");
    return received;
}

} // namespace content
