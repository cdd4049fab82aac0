/*
 * Publishes modpacks, resource pack releases, mandatory mods and files for tests to download. The
 * add_ and set_ methods build JSON records with working defaults, over which a test lays its own
 * changes. host_file() puts the bytes into the pretended internet, and the records carry the
 * resulting address and SHA-256, so a download agrees with its record unless a test changes that.
 * The handlers read releases_ and details_ under the mutex at each request, so what a test adds
 * later shows up at once.
 */
#include "stand_ins/pretended_catalog.h"

#include "core/crypto/crypto.h"
#include "core/text/text.h"

using json::Array, json::Object, json::Value;

namespace {

PretendedAnswer found(const Value& body) { return {.body = json::write_compact_json(body)}; }

} // namespace

PretendedCatalog::PretendedCatalog(PretendedInternet& internet) : internet_(internet) {
    service_.answer(site, "/api/modpacks*",
                    [this](const PretendedRequest& request) { return modpacks(request); });
    // It sends all that it has, whatever it is asked.
    service_.answer(content, "/api/content-catalog", [this](const PretendedRequest&) {
        const std::lock_guard lock(mutex_);
        return found(Object{{"items", releases_}, {"count", releases_.size()}});
    });
}

std::string PretendedCatalog::host_file(const std::string& name, const std::string& bytes) {
    // Encoding keeps a name with slashes in one piece: "config/a.txt" is hosted as
    // "/files/config%2Fa.txt".
    const std::string path = "/files/" + percent_encode(name);
    internet_.answer(content, path, PretendedAnswer{.body = bytes, .type = "application/octet-stream"});
    return "https://" + content + path;
}

void PretendedCatalog::add_release(const std::string& project, const std::string& release,
                                   const std::string& filename, const Object& changes) {
    const std::string bytes = jar_of(release), url = host_file(release, bytes);
    const std::lock_guard lock(mutex_);
    // The year grows with the number of releases so far: the first is published in 2026, the third
    // in 2028. That makes each one the newest, unless `changes` sets another "publishedAt".
    Object item{{"projectId", project},
                {"releaseId", release},
                {"name", "Pack " + project},
                {"description", "About " + project},
                {"contentType", "resourcepack"},
                {"publisher", "torvane"},
                {"gameVersions", Array{"1.20.4"}},
                {"filename", filename},
                {"downloadUrl", url},
                {"sha256", sha256_hex(bytes)},
                {"size", bytes.size()},
                {"publishedAt", std::to_string(2026 + releases_.size()) + "-01-01T00:00:00Z"}};
    for (const auto& [key, value] : changes) item[key] = value;
    releases_.push_back(item);
}

Object PretendedCatalog::mandatory_file(const std::string& filename, const std::string& bytes) {
    return {
        {"filename", filename}, {"downloadUrl", host_file(filename, bytes)}, {"sha256", sha256_hex(bytes)}};
}

Object PretendedCatalog::modpack_mod(const std::string& id, const std::string& filename,
                                     const std::string& bytes) {
    return {{"id", id},
            {"source", "url"},
            {"fileName", filename},
            {"fileUrl", host_file(filename, bytes)},
            {"fileHash", sha256_hex(bytes)},
            {"required", true}};
}

Object PretendedCatalog::modpack_file(const std::string& path, const std::string& bytes) {
    return {{"path", path},
            {"fileName", path.substr(path.rfind('/') + 1)},
            {"fileUrl", host_file(path, bytes)},
            {"fileHash", sha256_hex(bytes)}};
}

void PretendedCatalog::set_mandatory_mods(const Array& mods) {
    internet_.answer(content, "/api/mandatory-mods", found(Object{{"mods", mods}}));
}

void PretendedCatalog::set_modpack(const std::string& id, const Array& mods, const Array& files,
                                   const Object& changes) {
    Object modpack{{"id", id},
                   {"name", "Pack " + id},
                   {"mcVersion", "1.20.4"},
                   {"loader", "fabric"},
                   {"loaderVersion", "0.15.7"},
                   {"version", "1"},
                   {"projectId", "project-" + id},
                   {"projectName", "Project " + id},
                   {"modCount", mods.size()},
                   {"downloads", 7}};
    for (const auto& [key, value] : changes) modpack[key] = value;
    const std::lock_guard lock(mutex_);
    // Filed under the id argument, even if `changes` gives the record another "id".
    details_[id] = Object{{"modpack", modpack}, {"mods", mods}, {"files", files}};
}

Value PretendedCatalog::detail_of(const std::string& id) {
    const std::lock_guard lock(mutex_);
    return details_.at(id);
}

// One pass serves both questions. The detail of a pack is returned as soon as its encoded id fits
// the whole path; meanwhile the list grows, but only for game=minecraft, so another game gets an
// empty list. Any other path, such as one below a pack's own, ends in the 404.
PretendedAnswer PretendedCatalog::modpacks(const PretendedRequest& request) {
    const std::lock_guard lock(mutex_);
    Array list;
    for (const auto& [id, detail] : details_) {
        if (request.path == "/api/modpacks/" + percent_encode(id)) return found(detail);
        if (request.parameter("game") == "minecraft") list.push_back(*detail.find("modpack"));
    }
    if (request.path.starts_with("/api/modpacks?")) return found(Object{{"modpacks", list}});
    return {.status = 404, .body = R"({"error":"not found"})"};
}
