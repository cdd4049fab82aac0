/*
 * Keeps projects and versions in memory and answers the API's requests from them. A request first
 * passes the limit in answer; find then picks the lookup by the path, and the helpers build JSON
 * from the stored records. The order in which versions were added stands for their age. A
 * withdrawn project loses only its own record: its versions stay stored, and the lookups that must
 * hide them ask whether the project is still there. The public methods that touch this data take
 * the mutex, and the private helpers rely on answer holding it.
 */
#include "stand_ins/pretended_modrinth.h"

#include "core/crypto/crypto.h"
#include "core/tasks/tasks.h"
#include "core/text/text.h"

#include <gtest/gtest.h>

#include <cmath>

using json::Array, json::Object, json::Value;

namespace {

PretendedAnswer found(const Value& body) { return {.body = json::write_compact_json(body)}; }

// Works on a copy and replaces whole members: a change to "hashes" must bring all the digests,
// since nested objects aren't merged.
Value changed(Value record, const Object& changes) {
    for (const auto& [key, value] : changes) record[key] = value;
    return record;
}

/// No wish, or one of the wished values is in the list.
bool offers(const Value& list, const Value& wished) {
    if (wished.is_null()) return true;
    // No wish and an empty list of wishes differ: null fits everything, [] fits nothing. For the
    // list ["fabric", "quilt"] the wish ["forge", "quilt"] fits.
    return std::ranges::any_of(*wished.get<Array>(), [&](const Value& one) {
        return std::ranges::count(*list.get<Array>(), one) > 0;
    });
}

// A parameter holds JSON text, such as ["fabric"]. One that is missing or empty becomes null,
// which offers takes as no wish.
Value json_parameter(const PretendedRequest& request, std::string_view name) {
    return request.parameter(name).empty() ? Value() : json::parse(request.parameter(name));
}

} // namespace

// An empty id is told as null, not as an empty string.
Value PretendedModrinth::dependency(const std::string& project, const std::string& version,
                                    const std::string& type) {
    return Object{{"project_id", project.empty() ? Value() : project},
                  {"version_id", version.empty() ? Value() : version},
                  {"file_name", nullptr},
                  {"dependency_type", type}};
}

PretendedModrinth::PretendedModrinth(PretendedInternet& internet) : internet_(internet) {
    // The handler uses this object's data. service_ is the last member, so it is made after that
    // data and destroyed before it.
    service_.answer(api, "/v2/*", [this](const PretendedRequest& request) { return answer(request); });
}

// Projects are found by id alone; the slug is only told. Adding an id again replaces its record,
// and its versions stay.
void PretendedModrinth::add_project(const std::string& id, const std::string& title, const std::string& type,
                                    const Object& changes) {
    const std::lock_guard lock(mutex_);
    projects_[id] = changed(Object{{"id", id},
                                   {"slug", to_lower(id)},
                                   {"project_type", type},
                                   {"title", title},
                                   {"description", "About " + title},
                                   {"body", "All about " + title},
                                   {"downloads", 7},
                                   {"followers", 3},
                                   {"icon_url", "https://" + cdn + "/" + id + ".png"},
                                   {"client_side", "required"},
                                   {"server_side", "optional"},
                                   {"license", Object{{"id", "MIT"}}}},
                            changes);
}

