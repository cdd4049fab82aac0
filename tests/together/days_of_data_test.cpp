// Days of a player with worlds and settings of his own, in profiles that his pack fills, whatever the dice
// say. After each move every world is whole, nothing that he made is lost, and his files are as the pack's
// entries want them. How to play again what has failed stands in dice.h.
#include "together/dice.h"
#include "together/undo_newest_first.h"

#include "app/online_program.h"
#include "core/archive/archive.h"
#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "core/text/text.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/pretended_catalog.h"
#include "stand_ins/pretended_game.h"
#include "stand_ins/pretended_loaders.h"
#include "stand_ins/pretended_modrinth.h"

#include <gmock/gmock.h>

#include <csignal>

namespace fs = std::filesystem;
using json::Array, json::Object, json::Value;
using testing::AnyOf, testing::HasSubstr;

namespace {

using Names = std::vector<std::string>;
using Files = std::map<std::string, std::string>; // contents by path
using GameDirs = std::map<fs::path, Files>;
using Options = std::map<std::string, std::string>;

// Two of the names differ only in case, so worlds that a careless comparison would take for one
// have to be kept apart.
const Names world_names = {"Insel", "Burg", "insel"};
const Names settings = {"options.txt", "servers.dat", "config/mod.toml", "config/mod.json",
                        "config/torvane_core/preferences.json"};
// Kept out of the settings because it gets into a pack in another way, by add_prepared_config, and
// follows rules of its own.
const std::string template_path = "config/template.toml";

/// "saves/Insel/" for what lies in that world.
std::string world_of(const std::string& path) {
    // The search starts at 6, behind "saves/". For "saves/Insel/level.dat" it finds the slash at
    // 11, and the first 12 characters are the result. A file directly in saves has no second
    // slash: npos + 1 is 0, so it gives "" and belongs to no world.
    return path.starts_with("saves/") ? path.substr(0, path.find('/', 6) + 1) : "";
}
bool is_data(const std::string& path) {
    // Mods are left out here; those that the player built are followed by own_builds.
    return !world_of(path).empty() || path == template_path || std::ranges::count(settings, path) > 0;
}

Files files_in(const fs::path& dir) {
    Files files;
    for (const std::string& path : files_below(dir)) {
        // A copy that is still being made is no world yet, and session.lock says nothing about a
        // world's state, so neither may count as a difference.
        const bool is_in_making = path.find("/.torvane-in-making-") != path.npos;
        if (is_data(path) && !is_in_making && !path.ends_with("session.lock"))
            files[path] = read_file(dir / path);
    }
    return files;
}
std::string content_of(const Files& files, const std::string& path) {
    const auto found = files.find(path);
    // A missing file and an empty one look the same to the comparisons that use this.
    return found == files.end() ? "" : found->second;
}
/// A world, by its folder, or a single file, by its path.
using Parts = std::map<std::string, Files>;
// Splits files into the units that are replaced, kept or undone as one. "saves/Burg/level.dat"
// becomes "level.dat" in the part "saves/Burg/", while "options.txt" is a part with itself as its
// only file. The slash at the end of its name is what marks a world.
Parts parts_of(const Files& files) {
    Parts parts;
    for (const auto& [path, content] : files) {
        const std::string world = world_of(path);
        parts[world.empty() ? path : world][path.substr(world.size())] = content;
    }
    return parts;
}
Files part(const Files& files, const std::string& name) {
    const Parts parts = parts_of(files);
    // Empty when there is no such part. Paths in a world are relative to its folder.
    return parts.contains(name) ? parts.at(name) : Files();
}
// The names from each state together, so that a part which came or went between two states is
// compared as well.
std::set<std::string> names_of_parts(std::initializer_list<const Files*> all) {
    std::set<std::string> names;
    for (const Files* files : all) {
        for (const auto& [name, inner] : parts_of(*files)) names.insert(name);
    }
    return names;
}

/// What a game writes into level.dat here: all that belongs to this state of the world.
std::string level_of(const Files& world) {
    std::string text = "a world\n";
    for (const auto& [path, content] : world) {
        if (path != "level.dat") text += path + " " + content + "\n";
    }
    return text;
}
void expect_whole_worlds(const Files& files, const std::string& where) {
    for (const auto& [name, world] : parts_of(files)) {
        if (name.ends_with("/")) {
            // Fails as well for a world without level.dat, since even a world with no other file
            // has the text "a world" in it. That is how one that was half copied or half deleted
            // is found.
            EXPECT_EQ(content_of(world, "level.dat"), level_of(world)) << name << " in " << where;
        }
    }
}

/// Without what each launch sets.
Options options_in(const std::string& text) {
    Options options;
    for (const std::string_view line : split_lines(text)) {
        // The value keeps its colon: "fov:1001" gives the key "fov" and ":1001", so that key and
        // value can be put together again as they are. A line without a colon is a key with an
        // empty value.
        const std::string key(line.substr(0, line.find(':')));
        if (key != "fullscreen" && !key.starts_with("override") && key != "narrator")
            options[key] = line.substr(key.size());
    }
    return options;
}
bool say_the_same(const std::string& path, const std::string& left, const std::string& right) {
    // The order of the lines doesn't matter here, nor do the keys that a launch sets.
    if (path == "options.txt") return options_in(left) == options_in(right);
    // An empty text stands for a missing file and can't be parsed, so it is compared as it is.
    if (left.empty() || right.empty() || !path.ends_with(".json")) return left == right;
    return json::parse(left) == json::parse(right);
}
bool say_the_same(const Files& left, const Files& right) {
    const auto is_in = [](const Files& files) {
        return [&](const auto& file) {
            return say_the_same(file.first, file.second, content_of(files, file.first));
        };
    };
    // Both directions are needed: each goes over one side's files only and would miss a file that
    // the other side has in addition.
    return std::ranges::all_of(left, is_in(right)) && std::ranges::all_of(right, is_in(left));
}

// Values from the second document win. Only an object whose key is already there is gone into;
// everything else is replaced as a whole. Both have to be objects at the top.
void merge(Value& into, const Value& from) {
    for (const auto& [key, value] : *from.get<Object>()) {
        if (value.get<Object>() && into.find(key))
            merge(into[key], value);
        else
            into[key] = value;
    }
}

// Plays one move after another and checks each against the state before it. make notes that state
// in before_, runs a move that sends commands for the pack in pack_, and then links each new
// backup to the states around it in applications_. A later undo is judged by that record. Checks
// inside the moves say what the move may change; those at the end of make hold after each one.
class DaysWithData {
public:
    explicit DaysWithData(std::uint32_t seed) : seed_(seed) {
        std::signal(SIGPIPE, SIG_IGN); // from a launcher that was killed
        make_playable(minecraft_);
        minecraft_.publish();
        publish_loader(minecraft_, ModLoader::fabric, "0.15.7");
        // The one mod that the pack can take from Modrinth. The player's own builds have the same
        // file name and mod id, so the two compete for one place.
        modrinth_.add_version({.id = "q-1", .project = "q", .filename = "q.jar", .bytes = jar_of_mod("1")});
        start();
        player_ = launcher_->sign_in();
        const auto add_profile = [&](const char* name) {
            return launcher_->create_profile(name, "1.20.4",
                                             {{"loader", "fabric"}, {"loaderVersion", "0.15.7"}});
        };
        for (const char* name : {"Anna", "Ben"}) {
            dirs_.push_back(add_profile(name));
            profiles_.push_back(dirs_.back().parent_path().filename());
        }
        // A directory that no profile uses at first. A move may later put a profile there, and a
        // pack can be applied to it directly.
        dirs_.push_back(folder_ / "disk/games");
        for (const fs::path& dir : dirs_) fs::create_directories(dir);
        const Object all{{"worlds", true},      {"configs", true}, {"waypoints", true},
                         {"screenshots", true}, {"packs", true},   {"options", true}};
        // Both packs begin with Anna's profile only, so Ben's has to be linked by a move before an
        // application reaches it.
        for (const char* name : {"Pack", "Another pack"}) {
            const Value pack =
                launcher_->run("create_sync_pack",
                               {{"name", name}, {"profileIds", Array{profiles_[0]}}, {"categories", all}});
            packs_.push_back(pack.text_at("id"));
        }
    }
    ~DaysWithData() {
        launcher_->run("kill_game");
        EXPECT_EQ(launcher_->end(), 0);
    }

