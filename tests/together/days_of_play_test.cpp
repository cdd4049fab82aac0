// Days of a player who does whatever the dice say, in all rooms that bring files into a game directory. After
// each move a project has one file, the player's own files are as they were, and the lists say what the disk
// has. How to play again what has failed stands in dice.h.
#include "together/publishers.h"
#include "together/undo_newest_first.h"

#include "app/online_program.h"
#include "ownership/content_index.h"
#include "stand_ins/pretended_game.h"
#include "stand_ins/pretended_loaders.h"

#include <gmock/gmock.h>

#include <csignal>
#include <sstream>

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::AnyOf, testing::HasSubstr;

namespace {

/// By path what they are: the label of a release, "own build" or their content.
using Files = std::map<std::string, std::string>;

// Paths in these folders are all that content_of sees, with keys such as "mods/x.jar". A change in
// config or saves therefore doesn't show when a move compares the content before and after;
// expect_order_in covers that by reading players_files separately.
const Names content_folders = {"mods", "resourcepacks", "shaderpacks"};

/// A build that no platform knows, of a mod that others have too; and what else nobody may touch.
const std::string own_build = Publishers::jar("gamma", "built by the player"), own = "own build";
// By path below the game directory. settle_in writes them and expect_order_in compares them byte
// for byte. None lies in a content folder, so they don't turn up in content_of and need no label.
const Files players_files = {{"config/own.toml", "mine"},
                             {"saves/Home/level.dat", "years of work"},
                             {"saves/Home/region/r.0.0.mca", "a castle"},
                             {"screenshots/castle.png", "a picture"}};

/// What may be refused though every service answers.
const auto is_a_fair_refusal =
    AnyOf(HasSubstr("Widersprüchliche Dateien"), // the pack has one mod from both platforms
          HasSubstr("Pflicht-Mod"), HasSubstr("mindestens ein Profil verknüpfen"),
          HasSubstr("Fuer diese Quelle ist kein automatisches Update"));

// Plays against one launcher process and pretended services in one temporary folder. make() draws
// a move, runs it undisturbed, with a failing host or until a kill, and then checks the profiles
// there are. Moves talk to the launcher through ask() or launcher_->run(), read the disk through
// content_of(), and compare what was there before with what is there after. was_disturbed_ tells
// the checks how strict to be, players_mods_ and at_home_ carry expectations from one move to the
// next, and story_ collects what to print when something fails.
class Days {
public:
    // Packs are published and the environment variable is set before start(), so that the launcher
    // finds both from its first command on. publishers_ takes references to members declared
    // before it, which are therefore already built.
    explicit Days(std::uint32_t seed) : seed_(seed), publishers_(internet_, torvane_) {
        // By default a write to a pipe whose reader is dead ends the writing process, here the
        // whole test. Ignored, the signal turns into a failed write that can be handled like
        // another error.
        std::signal(SIGPIPE, SIG_IGN); // from a launcher that was killed
        setenv("CURSEFORGE_API_KEY", PretendedCurseForge::key.c_str(), 1);
        make_playable(minecraft_);
        minecraft_.publish();
        publish_loader(minecraft_, ModLoader::fabric, "0.15.7");
        internet_.answer(publishers_.site.content, "/api/cosmetics/*", PretendedAnswer{.body = "{}"});
        // Dice for the setup alone. dice_ gets a new seed at the start of each move, so what the
        // setup draws doesn't shift what a move draws.
        Dice dice(seed);
        publishers_.publish_makers_pack(dice);
        publishers_.publish_mrpack(dice);
        publishers_.publish_curseforge_pack(dice);
        start();
        player_ = launcher_->sign_in();
        launcher_->sign_in_with_maker(torvane_, "anna");
        // Read before Home is created, so that the loop below deletes what was there already and
        // leaves Home as the only profile. profiles()[0] is then Home when the pack is created.
        const Names found = profiles(); // one without a version, which every player finds
        settle_in(
            launcher_->create_profile("Home", "1.20.4", {{"loader", "fabric"}, {"loaderVersion", "0.15.7"}}));
        for (const std::string& profile : found)
            launcher_->run("delete_profile", {{"profileId", profile}, {"deleteFiles", true}});
        // The deleted profiles were met too. Forgetting them makes Home the "profile 1" of the
        // story.
        met_.clear();
        // The one pack that the moves change, apply and undo. It starts with Home linked, so it
        // can be applied from the first move on, and its id stays the same for the object's life.
        pack_ = launcher_->run("create_sync_pack", {{"name", "Pack"}, {"profileIds", Array{profiles()[0]}}})
                    .text_at("id");
    }
    // A running game is ended first; then the launcher itself must end with code 0, which is a
    // check of its own. The variable goes last, so that a later test in this process doesn't
    // inherit it.
    ~Days() {
        launcher_->run("kill_game");
        EXPECT_EQ(launcher_->end(), 0);
        unsetenv("CURSEFORGE_API_KEY");
    }

    /// Each move has dice of its own, so that others can be left out.
    void make(std::uint32_t number) {
        // The seed depends on the number alone and not on how many draws earlier moves made. With
        // seed 2 and number 5 it is 2 * 1'000'003 + 5 = 2'000'011. The arithmetic is unsigned, so
        // a large seed wraps around, in the same way each time.
        dice_ = Dice(seed_ * 1'000'003 + number);
        const auto& [name, move] = dice_.one_of(moves);
        story_ << number << ". " << name << "\n";
        // Some moves leave these pointing at a project, and what is published afterwards follows
        // them. Without the reset a move would depend on the one before it and couldn't be played
        // again alone.
        publishers_.in_fashion = publishers_.out_of_fashion = nullptr;
        // About one move in eight is disturbed. Half of those have the launcher killed and the
        // other half meet a failing host, so each kind comes about once in sixteen moves.
        was_disturbed_ = dice_.one_in(8);
        if (was_disturbed_ && dice_.one_in(2)) {
            play_until_killed(move);
        } else {
            const Names hosts{PretendedModrinth::api,   PretendedModrinth::cdn, PretendedCurseForge::api,
                              PretendedCurseForge::cdn, publishers_.site.site,  publishers_.site.content};
            // Empty in an undisturbed move, and then nothing breaks down. The host stays broken
            // for the whole move, with the same status for all it is asked.
            const std::string broken = was_disturbed_ ? dice_.one_of(hosts) : "";
            if (was_disturbed_) {
                story_ << "   (" << broken << " fails)\n";
                internet_.break_down(broken, dice_.one_in(2) ? 404 : 500);
            }
            (this->*move)();
            // The services answer again before anything is checked, because the checks below ask
            // the launcher as well and are as strict after a disturbed move as after any other.
            internet_.break_down("", 0);
            if (broken == PretendedModrinth::api || broken == PretendedCurseForge::api)
                remove_unknown_builds();
        }
        // Asked anew, since the move may have added or deleted profiles. Profiles the move didn't
        // touch are checked too, which shows when work in one has reached into another.
        for (const std::string& profile : profiles()) expect_order_in(profile);
    }