// The file is served straight from the cdn, so downloads don't count against the limit on API
// requests. The digests are those of the served bytes unless file_changes gives others, and
// lookups then go by the changed ones.
std::string PretendedModrinth::add_version(const Version& version) {
    const std::string bytes = version.bytes ? *version.bytes : jar_of(version.id);
    const std::string path = "/data/" + percent_encode(version.id),
                      sha512 = digest_hex(DigestKind::sha512, bytes);
    internet_.answer(cdn, path, PretendedAnswer{.body = bytes, .type = "application/java-archive"});
    const Value file =
        changed(Object{{"url", "https://" + cdn + path},
                       {"filename", version.filename},
                       {"primary", true},
                       {"size", bytes.size()},
                       {"file_type", nullptr},
                       {"hashes", Object{{"sha512", sha512}, {"sha1", digest_hex(DigestKind::sha1, bytes)}}}},
                version.file_changes);

    // add_project locks again, which works because the mutex is recursive. The size of versions_
    // is read before the new one is appended, since it is the index that the new one will have.
    const std::lock_guard lock(mutex_);
    if (!projects_.contains(version.project)) add_project(version.project, version.project);
    // Of several versions with one file it names the first.
    version_by_sha512_.try_emplace(file.find("hashes")->text_at("sha512"), versions_.size());
    versions_.push_back(changed(Object{{"id", version.id},
                                       {"project_id", version.project},
                                       {"name", "Version " + version.id},
                                       {"version_number", version.id},
                                       {"version_type", version.type},
                                       {"game_versions", json::to_json_value(version.game_versions)},
                                       {"loaders", json::to_json_value(version.loaders)},
                                       {"date_published", "2026-01-01T00:00:00Z"},
                                       {"downloads", 5},
                                       {"changelog", nullptr},
                                       {"files", Array{file}},
                                       {"dependencies", version.dependencies}},
                                version.changes));
    return "https://" + cdn + path;
}

// The versions must stay in place, because version_by_sha512_ holds indexes into their array.
// Adding a version to this project later makes the project again, and its old versions show up
// with it.
void PretendedModrinth::withdraw(const std::string& project) {
    const std::lock_guard lock(mutex_);
    projects_.erase(project);
}

Value PretendedModrinth::version(const std::string& id) const {
    const std::lock_guard lock(mutex_);
    // The id has to be one that was added: the result of the search is used without a check for
    // the end.
    return *std::ranges::find(versions_, id, [](const Value& each) { return each.text_at("id"); });
}

void PretendedModrinth::limit_requests(double at_once, double a_second) {
    const std::lock_guard lock(mutex_);
    // Starts with a full allowance, whatever was used up before, and counts refusals anew.
    limit_ = {at_once, a_second, at_once, clock_.steady_now()};
    refusals_ = 0;
}

std::size_t PretendedModrinth::refusals() const {
    const std::lock_guard lock(mutex_);
    return refusals_;
}

// Every 10 real milliseconds both clocks go on by 500, so time runs about fifty times as fast.
// They have to move together, or a launcher would have waited long enough by its own clock while
// the allowance here had hardly grown. This object and the launcher's clock must outlive the
// thread.
std::jthread PretendedModrinth::hurry(Clock& launchers) {
    return std::jthread([this, &launchers](std::stop_token stop) {
        while (sleep_for(std::chrono::milliseconds(10), stop)) {
            clock_.advance(std::chrono::milliseconds(500));
            launchers.advance(std::chrono::milliseconds(500));
        }
    });
}