    void make(std::uint32_t number) {
        // Each move has dice of its own, made from the seed and its number, so what one move
        // throws doesn't shift the throws of the next. The product may wrap around, which is
        // harmless for an unsigned number.
        dice_ = Dice(seed_ * 1'000'003 + number);
        // The contents tell which move wrote them: move 7 writes 7001, 7002 and so on. They stay
        // unique as long as a move writes fewer than a thousand; the largest worlds have about
        // sixty files and a move makes at most three.
        written_ = number * 1000;
        const auto& [name, move] = dice_.one_of(moves);
        // Of two that bring the same files before each launch, each would replace the other's.
        const bool applies_at_launch = move == &DaysWithData::launch || dice_.one_in(2);
        pack_ = packs_[applies_at_launch ? 0 : 1];
        story_ << number << ". " << name << (applies_at_launch ? "" : ", the other pack") << "\n";
        // Has to be taken before the move, since each later check compares with it.
        before_ = look();
        const std::map<fs::path, std::set<std::string>> builds = own_builds();
        // A world leaves the pack by one call for each of its files.
        const bool copies = move == &DaysWithData::copy_meanwhile;
        // A change of the pack isn't killed, because half of a world could then be left in the
        // pack. A copy at the same time as other work is judged by looser rules of its own and
        // isn't killed either.
        const bool is_killed = dice_.one_in(6) && move != &DaysWithData::change_the_pack && !copies;
        if (is_killed)
            play_until_killed(move);
        else
            (this->*move)();
        const GameDirs now = look();
        // A launch applies the first pack, whichever the move is about.
        for (const std::string& pack : packs_) {
            // fresh_backups asks about the pack in pack_, so each pack takes that place for a
            // moment. The one that the move was about is put back before the checks below, which
            // use it too.
            const std::string moved = std::exchange(pack_, pack);
            for (const std::string& id : fresh_backups())
                applications_[id] = {before_, now, is_killed, copies};
            pack_ = moved;
        }
        for (const auto& [dir, files] : now) expect_whole_worlds(files, dir);
        // Not after play, where the player deletes and replaces his own builds himself.
        if (move != &DaysWithData::play) expect_own_builds(builds, move == &DaysWithData::undo);
        expect_whole_copies();
    }

    // Ids and the temporary folder's path differ from run to run. With both replaced, two runs of
    // the same seed can be compared line by line.
    std::string story() const {
        std::string text = story_.str();
        for (std::size_t number = 0; number < profiles_.size(); ++number)
            text = replace_all(text, profiles_[number], number == 0 ? "ANNA" : "BEN");
        return replace_all(text, folder_.path().native(), "");
    }

private:
    // What was in each directory around one application. Undoing it has to lead back from after to
    // before, except where something has changed since.
    struct Application {
        GameDirs before, after;
        bool was_killed;
        bool is_unsure; // whether something else has changed between the two
        // Nothing before the first undo, which means that each part is still concerned. Later it
        // names the parts that are still to be brought back, with an entry for each directory even
        // if that is empty.
        std::optional<std::map<fs::path, std::set<std::string>>> left = {}; // by an undo: the names of parts
    };

    // What the player does ----------------------------------------------------------------------------------

    void play() {
        const fs::path& dir = dice_.one_of(dirs_);
        // One to three things in the same directory, so that a move can also make a world and play
        // in it at once.
        for (std::size_t times = 1 + dice_.below(3); times > 0; --times) {
            const std::string world = "saves/" + dice_.one_of(world_names) + "/";
            const bool is_there = !part(files_in(dir), world).empty();
            if (dice_.one_in(5))
                change_mod(dir);
            else if (dice_.one_in(3))
                change_settings(dir);
            else if (is_there && dice_.one_in(3))
                delete_world(dir / world);
            else if (is_there)
                play_in(dir / world);
            else
                make_world(dir / world);
        }
    }

    void make_world(const fs::path& world) {
        // A world of 60 files takes longer to copy, so a kill or a second call is more likely to
        // meet it half done. A small one has between none and three regions.
        const std::size_t regions = dice_.one_in(4) ? 60 : 3;
        for (std::size_t number = 0; number < regions; ++number) {
            if (regions > 3 || dice_.one_in(2)) put_file(world / region(number), fresh());
        }
        if (dice_.one_in(2)) put_file(world / "playerdata/anna.dat", fresh());
        // Last, because level.dat has to list the files that are there by then.
        save(world);
    }
    void delete_world(const fs::path& world) {
        fs::remove_all(world);
        // Sometimes a folder with nothing but its lock is left. files_in doesn't see it, so the
        // world counts as gone although its folder exists, and the launcher has to cope with that.
        if (dice_.one_in(3)) put_file(world / "session.lock", "☃");
        story_ << "   deletes " << world.native() << "\n";
    }
    void play_in(const fs::path& world) {
        const fs::path file = world / region(dice_.below(4));
        // A region may also disappear while the world is played. level.dat is written anew
        // afterwards and no longer names it.
        if (fs::exists(file) && dice_.one_in(4))
            fs::remove(file);
        else
            put_file(file, fresh());
        save(world);
    }
    // Ends each change of a world: reads what is there now, writes the level.dat that belongs to
    // it, and puts the lock beside it. The old level.dat is read too, but level_of passes over it.
    void save(const fs::path& world) {
        Files files;
        for (const std::string& path : files_below(world)) {
            if (path != "session.lock") files[path] = read_file(world / path);
        }
        put_file(world / "level.dat", level_of(files));
        put_file(world / "session.lock", "☃");
        story_ << "   plays " << world.native() << "\n";
    }
    static std::string region(std::size_t number) { return "region/r." + std::to_string(number) + ".0.mca"; }