    /// With "profile 2" for the second one's id.
    std::string story() const {
        std::string text = story_.str();
        // met_ also keeps the ids of deleted profiles, so their mentions are replaced as well. The
        // number is the order of first meeting, from 1, and is the same in another run with the
        // same dice even if the ids differ.
        for (std::size_t number = 0; number < met_.size(); ++number) {
            for (std::size_t at; (at = text.find(met_[number])) != text.npos;)
                text.replace(at, met_[number].size(), "profile " + std::to_string(number + 1));
        }
        return text;
    }

private:
    // What the player does ----------------------------------------------------------------------------------

    void something_new_appears() {
        // Numbers 4 and 5 both fall to the default, so a new release of a single project is twice
        // as likely as each of the other four. Nothing is installed here; profiles meet the news
        // when a later move asks for it.
        switch (dice_.below(6)) {
        case 0: return publishers_.publish_makers_pack(dice_);
        case 1: return publishers_.publish_mrpack(dice_);
        case 2: return publishers_.publish_curseforge_pack(dice_);
        case 3: return publishers_.publish_mandatory(dice_);
        default: return publishers_.publish(dice_.one_of(publishers_.projects));
        }
    }

    void install() { install(any_profile(), dice_.one_of(publishers_.projects)); }
    // Asks for one release by the id of whichever platform has it, either directly or through the
    // download list. On success the file must have the release's content under the release's path;
    // on failure the content must be exactly as before.
    void install(const std::string& profile, const Project& project) {
        const Release& release = publishers_.any_of(dice_, project);
        const bool is_on_modrinth = !release.modrinth_id.empty();
        // A release with neither id is on no platform, so there is nothing to ask the launcher
        // for.
        if (!is_on_modrinth && release.curseforge_id == 0) return;
        const Files before = content_of(profile);
        Object request{{"profileId", profile}};
        if (is_on_modrinth)
            request["versionId"] = release.modrinth_id;
        else
            request["fileId"] = release.curseforge_id;
        bool is_done = false;
        // Only mods have a direct command here. Resource packs and shaders go through the queue,
        // which needs the kind and the content type in the request.
        if (release.project->folder == "mods" && dice_.one_in(2)) {
            is_done = ask(is_on_modrinth ? "download_modrinth_mod" : "download_curseforge_mod", request)
                          .has_value();
        } else {
            request["kind"] = is_on_modrinth ? "modrinthMod" : "curseforgeMod";
            request["contentType"] = Publishers::type_of(*release.project);
            is_done = queue(request);
        }
        if (is_done) {
            // content_of returns a fresh map, and [] on it gives an empty label for a missing
            // path. A file that didn't arrive thus fails the comparison instead of throwing.
            EXPECT_EQ(content_of(profile)[release.path()], release.label) << release.path();
            note_players(profile, before, *release.project);
        } else
            EXPECT_EQ(content_of(profile), before);
    }

    // Takes about half of the updates the launcher offers. The content is read again before each
    // one, because an earlier update in the loop may have renamed files, and a failed update must
    // be measured against the state just before it.
    void update() {
        const std::string profile = any_profile();
        const std::optional<Value> updates = ask("check_mod_updates", {{"profileId", profile}});
        if (!updates) return;
        for (const Value& update : *updates->get<Array>()) {
            if (*update.find("hasUpdate") != true || dice_.one_in(2)) continue;
            const Files before = content_of(profile);
            const bool is_done =
                ask("update_installed_content", {{"profileId", profile},
                                                 {"filename", *update.find("filename")},
                                                 {"versionId", *update.find("updateVersionId")}})
                    .has_value();
            if (!is_done) {
                EXPECT_EQ(content_of(profile), before);
            }
        }
    }

    void switch_or_delete() { switch_or_delete(any_profile()); }
    // Picks from the launcher's own list and hands back file name and content type as listed
    // there. Which project it was is read from the file's content beforehand, since afterwards the
    // file may be gone or renamed.
    void switch_or_delete(const std::string& profile) {
        const Value listed = launcher_->run("get_installed_mods_local", {{"profileId", profile}});
        const Array items = *listed.get<Array>();
        if (items.empty()) return;
        const Value& item = dice_.one_of(items);
        const std::string path = item.text_at("folder") + "/" + item.text_at("filename");
        const std::string label = content_of(profile)[path];
        // The player's own build is never deleted, only switched off, because expect_order_in
        // wants to find it in one of the two states. Since && stops early, no die is thrown for it
        // either.
        const bool is_own_build = label == own;
        // Nobody hinders the player from switching on a second one.
        if (is_own_build && *item.find("enabled") == false) return;
        ask(!is_own_build && dice_.one_in(3) ? "delete_content" : "toggle_content",
            {{"profileId", profile},
             {"filename", item.text_at("filename")},
             {"contentType", item.text_at("contentType")}});
        // From now on this mod need not run. That holds when the toggle has switched it on too:
        // only a later install or placing by hand, in a profile without the project, makes it the
        // player's again.
        players_mods_[profile].erase(project_of(label));
    }

