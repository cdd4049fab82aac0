/*
 * Works out what each data entry of a pack does to a game directory and enters it into a plan:
 * plan.files gets the hash to be placed, plan.owned the hash of what may make way. Entries are
 * filtered first, then worlds are judged as wholes, then decide treats each entry by itself, and a
 * loop takes the decisions in the order of the entries. Merged bytes go into the pack's store
 * under a hash of their own. Profiles, shared outfits and the preview share this path; they differ
 * in the CannotMerge they hand over, which either throws or lets the planning go on.
 */
#include "packs/apply/data_plan.h"

#include "core/files/folders.h"
#include "core/text/text.h"
#include "packs/compare/category_scan.h"
#include "packs/data/capped_file.h"
#include "packs/data/data_paths.h"
#include "packs/data/data_validation.h"
#include "packs/data/merge.h"
#include "packs/data/pack_source.h"
#include "platform/foundation.h"
#include "profiles/file_rules.h"
#include "profiles/profiles.h"
#include "profiles/running_games.h"
#include "profiles/worlds.h"

namespace fs = std::filesystem;

namespace packs {
namespace {

std::string kept_note(const std::string& path) { return path + ": lokale Datei behalten"; }

/// The pack's worlds that the directory has already. Regions and players of two worlds don't fit together: so
/// one stays as it is, or goes whole.
struct PresentWorlds {
    // Holds no empty name, as entries outside of worlds are skipped below. decide relies on that
    // when it looks up the world of any entry here.
    std::set<std::string> kept;
    PackFileHashes replaced; // all their files
};

// A world is kept only if each of its entries says "keep". One entry with another strategy is
// enough to have it replaced: "keep" for the first file and "replace" for the second makes true,
// then false.
PresentWorlds look_at_worlds(const Context& context, const std::vector<DataEntry>& entries,
                             const fs::path& game_dir, const CannotMerge& cannot_merge,
                             const std::stop_token& stop) {
    std::map<std::string, bool> keeps;
    for (const DataEntry& entry : entries) {
        const std::string world = world_of(entry.path);
        if (world.empty() || !path_exists(game_dir / world, Links::followed)) continue;
        bool& kept = keeps.emplace(world, true).first->second;
        kept = kept && entry.strategy == "keep";
    }
    // A folder without files that no game is using counts as absent: it is neither kept nor
    // replaced, and the pack's files simply come.
    std::erase_if(keeps, [&](const auto& world) {
        const fs::path folder = game_dir / world.first;
        return !holds_files(folder) && !is_world_played(folder); // the game may be about to make it
    });
    PresentWorlds worlds;
    for (const auto& [world, kept] : keeps) {
        // An error for one world, such as a game playing it or a file that can't be read, goes to
        // cannot_merge. If that returns, control falls through to the insertion below and the
        // world is kept.
        try {
            if (!kept) {
                ensure_world_not_played(game_dir / world); // by another launcher's game
                TargetStates files;
                for (const FolderEntry& file :
                     list_files_recursive(game_dir / world, Unreadable::refused, stop).files)
                    files.emplace(world + file.name, std::nullopt);
                // The states are complete before the first one is entered, so a world that fails
                // on the way leaves no part of its files in replaced.
                for (const auto& [path, hash] : states_of(context, game_dir, files, stop))
                    worlds.replaced[path] = hash.value_or("");
                continue;
            }
        } catch (const Error& error) {
            cannot_merge(world, error.what());
        }
        worlds.kept.insert(world);
    }
    return worlds;
}

// Replacing sets both hashes, a new file only placed, and a file left to the player neither. Equal
// hashes mean that the file stays as it is but still counts among the pack's.
struct Decision {
    std::optional<std::string> replaced; // the hash of the file that is there
    std::optional<std::string> placed;   // nothing: that file stays
    std::string note;
    std::optional<std::string> cannot_merge = {}; // why
};

/// A mod, resource pack or shader pack of the pack's own is updated as long as nobody has changed it.
bool is_still_the_packs(const Context& context, const ProfileApplyPlan& plan, const std::string& path,
                        const std::stop_token& stop) {
    // Without a record the file counts as the player's, even if its bytes happen to be those of
    // the pack.
    const auto recorded = plan.recorded.find(path);
    return ownership::is_content(path) && recorded != plan.recorded.end() &&
           digest_capped(context.base.digests, plan.game_dir / path, stop).sha256 == recorded->second;
}

/// The launcher itself sets them before each start. Were they a difference, a pack would replace the options
/// again and again.
std::set<std::string_view> options_of_each_launch(const Context& context) {
    // The views point at literals and so stay valid after the return.
    std::set<std::string_view> keys{"fullscreen", "overrideWidth", "overrideHeight"};
    if (context.settings.load_settings_or_default().gameDisableNarrator) keys.insert("narrator");
    return keys;
}

// Reads the directory and changes neither it nor the plan; new bytes go only into the store. A
// damaged pack file throws and ends the planning, while a failed merge is returned as part of the
// decision, so that the caller reports it in the order of the entries.
Decision decide(const Context& context, const ContentStore& store, const DataEntry& entry, const Game& game,
                const ProfileApplyPlan& plan, const PresentWorlds& worlds, const std::stop_token& stop) {
    const fs::path target = plan.game_dir / entry.path, stored = store.path_of(entry.hash);
    context.base.folders.ensure_path_not_linked(target, plan.game_dir);
    const bool exists = path_exists(target, Links::followed);
    // look_at_worlds has already weighed the strategies of a world's files. If "keep" still held
    // for a single one here, an old file would remain among the new ones of a world that is being
    // replaced.
    const std::string world = world_of(entry.path), strategy = world.empty() ? entry.strategy : "replace";
    // "keep" protects only a file that exists; where there is none, the entry is placed like any
    // other.
    const bool keeps = strategy == "keep" && exists && !is_still_the_packs(context, plan, entry.path, stop);
    if (keeps || worlds.kept.contains(world)) return {{}, {}, kept_note(entry.path)};

    // Checked before any use, as the bytes may be merged below or their hash passed on as the one
    // to place.
    if (const Digests found = digest_capped(context.base.digests, stored, stop);
        found.sha256 != entry.hash || found.size != entry.size) {
        throw Error("Beschädigte Packdatei: " + entry.path);
    }
    std::optional<std::string> bytes; // only what has to be looked into is held
    if (needs_content_validation(entry.path, entry.size))
        bytes = validate_pack_data_file(entry.path, read_file_capped(stored, largest_file));

    // Options of another game version are merged even if the entry says "replace". With an entry
    // of 1.20.1 and a game of 1.21, same_version is false, and an existing options.txt makes
    // fits_options true.
    const bool is_options = entry.path == "options.txt",
               same_version = entry.gameVersion == game.game_version;
    const bool fits_options = exists && is_options && !same_version;
    const bool merges = exists && (strategy == "merge" || fits_options), is_looked_into = bytes.has_value();
    Decision decision;
    // Only a merge or a comparison by content needs the present file in memory. For other files
    // the hash further down is enough.
    if (merges || (exists && is_looked_into)) {
        const std::string current = read_file_capped(target, largest_file);
        // Taken from the very bytes that are merged. If a game writes the file after this, its
        // hash no longer agrees with plan.owned, which is how DirectoryChange::prepare notices the
        // change.
        decision.replaced = sha256_hex(current);
        if (!bytes) bytes = read_file_capped(stored, largest_file);
        try {
            if (merges)
                bytes = is_options ? merge_options(current, *bytes, same_version)
                                   : merge_json(entry.path, current, *bytes);
        } catch (const Error& error) {
            // Drops the replaced hash that was just set, so the caller erases the path from
            // plan.owned and the file remains the player's.
            return {{}, {}, kept_note(entry.path), error.what()};
        }
        // Has to precede the comparison, which must see the bytes in the form in which they would
        // be placed.
        if (is_looked_into && entry.path.ends_with(".json"))
            bytes = with_settings_of_installation(current, *bytes);
        const std::set<std::string_view> passed_over =
            is_options ? options_of_each_launch(context) : std::set<std::string_view>();
        // Placing the hash that is there already leaves the file alone and adds nothing to the
        // store. An options.txt that differs from the pack's in "fullscreen" alone ends here.
        if (says_the_same(entry.path, current, *bytes, passed_over)) decision.placed = decision.replaced;
    } else if (exists) {
        decision.replaced = digest_capped(context.base.digests, target, stop).sha256;
    }
    // Bytes that were looked into or merged may differ from the entry's, so they are stored under
    // their own hash. Without them the checked file of the entry is used as it is.
    if (!decision.placed) decision.placed = bytes ? store.add_bytes(*bytes, stop).sha256 : entry.hash;
    decision.note = entry.path + ": " +
                    (fits_options ? "bekannte Zieloptionen zusammenführen (Zielversion bleibt erhalten)"
                     : strategy == "merge" ? "zusammenführen"
                                           : "übernehmen");
    return decision;
}

// Paths that an import excludes and the three folders of content are not data. Their entries in
// plan.owned survive the clearing in plan_pack_data_entries, so that files which have left the
// pack can still be removed.
bool is_data_path(const std::string& path) {
    return !import_exclusion_reason(path) &&
           !is_one_of(classify_pack_data_path(path), "mods", "resourcepacks", "shaders");
}

bool is_outfits(const DataEntry& entry) { return entry.category == "outfits"; }

/// In lower case, as no two may differ in that alone.
std::set<std::string> claimed_paths(const ProfileApplyPlan& plan) {
    std::set<std::string> claimed;
    for (const auto& [path, hash] : plan.files) claimed.insert(to_lower_ascii(path));
    return claimed;
}

// "Config/a.json" and "config/A.json" both become "config/a.json", so the second one throws. On a
// file system that ignores case they would overwrite each other.
void claim(std::set<std::string>& claimed, const std::string& path) {
    if (!claimed.insert(to_lower_ascii(path)).second) throw Error("Mehrere Packquellen beanspruchen " + path);
}

/// A launch goes on without the files that the pack brings in another way, too, and those behind a link. A
/// world of which one can't come is left out whole.
void leave_out_what_cannot_come(const Context& context, std::vector<DataEntry>& entries,
                                ProfileApplyPlan& plan, const CannotMerge& cannot_merge) {
    // The unit that is left out: a world for its files, otherwise the path itself.
    const auto whole_of = [](const DataEntry& entry) {
        const std::string world = world_of(entry.path);
        return world.empty() ? entry.path : world;
    };
    std::set<std::string> claimed = claimed_paths(plan), left_out, told, folders;
    for (const DataEntry& entry : entries) {
        if (left_out.contains(whole_of(entry))) continue;
        try {
            claim(claimed, entry.path);
            // The folders above a file are looked at once for all that lie there.
            const fs::path target = plan.game_dir / entry.path;
            // "config/a/b.json" gives "config/a". For "options.txt" rfind finds no slash and
            // substr returns the whole name, so such a file is checked by itself.
            const std::string folder = entry.path.substr(0, entry.path.rfind('/'));
            std::error_code missing;
            // A folder that has passed says nothing about a link at the file's own place, hence
            // the second condition. The error code keeps a file that doesn't exist yet from
            // throwing. The folder is noted only after the check, so one behind a link fails again
            // for its next file.
            if (!folders.contains(folder) || fs::is_symlink(target, missing))
                context.base.folders.ensure_path_not_linked(target, plan.game_dir);
            folders.insert(folder);
        } catch (const Error& error) {
            // One line for all behind one link: thousands would drive everything else out of the log.
            if (told.insert(error.what()).second) cannot_merge(whole_of(entry), error.what());
            // The path stays in plan.owned if another source of the pack places it, since that
            // file still has to replace the old one.
            left_out.insert(whole_of(entry));
            // What the pack has placed there before isn't removed, either.
            if (!plan.files.contains(entry.path)) plan.owned.erase(entry.path);
        }
    }
    // Done after the loop because files of a world may have passed before a later one failed; they
    // have to go as well.
    std::erase_if(entries, [&](const DataEntry& entry) { return left_out.contains(whole_of(entry)); });
}

// The launched profile doesn't stand in its own way. Without a launch the id is empty and equals
// no profile's, so each of them is asked.
bool may_change_shared_outfits(const Context& context, const std::optional<std::string>& launched_id) {
    for (const Profile& profile : context.profiles.load_profile_store().profiles) {
        if (profile.id == launched_id || !context.games.is_running_or_starting(profile.id)) continue;
        if (launched_id) return false;
        throw Error("Für gemeinsame Outfits bitte alle laufenden Minecraft-Profile beenden");
    }
    return true;
}

} // namespace

Notes plan_pack_data_entries(const Context& context, const PackFolder& folder,
                             const std::vector<DataEntry>& entries, const Game& game, ProfileApplyPlan& plan,
                             const CannotMerge& cannot_merge, std::stop_token stop) {
    // Data that has left the pack stays, as the player's; what is still in it is taken over again below.
    std::erase_if(plan.owned, [&](const auto& owned) {
        // Runs before the worlds' files are entered below, which it would otherwise erase again.
        return is_data_path(owned.first) && !plan.files.contains(owned.first);
    });
    std::set<std::string> claimed = claimed_paths(plan);
    const PresentWorlds worlds = look_at_worlds(context, entries, plan.game_dir, cannot_merge, stop);
    // Enters every file of a replaced world, also those the pack doesn't have. A region file that
    // only the old world holds is then in plan.owned but not in plan.files, and
    // DirectoryChange::prepare removes it.
    for (const auto& [path, hash] : worlds.replaced) plan.owned[path] = hash;
    // Decisions may still be in the making while the loop below writes to plan.files and
    // plan.owned. So decide may read only plan.game_dir and plan.recorded, and worlds has to
    // outlive them.
    const WorkAhead<Decision> decisions(
        entries.size(), files_at_once, [&](std::size_t index, std::stop_token inner) {
            return decide(context, folder.files, entries[index], game, plan, worlds, inner);
        });

    Notes notes;
    for (std::size_t index = 0; index < entries.size(); ++index) {
        const DataEntry& entry = entries[index];
        if (entry.category == "configs" &&
            (entry.gameVersion != game.game_version || entry.loader != game.loader)) {
            notes.push_back(
                entry.path +
                ": Konfiguration unverändert übertragen; Modschema wird nicht automatisch konvertiert");
        }
        claim(claimed, entry.path);
        const Decision decision = decisions.take(index, stop);
        // Called here rather than in decide, so the callback runs on the caller's thread. If it
        // throws, the plan is left half filled.
        if (decision.cannot_merge) cannot_merge(entry.path, *decision.cannot_merge);
        // A merge of H1 into H2 ends as owned H1 and files H2. When nothing is placed, the path
        // leaves plan.owned, since an owned path without a file to place would be removed.
        if (decision.replaced) plan.owned[entry.path] = *decision.replaced;
        if (decision.placed)
            plan.files[entry.path] = *decision.placed;
        else
            plan.owned.erase(entry.path);
        notes.push_back(decision.note);
    }
    return notes;
}

Notes plan_pack_data_for_profile(const Context& context, const PackFolder& folder, const Game& game,
                                 ProfileApplyPlan& plan, Worlds worlds, const CannotMerge& cannot_merge,
                                 std::stop_token stop, Occasion occasion) {
    std::vector<DataEntry> entries = folder.load_data_manifest().entries;
    // A record wouldn't come, and so mustn't have a world make room for it.
    std::erase_if(entries, [&](const DataEntry& entry) {
        return is_outfits(entry) || ownership::is_a_record(entry.path) ||
               (worlds == Worlds::stay && !world_of(entry.path).empty());
    });
    // On other occasions nothing is dropped here, and a path that is claimed twice throws in
    // plan_pack_data_entries.
    if (occasion == Occasion::launch) leave_out_what_cannot_come(context, entries, plan, cannot_merge);
    return plan_pack_data_entries(context, folder, entries, game, plan, cannot_merge, std::move(stop));
}

Notes leave_changed_templates(const Context& context, const std::vector<PackMod>& entries,
                              ProfileApplyPlan& plan, std::stop_token stop) {
    // Gathered as copies first, because the loop at the end erases from the maps that the paths
    // come from.
    std::set<std::string> paths;
    for (const PackMod& entry : entries) {
        if (entry.is_template() && entry.takes_part()) paths.insert(entry.template_path());
    }
    // These may be templates that have left the pack.
    for (const auto& [path, hash] : plan.owned) {
        if (path.starts_with("config/") && !plan.files.contains(path)) paths.insert(path);
    }
    Notes notes;
    for (const std::string& path : paths) {
        if (may_replace(plan, path, state_of_target(context, plan.game_dir, path, stop))) continue;
        // Both have to go. Erased from plan.files alone, the path would count as one that has left
        // the pack, and the player's file would be removed.
        plan.owned.erase(path);
        plan.files.erase(path);
        notes.push_back(kept_note(path));
    }
    return notes;
}

std::string format_preparation_failure(const std::string& pack_name, const std::string& profile_name,
                                       const Game& game, const std::string& entry_name,
                                       const std::string& step, const std::string& cause) {
    return "Pack konnte nicht angewendet werden.\nPack: " + pack_name + "\nProfil: " + profile_name +
           "\nZiel: Minecraft " + describe(game) + "\nPack-Eintrag: " + entry_name + "\nSchritt: " + step +
           "\n\n" + cause +
           "\n\nStatus: Die Vorbereitung wurde abgebrochen. Es wurden noch keine Profildateien verändert.";
}

CannotMerge refuse_to_merge(const PackFolder& folder, const std::string& profile_name, const Game& game) {
    // Name, profile and game are copied, as the function returned may outlive the arguments.
    return [pack_name = folder.name, profile_name, game](const std::string& path, const std::string& cause) {
        throw Error(
            format_preparation_failure(pack_name, profile_name, game, path, "Dateien vorbereiten", cause));
    };
}

CannotMerge keep_unmerged(const Context& context, const PackFolder& folder) {
    // The context is held by reference and has to outlive this function.
    return [&context, pack_name = folder.name](const std::string& path, const std::string& cause) {
        context.base.log.write_diagnostic_log("packs", "Pack " + pack_name + ": " + path +
                                                           " bleibt, wie es ist: " + cause);
    };
}

std::optional<ProfileApplyPlan> plan_shared_outfits(const Context& context, const OpenPack& pack,
                                                    const std::optional<std::string>& launched_id,
                                                    std::stop_token stop) {
    std::vector<DataEntry> entries = pack.folder.load_data_manifest().entries;
    std::erase_if(entries, std::not_fn(is_outfits));
    // Running games matter only if the pack has outfits at all; without any, neither a launch nor
    // the player is held up.
    if (entries.empty() || !may_change_shared_outfits(context, launched_id)) return std::nullopt;
    const fs::path game_dir = context.settings.resolve_game_dir();
    // The record carries the pack's id, so several packs can each keep their own in the one main
    // directory.
    ProfileApplyPlan plan = begin_plan(
        pack.folder, game_dir, game_dir / (std::string(outfits_ownership_prefix) + pack.record.id + ".json"));
    const CannotMerge cannot_merge =
        launched_id ? keep_unmerged(context, pack.folder)
                    : refuse_to_merge(pack.folder, "Gemeinsame Outfits", {"alle Versionen", "alle Loader"});
    if (launched_id) leave_out_what_cannot_come(context, entries, plan, cannot_merge);
    plan_pack_data_entries(context, pack.folder, entries, {}, plan, cannot_merge, std::move(stop));
    return plan;
}

// Goes through the same planning as an application, so merged bytes do reach the store. The first
// file that can't be merged ends the preview with an error.
std::string preview_pack_data(const Context& context, const std::string& pack_id, std::stop_token stop) {
    const OpenPack pack = context.store.open(pack_id, stop);
    Notes lines;
    for (const std::string& profile_id : pack.record.profileIds) {
        const PackSource profile = resolve_pack_source(context, profile_id);
        const Game game{profile.game_version, profile.loader};
        lines.push_back("Profil " + profile_id + " · " + describe(game));
        // The record is empty, so no file counts as still the pack's: wherever one exists, an
        // entry with "keep" is shown as kept.
        ProfileApplyPlan plan{profile.game_dir, {}, {}, {}, {}};
        const CannotMerge refuse = refuse_to_merge(
            pack.folder, context.profiles.find_profile_with_game_dir(profile_id).profile.name, game);
        std::ranges::move(
            plan_pack_data_for_profile(context, pack.folder, game, plan, Worlds::come, refuse, stop),
            std::back_inserter(lines));
    }
    // No profile is being launched, so this throws while any game runs or starts, provided the
    // pack has outfits.
    if (const std::optional<ProfileApplyPlan> outfits = plan_shared_outfits(context, pack, {}, stop)) {
        lines.push_back(
            "Gemeinsame Outfits für Launcher und Mods: " + to_valid_utf8(outfits->game_dir.native()) + " · " +
            std::to_string(outfits->files.size()) +
            " Dateien übernehmen (Behalten lässt bestehende Outfits unverändert)");
    }
    return join(lines, "\n");
}

} // namespace packs
