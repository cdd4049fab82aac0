// What becomes of one mod between the player, his modpack, his pack "first" and friends' worlds. A letter
// tells what happens to it, and a digit its version; 0 is none of it.
//
//     w2  he visits a friend's world with it      m2  his modpack's next release lists it
//     p2  he installs it                          a2  his pack, which lists it, is applied by hand
//     x   he deletes what is there                l2  or at a launch
//     -   he switches it off                      +   and on again
#include "pack_sync_fixture.h"

namespace {

using Story = std::vector<std::string>;

Story story_of(const std::string& steps) {
    const std::vector<std::string_view> words = split(steps, ' ');
    return {words.begin(), words.end()};
}

class ModStories : public PackSyncFixture {
protected:
    ModStories() {
        const std::string id = create_profile("Insel", {{"gameDir", dir.string()}});
        put_file(data_dir / "sync-packs.json", R"({"packs":[{"id":"first","profileIds":[")" + id + "\"]}]}");
    }

    /// Which versions lie in his profile, such as "1 off, 2": before each step that he decides by what he
    /// sees, and at the end.
    std::vector<std::string> seen_in(const Story& story) {
        fs::remove_all(dir);
        modpacks_.clear(), packs_.clear();
        std::vector<std::string> seen;
        for (const std::string& step : story) {
            if (step == "x" || step == "-" || step == "+") seen.push_back(versions());
            play(step);
        }
        seen.push_back(versions());
        return seen;
    }

    bool are_called_alike = false; // the mod's versions

private:
    void play(const std::string& step) {
        const char version = step.size() > 1 ? step[1] : '0';
        const std::string target = version == '0' ? "" : "mods/" + name_of(version);
        if (step[0] == 'w') {
            visit_world_with_maps(version == '0' ? "" : std::string(1, version),
                                  [&](char one) { return name_of(one); });
            std::vector<std::string> running = maps();
            std::erase_if(running, [](const std::string& name) { return name.ends_with(".disabled"); });
            if (version != '0') {
                EXPECT_EQ(running, std::vector<std::string>{name_of(version)});
            }
        }
        if (step[0] == 'p') bring(Kind::player, target, map_mod(version));
        if (step[0] == 'm') release({Kind::modpack}, modpacks_, target, map_mod(version));
        if (step[0] == 'a') release({Kind::pack, "first"}, packs_, target, map_mod(version));
        if (step[0] == 'l') release({Kind::pack_at_launch, "first"}, packs_, target, map_mod(version));
        for (const std::string& name : maps()) {
            const fs::path file = dir / "mods" / name, on = dir / "mods" / ownership::without_disabled(name);
            if (step == "x") fs::remove(file);
            if (step == "-" && file == on) fs::rename(file, file.native() + ".disabled");
            if (step == "+" && file != on && !fs::exists(on)) fs::rename(file, on);
        }
    }

    std::string versions() const {
        std::vector<std::string> versions;
        for (const std::string& name : maps()) {
            const std::string bytes = read_file(dir / "mods" / name);
            for (char version = '1'; version <= '5'; ++version) {
                if (bytes == map_mod(version))
                    versions.push_back(version + std::string(name.ends_with(".disabled") ? " off" : ""));
            }
        }
        std::ranges::sort(versions);
        return join(versions, ", ");
    }

    std::string name_of(char version) const {
        return are_called_alike ? "map.jar" : "map-" + std::string(1, version) + ".jar";
    }

    std::vector<std::string> maps() const {
        std::vector<std::string> files = files_below(dir / "mods");
        std::erase(files, "chat.jar");
        return files;
    }