    // Writes a release straight to disk, past the launcher, which has to cope with it later. It
    // gives up when the project is there in any state, even switched off, as a second file would
    // break the rule of one file per project. The player's own build counts as "gamma" here.
    void place_by_hand() {
        const std::string profile = any_profile();
        const Release& release = publishers_.any_of(dice_, dice_.one_of(publishers_.projects));
        const Files before = content_of(profile);
        for (const auto& [path, label] : before) {
            if (project_of(label) == release.project->name) return;
        }
        note_players(profile, before, *release.project);
        put_file(dir_of(profile) / release.path(), release.bytes);
        story_ << "   " << release.path() << "\n";
    }

    // Launches twice. The first launch may bring files, but may not switch on what was off; the
    // second finds everything done and must leave all files, records included, as the first left
    // them.
    void launch() {
        const std::string profile = any_profile();
        launcher_->run("select_profile", {{"profileId", profile}});
        const Files before = content_of(profile);
        const bool is_started = ask("launch_game", player_).has_value();
        end_games();
        expect_still_off(profile, before);
        // After a disturbance the first launch may have left something undone that the second
        // rightly makes up for, so the two aren't compared.
        if (!is_started || was_disturbed_) return;
        const Files first = all_files_of(profile);
        // Forgotten just before the second launch, so that the failure message names the requests
        // of that launch alone and hints at what it thought was missing.
        internet_.forget_requests();
        EXPECT_TRUE(ask("launch_game", player_));
        end_games();
        Names asked;
        for (const PretendedRequest& request : internet_.requests())
            asked.push_back(request.host + request.path + " " + request.body);
        EXPECT_EQ(all_files_of(profile), first)
            << "the second launch, which asked " << testing::PrintToString(asked);
    }

    // With fair dice a quarter of the calls switch the automatic applying, 3/4 * 1/4 = 3/16 remove
    // an entry, and the remaining 9/16 add one if the project is on a platform at all. This
    // changes what the pack lists; apply() is the move that asks for it to reach the profiles.
    void change_the_pack() {
        const Project& project = dice_.one_of(publishers_.projects);
        if (dice_.one_in(4)) {
            ask("set_prepared_auto_apply", {{"packId", pack_}, {"enabled", dice_.one_in(2)}});
        } else if (dice_.one_in(4)) {
            const Value pack = launcher_->run("get_prepared_pack", {{"packId", pack_}});
            const Array mods = *pack.find("mods")->get<Array>();
            if (!mods.empty())
                ask("remove_prepared_mod", {{"packId", pack_}, {"key", dice_.one_of(mods).text_at("key")}});
        } else if (project.is_on_modrinth || project.number != 0) {
            // Number 0 means that the project isn't on CurseForge, which leaves Modrinth. A
            // project on both is added from either with equal chance, so the pack can come to have
            // one mod from both platforms, one of the refusals that count as fair.
            const bool from_modrinth = project.number == 0 || (project.is_on_modrinth && dice_.one_in(2));
            ask("add_prepared_mod",
                {{"packId", pack_},
                 {"source", from_modrinth ? "modrinth" : "curseforge"},
                 {"projectId", from_modrinth ? project.name : std::to_string(project.number)},
                 {"name", project.name},
                 {"contentType", Publishers::type_of(project)}});
        }
    }

    // Turns the present state of one profile around. Nothing here keeps the last profile linked,
    // so the pack may end up without any.
    void link_or_unlink() {
        const std::string profile = any_profile();
        const Value packs = launcher_->run("get_sync_packs");
        const Names linked = texts(packs.get<Array>()->front(), "profileIds");
        const bool is_linked = std::ranges::count(linked, profile) > 0;
        ask(is_linked ? "unlink_profile_from_sync_pack" : "link_profile_to_sync_pack",
            {{"packId", pack_}, {"profileId", profile}});
    }

    // Remembers all profiles, not just the linked ones. Applying must be all or nothing: if it
    // fails, no profile may differ from before. If it succeeds, what was off stays off, and half
    // of the time the new backup is restored at once to see whether it brings back the old
    // content.
    void apply() {
        std::map<std::string, Files> before;
        for (const std::string& profile : profiles()) before[profile] = content_of(profile);
        const Names earlier = backups();
        const bool is_applied = ask("apply_prepared_pack", {{"packId", pack_}}).has_value();
        for (const auto& [profile, files] : before) {
            if (is_applied)
                expect_still_off(profile, files);
            else
                EXPECT_EQ(content_of(profile), files);
        }
        const Names now = backups();
        // The new backup is the one whose id wasn't in the earlier list. There may be none
        // although the command succeeded, and then there is nothing to take back.
        const auto fresh = std::ranges::find_if(
            now, [&](const std::string& backup) { return std::ranges::count(earlier, backup) == 0; });
        if (!is_applied || fresh == now.end() || dice_.one_in(2)) return;
        if (!ask("restore_prepared_backup", {{"packId", pack_}, {"backupId", *fresh}})) return;
        for (const auto& [profile, files] : before) {
            Files now_there = content_of(profile);
            // What the player had deleted of his modpack's files is the modpack's now that it is back.
            std::erase_if(now_there, [&, &had = files](const auto& file) {
                // Only additions are forgiven, and only those that a modpack record names. A file
                // that was there before must be back under the same path with the same label.
                return !had.contains(file.first) && is_named_by_modpack(profile, file.first);
            });
            EXPECT_EQ(now_there, files) << "taken back";
        }
    }
    // For "mods/x.jar.disabled" it looks for "x.jar" in torvane_pack.json and for "mods/x.jar" in
    // modpack_source.json. The quotes belong to the search, so that x.jar isn't found inside
    // max.jar. A missing record reads as empty and names nothing.
    bool is_named_by_modpack(const std::string& profile, std::string path) const {
        path = ownership::without_disabled(path);
        const std::string name = "\"" + path.substr(path.find('/') + 1) + "\"";
        const auto names = [&](const char* record, const std::string& text) {
            return read_file_if_present(dir_of(profile) / record).value_or("").find(text) != text.npos;
        };
        return names("torvane_pack.json", name) || names("modpack_source.json", "\"" + path + "\"");
    }

    void undo() {
        const Names applications = backups();
        if (applications.empty()) return;
        // Any of the applications may be chosen, not just the latest. The error is checked here
        // directly and not by tell_failure, so in an undisturbed move even a refusal that is fair
        // elsewhere fails the test.
        const Undone undone =
            undo_newest_first(*launcher_, pack_, dice_.one_of(applications), applications.size(), story_);
        EXPECT_TRUE(undone.error.empty() || was_disturbed_) << undone.error;
    }