    /// He builds it himself, deletes it, or puts another version in its place.
    void change_mod(const fs::path& dir) {
        const std::size_t change = dice_.below(3);
        const fs::path mod = dir / "mods/q.jar";
        // Told by content and not by name, as a pack's mod has the same file name.
        const bool is_build = fs::exists(mod) && builds_.contains(read_file(mod));
        if (change == 0) {
            put_file(mod, jar_of_mod(fresh()));
            builds_.insert(read_file(mod));
        } else if (change == 1) {
            // builds_ keeps the content of a deleted build. That does no harm, since own_builds
            // only looks for contents that lie in a directory.
            fs::remove(mod);
        } else if (!is_build) {
            // Another version that isn't noted as his own, so an application may replace it
            // without a copy being demanded. A build of his own is never overwritten by this
            // branch.
            put_file(mod, jar_of_mod(fresh()));
        }
        story_ << "   "
               << (change == 0   ? "builds "
                   : change == 1 ? "deletes "
                                 : "updates ")
               << mod.native() << "\n";
    }
    static std::string jar_of_mod(const std::string& version) {
        // One mod id with a different version file each time: to the launcher the same mod, yet
        // with another hash.
        return zip_of({{"fabric.mod.json", R"({"id":"q"})"}, {"version", version}});
    }

    void change_settings(const fs::path& dir) {
        const std::string path = dice_.one_in(6) ? template_path : dice_.one_of(settings);
        if (dice_.one_in(6))
            fs::remove(dir / path);
        else
            put_file(dir / path, settings_for(path));
        story_ << "   changes " << (dir / path).native() << "\n";
    }
    std::string settings_for(const std::string& path) {
        // Two numbers are used up for each file, even where only one is written, which keeps the
        // contents of files apart.
        const std::string one = fresh(), other = fresh();
        if (path == "options.txt") {
            const std::string lines[] = {"version:3700\n", "fov:" + one + "\n", "key_jump:" + other + "\n",
                                         std::string("fullscreen:") +
                                             (dice_.one_in(2) ? "true\n" : "false\n")};
            std::string text;
            // The same four lines from a different start: with first at 2 they are key_jump,
            // fullscreen, version, fov. What the launcher makes of them must not depend on their
            // order.
            for (std::size_t first = dice_.below(4), i = 0; i < 4; ++i) text += lines[(first + i) % 4];
            return text;
        }
        if (path.ends_with(".json"))
            return json::write_compact_json(Object{
                {"settings", Object{{"zoom", one}, {dice_.one_in(2) ? "physics.wind" : "fog", other}}}});
        return one;
    }

    /// From a profile, or from a folder that somebody has given him.
    void fill_the_pack() {
        if (dice_.one_in(5)) {
            ask("add_prepared_mod",
                {{"source", "modrinth"}, {"projectId", "q"}, {"name", "Q"}, {"contentType", "mod"}});
            return;
        }
        Object from;
        fs::path dir = folder_ / "given";
        if (dice_.one_in(4)) {
            // fresh raises written_ and gives it as text, so the file below gets the very content
            // that is noted here. The note lets a pack's template be told from one that the player
            // wrote.
            templates_.insert(fresh());
            put_file(folder_ / "picked/template.toml", std::to_string(written_));
            ask("add_prepared_config", {{"path", (folder_ / "picked/template.toml").string()}});
            return;
        }
        const bool from_profile = dice_.one_in(2);
        if (from_profile) {
            from["profileId"] = dice_.one_of(profiles_);
            dir = dir_of(from["profileId"]);
        } else {
            // Emptied first, or worlds from an earlier gift would be taken along.
            fs::remove_all(dir);
            make_world(dir / "saves" / dice_.one_of(world_names));
            for (const std::string& path : settings) put_file(dir / path, settings_for(path));
            // The older game version in a third of the cases is there for the rule about
            // options.txt: from another version, only keys that the player already has are taken
            // over.
            from = Object{{"directory", dir.string()},
                          {"gameVersion", dice_.one_in(3) ? "1.19.2" : "1.20.4"},
                          {"loader", "fabric"}};
        }
        const Files there = files_in(dir);
        Names all;
        for (const auto& [path, content] : there) {
            if (path != template_path) all.push_back(path); // two entries would claim it
        }
        if (all.empty()) return;
        // One file is picked, but if it lies in a world, all of that world's files go with it. A
        // pack with only some of them would fail the check for whole worlds.
        const std::string chosen = dice_.one_of(all), world = world_of(chosen);
        Array paths;
        for (const std::string& path : all) {
            if (path == chosen || (!world.empty() && path.starts_with(world))) paths.emplace_back(path);
        }
        story_ << "   takes " << (world.empty() ? chosen : world) << " from " << dir.native() << "\n";
        from["paths"] = paths;
        ask("add_pack_data", from);
    }

    void change_the_pack() {
        // Only for the first pack, since a second one that is applied at each launch would fight
        // it over the same files. It is switched on three times out of four.
        if (pack_ == packs_[0] && dice_.one_in(5)) {
            ask("set_prepared_auto_apply", {{"enabled", !dice_.one_in(4)}});
            return;
        }
        if (dice_.one_in(6)) {
            ask("remove_prepared_mod", {{"key", "modrinth:q"}});
            return;
        }
        const Array entries = entries_of_pack();
        if (entries.empty()) return;
        const std::string path = dice_.one_of(entries).text_at("path"), world = world_of(path);
        // Merging needs a format with keys, so for worlds and plain files the third choice is to
        // replace again.
        const bool can_merge = path == "options.txt" || path.ends_with(".json");
        // The last one is null, which takes the entry out of the pack.
        const Value strategies[] = {"replace", "keep", can_merge ? "merge" : "replace", Value()};
        const Value& strategy = dice_.one_of(strategies);
        for (const Value& entry : entries) {
            const std::string other = entry.text_at("path");
            // A removal goes to each file of the world, so that no half world stays in the pack.
            // Any other strategy may reach only some of them, which leaves worlds with mixed
            // strategies for an application to decide on.
            if (other == path ||
                (!world.empty() && other.starts_with(world) && (strategy == Value() || dice_.one_in(2))))
                ask("update_pack_data", {{"path", other}, {"strategy", strategy}});
        }
    }

