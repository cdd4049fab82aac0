/*
 * Imitates the CurseForge API and its download host for tests. add_project() and add_file() store
 * JSON records, and answer() serves them: POST requests look up projects, files or fingerprints in
 * bulk, GET requests search or walk from a project to its files and their addresses. Both hosts
 * refuse a request without the right key. search(), files_of() and files_with() read the shared
 * lists without locking, as answer() already holds the mutex.
 */
#include "stand_ins/pretended_curseforge.h"

#include "core/crypto/crypto.h"
#include "core/text/text.h"

#include <cstring>

using json::Array, json::Object, json::Value;

namespace {

const PretendedAnswer forbidden{.status = 403, .body = "Forbidden", .type = "text/plain"};

PretendedAnswer with_data(const Value& content) {
    return {.body =
                json::write_compact_json(Object{{"data", content}, {"pagination", Object{{"index", 0}}}})};
}

/// MurmurHash2, as its author published it, of what is no white space.
std::uint32_t fingerprint_of(std::string bytes) {
    // Tab, line feed, carriage return and space go first, so the length mixed in below is that of
    // the remaining bytes.
    std::erase_if(bytes, [](char c) { return c == 9 || c == 10 || c == 13 || c == 32; });
    const std::uint32_t m = 0x5BD1E995;
    std::uint32_t h = 1 ^ static_cast<std::uint32_t>(bytes.size());
    for (std::size_t at = 0; at < bytes.size(); at += 4) {
        const std::size_t left = bytes.size() - at;
        // Starts at zero so that a short last block is filled up with zero bytes. Of 6 bytes, the
        // second round copies 2 and takes the shorter branch below.
        std::uint32_t k = 0;
        std::memcpy(&k, bytes.data() + at, std::min<std::size_t>(left, 4));
        h = left < 4 ? (h ^ k) * m : (h * m) ^ (((k * m) ^ ((k * m) >> 24)) * m);
    }
    h = (h ^ (h >> 13)) * m;
    return h ^ (h >> 15);
}

bool has(const Value& list, const Value& one) { return std::ranges::count(*list.get<Array>(), one) > 0; }

} // namespace

PretendedCurseForge::PretendedCurseForge(PretendedInternet& internet) : service_(internet) {
    service_.answer(api, "/v1/*", [this](const PretendedRequest& request) { return answer(request); });
}

void PretendedCurseForge::add_project(std::uint64_t id, const std::string& name, std::uint64_t class_id,
                                      const Object& changes) {
    const std::string number = std::to_string(id), logo = "https://media.forgecdn.net/" + number;
    Object project{
        {"id", id},
        {"gameId", 432},
        {"classId", class_id},
        {"name", name},
        {"summary", "About " + name},
        {"downloadCount", 7},
        {"logo",
         Object{{"id", 1}, {"title", ""}, {"url", logo + ".png"}, {"thumbnailUrl", logo + "-small.png"}}},
        {"links", Object{{"websiteUrl", "https://www.curseforge.com/minecraft/mc-mods/project-" + number},
                         {"wikiUrl", nullptr}}}};
    // Comes last so that a test can replace any default. The project is still filed under the id
    // argument.
    for (const auto& [member, value] : changes) project[member] = value;
    const std::lock_guard lock(mutex_);
    projects_[id] = project;
}

std::string PretendedCurseForge::add_file(const File& file) {
    const std::string bytes = file.bytes ? *file.bytes : jar_of(std::to_string(file.id));
    const std::string path = "/files/" + std::to_string(file.id), url = "https://" + cdn + path;
    // The download needs the key as well, so a client that sends it only to the API gets 403 here.
    service_.answer(cdn, path, [bytes](const PretendedRequest& request) {
        return request.header("x-api-key") == key
                   ? PretendedAnswer{.body = bytes, .type = "application/octet-stream"}
                   : forbidden;
    });
    Array dependencies;
    for (const std::uint64_t needed : file.needs)
        dependencies.push_back(Object{{"modId", needed}, {"relationType", 3}});
    Object record{{"id", file.id},
                  {"modId", file.project},
                  {"displayName", "File " + std::to_string(file.id)},
                  {"fileName", file.filename},
                  {"releaseType", 1},
                  {"isAvailable", true},
                  {"gameVersions", json::to_json_value(file.game_versions)},
                  {"downloadUrl", file.address == Address::listed ? url : Value()},
                  {"fileDate", "2026-01-01T00:00:00Z"},
                  {"fileLength", bytes.size()},
                  {"downloadCount", 5},
                  {"fileFingerprint", fingerprint_of(bytes)},
                  {"dependencies", dependencies},
                  {"hashes", Array{Object{{"algo", 2}, {"value", digest_hex(DigestKind::md5, bytes)}},
                                   Object{{"algo", 1}, {"value", digest_hex(DigestKind::sha1, bytes)}}}}};
    for (const auto& [member, value] : file.changes) record[member] = value;

    const std::lock_guard lock(mutex_);
    if (file.project != 0 && !projects_.contains(file.project))
        add_project(file.project, "Project " + std::to_string(file.project));
    // There are three cases. A listed address stands in the record and is given by "download-url";
    // a withheld one is null in the record and answered with 403; any other is null in the record,
    // but "download-url" gives it.
    if (file.address != Address::withheld) addresses_[file.id] = url;
    // The file added last comes first in every list of files.
    files_.insert(files_.begin(), record);
    return url;
}