    Names backups() {
        return json::read_record_value<Names>(launcher_->run("list_prepared_backups", {{"packId", pack_}}));
    }

    // Compares the names in both mods folders before settle_in, which could add the player's own
    // build to the copy. players_mods_ isn't carried over: the copy starts without mods that must
    // run.
    void duplicate() {
        make_room();
        const std::string profile = any_profile();
        if (const auto copy = ask("duplicate_profile_cmd", {{"profileId", profile}, {"newName", "Copy"}})) {
            EXPECT_EQ(files_below(dir_of(copy->text_at("id")) / "mods"),
                      files_below(dir_of(profile) / "mods"));
            settle_in(dir_of(copy->text_at("id")));
        }
    }

    // Sends a profile through an archive and back in as a new one. settle_in then writes the
    // player's files there, so they are checked from here on; what the import itself brought is
    // judged by expect_order_in after the move.
    void export_and_import() {
        make_room();
        const std::string profile = any_profile(), archive = folder_ / "profile.zip";
        const Object all{
            {"includeResourcepacks", true}, {"includeShaderpacks", true}, {"includeWorlds", true}};
        if (!ask("export_profile_cmd", {{"profileId", profile}, {"outputPath", archive}, {"options", all}}))
            return;
        if (const auto made = ask("import_profile_cmd", {{"zipPath", archive}}))
            settle_in(dir_of(made->text_at("id")));
    }

    // Installs the newest pack of one of three kinds as a new profile. When the launcher refuses
    // or a service fails, made stays empty and nothing settles in.
    void install_modpack() {
        make_room();
        const std::string archive = folder_ / "modpack.zip";
        std::optional<Value> made;
        switch (dice_.below(3)) {
        case 0: made = ask("install_torvane_modpack", {{"modpackId", "p"}}); break;
        case 1:
            put_file(archive, publishers_.newest_mrpack);
            made = ask("import_modrinth_pack", {{"mrpackPath", archive}});
            break;
        case 2:
            put_file(archive, publishers_.newest_curseforge_pack);
            made = ask("import_curseforge_pack", {{"zipPath", archive}});
        }
        if (made) settle_in(dir_of(made->text_at("profileId")));
    }

    // The list is weighted by repetition. A profile without a modpack draws from two commands; one
    // with modpack_source.json alone gets an update in 3 of 5 cases, and one with
    // torvane_pack.json in 3 of 6, as repair joins the list.
    void look_after_modpack() {
        const std::string profile = any_profile();
        const bool is_the_makers = fs::exists(dir_of(profile) / "torvane_pack.json");
        Names commands{"check_profile_modpack_update", "relink_profile_modpack"};
        if (is_the_makers || fs::exists(dir_of(profile) / "modpack_source.json"))
            commands.insert(commands.end(), 3, "update_profile_modpack");
        if (is_the_makers) commands.push_back("repair_torvane_modpack");
        const std::string& command = dice_.one_of(commands);
        const Files before = content_of(profile);
        Files switched_by_player = before;
        // Both records are read before the command, which may rewrite them. They have to tell who
        // had switched a file off up to now, not afterwards.
        const std::string record = read_file_if_present(dir_of(profile) / "modpack_source.json").value_or(""),
                          servers = read_file_if_present(dir_of(profile) / ".torvane/server-pack.json")
                                        .value_or("");
        std::erase_if(switched_by_player, [&](const auto& file) {
            // What the author has left off, he may switch on. The player's own build may lie beside his, and
            // a world's goes when another comes.
            return record.find("\"" + file.first + "\"") != record.npos || file.second == own ||
                   servers.find("\"" + ownership::name_of(file.first) + "\"") != servers.npos;
        });
        const bool is_done = ask(command, {{"profileId", profile}}).has_value();
        expect_still_off(profile, switched_by_player);
        // A command that fails must leave the content alone, except in a profile with
        // torvane_pack.json, where only the switched-off files are checked.
        if (!is_done && !is_the_makers) {
            EXPECT_EQ(content_of(profile), before);
        }
    }

    /// What only the modpack had leaves with it, whichever versions the player has tried since. That what he
    /// had before stays is checked after each move.
    void try_versions_of_a_modpacks_mod() {
        // First the modpack gives the project up, so that was_there tells whether the player has
        // it on his own account. Then the modpack lists it, the player tries up to three versions,
        // and the modpack drops it again. Those tries meet a file of the project already there, so
        // note_players doesn't make it the player's.
        const std::string profile = any_with_modpack();
        const Project& project = any_mod();
        if (profile.empty() || !update_modpack(profile, nullptr, &project)) return;
        if (dice_.one_in(2)) install(profile, project);
        const bool was_there = has(profile, project);
        if (!update_modpack(profile, &project, nullptr)) return;
        for (std::size_t tries = dice_.below(4); tries > 0; --tries) install(profile, project);
        // The update stands before was_there on purpose, so that the modpack drops the mod in both
        // cases. If the player had it first, nothing is checked here; expect_order_in does so when
        // it stands in players_mods_.
        if (!update_modpack(profile, nullptr, &project) || was_there) return;
        EXPECT_FALSE(has(profile, project)) << project.name << " was the modpack's, which has dropped it";
    }

    /// What the modpack lists since a friend's world has brought it doesn't leave with the world.
    void visit_a_friend_with_a_mod_of_the_modpack() {
        const std::string profile = any_with_modpack();
        const Project& project = any_mod();
        if (profile.empty()) return;
        // The order is the point: the world brings the mod first, then the modpack's new release
        // lists it, and then a world without mods takes away what the first one brought. The mod
        // must have changed owner in between, or it would leave with the world.
        publishers_.in_fashion = &project;
        join_with(profile, publishers_.publish_server_pack(dice_));
        if (!update_modpack(profile, &project, nullptr) || !has(profile, project) || was_disturbed_) return;
        publishers_.set_server_pack({});
        join_with(profile, {});
        EXPECT_TRUE(has(profile, project)) << project.name << " is the modpack's";
    }

