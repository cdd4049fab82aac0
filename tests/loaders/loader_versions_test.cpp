/*
 * Checks how the versions of a mod loader are listed for a game version, how one of them is chosen
 * for a modpack, and how version texts are ordered. The listing goes through the
 * get_loader_versions command, whose helper gives back either JSON or the text of an error, so
 * that both are compared as strings. Pretended answers stand in for the metadata services, and
 * each test serves the ones that it needs before it asks.
 */
#include "loaders/loader_versions.h"

#include "loaders_fixture.h"

namespace {

class LoaderVersionsTest : public LoadersTest {
protected:
    // Fabric's refusal counts as an unknown game by its status and body together: 400 with "[]"
    // gives an empty list, while 400 with another body is an error, as FailsWhenItsServiceDoes
    // shows.
    LoaderVersionsTest() {
        // So the services say that they don't know a game.
        serve("meta.fabricmc.net", "/v2/versions/loader/*", "[]", 400);
        serve("meta.quiltmc.org", "/v3/versions/loader/*", "", 404);
    }
    std::string list(const std::string& loader, const std::string& game_version) {
        return call("get_loader_versions", {{"gameVersion", game_version}, {"loader", loader}});
    }
    void serve(const std::string& host, const std::string& path, const std::string& body, int status = 200) {
        internet.answer(host, path, PretendedAnswer{.status = status, .body = body});
    }
    // Forge and NeoForge each have one list for all game versions, so the launcher has to pick out
    // the matching entries itself, unlike with the other two loaders.
    void serve_repositories(const std::string& forge, const std::string& neoforge) {
        serve("maven.minecraftforge.net", "/net/minecraftforge/forge/maven-metadata.xml", forge);
        serve("maven.neoforged.net", "/releases/net/neoforged/neoforge/maven-metadata.xml", neoforge);
    }
};

} // namespace

TEST_F(LoaderVersionsTest, ListsThemInTheOrderOfTheirLoader) {
    // The service's own order stays, although 0.10 is the higher version, and members such as
    // separator and mappings are dropped.
    serve("meta.fabricmc.net", "/v2/versions/loader/1.20.1",
          R"([{"loader":{"separator":".","version":"0.2","stable":false},"mappings":{}},
              {"loader":{"version":"0.10","stable":true}}])");
    EXPECT_EQ(list("fabric", "1.20.1"),
              R"([{"version":"0.2","stable":false},{"version":"0.10","stable":true}])");
    // Quilt's answer is sorted: the release 0.26.0 goes before its beta although it is served
    // last. It has no stable member, so even the beta is listed as stable.
    serve("meta.quiltmc.org", "/v3/versions/loader/1.20.1",
          R"([{"loader":{"version":"0.26.0-beta.3"}},{"loader":{"version":"0.25.1"}},
              {"loader":{"version":"0.26.0"}}])");
    EXPECT_EQ(list("quilt", "1.20.1"),
              R"([{"version":"0.26.0","stable":true},{"version":"0.26.0-beta.3","stable":true},)"
              R"({"version":"0.25.1","stable":true}])");

    // The last entry is cut off before its end tag and must give no version. 1.20.10-1 begins like
    // 1.20.1 but belongs to another game.
    serve_repositories("<versions><version>1.20.1-47.2.0</version>\n<version>1.20.10-1</version>"
                       "<version>1.20.1-47.2.1</version><version>1.7.10-10.13-1.7.10</version>"
                       "<version>1.12.2-14.23.5.2860</version><version>1.12.2-14.23.5.999</"
                       "version><version>1.12.2-14.23.5.2859</version><version>1.20.1-",
                       "<version>20.4.237</version><version>21.0.1</version><version>20.4.0-beta</version>"
                       "<version>20.4.80-beta</version><version>26.1.0.5</version>"
                       "<version>26.1.1.7</version>");
    struct Case {
        std::string loader, game_version;
        std::vector<std::string> versions;
    };
    // For Forge the game's prefix is cut off. NeoForge leaves out the leading "1." and fills up
    // with a zero: 1.21 looks for 21.0, but 26.1 for 26.1.0. The builds 2860, 2859 and 999 are
    // compared as numbers, since as texts 999 would come first.
    for (const Case& c : std::vector<Case>{
             {"forge", "1.20.1", {"47.2.1", "47.2.0"}},
             {"forge", "1.7.10", {"10.13-1.7.10"}},
             {"forge", "1.12.2", {"14.23.5.2860", "14.23.5.2859", "14.23.5.999"}},
             {"forge", "99", {}},
             {"neoforge", "1.20.4", {"20.4.237", "20.4.80-beta", "20.4.0-beta"}},
             {"neoforge", "1.21", {"21.0.1"}},
             {"neoforge", "26.1", {"26.1.0.5"}},
             {"neoforge", "26.1.1", {"26.1.1.7"}},
             {"neoforge", "24w14a", {}},
             {"neoforge", "1", {}},
             {"fabric", "1.8.9", {}},
             {"quilt", "1.8.9", {}},
         }) {
        std::vector<LoaderVersion> expected;
        for (const std::string& version : c.versions) expected.push_back({version});
        EXPECT_EQ(list(c.loader, c.game_version), json::write_compact_json(expected)) << c.game_version;
    }

    // Takes away the requests made so far, so that the check below sees just those for unknown
    // loaders. The command wants the exact name: even "Fabric" gives an empty list without a
    // request.
    requests();
    for (const char* other : {"Fabric", "vanilla", "neo_forge", ""}) EXPECT_EQ(list(other, "1.20.1"), "[]");
    EXPECT_EQ(requests(), "");
}