// Makes the next `times` requests to the API fail with 503. It sets the count and doesn't add to
// what is left.
void PretendedCurseForge::stumble(std::size_t times) {
    const std::lock_guard lock(mutex_);
    stumbles_ = times;
}

PretendedAnswer PretendedCurseForge::answer(const PretendedRequest& request) {
    // Checked before the stumbles, so a request without the key doesn't use one up.
    if (request.header("x-api-key") != key) return forbidden;
    // Drops the query and then "/v1": "/v1/mods/7/files?index=0" becomes "/mods/7/files".
    const std::string path = request.path.substr(0, request.path.find('?')).substr(3);
    const std::lock_guard lock(mutex_);
    if (stumbles_ > 0) {
        --stumbles_;
        return {.status = 503, .body = "Service Unavailable", .type = "text/plain"};
    }
    if (request.method == "POST") {
        const Value question = json::parse(request.body);
        if (path == "/mods/files") return with_data(files_with("id", *question.find("fileIds")));
        Array found;
        if (path == "/mods") {
            for (const auto& [id, project] : projects_) {
                if (has(*question.find("modIds"), id)) found.push_back(project);
            }
            return with_data(found);
        }
        // Every POST path other than the two above is taken as a question for fingerprints.
        for (const Value& file : files_with("fileFingerprint", *question.find("fingerprints")))
            found.push_back(Object{{"id", *file.find("modId")}, {"file", file}});
        return with_data(Object{{"exactMatches", found}, {"isCacheBuilt", true}});
    }
    if (path == "/mods/search") return with_data(search(request));

    // "", "mods", project, "files", file, "download-url"
    const std::vector<std::string_view> parts = split(path, '/');
    // An id that isn't a number counts as 0 and gets 404 unless a test added a project 0.
    const std::uint64_t project = parse_number(parts.at(2)).value_or(0);
    if (!projects_.contains(project)) return {.status = 404};
    // The number of pieces tells the question: "/mods/7" has 3, "/mods/7/files" has 4, and
    // "/mods/7/files/9/download-url" has 6, with the file's id at index 4.
    if (parts.size() == 3) return with_data(projects_.at(project));
    if (parts.size() == 4) return with_data(files_of(project, request));
    const auto address = addresses_.find(parse_number(parts[4]).value_or(0));
    return address == addresses_.end() ? forbidden : with_data(address->second);
}

Array PretendedCurseForge::search(const PretendedRequest& request) const {
    // Without a version or loader, projects that have no files are found too; with either, at
    // least one file must fit.
    const bool is_narrowed = !(request.parameter("gameVersion") + request.parameter("modLoaderType")).empty();
    Array hits;
    for (const auto& [id, project] : projects_) {
        // The class is compared as text: the number 6 in the record is written as "6", as it
        // stands in the query.
        if (json::write_compact_json(*project.find("classId")) != request.parameter("classId")) continue;
        if (to_lower(project.text_at("name")).find(to_lower(request.parameter("searchFilter"))) ==
            std::string::npos)
            continue;
        if (!is_narrowed || !files_of(id, request).empty()) hits.push_back(project);
    }
    return hits;
}

Array PretendedCurseForge::files_of(std::uint64_t project, const PretendedRequest& request) const {
    // Requests name a loader by number, while files carry its name in "gameVersions" beside the
    // versions. For version 1.20.4 and loader 4, a file must have both "1.20.4" and "Fabric"
    // there. A loader number that isn't in this table makes at() throw.
    const std::map<std::string, std::string> loaders = {
        {"1", "Forge"}, {"4", "Fabric"}, {"5", "Quilt"}, {"6", "NeoForge"}};
    const std::string version = request.parameter("gameVersion"), loader = request.parameter("modLoaderType");
    Array files = files_with("modId", Array{project});
    std::erase_if(files, [&](const Value& file) {
        const Value& labels = *file.find("gameVersions");
        return (!version.empty() && !has(labels, version)) ||
               (!loader.empty() && !has(labels, loaders.at(loader)));
    });
    return files;
}

/// In an order of its own, not that of the question.
Array PretendedCurseForge::files_with(std::string_view member, const Value& values) const {
    Array files;
    // Walks the stored files and not the values asked for, so unknown values are left out silently
    // and a value asked for twice gives its file once.
    std::ranges::copy_if(files_, std::back_inserter(files),
                         [&](const Value& file) { return has(values, *file.find(member)); });
    return files;
}