    /// To a release that has the one project and not the other.
    bool update_modpack(const std::string& profile, const Project* listed, const Project* dropped) {
        // Publishes all three kinds, so that whichever one the profile came from has a newer
        // release. Both pointers stay set until the next move, so a server pack published later in
        // this move follows them too.
        publishers_.in_fashion = listed;
        publishers_.out_of_fashion = dropped;
        publishers_.publish_makers_pack(dice_);
        publishers_.publish_mrpack(dice_);
        publishers_.publish_curseforge_pack(dice_);
        return ask("update_profile_modpack", {{"profileId", profile}}).has_value();
    }
    /// Empty when there is none.
    std::string any_with_modpack() {
        Names ids = profiles();
        std::erase_if(ids, [&](const std::string& id) {
            return !fs::exists(dir_of(id) / "torvane_pack.json") &&
                   !fs::exists(dir_of(id) / "modpack_source.json");
        });
        return ids.empty() ? "" : dice_.one_of(ids);
    }
    // Goes by the files' content and not their names, and counts switched-off files too. The
    // player's own build makes this true for "gamma".
    bool has(const std::string& profile, const Project& project) const {
        return std::ranges::any_of(content_of(profile),
                                   [&](const auto& file) { return project_of(file.second) == project.name; });
    }
    const Project& any_mod() {
        // Rolls again until a mod comes up, so publishers_.projects must have at least one whose
        // folder is "mods"; otherwise this wouldn't end.
        const Project* project = nullptr;
        while (project == nullptr || project->folder != "mods") project = &dice_.one_of(publishers_.projects);
        return *project;
    }

    void join() { join_with(any_profile(), publishers_.publish_server_pack(dice_)); }

    /// After whatever versions of his mods, the player's own are back.
    void visit_friends_in_a_row() {
        // What counts as the player's is measured after a visit to a world without mods, when the
        // files of earlier worlds are gone. Two worlds in a row then bring versions of one
        // project, and another visit without mods must show the same files. Two matter because the
        // second finds the first one's file where the player's had been.
        const std::string profile = any_profile();
        const auto visit_one_without_mods = [&] {
            publishers_.set_server_pack({});
            join_with(profile, {});
            return content_of(profile);
        };
        const Project& project = any_mod(); // the worlds have versions of it too
        for (std::size_t tries = dice_.below(3); tries > 0; --tries) install(profile, project);
        if (dice_.one_in(3)) switch_or_delete(profile);
        Files before = visit_one_without_mods();
        // What the maker offers or demands, he brings again with the next launch.
        const std::string offered =
            read_file_if_present(dir_of(profile).parent_path() / "torvane_required_game.json").value_or("");
        // Leaves out what may rightly differ afterwards. For "mods/x.jar" the text searched for is
        // "x.jar" with its quotes; what the maker demands is looked up by project, since its
        // version may change.
        std::erase_if(before, [&](const auto& file) {
            return offered.find("\"" + file.first.substr(file.first.find('/') + 1) + "\"") != offered.npos ||
                   is_demanded(profile, project_of(file.second));
        });
        publishers_.in_fashion = &project;
        for (int worlds = 0; worlds < 2; ++worlds) join_with(profile, publishers_.publish_server_pack(dice_));
        const Files after = visit_one_without_mods();
        if (was_disturbed_) return;
        // A file that was on must be back under the same path with the same content. For one that
        // was off, the same content in any file ending in ".disabled" will do.
        for (const auto& [path, label] : before) {
            const bool is_off = path.ends_with(".disabled"); // a world's of the same name has it renamed
            EXPECT_TRUE(std::ranges::any_of(after,
                                            [&](const auto& file) {
                                                return file.second == label &&
                                                       (is_off ? file.first.ends_with(".disabled")
                                                               : file.first == path);
                                            }))
                << path << ", " << label;
        }
    }

    // Plays the part of the game too: launches, waits until it runs, and asks the launcher to sync
    // as the mod inside the game would. If the answer is "restart", the game leaves and a second
    // start is awaited. At the end each wanted release must be in place unless the maker demands
    // that project himself.
    void join_with(const std::string& profile, const std::vector<const Release*>& wanted) {
        const std::string dir = dir_of(profile);
        launcher_->run("select_profile", {{"profileId", profile}});
        // Reset before the launch, or wait_for_game would return at once on account of an earlier
        // game. The same is done below before the game leaves for a restart.
        is_game_running_ = false;
        if (!ask("launch_game", player_)) return;
        wait_for_game();
        Object request{{"cmd", "sync"}, {"address", Publishers::server}, {"port", 25565}};
        // Half of the visits go to a server's address and the other half to a world that a friend
        // hosts. The same files are expected from both.
        if (dice_.one_in(2)) {
            const Object world{
                {"mcVersion", "1.20.4"}, {"loader", "fabric"}, {"modpack", Object{{"id", "skyblock"}}}};
            request = {{"cmd", "hosted-sync"}, {"sessionId", backend_.host_world("anna", "CODE-1", world)}};
        }
        const Value answer = game_asks(dir, request);
        story_ << "   " << json::write_compact_json(request) << " → " << json::write_compact_json(answer)
               << "\n";
        is_game_running_ = false;
        if (const std::string* error = answer.get<std::string>();
            error != nullptr && was_killed_ && error->starts_with("Nicht mit Social-Backend verbunden.")) {
            // It was killed while it renewed its session, and the old one counts no more.
            end_games();
            return launcher_->sign_in_with_maker(torvane_, "anna");
        }
        if (answer.text_at("kind") == "restart") {
            leave_game(dir);
            wait_for_game();
        }
        // Kept here because end_games clears sync_error_. After a reported sync error the wanted
        // files aren't checked.
        const bool has_failed = !sync_error_.empty();
        end_games();
        // Otherwise the next game started in this directory would still find the file.
        fs::remove(fs::path(dir) / "leave");
        if (was_disturbed_) return;
        EXPECT_THAT(answer.text_at("kind"), AnyOf("restart", "ready"));
        if (has_failed) return;
        const Files files = content_of(profile);
        for (const Release* release : wanted) {
            if (is_demanded(profile, release->project->name)) continue;
            EXPECT_TRUE(files.contains(release->path()) && files.at(release->path()) == release->label)
                << "the server wants " << release->path();
        }
    }

