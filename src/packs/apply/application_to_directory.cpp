/*
 * Applies one pack to a folder that the user has named, with a game version and loader that he
 * gives instead of a profile's. Project content is planned first, before any turn is taken; a
 * preview then completes the plan and returns the notes before the part that locks and writes. An
 * application takes the turns of the directories and the pack's link lock before it completes the
 * plan, so that the plan rests on what lies there at the time of writing. DirectoryNarrator
 * gathers the lines for the user on the way.
 */
#include "packs/apply/application.h"

#include "core/files/folders.h"
#include "core/text/text.h"
#include "ownership/game_files.h"
#include "packs/apply/content_plan.h"
#include "packs/apply/data_plan.h"
#include "packs/apply/transaction.h"
#include "platform/foundation.h"
#include "profiles/profile.h"

namespace fs = std::filesystem;

namespace packs {
namespace {

// The planner reports here through the Narrator interface while it works; add() brings in what the
// later planning steps hand back, so the notes stand in the order in which they arose.
struct DirectoryNarrator final : Narrator {
    Notes notes;

    void add(const Notes& more) { notes.insert(notes.end(), more.begin(), more.end()); }

    void found(const PackMod&, const PackVersionChoice& choice) override {
        notes.push_back(choice.name + ": passende Version " + choice.version_id);
    }

    void unavailable(const PackMod& entry) override {
        notes.push_back(entry.name + ": keine passende Version, übersprungen");
    }

    void missing(const PackMod& entry, const std::string& title) override {
        notes.push_back(title + ": keine passende Version, " + entry.name + " wird ohne übernommen");
    }

    std::string text_of(Fault fault, const std::string& subject) const override {
        switch (fault) {
        case Fault::invalid_template:
        case Fault::template_hash_in_capitals: return "Ungültige Vorlage";
        case Fault::damaged_template: return "Beschädigte Vorlage";
        case Fault::required_unavailable: return "Pflichtinhalt " + subject + " ist nicht verfuegbar";
        case Fault::two_versions: return "Widersprüchliche Abhängigkeiten";
        case Fault::two_files: return "Widersprüchliche Dateien";
        }
        return {};
    }
};

/// The directory's own plan has the outfits too, when it is the main one.
std::optional<ProfileApplyPlan> plan_outfits_beside(const Context& context, const OpenPack& pack,
                                                    const fs::path& game_dir, const std::stop_token& stop) {
    if (is_same_folder(game_dir, context.settings.resolve_game_dir())) return std::nullopt;
    return plan_shared_outfits(context, pack, {}, stop);
}

} // namespace

std::string apply_pack_directory(const Context& context, const std::string& pack_id,
                                 const fs::path& directory, const std::string& game_version,
                                 const std::string& loader, bool is_preview, std::stop_token stop) {
    const OpenPack pack = context.store.open(pack_id, stop);
    context.base.folders.ensure_path_not_linked(directory);
    if (!is_folder(directory) || trim(game_version).empty() || !loader_named(loader))
        throw Error("Spielordner, Minecraft-Version und Loader angeben");
    // Absolute from here on, so that a relative input means the same folder in the plan and in the
    // turns, whatever the working directory becomes.
    const fs::path game_dir = fs::absolute(directory);
    ensure_nobody_plays_in(context, {game_dir});

    const Game game{game_version, loader};
    Platforms platforms(context.content, {pack.folder});
    ContentPlanner planner(context, pack, platforms);
    DirectoryNarrator narrator;
    const ContentPlan content = planner.plan(game_dir, game, narrator, is_preview, stop);
    const CannotMerge refuse = refuse_to_merge(pack.folder, to_valid_utf8(game_dir.native()), game);
    // Content is resolved once above, but the data entries and templates depend on the files in
    // the folder, so this part is put off until it is called: without turns for a preview, under
    // them for an application. It adds its notes on each call, and each way through calls it once.
    const auto complete_plan = [&] {
        ProfileApplyPlan plan = begin_plan(pack.folder, game_dir, ownership_file(game_dir, pack_id));
        content.add_to(plan);
        narrator.add(plan_pack_data_entries(context, pack.folder, pack.folder.load_data_manifest().entries,
                                            game, plan, refuse, stop));
        narrator.add(leave_changed_templates(context, planner.entries(), plan, stop));
        check_profile_targets(context, plan, stop);
        return plan;
    };
    if (is_preview) {
        complete_plan();
        narrator.notes.emplace_back(
            "Vorschau: Projektdownloads und deren Dateikonflikte werden beim Anwenden abschließend geprüft.");
        return join(narrator.notes, "\n");
    }

    // Only now is anybody kept waiting, and from now on nobody else changes the directories.
    std::vector<fs::path> game_dirs = {game_dir};
    // Planned here only to learn which second folder needs a turn. The plan that is written is
    // made again below, once that folder is held.
    const auto outfits = plan_outfits_beside(context, pack, game_dir, stop);
    if (outfits) game_dirs.push_back(outfits->game_dir);
    const auto [turns, no_copies] = take_turns_between_games(context, game_dirs, stop);
    const PackLinksLock links = context.store.lock_links(pack_id, stop);
    context.store.find(pack_id); // nobody could undo what a deleted pack has written
    std::vector<ProfileApplyPlan> plans = {complete_plan()};
    if (outfits) {
        if (const auto again = plan_outfits_beside(context, pack, game_dir, stop)) plans.push_back(*again);
    }
    std::map<fs::path, std::string> not_indexed; // there is no list that would miss them
    const auto backup =
        apply_pack_files_to_profiles(context, pack, plans, turns, Occasion::by_the_player, not_indexed, stop);
    // value() throws when no backup came back, so the player isn't told of success without one.
    narrator.notes.push_back("Angewendet. Sicherung: " + to_valid_utf8(backup.value().native()));
    return join(narrator.notes, "\n");
}

} // namespace packs