    void apply() {
        const std::optional<Value> answer = ask("apply_prepared_pack", {});
        // An application that was refused must not have touched a single file.
        if (!answer) return expect_unchanged();
        // Each linked profile's directory gets the entries, and all others have to be as before.
        expect_entries_in(linked_dirs());
        expect_copies_in(*answer);
    }

    void apply_to_folder() {
        const fs::path& dir = dice_.one_of(dirs_);
        const std::optional<Value> answer = ask("apply_pack_directory", {{"directory", dir.string()},
                                                                         {"gameVersion", "1.20.4"},
                                                                         {"loader", "fabric"},
                                                                         {"preview", false}});
        if (!answer) return expect_unchanged();
        // The directory is named in the call, so whether a linked profile plays there makes no
        // difference.
        expect_entries_in({dir});
        expect_copies_in(*answer);
    }

    void launch() {
        const std::string profile = dice_.one_of(profiles_);
        launcher_->run("select_profile", {{"profileId", profile}});
        story_ << "   " << profile << "\n";
        if (!ask("launch_game", player_)) return expect_unchanged();
        // Before anything is read, so that no running game writes into the directories meanwhile.
        end_games();
        const fs::path dir = dir_of(profile);
        // For a launch pack_ is the first pack. It has an effect only if the chosen profile is
        // linked to it and the switch is on; otherwise no directory may change.
        const bool is_applied = std::ranges::count(linked_profiles(), profile) > 0 &&
                                *on_pack("get_prepared_pack").find("applyOnLaunch") == true;
        expect_entries_in(is_applied ? std::set{dir} : std::set<fs::path>());
        const Names fresh = fresh_backups();
        EXPECT_LE(fresh.size(), 1u);
        // A launch doesn't name its backup in its answer, so the line that an application would
        // have given is put together here, for expect_copies_in to read. Without a backup it is
        // empty, and then no file may have been replaced.
        expect_copies_in(fresh.empty() ? "" : "Sicherung: " + backup_dir(fresh.front()).native());

        const GameDirs first = look();
        // Starting again with nothing new must change no file and make no further backup, or each
        // launch would pile up copies.
        EXPECT_TRUE(ask("launch_game", player_));
        end_games();
        EXPECT_EQ(look(), first) << "the second launch";
        EXPECT_EQ(fresh_backups(), fresh) << "the second launch";
    }

    void undo() {
        const Names applications = backups();
        if (applications.empty()) return;
        // The application that is really undone may be another than the one picked here. What
        // follows therefore goes by the backup that the result names.
        const Undone undone =
            undo_newest_first(*launcher_, pack_, dice_.one_of(applications), applications.size(), story_);
        EXPECT_EQ(undone.error, "");
        if (undone.backup.empty()) return;
        Application& application = applications_.at(undone.backup);
        // Its two states can't be relied on, because other work ran at the same time. It is only
        // checked that nothing has been lost.
        if (application.is_unsure) return expect_nothing_lost(all_copies());
        expect_undone(application, undone.answer);
        const GameDirs now = look();
        std::map<fs::path, std::set<std::string>> left;
        for (const auto& [dir, was] : application.before) {
            for (const std::string& name : names_of_parts({&was, &application.after.at(dir)})) {
                const bool was_concerned = !application.left || application.left->at(dir).contains(name);
                // A part is still open if it was so before this undo and even now differs from its
                // first state. If options.txt came back but a world that was played on didn't,
                // only the world is kept, and a further undo may touch nothing else.
                if (was_concerned && part(now.at(dir), name) != part(was, name)) left[dir].insert(name);
            }
            // Also for a directory where nothing is open, since later lookups use at, which throws
            // for a missing key.
            left.try_emplace(dir);
        }
        application.left = left;
    }

    void link_or_unlink() {
        const std::string profile = dice_.one_of(profiles_);
        const Names linked = linked_profiles();
        if (std::ranges::count(linked, profile) == 0) {
            ask("link_profile_to_sync_pack", {{"profileId", profile}});
        } else if (const auto left = ask("unlink_profile_from_sync_pack", {{"profileId", profile}})) {
            // Of those that share a directory, the first stands for all.
            const bool is_first = std::ranges::all_of(linked, [&](const std::string& other) {
                return linked.front() == profile || other == profile || dir_of(other) != dir_of(profile);
            });
            Files files = before_.at(dir_of(profile));
            // The snapshot is expected to come without this file.
            files.erase("servers.dat");
            const std::string id = left->text_at("snapshotId");
            if (is_first && !files.empty()) {
                EXPECT_EQ(files_in(snapshots() / id / profile), files);
            }
        }
        // Both linking and unlinking leave the game directories alone, whether they succeed or
        // not.
        expect_unchanged();
    }

    void restore_snapshot() {
        const Value listed = on_pack("list_sync_pack_backups");
        const Array all = *listed.get<Array>();
        if (all.empty()) return;
        const std::string id = dice_.one_of(all).text_at("id");
        const std::optional<Value> report = ask("restore_sync_pack_backup", {{"backupId", id}});
        if (!report) return expect_unchanged();
        EXPECT_EQ(*report->find("errors"), Value(Array{}));
        GameDirs expected = before_;
        for (const std::string& profile : profiles_) {
            const Files back = files_in(snapshots() / id / profile);
            Files& files = expected.at(dir_of(profile));
            // A part that the snapshot holds is replaced as a whole: a region that was added to
            // the world later has to be gone, not mixed with the old files. Parts that the
            // snapshot doesn't have stay as they are.
            for (const auto& [name, world] : parts_of(back))
                std::erase_if(files, [&](const auto& file) { return file.first.starts_with(name); });
            for (const auto& [path, content] : back) files[path] = content;
        }
        // With a shared directory the two profiles' files would go to the same place, so no single
        // outcome is demanded. That nothing is lost is checked in either case.
        if (dir_of(profiles_[0]) != dir_of(profiles_[1])) {
            EXPECT_EQ(look(), expected);
        }
        // What the restoration has replaced has to be in a snapshot itself.
        expect_nothing_lost(contents_below(snapshots()));
    }

    /// The files stay where they are.
    void move_profile() {
        const std::string id = dice_.one_of(profiles_);
        // One more than there are directories: the highest number stands for null, which ends the
        // choice of a directory. Two profiles may come to share one.
        const std::size_t place = dice_.below(dirs_.size() + 1);
        move_to(id, place == dirs_.size() ? Value() : Value(dirs_[place].string()));
    }
    void move_to(const std::string& id, const Value& dir) {
        const Value stored = launcher_->run("get_profiles");
        // The first element of the answer is itself the list of profiles.
        for (const Value& profile : *stored.get<Array>()->front().get<Array>()) {
            if (profile.text_at("id") != id) continue;
            Value changed = profile;
            // Only the directory is changed; the rest goes back as the launcher gave it.
            changed["gameDir"] = dir;
            ask("update_profile", {{"profile", changed}});
        }
    }