TEST_F(LoaderVersionsTest, FailsWhenItsServiceDoes) {
    serve("meta.quiltmc.org", "/v3/versions/loader/1.20.1", "<html>", 503);
    serve("meta.fabricmc.net", "/v2/versions/loader/1.20.1", "<html>");
    serve("meta.fabricmc.net", "/v2/versions/loader/1.20.2", R"({"error":"?"})", 400);
    serve("meta.fabricmc.net", "/v2/versions/loader/1.20.3", "[]", 500);
    // A 404 means an unknown game for Quilt, but a failure for Fabric.
    serve("meta.fabricmc.net", "/v2/versions/loader/1.20.5", "", 404);
    serve("maven.minecraftforge.net", "/net/minecraftforge/forge/maven-metadata.xml", "<html>", 502);
    EXPECT_EQ(list("quilt", "1.20.1"), "HTTP 503 Service Unavailable");
    EXPECT_EQ(list("fabric", "1.20.1"), "expected value at line 1 column 1");
    EXPECT_EQ(list("fabric", "1.20.2"), "HTTP 400 Bad Request");
    EXPECT_EQ(list("fabric", "1.20.3"), "HTTP 500 Internal Server Error");
    EXPECT_EQ(list("fabric", "1.20.5"), "HTTP 404 Not Found");
    EXPECT_EQ(list("forge", "1.20.1"), "HTTP 502 Bad Gateway");
}

TEST_F(LoaderVersionsTest, ChoosesForAModpack) {
    // The stable 2 wins over the 3 listed before it. For 1.20.2 there is no stable one, so the 3
    // is taken.
    serve("meta.fabricmc.net", "/v2/versions/loader/1.20.1",
          R"([{"loader":{"version":"3","stable":false}},{"loader":{"version":"2","stable":true}}])");
    serve("meta.fabricmc.net", "/v2/versions/loader/1.20.2",
          R"([{"loader":{"version":"3","stable":false}}])");
    serve_repositories("", "");
    struct Case {
        std::string loader;
        std::optional<std::string> version;
        std::string game_version, result;
    };
    // Unlike the command, this forgives case, spaces around the name, and "_" or "-" within it. A
    // blank version counts as none, and vanilla drops the version that it was given.
    for (const Case& c : std::vector<Case>{
             {"Fabric", " 0.15.11 ", "1.20.1", "fabric 0.15.11"},
             {"fabric", " ", "1.20.1", "fabric 2"},
             {"fabric", {}, "1.20.2", "fabric 3"},
             {" vanilla", "1", "1.20.1", "vanilla none"},
             {"Neo_Forge", "1", "1.20.1", "neoforge 1"},
             {"Neo-Forge", {}, "1.20.1", "Keine Neo-Forge-Version für Minecraft 1.20.1 gefunden"},
             {" LiteLoader", {}, "1.20.1", "Nicht unterstützter Modloader im Torvane-Modpack: liteloader"},
         }) {
        // Success is thrown as an Error too, so one string holds either outcome.
        std::string result = error_of([&] {
            const ResolvedLoader resolved =
                resolve_torvane_modpack_loader_version(web, c.loader, c.version, c.game_version);
            throw Error(std::string(loader_name(resolved.loader)) + " " + resolved.version.value_or("none"));
        });
        EXPECT_EQ(result, c.result);
    }
}

TEST(VersionSortKey, PutsAReleaseAfterItsPreviews) {
    // The last part of the key holds the preview's number. A release has the highest value there
    // and so sorts after 1.21-pre.3 with its 3.
    constexpr std::uint64_t release = UINT64_MAX;
    using Key = std::array<std::uint64_t, 4>;
    EXPECT_EQ(version_sort_key("1.20"), (Key{1, 20, 0, release}));
    // A part that is no number is skipped and doesn't count as zero, so the 5 moves up to second
    // place.
    EXPECT_EQ(version_sort_key("2.x.5"), (Key{2, 5, 0, release}));
    EXPECT_EQ(version_sort_key("1.21-pre.3"), (Key{1, 21, 0, 3}));
    // "rc1" is no number by itself, so the preview part is 0.
    EXPECT_EQ(version_sort_key("1.0.0-rc1"), (Key{1, 0, 0, 0}));
    // A fourth number doesn't get into the key.
    EXPECT_EQ(version_sort_key("1.2.3.4"), (Key{1, 2, 3, release}));
    EXPECT_EQ(version_sort_key("abc"), (Key{0, 0, 0, release}));
}