// A failed expectation marks the test as failed, but the request is still answered.
PretendedAnswer PretendedModrinth::answer(const PretendedRequest& request) {
    EXPECT_NE(request.header("user-agent"), "") << "Modrinth wants to know who asks";
    EXPECT_EQ(request.header("x-api-key"), "") << "somebody else's key";

    const std::lock_guard lock(mutex_);
    const auto now = clock_.steady_now();
    const double passed = std::chrono::duration<double>(now - limit_.at).count();
    // The allowance grows with the time passed, up to at_once. With 300 and 5, 260 left and 2
    // seconds later it is 270; after a long pause it is 300 and no more.
    limit_.left = std::min(limit_.at_once, limit_.left + passed * limit_.a_second);
    limit_.at = now;
    // A request needs a whole unit, and a refused one takes nothing. At 5 a second, 0.4 left grows
    // to 0.9 after 0.1 seconds, which is refused; 0.1 seconds later it is 1.4, so the next passes
    // and leaves 0.4.
    const bool is_refused = limit_.left < 1;
    if (!is_refused) --limit_.left;
    refusals_ += is_refused;

    PretendedAnswer answer =
        is_refused ? PretendedAnswer{.status = 429,
                                     .body = R"({"error":"ratelimit_error","description":"slow down"})"}
                   : find(request);
    // Fractions are cut off, so 0.9 left is told as 0 and a launcher doesn't count on a request
    // that would be refused.
    const auto text_of = [](double number) { return std::to_string(static_cast<int>(number)); };
    // Refused and answered requests both carry these. The reset is the number of seconds until the
    // allowance is full, rounded up: with 289 of 300 left at 5 a second, 2.2 becomes 3.
    answer.headers = {
        {"X-Ratelimit-Limit", text_of(limit_.at_once)},
        {"X-Ratelimit-Remaining", text_of(limit_.left)},
        {"X-Ratelimit-Reset", text_of(std::ceil((limit_.at_once - limit_.left) / limit_.a_second))}};
    return answer;
}

PretendedAnswer PretendedModrinth::find(const PretendedRequest& request) const {
    std::vector<std::string> path; // below "/v2"
    // The query is cut off first, so that slashes in it don't count, and then the four characters
    // of "/v2/". Parts are decoded after the split, which keeps an encoded slash inside its id.
    const std::string below = request.path.substr(0, request.path.find('?')).substr(4);
    for (const std::string_view part : split(below, '/')) path.push_back(percent_decode(part));

    if (path[0] == "search") return found(search(request));
    if (path[0] == "version_files" && request.method == "POST")
        return found(look_up(json::parse(request.body), path.back() == "update"));
    if (path[0] == "projects") {
        const Value ids = json_parameter(request, "ids");
        Array known;
        for (const Value& id : *ids.get<Array>()) {
            // Unknown and withdrawn projects are left out without an error. The others come in the
            // order asked for.
            if (const auto project = projects_.find(*id.get<std::string>()); project != projects_.end())
                known.push_back(project->second);
        }
        return found(known);
    }
    if (path[0] == "versions") {
        const Value ids = json_parameter(request, "ids");
        // "V1" passes, while "my-pack" doesn't because of its dash. The character is taken as
        // unsigned, since isalnum is undefined for negative values.
        const auto is_no_number = [](const Value& id) {
            const std::string& text = *id.get<std::string>();
            return text.size() > 11 ||
                   !std::ranges::all_of(text, [](unsigned char c) { return std::isalnum(c); });
        };
        // Its ids are numbers in base 62, and one text that is none spoils the whole question.
        if (std::ranges::any_of(*ids.get<Array>(), is_no_number))
            return {.status = 400, .body = R"({"error":"invalid_input","description":"Invalid base62"})"};
        // These come in the order they were added, not in the order asked for, and an id asked for
        // twice gives one entry.
        Array known;
        std::ranges::copy_if(versions_, std::back_inserter(known), [&](const Value& each) {
            return std::ranges::count(*ids.get<Array>(), *each.find("id")) > 0 &&
                   projects_.contains(each.text_at("project_id"));
        });
        return found(known);
    }
    // A version that is unknown, or whose project was withdrawn, falls through to the 404 at the
    // end.
    if (path[0] == "version" && path.size() == 2) {
        for (const Value& each : versions_) {
            if (each.text_at("id") == path[1] && projects_.contains(each.text_at("project_id")))
                return found(each);
        }
    }
    if (path[0] == "project" && path.size() > 1 && projects_.contains(path[1])) {
        if (path.size() == 2) return found(projects_.at(path[1]));
        // Whatever follows the project's id, the answer is its list of versions; without
        // parameters that is all of them.
        return found(versions_of(path[1], json_parameter(request, "game_versions"),
                                 json_parameter(request, "loaders")));
    }
    return {.status = 404,
            .body = R"({"error":"not_found","description":"the requested route does not exist"})"};
}