    void copy_world() {
        const std::string from = dice_.one_of(profiles_), to = dice_.one_of(profiles_);
        const std::string name = dice_.one_of(world_names);
        // Without level.dat it is no world to the launcher, as with a folder in which only the
        // lock is left.
        if (!fs::exists(dir_of(from) / "saves" / name / "level.dat")) return;
        ask("copy_world_to_profile", {{"srcProfileId", from}, {"worldName", name}, {"dstProfileId", to}});
    }

    /// A copy and a pack's work at once. Each is whole, or says that it can't be.
    void copy_meanwhile() {
        const std::string profile = dice_.one_of(profiles_);
        Names worlds = world_names;
        std::erase_if(worlds, [&](const std::string& world) {
            return !fs::exists(dir_of(profile) / "saves" / world / "level.dat");
        });
        if (worlds.empty()) return;
        const std::string name = dice_.one_of(worlds);
        const fs::path archive = folder_ / "copy.zip";
        // Or the archive of an earlier move could be mistaken for that of this one.
        fs::remove(archive);
        const std::pair<const char*, Object> copies[] = {
            {"export_world", {{"profileId", profile}, {"worldName", name}, {"outputPath", archive.string()}}},
            {"copy_world_to_profile",
             {{"srcProfileId", profile},
              {"worldName", name},
              {"dstProfileId", dice_.one_of(profiles_)},
              {"dstName", dice_.one_of(world_names)}}},
            {"rename_world",
             {{"profileId", profile}, {"worldName", name}, {"newName", dice_.one_of(world_names)}}}};
        std::vector<std::pair<std::string, Object>> works = {{"apply_prepared_pack", {{"packId", pack_}}},
                                                             {"launch_game", player_}};
        std::string undone;
        // The two restorations are offered only when there is something to restore. An application
        // and a launch can always be picked.
        if (const Names all = backups(); !all.empty()) {
            undone = dice_.one_of(all);
            works.push_back({"restore_prepared_backup", {{"packId", pack_}, {"backupId", undone}}});
        }
        const Value snapshots = on_pack("list_sync_pack_backups");
        if (const Array all = *snapshots.get<Array>(); !all.empty())
            works.push_back({"restore_sync_pack_backup",
                             {{"packId", pack_}, {"backupId", dice_.one_of(all).text_at("id")}}});
        const std::pair<std::string, Object> copy = dice_.one_of(copies), work = dice_.one_of(works);
        // Said before the calls begin: what this undo meets depends on the copy beside it, so
        // later undos of the same application can't be checked in detail.
        if (work.first == "restore_prepared_backup") applications_.at(undone).is_unsure = true;
        launcher_->run("select_profile", {{"profileId", profile}});

        const bool begins_with_copy = dice_.one_in(2);
        const auto& [first, second] = begins_with_copy ? std::pair(copy, work) : std::pair(work, copy);
        // Half of the pauses are below half a millisecond and the others below fifty, so the
        // second call meets the first both at its beginning and deep in its work.
        const auto pause = std::chrono::microseconds(dice_.below(dice_.one_in(2) ? 500 : 50'000));
        const std::uint64_t begun = launcher_->begin(first.first, first.second);
        std::this_thread::sleep_for(pause);
        const std::uint64_t meanwhile = launcher_->begin(second.first, second.second);
        for (const auto& [command, id] :
             {std::pair(first.first, begun), std::pair(second.first, meanwhile)}) {
            const std::string error = launcher_->answer_to(id).text_at("error");
            story_ << "   " << command << " of " << name << " " << error << "\n";
            // The refusals that are in order here. The two calls may get in each other's way, the
            // world may be gone or renamed, or the new name may be taken.
            EXPECT_THAT(error, AnyOf("", HasSubstr("wird gerade kopiert"), HasSubstr("nicht gefunden"),
                                     HasSubstr("existiert bereits"), HasSubstr("neuere Anwendung"),
                                     HasSubstr("mindestens ein Profil verknüpfen")));
            // Only a successful export has to hold a whole world.
            if (command == "export_world" && error.empty())
                expect_whole_worlds(files_in_archive(archive), "the archive");
        }
        end_games();
        Files copied = all_copies();
        for (const auto& [dir, files] : look()) {
            // Files that lie anywhere now count as copies, because a renamed world has its files
            // under other paths.
            for (const auto& [path, content] : files) copied[dir / path] = content;
        }
        expect_nothing_lost(copied);
    }
    static Files files_in_archive(const fs::path& archive) {
        Files files;
        for (ArchiveReader reader(archive); const auto entry = reader.next();) {
            if (!entry->name.ends_with("session.lock"))
                files["saves/" + entry->name] = reader.read_all(1 << 20);
        }
        return files;
    }

    using Move = void (DaysWithData::*)();
    // A move is as likely as the number of its lines: play has 4 of 25. Adding, removing or
    // reordering lines changes what a given seed plays.
    static constexpr std::pair<const char*, Move> moves[] = {
        {"play", &DaysWithData::play},
        {"play", &DaysWithData::play},
        {"play", &DaysWithData::play},
        {"play", &DaysWithData::play},
        {"fill the pack", &DaysWithData::fill_the_pack},
        {"fill the pack", &DaysWithData::fill_the_pack},
        {"fill the pack", &DaysWithData::fill_the_pack},
        {"change the pack", &DaysWithData::change_the_pack},
        {"change the pack", &DaysWithData::change_the_pack},
        {"apply", &DaysWithData::apply},
        {"apply", &DaysWithData::apply},
        {"apply", &DaysWithData::apply},
        {"apply to a folder", &DaysWithData::apply_to_folder},
        {"launch", &DaysWithData::launch},
        {"launch", &DaysWithData::launch},
        {"undo", &DaysWithData::undo},
        {"undo", &DaysWithData::undo},
        {"link or unlink", &DaysWithData::link_or_unlink},
        {"link or unlink", &DaysWithData::link_or_unlink},
        {"restore a snapshot", &DaysWithData::restore_snapshot},
        {"restore a snapshot", &DaysWithData::restore_snapshot},
        {"move a profile", &DaysWithData::move_profile},
        {"copy a world", &DaysWithData::copy_world},
        {"copy meanwhile", &DaysWithData::copy_meanwhile},
        {"copy meanwhile", &DaysWithData::copy_meanwhile},
    };

    // What must hold ----------------------------------------------------------------------------------------

    bool is_in_a_backup(const std::string& hash) const {
        const fs::path backups = pack_dir() / "backups";
        // The folder doesn't exist before the first backup, and the iterator would throw.
        return fs::exists(backups) &&
               std::ranges::any_of(fs::directory_iterator(backups), [&](const fs::directory_entry& backup) {
                   return fs::exists(backup.path() / hash);
               });
    }
    /// On or off. Only an application may replace one, by which he had replaced a pack's own file.
    void expect_own_builds(const std::map<fs::path, std::set<std::string>>& earlier, bool is_undo) const {
        const std::map<fs::path, std::set<std::string>> now = own_builds();
        for (const auto& [dir, builds] : earlier) {
            for (const std::string& hash : builds) {
                // Looks for the content in the same directory under whatever name, so a mod that
                // was switched off isn't lost. After an undo a backup is no excuse: the build has
                // to be in the directory itself.
                const bool is_there = now.contains(dir) && now.at(dir).contains(hash);
                EXPECT_TRUE(is_there || (!is_undo && is_in_a_backup(hash)))
                    << "his own build of a mod in " << dir << " is lost";
            }
        }
    }
    void expect_unchanged() { EXPECT_EQ(look(), before_); }

    /// After an application to these directories; all others are as they were.
    void expect_entries_in(const std::set<fs::path>& applied) {
        Files packed;
        std::map<std::string, Value> entries; // by part; that of a world says whether any file replaces
        for (const Value& entry : entries_of_pack()) {
            const std::string path = entry.text_at("path"), world = world_of(path);
            packed[path] = stored(entry);
            Value& said = entries[world.empty() ? path : world];
            // One file that isn't to be kept decides for its whole world. With level.dat on "keep"
            // and a region on "replace", the world is replaced, since half of each would not be
            // whole.
            if (said == Value() || entry.text_at("strategy") != "keep") said = entry;
        }
        for (const auto& [dir, files] : look()) {
            for (const std::string& name : names_of_parts({&before_.at(dir), &files, &packed})) {
                const Files was = part(before_.at(dir), name), is = part(files, name),
                            wanted = part(packed, name);
                // He wrote this template himself if its content isn't among those that packs were
                // given.
                const bool is_players =
                    name == template_path && !was.empty() && !templates_.contains(was.begin()->second);
                // A template that is missing or came from a pack may be brought or renewed here,
                // so it isn't checked. One of his own goes on and has to be unchanged.
                if (name == template_path && !is_players && applied.contains(dir)) continue;
                Files expected = was;
                if (applied.contains(dir) && !wanted.empty()) {
                    const Value& entry = entries.at(name);
                    // What isn't there comes with the pack, whatever the strategy. "keep" only
                    // protects something that exists. Otherwise a world is replaced as a whole and
                    // a single file as its format demands.
                    if (was.empty())
                        expected = wanted;
                    else if (entry.text_at("strategy") != "keep")
                        expected = name.ends_with("/") ? wanted : Files{{name, changed(entry, was, wanted)}};
                }
                EXPECT_TRUE(say_the_same(is, expected))
                    << (dir / name).native() << "\n was " << testing::PrintToString(was) << "\n is "
                    << testing::PrintToString(is) << "\n and not " << testing::PrintToString(expected);
            }
        }
    }

    /// What becomes of a settings file that is replaced or merged.
    static std::string changed(const Value& entry, const Files& was, const Files& wanted) {
        // Only called for a file that was there before and that the pack has too, so neither map
        // is empty.
        const auto& [path, old] = *was.begin();
        const std::string packed = wanted.begin()->second;
        const bool merges = entry.text_at("strategy") == "merge",
                   same_version = entry.text_at("gameVersion") == "1.20.4";
        // Options from another game version are merged even if they are to be replaced, because
        // the two versions may not know the same keys.
        if (path == "options.txt" && (merges || !same_version)) {
            Options options = options_in(old);
            for (const auto& [key, value] : options_in(packed)) {
                // With fov and key_jump in the pack and only fov in the player's file, fov gets
                // the pack's value either way, but key_jump is added only for the same game
                // version. The number in version stays the player's.
                if (key != "version" && (same_version || options.contains(key))) options[key] = value;
            }
            std::string text;
            for (const auto& [key, value] : options) text += key + value + "\n";
            return text;
        }
        if (!path.ends_with(".json")) return packed;
        // To replace, it starts from the pack's document, on which the merge below changes
        // nothing. To merge, it starts from the player's, where the pack's values win and his
        // other keys stay.
        Value document = json::parse(merges ? old : packed);
        const Value there = json::parse(old);
        merge(document, json::parse(packed));
        const Value* wind = there.find("settings")->find("physics.wind"); // it stays with the installation
        // In this folder the player's own value survives even a replacement. If he had none, the
        // pack's value stays.
        if (wind != nullptr && path.starts_with("config/torvane_core/"))
            document["settings"]["physics.wind"] = *wind;
        return json::write_compact_json(document);
    }

    /// All that has changed or gone lies in the folder that the answer names.
    void expect_copies_in(const Value& answer) {
        const std::string text = *answer.get<std::string>(), heading = "Sicherung: ";
        // The last heading counts, and the path goes from there to the end of its line. On the
        // last line find gives npos, and substr then takes what is left.
        const std::size_t start = text.rfind(heading);
        const std::string folder =
            start == text.npos
                ? ""
                : text.substr(start + heading.size(), text.find('\n', start) - start - heading.size());
        // An answer that names no folder is taken at its word: nothing may have been replaced.
        expect_nothing_lost(folder.empty() ? Files() : contents_below(folder));
    }
    // Each file from before the move either still says the same in its place or has its exact
    // content among the copies. Contents are enough to go by, since no two files of the player are
    // alike.
    void expect_nothing_lost(const Files& copies) {
        std::set<std::string> kept;
        for (const auto& [path, content] : copies) kept.insert(content);
        const GameDirs now = look();
        for (const auto& [dir, files] : before_) {
            for (const auto& [path, content] : files) {
                if (!say_the_same(path, content_of(now.at(dir), path), content) && !kept.contains(content))
                    ADD_FAILURE() << (dir / path).native() << " is lost: " << content;
            }
        }
    }
    /// In both packs with their backups, and in their snapshots.
    Files all_copies() const {
        const fs::path data = folder_ / "data/torvane-launcher";
        Files copies;
        for (const std::string& pack : packs_) {
            for (const char* folder : {"prepared-packs", "sync-backups"}) {
                for (const auto& [path, content] : contents_below(data / folder / pack))
                    copies[folder + ("/" + pack) + "/" + path] = content;
            }
        }
        return copies;
    }
    static Files contents_below(const fs::path& folder) {
        Files contents;
        for (const std::string& path : files_below(folder)) contents[path] = read_file(folder / path);
        return contents;
    }

    /// After an undo that can only be another one. Its record may also mean what has been replaced since.
    static bool is_in_record_of_a_pack(const fs::path& dir, const Files& files) {
        // Packs leave a record of their files in the game directory. A matching hash in one of
        // these records means that a pack counts the content as its own.
        return std::ranges::any_of(fs::directory_iterator(dir), [&](const fs::directory_entry& entry) {
            if (!entry.path().filename().native().starts_with(".torvane-pack-")) return false;
            const Value record = json::parse(read_file(entry.path()));
            return std::ranges::any_of(files, [&](const auto& file) {
                return record.text_at(file.first) == sha256_hex(file.second);
            });
        });
    }

    /// What is as the application left it gets back its earlier state. The rest stays, and is named.
    void expect_undone(const Application& application, const std::string& answer) {
        for (const auto& [dir, files] : look()) {
            const Files &original = application.before.at(dir), &placed = application.after.at(dir),
                        &last = before_.at(dir);
            // What it was about to bring, and has come in another way since, counts as its own.
            if (application.was_killed && original == placed) continue;
            for (const std::string& name : names_of_parts({&original, &placed, &last, &files})) {
                const Files was = part(original, name), came = part(placed, name), had = part(last, name),
                            is = part(files, name);
                const bool is_touched = !say_the_same(was, came), has_changed = !say_the_same(came, had);
                // The launcher itself writes this file at each start.
                const bool are_options = name == "options.txt";
                // With no earlier state to return to, it can't be told whether the file was left
                // or written again.
                if (are_options && is_touched && was.empty()) continue;
                // An earlier undo has already dealt with this part, so what the player has made of
                // it since belongs to him.
                if (application.left && !application.left->at(dir).contains(name)) {
                    EXPECT_TRUE(say_the_same(is, had)) << (dir / name).native() << " was undone before";
                    continue;
                }
                // The application brought it anew, but another pack counts it as its own too.
                // Taking it away would tear a hole in that pack's files.
                const bool is_shared = was.empty() && is_in_record_of_a_pack(dir, had);
                const bool comes_back =
                    is_touched && !is_shared && (!has_changed || had.empty() || are_options);
                EXPECT_TRUE(say_the_same(is, comes_back ? was : had))
                    << (dir / name).native() << "\n was " << testing::PrintToString(was) << "\n became "
                    << testing::PrintToString(came) << "\n then " << testing::PrintToString(had)
                    << "\n and is " << testing::PrintToString(is);
                // No mention is needed where the part already equals its earlier state.
                if (is_touched && !comes_back && !say_the_same(was, had)) {
                    EXPECT_THAT(answer, HasSubstr((dir / name).native()));
                }
            }
        }
    }

    /// Those in the pack and in its snapshots.
    void expect_whole_copies() {
        Files packed;
        // Worlds in the pack are checked by the stored bytes, so one that was taken in while half
        // written would be noticed here and not only when it is applied.
        for (const Value& entry : entries_of_pack()) packed[entry.text_at("path")] = stored(entry);
        expect_whole_worlds(packed, "the pack");
        const Value listed = on_pack("list_sync_pack_backups");
        for (const Value& snapshot : *listed.get<Array>()) {
            const std::string id = snapshot.text_at("id");
            for (const std::string& profile : profiles_)
                expect_whole_worlds(files_in(snapshots() / id / profile), id);
        }
    }

    // The launcher ------------------------------------------------------------------------------------------

    void start() { launcher_.emplace(folder_, internet_); }

    /// The launcher dies in the middle of the move: at any time, or as soon as it changes files.
    void play_until_killed(Move move) {
        const auto pause = std::chrono::microseconds(dice_.below(60'000));
        const auto then = std::chrono::microseconds(dice_.below(dice_.one_in(2) ? 500 : 30'000));
        const bool waits_for_change = dice_.one_in(2);
        story_ << "   (killed)\n";
        std::jthread killer([&](std::stop_token stop) {
            // Either a fixed time of up to 60 milliseconds, or a wait for the first change with up
            // to a hundred times as long, so that a move without changes doesn't hang.
            const auto end = std::chrono::steady_clock::now() + (waits_for_change ? pause * 100 : pause);
            const auto is_changing = [&] {
                // Files here are the sign that the launcher is in the middle of a change.
                return !files_below(launcher_->data_dir() / "unfinished-changes").empty();
            };
            while (std::chrono::steady_clock::now() < end && !stop.stop_requested()) {
                if (waits_for_change && is_changing()) break;
            }
            const auto last = std::chrono::steady_clock::now() + then;
            // Turns without sleeping, since a sleep could last longer than the pauses of a few
            // microseconds that are wanted here.
            while (std::chrono::steady_clock::now() < last) {
            }
            launcher_->process().kill();
        });
        try {
            (this->*move)();
        } catch (const std::runtime_error&) {
        }
        // The move may have ended before the time was up. This cuts the first wait short, but the
        // launcher is killed all the same, so it is dead by the time it is waited for.
        killer.request_stop();
        killer.join();
        launcher_->process().wait();
        start();
        // The new launcher clears up what the dead one left half done. The checks would otherwise
        // read files in the middle of that work.
        EXPECT_TRUE(
            eventually([&] { return files_below(launcher_->data_dir() / "unfinished-changes").empty(); }));
        end_games();
        for (const fs::path& dir : dirs_) {
            // A game that was started just before the kill may be unknown to the new launcher, so
            // it is told to end by a file in its directory. The file is removed for the next
            // game's sake.
            if (!somebody_works_in(dir)) continue;
            put_file(dir / "end", "0");
            EXPECT_TRUE(eventually([&] { return !somebody_works_in(dir); }));
            fs::remove(dir / "end");
        }
        if (move == &DaysWithData::play) return; // he deletes worlds himself
        // The answer that would have named the backup is lost with the launcher, so the copies may
        // be in either pack.
        expect_nothing_lost(all_copies());
        if (move == &DaysWithData::undo) read_what_is_left();
        for (const std::string& id : fresh_backups()) expect_all_or_nothing(id);
    }

    /// Nobody has heard what a killed undo has still done.
    void read_what_is_left() {
        for (const std::string& id : backups()) {
            const auto noted = read_file_if_present(backup_dir(id) / "undone");
            // Without the note, this undo has recorded nothing, and what was known about the
            // application still holds.
            if (!noted || !applications_.contains(id)) continue;
            std::map<fs::path, std::set<std::string>> left;
            // Each directory needs an entry here as well, because the checks look it up with at.
            for (const fs::path& dir : dirs_) left.try_emplace(dir);
            const Value paths = json::parse(*noted),
                        undo = json::parse(read_file(backup_dir(id) / "undo.json"));
            const Array& targets = *undo.find("targets")->get<Array>();
            for (std::size_t place = 0; place < paths.get<Array>()->size(); ++place) {
                for (const Value& path : *paths.get<Array>()->at(place).get<Array>()) {
                    const std::string text = *path.get<std::string>(), world = world_of(text);
                    // The two lists go together by position: the first list of paths belongs to
                    // the first target. A path in a world stands for that whole world.
                    left[targets[place].text_at("game")].insert(world.empty() ? text : world);
                }
            }
            applications_.at(id).left = left;
        }
    }

    /// In each directory of an application that may have been cut short.
    void expect_all_or_nothing(const std::string& id) {
        const Value undo = json::parse(read_file(backup_dir(id) / "undo.json"));
        for (const Value& target : *undo.find("targets")->get<Array>()) {
            const fs::path dir = target.text_at("game");
            // Takes its paths from the state before and puts the hash of what is on the disk now
            // in place of each one. A missing file becomes null, so files that came or went are
            // compared too.
            Object present = *target.find("before")->get<Object>(), before = present,
                   after = *target.find("after")->get<Object>();
            for (auto& [path, hash] : present) {
                const std::optional<std::string> content = read_file_if_present(dir / path);
                hash = content ? Value(sha256_hex(*content)) : Value();
            }
            for (Object* states : {&present, &before, &after}) states->erase("options.txt"); // each launch's
            // Either state is right after a kill, but not some files of each. Every directory is
            // judged by itself, so one may be finished and another untouched.
            EXPECT_THAT(present, AnyOf(before, after)) << dir;
        }
    }

    /// The answer; nothing when the command fails.
    std::optional<Value> ask(const std::string& command, const Object& arguments) {
        // For the story only: the token is not to be told, and the paths would be too many.
        Object told = arguments;
        told.erase("accessToken");
        told.erase("paths");
        if (command != "update_profile")
            story_ << "   " << command << " " << json::write_compact_json(told) << std::flush;
        else
            story_ << "   " << told["profile"].text_at("name") << " moves to "
                   << told["profile"].text_at("gameDir");
        Object all = arguments;
        // Sent with each command, so the moves don't have to name the pack themselves.
        all["packId"] = pack_;
        const Value said = launcher_->answer_to(launcher_->begin(command, all));
        const Value* result = said.find("ok");
        if (result == nullptr) {
            const std::string error = said.text_at("error");
            story_ << " → " << error;
            // The only two failures that a move may run into: a pack without a linked profile, and
            // a name that is taken. They lead to an empty result, and the caller then checks that
            // nothing has changed. Another failure fails the test.
            EXPECT_THAT(error,
                        AnyOf(HasSubstr("mindestens ein Profil verknüpfen"), HasSubstr("existiert bereits")));
        }
        story_ << "\n";
        return result == nullptr ? std::nullopt : std::optional(*result);
    }
    Value on_pack(const std::string& command) { return launcher_->run(command, {{"packId", pack_}}); }

    void end_games() {
        launcher_->run("kill_game");
        // kill_game may be answered before the game is gone, so the list is asked until it is
        // empty.
        EXPECT_TRUE(eventually([&] { return launcher_->run("list_game_instances").get<Array>()->empty(); }));
    }

    // What there is -----------------------------------------------------------------------------------------

    GameDirs look() const {
        GameDirs all;
        for (const fs::path& dir : dirs_) all[dir] = files_in(dir);
        return all;
    }
    std::map<fs::path, std::set<std::string>> own_builds() const {
        std::map<fs::path, std::set<std::string>> builds;
        for (const fs::path& dir : dirs_) {
            for (const std::string& mod : files_below(dir / "mods")) {
                const std::string content = read_file(dir / "mods" / mod);
                // By hash and not by name, so that a renamed build is found again. A directory
                // without any has no entry.
                if (builds_.contains(content)) builds[dir].insert(sha256_hex(content));
            }
        }
        return builds;
    }
    fs::path dir_of(const Value& profile) {
        // Asked for each time, as a move can give a profile another directory.
        return *launcher_->run("get_profile_game_dir", {{"profileId", profile}}).get<std::string>();
    }
    Names linked_profiles() {
        const Value packs = launcher_->run("get_sync_packs");
        for (const Value& pack : *packs.get<Array>()) {
            if (pack.text_at("id") == pack_) return json::read_record_value<Names>(*pack.find("profileIds"));
        }
        return {};
    }
    std::set<fs::path> linked_dirs() {
        std::set<fs::path> dirs;
        // A set, because two profiles in one directory are served by one application.
        for (const std::string& profile : linked_profiles()) dirs.insert(dir_of(profile));
        return dirs;
    }

    fs::path pack_dir() const { return folder_ / "data/torvane-launcher/prepared-packs" / pack_; }
    fs::path backup_dir(const std::string& id) const { return pack_dir() / "backups" / id; }
    fs::path snapshots() const { return folder_ / "data/torvane-launcher/sync-backups" / pack_; }
    Array entries_of_pack() { return *on_pack("get_pack_data").find("entries")->get<Array>(); }
    std::string stored(const Value& entry) const {
        // The pack keeps its files under their hashes, so entries with equal content share one.
        return read_file(pack_dir() / "files" / entry.text_at("hash"));
    }
    Names backups() { return json::read_record_value<Names>(on_pack("list_prepared_backups")); }
    Names fresh_backups() {
        Names fresh = backups();
        // make adds each backup to applications_ at the end of a move. Until then, the ones
        // missing there are those that this move has made.
        std::erase_if(fresh, [&](const std::string& id) { return applications_.contains(id); });
        return fresh;
    }

    /// No two files of the player are alike.
    std::string fresh() { return std::to_string(++written_); }

    const std::uint32_t seed_;
    Dice dice_{0};
    std::ostringstream story_;
    TemporaryFolder folder_;
    PretendedInternet internet_;
    PretendedMicrosoft microsoft_{internet_};
    PretendedMinecraft minecraft_{internet_};
    PretendedCatalog catalog_{internet_};
    PretendedModrinth modrinth_{internet_};
    // Declared after the folder and the pretended servers, so it is destroyed before what it uses.
    std::optional<OnlineProgram> launcher_;
    Object player_;
    Names packs_;
    std::string pack_;           // that the move is about
    Names profiles_;             // Anna's and Ben's
    std::vector<fs::path> dirs_; // one for each at first, and one on another disk
    GameDirs before_;            // when the move began
    // By backup, for both packs. Entries stay after an undo, because the same application can be
    // undone again for what was left.
    std::map<std::string, Application> applications_;
    std::set<std::string> templates_, builds_; // contents
    std::uint32_t written_ = 0;
};

TEST(DaysOfData, WorldsStayWholeAndSettingsThePlayers) { play_days<DaysWithData>(3, 25); }

} // namespace