    using Move = void (Days::*)();
    // An entry that stands twice is twice as likely: "launch" has 2 of the 24 places, "undo" has
    // 1. The move is picked from this table by the dice, so adding, removing or reordering entries
    // changes what an old seed plays.
    static constexpr std::pair<const char*, Move> moves[] = {
        {"something new appears", &Days::something_new_appears},
        {"something new appears", &Days::something_new_appears},
        {"install", &Days::install},
        {"install", &Days::install},
        {"update", &Days::update},
        {"switch or delete", &Days::switch_or_delete},
        {"switch or delete", &Days::switch_or_delete},
        {"place by hand", &Days::place_by_hand},
        {"launch", &Days::launch},
        {"launch", &Days::launch},
        {"change the pack", &Days::change_the_pack},
        {"change the pack", &Days::change_the_pack},
        {"link or unlink", &Days::link_or_unlink},
        {"apply", &Days::apply},
        {"undo", &Days::undo},
        {"duplicate", &Days::duplicate},
        {"export and import", &Days::export_and_import},
        {"install a modpack", &Days::install_modpack},
        {"look after the modpack", &Days::look_after_modpack},
        {"look after the modpack", &Days::look_after_modpack},
        {"join", &Days::join},
        {"visit friends in a row", &Days::visit_friends_in_a_row},
        {"try versions of a modpack's mod", &Days::try_versions_of_a_modpacks_mod},
        {"visit a friend with a mod of the modpack", &Days::visit_a_friend_with_a_mod_of_the_modpack},
    };

    /// A mod that nobody else had brought.
    void note_players(const std::string& profile, const Files& before, const Project& project) {
        // before must have been read ahead of the change, or the new file itself would count as
        // there already. A project noted here must have a switched-on file after each move until
        // switch_or_delete takes it out.
        const bool was_there = std::ranges::any_of(
            before, [&](const auto& file) { return project_of(file.second) == project.name; });
        if (!was_there && project.folder == "mods") players_mods_[profile].insert(project.name);
    }

    // What must hold ----------------------------------------------------------------------------------------

    void expect_order_in(const std::string& profile) {
        // Runs after each move, disturbed or not. It checks one file per project, then that the
        // player's mods still run, then his own files, and last that the launcher's list agrees
        // with the disk.
        const fs::path dir = dir_of(profile);
        SCOPED_TRACE(profile);
        const Files files = content_of(profile);

        std::map<std::string, Names> by_project;
        bool has_own_build = false;
        for (const auto& [path, label] : files) {
            // Noted before the line below skips it, since a switched-off own build still counts as
            // being there.
            has_own_build |= label == own;
            if (label == own && path.ends_with(".disabled")) continue; // may lie beside another
            // One that is switched off stays beside a friend's world's.
            by_project[project_of(label) + (path.ends_with(".disabled") ? ", off" : "")].push_back(path);
        }
        for (const auto& [project, paths] : by_project) {
            // Bare names without folder or ".disabled", so that they can be compared with what
            // publishers have listed. Several files of one project are accepted only if a
            // publisher has listed them together.
            std::set<std::string> names;
            for (const std::string& path : paths)
                names.emplace(ownership::without_disabled(path.substr(path.find('/') + 1)));
            EXPECT_TRUE(paths.size() == 1 || publishers_.has_listed_together(names))
                << project << ": " << testing::PrintToString(paths);
        }

        for (const std::string& project : players_mods_[profile]) {
            EXPECT_TRUE(std::ranges::any_of(files,
                                            [&](const auto& file) {
                                                return project_of(file.second) == project &&
                                                       !file.first.ends_with(".disabled");
                                            }))
                << project << " was the player's, and runs no longer";
        }

        // Only for directories where settle_in has finished. A profile whose making was cut short
        // by a kill never got these files, so it isn't asked for them.
        if (at_home_.contains(dir)) {
            EXPECT_TRUE(has_own_build) << "the player's own build is gone";
            for (const auto& [path, content] : players_files)
                EXPECT_EQ(read_file_if_present(dir / path), content) << path;
        }

        // Both maps say "on" or "off" by path, so one comparison finds files the launcher doesn't
        // list, entries without a file, and wrong states.
        Files listed, there;
        for (const auto& [path, bytes] : files) there[path] = path.ends_with(".disabled") ? "off" : "on";
        const Value list = launcher_->run("get_installed_mods_local", {{"profileId", profile}});
        for (const Value& item : *list.get<Array>()) {
            const std::string path = item.text_at("folder") + "/" + item.text_at("filename");
            listed[path] = *item.find("enabled") == true ? "on" : "off";
            // Null for the player's own build and for a path that isn't on the disk; neither has
            // an id to compare. Where the launcher gives an id, it may be the project's on either
            // platform.
            const Project* project = files.contains(path) ? publishers_.project_of(files.at(path)) : nullptr;
            const std::string id = item.text_at("projectId");
            if (project == nullptr || id.empty()) continue;
            EXPECT_THAT(id, AnyOf(project->name, std::to_string(project->number))) << path;
        }
        EXPECT_EQ(listed, there);
    }

    /// By the maker.
    bool is_demanded(const std::string& profile, const std::string& project) const {
        // The record lies beside .minecraft, not in it. The search has an opening quote but no
        // closing one, so a project's name also matches at the start of a longer text such as a
        // file name. Without a record nothing is demanded.
        const fs::path record = dir_of(profile).parent_path() / "torvane_required.json";
        return read_file_if_present(record).value_or("").find("\"" + project) != std::string::npos;
    }

    /// What was switched off is not switched on by what a pack or a launch brings.
    void expect_still_off(const std::string& profile, const Files& before) {
        const std::string offered =
            read_file_if_present(dir_of(profile).parent_path() / "torvane_required_game.json").value_or("");
        std::map<std::string, bool> was_on;
        // True as soon as one file of the project was on, so a project with one file on and
        // another off isn't held to being off. Projects that weren't there at all have no entry
        // and aren't judged below.
        for (const auto& [path, label] : before) was_on[project_of(label)] |= !path.ends_with(".disabled");
        for (const auto& [path, label] : content_of(profile)) {
            const std::string project = project_of(label);
            // What the maker offers may come once the modpack has dropped the one that was switched off.
            if (!before.contains(path) &&
                offered.find("\"" + path.substr(path.find('/') + 1) + "\"") != offered.npos)
                continue;
            if (path.ends_with(".disabled") || !was_on.contains(project) || is_demanded(profile, project))
                continue;
            EXPECT_TRUE(was_on.at(project)) << path << " was switched off";
        }
    }

