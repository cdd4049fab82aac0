// Searches and listings of Modrinth, CurseForge and the maker's catalogue, and who gets to see the key.
#include "content/content_fixture.h"
#include "content/curseforge.h"
#include "content/curseforge_records.h"

namespace {

class ContentPlatformsTest : public ContentTest {
protected:
    // merge keeps keys that are already there, so the test's own arguments win over these
    // defaults: with narrowed the limit stays 5 and does not become 20.
    Value search(const std::string& platform, Object arguments = {}) {
        arguments.merge(Object{{"query", ""}, {"contentType", "mod"}, {"limit", 20u}, {"offset", 0u}});
        return call("search_" + platform + "_mods", arguments);
    }
    // Needs at least one recorded request, so it must not be called straight after
    // forget_requests().
    PretendedRequest last_request() const { return internet.requests().back(); }
    // Overwrites each name with the value of that parameter, so the values come back in the order
    // asked for: after a search with narrowed, {"limit", "offset"} becomes {"5", "10"}.
    Names last_parameters(Names names) const {
        for (std::string& name : names) name = last_request().parameter(name);
        return names;
    }

    // The ampersand in the query would split it in two if it were sent unencoded. The loader is
    // capitalised here but has to reach Modrinth as "fabric".
    const Object narrowed{{"query", "a & b"},   {"gameVersion", "1.20.4"},
                          {"loader", "Fabric"}, {"sort", "downloads"},
                          {"limit", 5u},        {"offset", 10u}};
};

TEST_F(ContentPlatformsTest, ModrinthSiftsItsHitsOrElseTheLauncherDoes) {
    // Apart from "fits", each project misses the narrowed search in one respect: "forge" by its
    // loader, "newer" by its game version and the shader by its type.
    for (const char* project : {"fits", "forge", "newer"}) modrinth.add_project(project, "A & B");
    modrinth.add_project("shader", "A & B", "shader");
    modrinth.add_version({.id = "1", .project = "fits", .filename = "a.jar"});
    modrinth.add_version({.id = "2", .project = "forge", .filename = "a.jar", .loaders = {"forge"}});
    modrinth.add_version({.id = "3", .project = "newer", .filename = "a.jar", .game_versions = {"1.21"}});
    modrinth.add_version({.id = "4", .project = "shader", .filename = "a.jar"});

    EXPECT_EQ(rows(search("modrinth", narrowed), {"slug", "title"}), Names{"fits A & B"});
    EXPECT_EQ(last_parameters({"query", "facets", "index", "limit", "offset"}),
              (Names{"a & b", R"([["project_type:mod"],["versions:1.20.4"],["categories:fabric"]])",
                     "downloads", "5", "10"}));
    // An unknown sort order falls back to relevance, and without a version and a loader only the
    // project type is left in the facets.
    EXPECT_EQ(rows(search("modrinth", {{"sort", "whatever"}}), {"slug"}), (Names{"fits", "forge", "newer"}));
    EXPECT_EQ(last_parameters({"facets", "index"}), (Names{R"([["project_type:mod"]])", "relevance"}));

    const auto hit = [](const char* slug, const char* type, const char* version, const char* loader) {
        return Object{{"project_id", slug},
                      {"slug", slug},
                      {"title", slug},
                      {"description", ""},
                      {"author", ""},
                      {"downloads", 0u},
                      {"project_type", type},
                      {"versions", Array{version}},
                      {"categories", Array{loader}}};
    };
    const Array all{hit("fits", "mod", "1.20.4", "fabric"), hit("forge", "mod", "1.20.4", "forge"),
                    hit("newer", "mod", "1.21", "fabric"), hit("shader", "shader", "1.20.4", "fabric")};
    // Refuses a search that carries facets and otherwise returns the four hits unsifted. The
    // launcher therefore has to ask again without facets and sift by type, version and loader
    // itself, which leaves only "fits".
    internet.answer(PretendedModrinth::api, "/v2/search", [all](const PretendedRequest& request) {
        if (!request.parameter("facets").empty()) return PretendedAnswer{.status = 400};
        return PretendedAnswer{.body = text(Object{{"hits", all}})};
    });
    EXPECT_EQ(rows(search("modrinth", narrowed), {"slug"}), Names{"fits"});
    EXPECT_EQ(search("modrinth", {{"contentType", "world"}}), "Unbekannter Inhaltstyp: world");
}

TEST_F(ContentPlatformsTest, IdsAndVersionsAreEncoded) {
    // Unencoded, the slash would add a path segment, the question mark would begin the query and
    // the hash would cut off the rest. The version does the same to a query parameter with its
    // ampersand, and its quotes would break a list written as JSON.
    const std::string odd = "a/b?c#d", version = R"(1.20 "pre"&x)";
    modrinth.add_project(odd, "Odd");
    modrinth.add_version({.id = odd, .project = odd, .filename = "odd.jar", .game_versions = {version}});
    modrinth.add_version({.id = "plain", .project = odd, .filename = "plain.jar"});
    catalog.set_mandatory_mods({});

    EXPECT_EQ(call("get_modrinth_mod", {{"projectId", odd}}).text_at("title"), "Odd");
    EXPECT_EQ(last_request().path, "/v2/project/a%2Fb%3Fc%23d");
    // The version added later is listed first; the game version in the next call then leaves only
    // the odd one.
    EXPECT_EQ(rows(call("get_modrinth_versions", {{"projectId", odd}}), {"id"}), (Names{"plain", odd}));
    EXPECT_EQ(rows(call("get_modrinth_versions", {{"projectId", odd}, {"gameVersion", version}}), {"id"}),
              Names{odd});
    EXPECT_EQ(ask("download_modrinth_mod", {{"versionId", odd}}).text_at("filename"), "odd.jar");
    call("fetch_mandatory_mods_list", {{"mcVersion", version}, {"loader", "fabric"}});
    EXPECT_EQ(last_parameters({"mc_version", "loader"}), (Names{version, "fabric"}));

    // Cleared so that the count at the end covers the dot ids alone. Encoding leaves dots as they
    // are, and as path segments they would be resolved away and lead to another address, so such
    // ids are refused before a request is made.
    internet.forget_requests();
    for (const std::string dots : {".", ".."}) {
        EXPECT_EQ(call("get_modrinth_versions", {{"projectId", dots}}), "Ungültige ID: " + dots);
        EXPECT_EQ(ask("download_modrinth_mod", {{"versionId", dots}}), "Ungültige ID: " + dots);
    }
    EXPECT_EQ(internet.requests().size(), 0u);
}

TEST_F(ContentPlatformsTest, CurseForgeIsSearchedAndItsFilesAreSiftedByTheirNames) {
    curseforge.add_project(7, "A & B");
    curseforge.add_project(8, "A & B Textures", 12);
    // Every file carries the labels of three loaders, so the labels cannot tell the files apart
    // and only the names decide.
    const Names all_loaders{"1.20.4", "Fabric", "Forge", "NeoForge"};
    std::uint64_t file = 0;
    for (const char* name : {"a.jar", "a-fabric.jar", "a-Forge.jar", "a-neoforge.jar", "a-fabric+forge.jar"})
        curseforge.add_file({.id = ++file, .project = 7, .filename = name, .game_versions = all_loaders});

    EXPECT_EQ(rows(search("curseforge", narrowed), {"id", "name"}), Names{"7 A & B"});
    // Type, loader and sort order go out as numbers: mod as class 6, Fabric as loader 4 and
    // downloads as sort field 6.
    EXPECT_EQ(last_parameters({"gameId", "searchFilter", "classId", "gameVersion", "modLoaderType",
                               "sortField", "pageSize", "index"}),
              (Names{"432", "a & b", "6", "1.20.4", "4", "6", "5", "10"}));
    EXPECT_EQ(rows(search("curseforge", {{"contentType", "resourcepack"}}), {"id"}), Names{"8"});
    EXPECT_EQ(call("get_curseforge_mod", {{"modId", 8u}}).text_at("name"), "A & B Textures");

    const auto files_for = [&](const Value& loader) {
        return rows(
            call("get_curseforge_versions", {{"modId", 7u}, {"gameVersion", "1.20.4"}, {"loader", loader}}),
            {"fileName"});
    };
    // The file added last comes first. A name with both loaders fits either one, and a.jar, which
    // names none, fits too.
    EXPECT_EQ(files_for("fabric"), (Names{"a-fabric+forge.jar", "a-fabric.jar", "a.jar"}));
    // The neoforge file is left out although its name contains "forge".
    EXPECT_EQ(files_for("forge"), (Names{"a-fabric+forge.jar", "a-Forge.jar", "a.jar"}));
    // Without a loader nothing is sifted by name, so the five files stay.
    EXPECT_EQ(files_for(nullptr).size(), 5u);
}

TEST(CurseForgeFileFits, ANameDecidesOnlyBetweenLoadersThatTheLabelsName) {
    // A name counts only where the labels leave a choice. The same forge-2 file fits NeoForge when
    // that is its only label, but not when Forge is labelled as well. A Fabric name passes for
    // Quilt, but not the other way round. A name cannot make up for a missing label either:
    // a-quilt.jar labelled only Fabric does not fit Quilt.
    const struct {
        const char *name, *loader;
        Names labels;
        bool fits;
    } cases[] = {
        {"forgified-fabric-api-0.92.jar", "neoforge", {"NeoForge"}, true},
        {"player-animation-lib-forge-2.jar", "neoforge", {"NeoForge"}, true},
        {"player-animation-lib-forge-2.jar", "neoforge", {"Forge", "NeoForge"}, false},
        {"a-neoforge.jar", "forge", {"Forge"}, true},
        {"aneoforge.jar", "forge", {"Forge", "NeoForge"}, false},
        {"a-fabric.jar", "quilt", {"Fabric", "Quilt"}, true},
        {"a-quilt.jar", "fabric", {"Fabric", "Quilt"}, false},
        {"a-forge.jar", "quilt", {"Forge", "Fabric", "Quilt"}, false},
        {"a-quilt.jar", "quilt", {"Fabric"}, false},
    };
    for (const auto& given : cases) {
        content::CurseForgeFile file;
        file.fileName = given.name;
        file.gameVersions = given.labels;
        EXPECT_EQ(content::curseforge_file_fits(file, {"", given.loader}), given.fits)
            << given.name << " " << given.loader;
    }
}

TEST_F(ContentPlatformsTest, WithoutAKeyCurseForgeIsNotAsked) {
    const auto status = [&] { return call_text("get_curseforge_api_key_status"); };
    EXPECT_EQ(status(), R"({"configured":true,"source":"runtime","length":18})");
    // The variable is changed between quit() and the next command, so that the launcher which
    // starts then reads the new value.
    quit();
    // A line break inside a header value would begin a second header, so such a key is rejected
    // before anything is sent.
    environment.variables["CURSEFORGE_API_KEY"] = "one\r\nx-other: two";
    EXPECT_EQ(search("curseforge"), "CurseForge API-Key enthält ungültige Header-Zeichen.");
    quit();
    // A key of nothing but blanks counts as none, hence length 0.
    environment.variables["CURSEFORGE_API_KEY"] = " ";
    EXPECT_EQ(status(), R"({"configured":false,"source":"none","length":0})");
    EXPECT_EQ(search("curseforge"),
              "CurseForge API-Key nicht konfiguriert. Bitte in den Einstellungen hinterlegen.");
    EXPECT_EQ(ask("download_curseforge_mod", {{"fileId", 1u}}), "CurseForge API-Key nicht konfiguriert.");
    // Without a key the installed file is still listed, only with no source.
    place_curseforge({.id = 1, .project = 7, .filename = "c.jar"});
    EXPECT_EQ(rows(ask("get_installed_mods"), {"source"}), Names{"null"});
    // Counts from the start of the test, so the search with the malformed key must not have
    // reached CurseForge either.
    EXPECT_EQ(internet.requests(PretendedCurseForge::api).size(), 0u);
}

TEST_F(ContentPlatformsTest, TheKeyGoesToCurseForgesOwnHostsAloneAlsoAlongARedirect) {
    // Only https to a real subdomain gets the key. The second case has the right host without
    // encryption, the third merely ends in the same letters with no dot before them, and the
    // fourth has the right name at the front of a foreign domain.
    const std::pair<std::string, bool> cases[] = {{"https://mediafilez.forgecdn.net", true},
                                                  {"http://mediafilez.forgecdn.net", false},
                                                  {"https://notforgecdn.net", false},
                                                  {"https://edge.forgecdn.net.example.net", false}};
    for (const auto& [origin, gets_key] : cases) {
        const std::string url = origin + "/file";
        internet.answer(origin.substr(origin.rfind('/') + 1), "/file", PretendedAnswer{.body = jar_of("1")});
        // The same address is reached in two ways: named directly as the file's downloadUrl, or
        // through a 302 from CurseForge's own file host. The key must be decided anew for the
        // redirect's target.
        for (const bool redirected : {false, true}) {
            SCOPED_TRACE(url + (redirected ? " after a redirect" : ""));
            curseforge.add_file({.id = 1,
                                 .project = 7,
                                 .filename = "c.jar",
                                 .changes = redirected ? Object() : Object{{"downloadUrl", url}}});
            internet.answer(PretendedCurseForge::cdn, "/files/1",
                            PretendedAnswer{.status = 302, .headers = {{"Location", url}}});
            // Removes the file of the round before, so that each round really downloads.
            fs::remove(dir / "mods/c.jar");
            EXPECT_EQ(ask("download_curseforge_mod", {{"fileId", 1u}}).text_at("filename"), "c.jar");
            // Makes sure that the request examined next is the one to the final address and not
            // the one that was redirected.
            EXPECT_EQ(last_request().path, "/file");
            EXPECT_EQ(last_request().header("x-api-key"), gets_key ? PretendedCurseForge::key : "");
        }
    }
}

TEST_F(ContentPlatformsTest, WhoeverFetchesFromCurseForgesFileHostCarriesTheKey) {
    const std::string url = curseforge.add_file({.id = 1, .project = 7, .filename = "c.jar"});
    // The entry has only a file name and an address, so nothing but the host can tell that the key
    // is needed.
    catalog.set_mandatory_mods({Object{{"filename", "c.jar"}, {"downloadUrl", url}}});
    ask("inject_mandatory_mods");
    EXPECT_EQ(mods(), Names{"c.jar"});
}

TEST_F(ContentPlatformsTest, ADownloadAddressMayComeAsABareText) {
    const std::string url = curseforge.add_file(
        {.id = 1, .project = 7, .filename = "c.jar", .address = PretendedCurseForge::Address::withheld});
    // The body is a JSON string in quotes, not an object with the address in a field. The file
    // itself is listed without an address, so the download depends on reading this answer.
    internet.answer(PretendedCurseForge::api, "/v1/mods/7/files/1/download-url",
                    PretendedAnswer{.body = '"' + url + '"'});
    // An empty value, since the address can be had and no manual download has to be prepared.
    EXPECT_EQ(call("prepare_curseforge_manual_download", {{"fileId", 1u}}), Value());
    EXPECT_EQ(ask("download_curseforge_mod", {{"fileId", 1u}}).text_at("filename"), "c.jar");
}

TEST_F(ContentPlatformsTest, TheCatalogueShowsTheNewestFittingReleaseOfEachOfTheMakersProjects) {
    // The order of adding sets the age: a2 is newer than a1, and a3 is newer still but made for
    // 1.21 only. The releases c1 and s1 differ in publisher and content type.
    catalog.add_release("a", "a1", "a.zip");
    catalog.add_release("b", "b1", "b.zip");
    catalog.add_release("a", "a2", "a.zip");
    catalog.add_release("a", "a3", "a.zip", {{"gameVersions", Array{"1.21"}}});
    catalog.add_release("c", "c1", "c.zip", {{"publisher", "somebody"}});
    catalog.add_release("s", "s1", "s.zip", {{"contentType", "shader"}});
    const auto releases = [&](const std::string& type, const Value& version) {
        return rows(call("fetch_torvane_content", {{"contentType", type}, {"gameVersion", version}}),
                    {"releaseId"});
    };
    // For 1.20.4 the newest release a3 does not fit, so a2 stands for its project; without a
    // version a3 does. c1 appears in neither list because of its publisher.
    EXPECT_EQ(releases("resourcepack", "1.20.4"), (Names{"a2", "b1"}));
    EXPECT_EQ(releases("resourcepack", nullptr), (Names{"a3", "b1"}));
    EXPECT_EQ(releases("shader", nullptr), Names{"s1"});
    // An error text passes through rows as a single entry, so it can be compared like a list.
    EXPECT_EQ(releases("mod", nullptr), Names{"Unbekannter Torvane-Inhaltstyp"});

    internet.answer(PretendedCatalog::content, "/api/content-catalog", PretendedAnswer{.status = 404});
    EXPECT_EQ(releases("shader", nullptr), Names{"Der veröffentlichte Torvane-Katalog für Resourcepacks und "
                                                 "Shader ist serverseitig noch nicht verfügbar."});
}

TEST_F(ContentPlatformsTest, TheListOfModpacksPassesOverWhatItCannotRead) {
    catalog.set_modpack("good", {});
    // The name is a number where a text is expected. Only this entry is dropped, and the good one
    // is still listed.
    catalog.set_modpack("bad", {}, {}, {{"name", 7u}});
    const auto listed = [&] {
        return rows(call("fetch_torvane_modpacks", {{"game", "minecraft"}}), {"name"});
    };
    EXPECT_EQ(listed(), Names{"Pack good"});
    // Here an unreadable body, an empty one and a null list count as no modpacks, not as an error,
    // unlike in the searches and listings of the next test.
    for (const char* body : {"<html>", "", R"({"modpacks":null})"}) {
        internet.answer(PretendedCatalog::site, "/api/modpacks", PretendedAnswer{.body = body});
        EXPECT_EQ(listed(), Names{}) << body;
    }
}

TEST_F(ContentPlatformsTest, AnAnswerThatIsNoListFailsAndIsNotTakenForAnEmptyOne) {
    // One body serves three services, which read "hits", "data" and "items" in turn. The last case
    // holds proper empty lists, so only its status 500 shows that the request failed.
    const std::pair<PretendedAnswer, std::string> cases[] = {
        {{.body = "<html>", .type = "text/html"}, "error decoding response body"},
        {{.body = ""}, "error decoding response body"},
        {{.body = R"({"hits":null,"data":null,"items":null})"}, "error decoding response body"},
        {{.status = 500, .body = R"({"hits":[],"data":[],"items":[]})"}, "500 Internal Server Error"}};
    for (const auto& [answer, error] : cases) {
        for (const std::string& host :
             {PretendedModrinth::api, PretendedCurseForge::api, PretendedCatalog::content})
            internet.answer(host, "/*", answer);
        for (const Value& result :
             {search("modrinth"), search("curseforge"), call("get_modrinth_versions", {{"projectId", "a"}}),
              call("get_curseforge_versions", {{"modId", 7u}})})
            EXPECT_THAT(text(result), HasSubstr(error)) << answer.body;
        // The catalogue tells where the reading failed.
        EXPECT_THAT(text(call("fetch_torvane_content", {{"contentType", "shader"}})),
                    HasSubstr(answer.status == 200 ? " at line 1 column " : error));
    }
}

TEST_F(ContentPlatformsTest, TooManyRequestsAreToldAndNotRepeated) {
    place_modrinth({.id = "V1", .project = "alpha", .filename = "a.jar"});
    // Run while Modrinth still answers, before the refusals below are set up.
    ask("get_installed_mods");
    internet.answer(PretendedModrinth::api, "/*",
                    PretendedAnswer{.status = 429, .headers = {{"Retry-After", "600"}}});
    internet.forget_requests();
    EXPECT_EQ(
        update("a.jar", "V2"),
        "HTTP status client error (429 Too Many Requests) for url (https://api.modrinth.com/v2/version/V2)");
    EXPECT_THAT(text(search("modrinth")), HasSubstr("Anfragen pausiert: noch "));
    // The one request is that of the update. The search after it falls into the pause and fails
    // with a text of its own, without asking Modrinth.
    EXPECT_EQ(internet.requests().size(), 1u);
    // The refused update leaves the old file in place.
    EXPECT_EQ(mods(), Names{"a.jar"});
}

} // namespace