    /// The next release of his modpack, or his pack as it is applied. `listed` is what its record names, and
    /// without a target it lists nothing.
    void release(const ownership::Bringer& bringer, std::string& listed, const std::string& target,
                 const std::string& bytes) {
        const bool is_modpack = bringer.kind == Kind::modpack;
        work([&](ownership::GameFiles& files) {
            std::vector<ownership::Arrival> arrivals;
            std::vector<ownership::Departure> departures;
            if (!listed.empty() && listed != target) departures.push_back({listed});
            if (!target.empty()) {
                arrivals.push_back(arrival(target, bytes));
                files.belong_together({target}, is_modpack ? ownership::Listed::as_it_is
                                                           : ownership::Listed::once_each);
            }
            ownership::Change change = files.plan(bringer, std::move(arrivals), departures, {});
            const bool is_named = !target.empty() && ((is_modpack && listed == target) ||
                                                      files.becomes_theirs(bringer, target, change.fates[0]));
            listed = is_named ? target : "";
            const std::string name = is_named ? "\"" + target + "\"" : "";
            if (is_modpack)
                change.files.push_back(
                    {dir / "modpack_source.json", FileChange::Bytes{"{\"managedPaths\":[" + name + "]}"}});
            else
                change.files.push_back({dir / ".torvane-pack-first.json",
                                        FileChange::Bytes{"{" + name + (is_named ? ":\"\"" : "") + "}"}});
            ownership::carry_out({&change}, {});
        });
    }

    std::string modpacks_, packs_; // what their records name
};

TEST_F(ModStories, AModStaysThePlayersWhoeverElseBringsIt) {
    struct Case {
        const char *steps, *expected;
        bool are_called_alike = false;
    };
    const Case cases[] = {
        {"w2 x p3 w0", "3", true},  {"p1 p2 x w2 w0", ""},
        {"p1 - w2 m3", "3 off"},    {"m1 - w2 m3", "3 off"},
        {"p1 - w2 a3", "3 off"},    {"m1 p2 w3 m0 w0", ""},
        {"w2 p3 m3 m0", "3"},       {"w2 p3 m4 m0", "4"},
        {"p3 w5 - w0", "3 off"},    {"p3 w5 - w0 +", "3"},
        {"m5 x p3 w5 w0", "3"},     {"a2 x p2 l0", "2"},
        {"m1 p2 w1 m1 w0", "2"},    {"p2 - p2 w1 w0", "2"},
        {"p1 w2 - w3 w0", "1 off"}, {"a2 x p2 - w2 w3 w0", "2 off"},
        {"m1 p2 w3 m2 w0", "2"},    {"m1 - w2 m2 w0", "2 off"},
        {"m1 - w1 m1 w0", "1 off"}, {"p1 w2 m1 w0 m0", "1"},
    };
    for (const Case& c : cases) {
        are_called_alike = c.are_called_alike;
        EXPECT_EQ(seen_in(story_of(c.steps)).back(), c.expected) << c.steps;
    }
}

/// By how they begin.
class ShortStories : public ModStories, public testing::WithParamInterface<const char*> {};

/// A twin does the same and visits nobody. Both end alike, unless they have seen something else when they
/// decided.
TEST_P(ShortStories, HeEndsWithWhatHisTwinHas) {
    std::map<Story, std::vector<std::string>> twins;
    const auto compare = [&](Story story) {
        SCOPED_TRACE(join(story, " "));
        Story at_home = story;
        std::erase_if(at_home, [](const std::string& step) { return step[0] == 'w'; });
        if (at_home.size() == story.size()) return;
        story.push_back("w0");
        // What a launch brings counts at the next one.
        const auto launch = std::ranges::find_if(at_home.rbegin(), at_home.rend(),
                                                 [](const auto& step) { return step[0] == 'l'; });
        if (launch != at_home.rend()) {
            story.push_back(*launch);
            at_home.push_back(std::string(*launch));
        }
        const auto [twin, is_new] = twins.try_emplace(at_home);
        if (is_new) twin->second = seen_in(at_home);
        const std::vector<std::string> seen = seen_in(story);
        if (std::equal(seen.begin(), seen.end() - 1, twin->second.begin())) {
            EXPECT_EQ(seen.back(), twin->second.back());
        }
    };
    Story story{GetParam()};
    const std::function<void(char)> go_on = [&](char next_version) {
        compare(story);
        if (story.size() == 3) return;
        for (const char move : std::string("wpmal")) {
            for (char version = '1'; version <= next_version; ++version) {
                story.push_back({move, version});
                go_on(std::max<char>(next_version, version + 1));
                story.pop_back();
            }
        }
        for (const char* move : {"m0", "a0", "l0", "x", "-", "+"}) {
            if (story.back() == move) continue;
            story.push_back(move);
            go_on(next_version);
            story.pop_back();
        }
    };
    go_on('2');
}

INSTANTIATE_TEST_SUITE_P(OfThreeSteps, ShortStories, testing::Values("w1", "p1", "m1", "a1", "l1"));

} // namespace