    // The launcher ------------------------------------------------------------------------------------------

    void start() {
        // Replaces an earlier launcher by a new one on the same folder, which is how a killed one
        // comes back with its data. The listener belongs to the object and has to be set again
        // each time.
        launcher_.emplace(folder_, internet_);
        launcher_->listener = [this](const std::string& event, const Value& payload) {
            if (event == "server-sync-error") sync_error_ = *payload.get<std::string>();
            if (event == "game-log-line" && payload.text_at("line") == "the game runs")
                is_game_running_ = true;
        };
    }

    /// The launcher dies in the middle of the move, or just after it.
    void play_until_killed(Move move) {
        // Less than a tenth of a second. If the move is over sooner, the kill hits an idle
        // launcher; if not, it falls somewhere into the move's work.
        const auto pause = std::chrono::microseconds(dice_.below(100'000));
        story_ << "   (killed after " << pause / 1us << " µs)\n";
        std::jthread killer([&] {
            std::this_thread::sleep_for(pause);
            launcher_->process().kill();
        });
        // Calls to the dead launcher throw, which ends the move wherever it was. That is expected
        // here; what the half-done move has left is judged after the restart.
        try {
            (this->*move)();
        } catch (const std::runtime_error&) {
        }
        killer.join();
        launcher_->process().wait();
        was_killed_ = true;
        start();
        // The order counts: downloads come to rest, then games end, and only then are the
        // directories worked on. All of it must be over before make() looks at the profiles, or it
        // would judge a state still in motion.
        EXPECT_TRUE(eventually([&] { return !is_downloading(); })); // it goes on with what was in the list
        end_games();
        end_unknown_games();
        // Whatever works in a directory first finishes what was begun there.
        for (const std::string& profile : profiles())
            launcher_->run("inject_mandatory_mods", {{"profileId", profile}});
        // The kill may have fallen between deleting a profile and unlinking it in make_room.
        unlink_deleted_profiles();
    }

    /// The answer; nothing when the command fails.
    std::optional<Value> ask(const std::string& command, const Object& arguments) {
        // The story gets a copy without the access token, while the launcher gets all arguments.
        // The command is written down before it is sent, so the story also names one during which
        // the launcher died.
        Object told = arguments;
        told.erase("accessToken");
        story_ << "   " << command << " " << json::write_compact_json(told) << std::flush;
        const Value said = launcher_->answer_to(launcher_->begin(command, arguments));
        const Value* result = said.find("ok");
        if (result == nullptr) tell_failure(said.text_at("error"));
        story_ << "\n";
        return result == nullptr ? std::nullopt : std::optional(*result);
    }
    void tell_failure(const std::string& error) {
        story_ << " → " << error;
        // In a disturbed move any error will do. Otherwise the text must be one of the fair
        // refusals, which makes each unexpected error of a command or a download fail the test.
        if (!was_disturbed_) {
            EXPECT_THAT(error, is_a_fair_refusal);
        }
    }
    // Adding to the list succeeds before the download has run, so the task is looked up by its id
    // until it is "completed" or "failed". The error of a failed task is judged like that of a
    // failed command. If the time runs out, the result is false as well.
    bool queue(const Object& request) {
        const std::optional<Value> added = ask("enqueue_download", {{"request", request}});
        std::string status, error;
        EXPECT_TRUE(added && eventually([&] {
                        const Value all = launcher_->run("get_downloads");
                        for (const Value& task : *all.find("tasks")->get<Array>()) {
                            if (task.text_at("id") == added->text_at("id")) {
                                status = task.text_at("status");
                                error = task.text_at("error");
                            }
                        }
                        return status == "completed" || status == "failed";
                    }));
        if (status == "failed") tell_failure(error);
        return status == "completed";
    }

    bool is_downloading() {
        const Value all = launcher_->run("get_downloads");
        // Anything but the two final states counts as still going on, so a task that only waits in
        // the list does too.
        return std::ranges::any_of(*all.find("tasks")->get<Array>(), [](const Value& task) {
            const std::string status = task.text_at("status");
            return status != "completed" && status != "failed";
        });
    }

    void wait_for_game() {
        EXPECT_TRUE(eventually([&] {
            // The answer isn't used. What ends the wait is the listener noting that the game runs
            // or that the sync has failed.
            launcher_->run("list_game_instances");
            return is_game_running_ || !sync_error_.empty();
        }));
        if (!sync_error_.empty()) story_ << "   " << sync_error_ << "\n";
    }
    void end_games() {
        launcher_->run("kill_game");
        EXPECT_TRUE(eventually([&] { return launcher_->run("list_game_instances").get<Array>()->empty(); }));
        // A leftover error would end the next wait_for_game before its game runs, and would make
        // join_with skip its checks.
        sync_error_.clear();
    }
    /// A launcher that was killed while it started a game couldn't note it. It would take what the test has
    /// to say to the next one in its folder.
    void end_unknown_games() {
        for (const std::string& profile : profiles()) {
            const fs::path dir = dir_of(profile);
            if (!somebody_works_in(dir)) continue;
            put_file(dir / "end", "0");
            EXPECT_TRUE(eventually([&] { return !somebody_works_in(dir); }));
            fs::remove(dir / "end");
        }
    }

    // Profiles ----------------------------------------------------------------------------------------------

    Names profiles() {
        Names ids;
        const Value all = launcher_->run("get_profiles");
        for (const Value& profile : *all.get<Array>()->front().get<Array>())
            ids.push_back(profile.text_at("id"));
        // Ids are noted in the order in which they are first seen and are not removed, so story()
        // can still name a profile that has been deleted since.
        for (const std::string& id : ids) {
            if (std::ranges::count(met_, id) == 0) met_.push_back(id);
        }
        return ids;
    }
    std::string any_profile() {
        const Names ids = profiles();
        const std::string profile = dice_.one_of(ids);
        story_ << "   " << profile << "\n";
        return profile;
    }
    fs::path dir_of(const std::string& profile) const {
        return folder_ / "data/torvane-launcher/profiles" / profile / ".minecraft";
    }
    // Called ahead of each move that makes a profile. With four or more, one is deleted first,
    // Home as likely as another, so the number stays small and the checks after each move stay
    // quick.
    void make_room() {
        if (profiles().size() < 4) return;
        const std::string profile = any_profile();
        ask("delete_profile", {{"profileId", profile}, {"deleteFiles", true}});
        unlink_deleted_profiles();
    }
    /// As long as one is linked, the pack can't be applied.
    void unlink_deleted_profiles() {
        const Names there = profiles();
        const Value packs = launcher_->run("get_sync_packs");
        for (const std::string& profile : texts(packs.get<Array>()->front(), "profileIds")) {
            if (std::ranges::count(there, profile) == 0)
                ask("unlink_profile_from_sync_pack", {{"packId", pack_}, {"profileId", profile}});
        }
    }

    /// While a platform fails, what nobody else knows counts as a build of the player's. It was switched off
    /// for its successor, and he deletes it.
    void remove_unknown_builds() {
        for (const std::string& profile : profiles()) {
            const fs::path dir = dir_of(profile);
            const std::string index = read_file_if_present(dir / ".torvane/content-index.json").value_or("");
            std::map<std::string, int> switched_on;
            const Files files = content_of(profile);
            // Adds 1 for each file that is on, so the sum tells whether a successor runs beside
            // the one that is off.
            for (const auto& [path, label] : files)
                switched_on[project_of(label)] += !path.ends_with(".disabled");
            for (const auto& [path, label] : files) {
                const std::string name = path.substr(path.find('/') + 1);
                // For "x.jar.disabled" this is "x.jar" with quotes. A file goes only if it is off,
                // isn't the player's own build, has another file of its project running, and is
                // missing from the index.
                const std::string listed = "\"" + name.substr(0, name.rfind(".disabled")) + "\"";
                if (label != own && path.ends_with(".disabled") && switched_on[project_of(label)] > 0 &&
                    index.find(listed) == index.npos)
                    fs::remove(dir / path);
            }
        }
    }

    /// The player has his own files in each profile.
    void settle_in(const fs::path& dir) {
        // Works by content, not by name, so an own build that came along with a copy or an import
        // is kept in whatever state it is. If it's missing, it is put there, but switched off when
        // the profile already has a "gamma", so that two don't run at once.
        bool has_own_build = false, has_gamma = false;
        for (const std::string& name : files_below(dir / "mods")) {
            has_own_build |= label_of(dir / "mods" / name) == own;
            has_gamma |= project_of(label_of(dir / "mods" / name)) == "gamma";
        }
        if (!has_own_build)
            put_file(dir / "mods" / (has_gamma ? "my gamma.jar.disabled" : "my gamma.jar"), own_build);
        for (const auto& [path, content] : players_files) put_file(dir / path, content);
        // expect_order_in looks up dir_of(profile), so dir must be spelled the same way, or the
        // player's files would go unchecked there.
        at_home_.insert(dir);
    }

    // A file that is neither a known release nor the own build is labelled with its whole content.
    // Comparing two Files maps thus still notices a change in such a file.
    std::string label_of(const fs::path& file) const {
        const std::string bytes = read_file(file), label = publishers_.label_of(bytes);
        return !label.empty() ? label : bytes == own_build ? own : bytes;
    }
    // Fails the test for content that nobody published, such as a file written only halfway. The
    // own build has no project among the publishers' and counts as "gamma", the mod it was built
    // from.
    std::string project_of(const std::string& label) const {
        const Project* project = publishers_.project_of(label);
        EXPECT_TRUE(project != nullptr || label == own) << "a broken file";
        return project != nullptr ? project->name : "gamma";
    }
    /// Without what each start of the game writes anew.
    Files all_files_of(const std::string& profile) const {
        // Takes in configuration, worlds and the launcher's own records as well as the content
        // folders, so a second launch that merely rewrites a record differently is noticed.
        Files files;
        for (const std::string& path : files_below(dir_of(profile))) {
            if (!path.starts_with("logs/") && !path.starts_with(".torvane-launch-args") &&
                path != ".torvane/session.json")
                files[path] = label_of(dir_of(profile) / path);
        }
        return files;
    }
    /// The mods, resource packs and shaders.
    Files content_of(const std::string& profile) const {
        Files files;
        for (const std::string& folder : content_folders) {
            for (const std::string& name : files_below(dir_of(profile) / folder)) {
                if (name.ends_with("tmp")) continue; // a killed launcher had just begun to write it
                files[folder + "/" + name] = label_of(dir_of(profile) / folder / name);
            }
        }
        return files;
    }

    const std::uint32_t seed_;
    // Not used with this seed by a move: make() replaces it first.
    Dice dice_{0};
    std::ostringstream story_;
    // Declared before the launcher, and therefore destroyed after it: the launcher must not
    // outlive its folder or the services it asks.
    TemporaryFolder folder_;
    PretendedInternet internet_;
    PretendedMicrosoft microsoft_{internet_};
    PretendedMinecraft minecraft_{internet_};
    PretendedTorvane torvane_{internet_};
    PretendedBackend backend_{internet_, torvane_};
    Publishers publishers_;
    std::optional<OnlineProgram> launcher_;
    Object player_;
    std::string pack_, sync_error_;
    Names met_;                                                 // the ids of all profiles so far
    std::map<std::string, std::set<std::string>> players_mods_; // by profile, as long as he wants them on
    // Directories of deleted profiles stay in here, but they are only looked up for profiles that
    // the launcher still lists.
    std::set<fs::path> at_home_; // game directories that have the player's files
    bool was_disturbed_ = false; // by a failing service or a kill, in this move
    bool was_killed_ = false;    // at least once
    bool is_game_running_ = false;
};

TEST(DaysOfPlay, NoRoomSpoilsWhatAnotherHasDone) { play_days<Days>(3, 20); }

} // namespace