Array PretendedModrinth::versions_of(const std::string& project, const Value& game_versions,
                                     const Value& loaders) const {
    const auto its_project = projects_.find(project);
    // A withdrawn project isn't found here and so doesn't count as a modpack: its versions are
    // then filtered by loader.
    const bool is_modpack =
        its_project != projects_.end() && its_project->second.text_at("project_type") == "modpack";
    Array fitting;
    // Walks backwards to put the newest first. look_up relies on this when it takes the front one
    // as the update.
    std::copy_if(versions_.rbegin(), versions_.rend(), std::back_inserter(fitting),
                 [&](const Value& version) {
                     return version.text_at("project_id") == project &&
                            offers(*version.find("game_versions"), game_versions) &&
                            (is_modpack || offers(*version.find("loaders"), loaders));
                 });
    return fitting;
}

Value PretendedModrinth::search(const PretendedRequest& request) const {
    const Value facets = json_parameter(request, "facets");
    Array hits;
    for (const auto& [id, project] : projects_) {
        // Case doesn't matter, and an empty query is found in every title.
        if (to_lower(project.text_at("title")).find(to_lower(request.parameter("query"))) ==
            std::string::npos)
            continue;
        // The facts are what facets are compared with, such as "project_type:mod",
        // "versions:1.20.4" and "categories:fabric". Loaders appear among the categories.
        Object lists{{"versions", Array()}, {"categories", Array()}};
        Array facts{"project_type:" + project.text_at("project_type")};
        for (const Value& version : versions_of(id, {}, {})) {
            for (const auto& [from, to] :
                 {std::pair("game_versions", "versions"), std::pair("loaders", "categories")}) {
                for (const Value& one : *version.find(from)->get<Array>()) {
                    lists[to].get<Array>()->push_back(one);
                    // The inner parentheses are needed: to and ":" are both plain C strings, which
                    // can't be added to each other.
                    facts.push_back(to + (":" + *one.get<std::string>()));
                }
            }
        }
        // Each inner list of facets is a choice, and all the lists must be met:
        // [["project_type:mod"], ["versions:1.20.4", "versions:1.21"]] wants a mod for either
        // version.
        if (!facets.is_null() &&
            !std::ranges::all_of(*facets.get<Array>(), [&](const Value& any) { return offers(facts, any); }))
            continue;
        // The lists gathered from the versions win over members of the same name in the project.
        // There are no pages, so the total is the number of hits given.
        hits.push_back(changed(changed(project, lists), {{"project_id", id}, {"author", "somebody"}}));
    }
    return Object{{"hits", hits}, {"total_hits", hits.size()}};
}

// Answers with an object from digest to version. With V1 and then V2 fitting the wishes, V1's
// digest gives V2 if the newest is wanted, else V1. Unknown digests are left out.
Value PretendedModrinth::look_up(const Value& question, bool newest) const {
    EXPECT_EQ(question.text_at("algorithm"), "sha512");
    const auto wish = [&](std::string_view key) {
        return question.find(key) != nullptr ? *question.find(key) : Value();
    };
    Object known;
    for (const Value& hash : *question.find("hashes")->get<Array>()) {
        const auto place = version_by_sha512_.find(*hash.get<std::string>());
        if (place == version_by_sha512_.end()) continue;
        const Value& own = versions_[place->second];
        // Only the plain lookup hides a withdrawn project's files; the one for updates still
        // answers for them.
        if (!newest && !projects_.contains(own.text_at("project_id"))) continue;
        const Array offered =
            newest ? versions_of(own.text_at("project_id"), wish("game_versions"), wish("loaders"))
                   : Array{own};
        // When no version fits the wishes, the digest is missing from the answer. The version
        // found may also be the one that was asked about.
        if (!offered.empty()) known[place->first] = offered.front();
    }
    return known;
}
