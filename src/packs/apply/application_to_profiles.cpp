/*
 * Applies a pack to the profiles linked to it, or to one profile at its launch, and previews what
 * the platforms offer. An Application first resolves content and titles for each profile without
 * holding a turn, then takes the turns, the copy guard and the link lock, checks that pack and
 * profiles are still as they were, plans the data and writes. Whether a launched profile's id is
 * set decides if progress is told and how obstacles are met. ask_before_launch starts the
 * resolving early in a task, and its answers are handed to the launch.
 */
#include "packs/apply/application.h"

#include "content/room.h"
#include "core/files/folders.h"
#include "core/text/text.h"
#include "ownership/game_files.h"
#include "packs/apply/content_plan.h"
#include "packs/apply/data_plan.h"
#include "packs/apply/transaction.h"
#include "packs/store/migration.h"
#include "platform/foundation.h"
#include "profiles/profiles.h"
#include "profiles/running_games.h"

#include <iostream>
#include <ranges>

namespace fs = std::filesystem;

namespace packs {
namespace {

Game game_of(const Profile& profile) { return {profile.version, std::string(loader_name(profile.loader))}; }

[[noreturn]] void fail_playing(const std::string& profile_name) {
    throw Error("Bitte " + profile_name + " zuerst beenden");
}

/// One application to linked profiles. At a launch it is for that profile alone, and silent.
class Application final : Narrator {
public:
    Application(const Context& context, const OpenPack& pack, Platforms& platforms,
                std::optional<std::string> launched_id)
        : context_(context), pack_(pack), launched_id_(std::move(launched_id)),
          planner_(context, pack, platforms) {}

    std::string run(const std::vector<std::string>& profile_ids, const std::stop_token& stop) {
        if (profile_ids.empty())
            throw Error("Das Pack ist gespeichert. Zum Anwenden mindestens ein Profil verknüpfen.");
        // Two steps for each entry and two for each profile, and one for the writing: with 5
        // entries and 2 profiles (2 * 5 + 2) * 2 + 1 = 25. The writing is told as 24, the end as
        // 25.
        total_ = (2 * planner_.entries().size() + 2) * profile_ids.size() + 1;
        tell(0, "Vorbereiten");
        for (const std::string& id : profile_ids) plan_content(linked_profile(id), stop);
        look_up_what_comes(stop);
        const std::optional<fs::path> backup = plan_the_rest_and_write(stop);
        if (!backup) return {};
        tell(total_, "Abgeschlossen");
        return "Pack auf " + std::to_string(profile_ids.size()) + " Profil(e) angewendet. " +
               std::to_string(resolved_) + " Kataloginhalte aufgelöst; " + std::to_string(unavailable_) +
               " nicht verfügbar. Sicherung: " + to_valid_utf8(backup->native()) + report();
    }

private:
    struct Planned {
        Profile profile;
        fs::path game_dir;
        ContentPlan content;
        // An index, as notes_ grows with each profile and references into it wouldn't survive
        // that. Entries of notes_ aren't removed, so it stays right when another Planned is
        // dropped.
        std::size_t notes; // which of notes_ are this profile's
        ProfileApplyPlan plan = {};
    };

    Occasion occasion() const { return launched_id_ ? Occasion::launch : Occasion::by_the_player; }

    Profile linked_profile(const std::string& id) const {
        // Loads the store anew on each call, which is what lets check_profile notice a change made
        // since the content was planned.
        const ProfileStore profiles = context_.profiles.load_profile_store();
        if (!profiles.find(id)) throw Error("Verknüpftes Profil fehlt");
        return *profiles.find(id);
    }

    void plan_content(const Profile& profile, const std::stop_token& stop) {
        // Both come before the planning: the planner reports back into this object, and those
        // methods read profile_ and write to notes_.back().
        profile_ = profile;
        notes_.emplace_back();
        const fs::path game_dir = context_.profiles.resolve_profile_game_dir(profile);
        ContentPlan content = planner_.plan(game_dir, game_of(profile), *this, false, stop);
        // Asked only when the player applies by hand: at a launch, the profile that is starting is
        // this very one. Whether somebody plays is checked again under the turn, in check_profile.
        if (!launched_id_ && context_.games.is_running_or_starting(profile.id)) fail_playing(profile.name);
        tell(completed_++, "Dateien vorbereiten", profile.name);

        // A directory has one ownership file, so of profiles that share it the last one counts.
        std::erase_if(planned_,
                      [&](const Planned& other) { return is_same_folder(other.game_dir, game_dir); });
        planned_.push_back({profile, game_dir, std::move(content), notes_.size() - 1});
    }

    /// For what lies in the directory now, so its turn has to be held.
    void plan_data(Planned& planned, const std::stop_token& stop) {
        ProfileApplyPlan& plan = planned.plan;
        // Replaces the plan of an earlier try, so nothing of it is carried over. The notes are
        // only added to, so a further try adds them again; that happens only at a launch, whose
        // text is dropped.
        plan = begin_plan(pack_.folder, planned.game_dir, ownership_file(planned.game_dir, pack_.record.id));
        planned.content.add_to(plan);
        Notes& notes = notes_[planned.notes];
        const Game game = game_of(planned.profile);
        const CannotMerge cannot_merge = launched_id_
                                             ? keep_unmerged(context_, pack_.folder)
                                             : refuse_to_merge(pack_.folder, planned.profile.name, game);
        add(notes, plan_pack_data_for_profile(context_, pack_.folder, game, plan, worlds_, cannot_merge, stop,
                                              occasion()));
        add(notes, leave_changed_templates(context_, planner_.entries(), plan, stop));
        check_profile_targets(context_, plan, stop);
    }

    std::vector<ProfileApplyPlan> all_plans() const {
        std::vector<ProfileApplyPlan> plans;
        for (const Planned& planned : planned_) plans.push_back(planned.plan);
        if (outfits_) plans.push_back(*outfits_);
        return plans;
    }

    /// The turns are taken only now, so that no launch waits for the downloads. Much may have happened
    /// meanwhile. Gives the backup; nothing when a launch finds all in place.
    std::optional<fs::path> plan_the_rest_and_write(const std::stop_token& stop) {
        std::vector<fs::path> game_dirs;
        for (const Planned& planned : planned_) game_dirs.push_back(planned.game_dir);
        const std::optional<ProfileApplyPlan> outfits =
            plan_shared_outfits(context_, pack_, launched_id_, stop);
        // When the player applies, the outfits take part whenever there is a plan for them. A
        // launch leaves them out when both the recorded and the owned files already equal the
        // planned ones, and then takes no turn for their folder.
        const bool has_outfits = outfits && (!launched_id_ || outfits->recorded != outfits->files ||
                                             outfits->owned != outfits->files);
        if (has_outfits) game_dirs.push_back(outfits->game_dir);

        tell(total_ - 1, "Sichern und anwenden");
        const OneAtATime::Turn turns = context_.profiles.take_turns(game_dirs, stop);
        const std::optional<OneAtATime::Turn> no_copies = keep_copies_away(game_dirs);
        const PackLinksLock links = context_.store.lock_links(pack_.record.id, stop);
        // Asked only under the lock, or the pack could be unlinked between the question and the
        // writing. A launch then simply does without the pack, while the player gets an error.
        if (!is_still_linked()) {
            if (launched_id_) return std::nullopt;
            throw Error("Pack " + pack_.record.name + " wurde inzwischen geändert. Bitte erneut versuchen.");
        }
        for (const Planned& planned : planned_) check_profile(planned);
        std::map<fs::path, std::string> not_indexed;
        const std::optional<fs::path> backup = plan_data_and_write(has_outfits, turns, not_indexed, stop);
        // After the writing the order of planned_ matters only to this report, so it may be
        // sorted; the messages then stand by profile id. Each gets a Notes of its own at the end,
        // which leaves the indices in Planned right.
        std::ranges::sort(planned_, {}, [](const Planned& planned) { return planned.profile.id; });
        for (const Planned& planned : planned_) {
            if (const auto failed = not_indexed.find(planned.game_dir); failed != not_indexed.end())
                notes_.emplace_back().push_back("Katalogzuordnung für Profil " + planned.profile.id +
                                                " konnte nicht gespeichert werden: " + failed->second);
        }
        return backup;
    }

    /// What only the platforms know of files that are about to come. Asks nothing when none does.
    void look_up_what_comes(const std::stop_token& stop) {
        const ownership::Bringer bringer{launched_id_ ? ownership::Bringer::Kind::pack_at_launch
                                                      : ownership::Bringer::Kind::pack,
                                         pack_.record.id};
        // A set of keys, so a project that comes to three profiles is asked for once.
        std::set<content::ProjectKey> untitled;
        for (Planned& planned : planned_) {
            ownership::GameFiles files(context_.base, planned.game_dir,
                                       context_.profiles.playing_in(planned.game_dir));
            const auto paths = std::views::keys(planned.content.files);
            files.belong_together({paths.begin(), paths.end()}, ownership::Listed::once_each);
            const ownership::IndexEntries index =
                ownership::ContentIndex(planned.game_dir, context_.base.clock, context_.base.log)
                    .load_content_index();
            bool brings = false;
            for (auto& [path, origin] : planned.content.origins) {
                const ownership::Wanted file{path, {.sha256 = planned.content.files.at(path)}, origin};
                const bool comes = files.fate_of(bringer, file, stop) == ownership::Fate::comes;
                brings = brings || comes;
                const auto known = index.find(path);
                // A title is taken over only from the same project. When the index still lists
                // another project at this path, its title would name the wrong mod.
                if (known != index.end() && known->second.projectId == origin.projectId)
                    origin.title = known->second.title;
                else if (comes)
                    untitled.emplace(origin.source, origin.projectId);
            }
            if (brings) context_.content.lookup.identify_files(planned.game_dir, stop);
        }
        if (untitled.empty()) return;
        const auto titles = context_.content.lookup.titles_of(untitled, stop);
        for (Planned& planned : planned_) {
            for (auto& [path, origin] : planned.content.origins) {
                if (const auto title = titles.find({origin.source, origin.projectId}); title != titles.end())
                    origin.title = title->second;
            }
        }
    }

    /// A launch begins anew when somebody has changed a file since it was looked at.
    std::optional<fs::path> plan_data_and_write(bool has_outfits, const OneAtATime::Turn& turns,
                                                std::map<fs::path, std::string>& not_indexed,
                                                const std::stop_token& stop) {
        // A launch counts 2, 1, 0 and so has three tries; the third failure is passed on. For the
        // player the count starts at 0, and the first one is.
        for (int tries_left = launched_id_ ? 2 : 0;; --tries_left) {
            // Templates and data are planned anew on each try because they rest on the files that
            // have changed; the resolved content in Planned is kept.
            for (Planned& planned : planned_) plan_data(planned, stop);
            if (has_outfits) outfits_ = plan_shared_outfits(context_, pack_, launched_id_, stop);
            try {
                return apply_pack_files_to_profiles(context_, pack_, all_plans(), turns, occasion(),
                                                    not_indexed, stop);
            } catch (const ownership::ChangedMeanwhile&) {
                if (tries_left == 0) throw;
            }
        }
    }

    /// Nobody who wants to play waits for a copy. While one runs, his worlds stay as they are.
    std::optional<OneAtATime::Turn> keep_copies_away(const std::vector<fs::path>& game_dirs) {
        // Only a launch uses the variant that may come back with nothing. It then goes on without
        // worlds, so the empty result is no failure.
        if (!launched_id_) return keep_from_copying(context_, game_dirs);
        auto no_copies = context_.profiles.keep_from_copying_if_nobody_does(game_dirs);
        if (no_copies) return no_copies;
        worlds_ = Worlds::stay;
        context_.base.log.write_diagnostic_log("packs", "Pack " + pack_.record.name +
                                                            " bringt keine Welten, weil gerade kopiert wird");
        return std::nullopt;
    }

    bool is_still_linked() const {
        const std::vector<SyncPack> packs = context_.store.list();
        const auto pack = std::ranges::find(packs, pack_.record.id, &SyncPack::id);
        // Asks for the profiles that are still planned. One whose directory a later profile shares
        // was dropped in plan_content and isn't asked for.
        return pack != packs.end() && std::ranges::all_of(planned_, [&](const Planned& planned) {
                   return pack->links(planned.profile.id);
               });
    }

    void check_profile(const Planned& planned) const {
        // linked_profile throws when the profile is gone. With another game version, loader or
        // directory the planned content would no longer fit, so a launch fails here too instead of
        // writing it.
        const Profile profile = linked_profile(planned.profile.id);
        if (game_of(profile) != game_of(planned.profile) ||
            !is_same_folder(context_.profiles.resolve_profile_game_dir(profile), planned.game_dir))
            throw Error("Profil " + profile.name + " wurde inzwischen geändert. Bitte erneut versuchen.");
        if (const auto name = find_playing_in(context_, {planned.game_dir}, launched_id_))
            fail_playing(*name);
    }

    static void add(Notes& notes, const Notes& more) { notes.insert(notes.end(), more.begin(), more.end()); }

    std::string report() const {
        Notes all;
        for (const Notes& notes : notes_) add(all, notes);
        return all.empty() ? "" : "\nDateibericht:\n" + join(all, "\n");
    }

    // Callers count in the argument, so completed_ goes on even when a launch returns here at
    // once.
    void tell(std::uint64_t completed, const std::string& phase, const std::string& item = "") const {
        if (launched_id_) return;
        context_.base.events.send(pack_progress_event, {pack_.record.id, completed, total_, phase, item});
    }

    std::string in_profile(const std::string& name) const { return profile_.name + " · " + name; }

    void next_entry(const PackMod& entry) override {
        tell(completed_++, "Passende Version suchen", in_profile(entry.name));
    }

    void settling_dependencies() override {
        tell(completed_++, "Abhängigkeiten aufeinander abstimmen", profile_.name);
    }

    void pinned(const std::string& project_name, const std::string& version_id) override {
        notes_.back().push_back(in_profile(project_name) + ": Version " + version_id +
                                " durch feste Abhängigkeitsvorgabe gewählt");
    }

    void found(const PackMod& entry, const PackVersionChoice& choice) override {
        if (choice.name != entry.name) notes_.back().push_back(in_profile(entry.name) + " → " + choice.name);
        ++resolved_;
        // Tells the last counted step again with a new phase: when 4 was told and completed_ is 5,
        // this tells 4 once more and the progress stays where it is.
        tell(completed_ - 1, "Dateien und Abhängigkeiten laden", entry.name);
    }

    void unavailable(const PackMod& entry) override {
        ++unavailable_;
        notes_.back().push_back("NICHT VERFÜGBAR: " + in_profile(entry.name) +
                                " — keine Veröffentlichung für Minecraft " + describe(game_of(profile_)) +
                                " gefunden. Unter Pack-Inhalt eine passende Alternative zuordnen.");
    }

    // A missing dependency is only noted and not counted: unavailable_ stands for entries of the
    // pack, and this entry is still applied.
    void missing(const PackMod& entry, const std::string& title) override {
        notes_.back().push_back("NICHT VERFÜGBAR: " + in_profile(title) +
                                " — keine Veröffentlichung für Minecraft " + describe(game_of(profile_)) +
                                " gefunden. " + entry.name + " wird ohne diese Abhängigkeit übernommen.");
    }

    std::string text_of(Fault fault, const std::string& subject) const override {
        switch (fault) {
        case Fault::invalid_template: return "Ungültige lokale Packdatei";
        case Fault::template_hash_in_capitals:
        case Fault::damaged_template: return "Beschädigte Konfigurationsvorlage";
        case Fault::required_unavailable:
            return "Pflichtinhalt " + subject + " ist fuer " + describe(game_of(profile_)) +
                   " nicht verfuegbar";
        case Fault::two_versions: return "Widersprüchliche Abhängigkeit: " + subject;
        case Fault::two_files: return "Widersprüchliche Dateien: " + subject;
        }
        return {};
    }

    std::string text_of_failure(const std::string& entry_name, const std::string& step,
                                const std::string& cause) const override {
        return format_preparation_failure(pack_.record.name, profile_.name, game_of(profile_), entry_name,
                                          step, cause);
    }

    // References, so both must outlive the run; the callers keep the opened pack in a local of
    // their own for that long.
    const Context& context_;
    const OpenPack& pack_;
    const std::optional<std::string> launched_id_;
    ContentPlanner planner_;
    // Stays at the last profile once the content is planned, so later steps take theirs from
    // Planned.
    Profile profile_; // whose content is being planned
    std::vector<Planned> planned_;
    std::optional<ProfileApplyPlan> outfits_;
    Worlds worlds_ = Worlds::come;
    std::uint64_t completed_ = 0, total_ = 0; // steps
    std::uint32_t resolved_ = 0, unavailable_ = 0;
    std::vector<Notes> notes_; // of each profile
};

// An error of one entry becomes its line, and the preview goes on with the others. Only Error is
// caught; anything else ends the preview.
std::string outcome_text(const WorkAhead<Choice>& choices, std::size_t index, const std::stop_token& stop) {
    try {
        const Choice choice = choices.take(index, stop);
        return choice ? choice->name + " (" + choice->version_id + ")" : "Nicht verfügbar; wird übersprungen";
    } catch (const Error& error) {
        return error.what();
    }
}

/// The entries, when the pack is to be applied at this profile's launch. Waits for no lock: pack.json is
/// replaced in one step.
std::optional<std::vector<PackMod>> entries_at_launch(const Context& context, const SyncPack& pack,
                                                      const std::string& profile_id) {
    // Asked first, so that the records of an unlinked pack aren't read and damage in them can't
    // hold up this launch.
    if (!pack.links(profile_id)) return std::nullopt;
    PreparedPack prepared = context.store.folder_of(pack).load_prepared_pack();
    return prepared.applyOnLaunch ? std::optional(std::move(prepared.mods)) : std::nullopt;
}

} // namespace

std::string preview_prepared_pack(const Context& context, const std::string& pack_id, std::stop_token stop) {
    const OpenPack pack = context.store.open(pack_id, stop);
    const std::vector<PackMod> entries = pack.folder.load_prepared_pack().mods;
    Platforms platforms(context.content, {pack.folder});
    Notes lines;
    for (const Profile& profile : context.profiles.load_profile_store().profiles) {
        if (!pack.record.links(profile.id)) continue;
        const Game game = game_of(profile);
        const WorkAhead<Choice> choices = resolve_pack_entries(context, platforms, entries, game);
        for (std::size_t index = 0; index < entries.size(); ++index) {
            const PackMod& entry = entries[index];
            const std::string outcome =
                entry.is_template() ? "feste Konfigurationsdatei" : outcome_text(choices, index, stop);
            lines.push_back(entry.takes_part() ? profile.name + " · " + entry.name + " → " + outcome
                                               : entry.name + ": deaktiviert");
        }
    }
    // No lines come about when the pack has no entries or none of the stored profiles is linked,
    // and the text names both remedies.
    return lines.empty() ? "Inhalte hinzufügen und Profile verknüpfen, um die Auflösung zu prüfen."
                         : join(lines, "\n");
}

std::string apply_prepared_pack(const Context& context, const std::string& pack_id, std::stop_token stop) {
    const OpenPack pack = context.store.open(pack_id, stop);
    Platforms platforms(context.content, {pack.folder});
    return Application(context, pack, platforms, std::nullopt).run(pack.record.profileIds, stop);
}

LaunchAnswers ask_before_launch(const Context& context, const Profile& profile) {
    std::vector<PackMod> entries;
    std::vector<PackFolder> folders;
    // Whatever fails here is met again by the application, which tells it.
    pass_over_errors([&] {
        for (const SyncPack& pack : context.store.list()) {
            // One guard within another: an error in one pack costs only its own answers, while the
            // outer guard covers the listing itself.
            pass_over_errors([&] {
                const auto more = entries_at_launch(context, pack, profile.id);
                if (!more) return;
                entries.insert(entries.end(), more->begin(), more->end());
                folders.push_back(context.store.folder_of(pack));
            });
        }
    });
    // Made even without entries, so the caller always has an object to hand to the launch, which
    // dereferences it unasked.
    const LaunchAnswers answers = std::make_shared<Platforms>(context.content, std::move(folders));
    if (entries.empty()) return answers;
    // The task shares answers and has its own copies of the entries and the game, so it may
    // outlast this call. Only context is held by reference and has to live until the task ends.
    context.base.tasks.start([&context, answers, entries, game = game_of(profile)](std::stop_token stop) {
        const WorkAhead<Choice> choices = resolve_pack_entries(context, *answers, entries, game);
        pass_over_errors([&] {
            // Waits for each choice in turn, and the first error ends the waiting. The choices
            // themselves are thrown away: what counts is what answers has gathered.
            for (std::size_t index = 0; index < entries.size(); ++index) choices.take(index, stop);
        });
    });
    return answers;
}

void apply_prepared_packs_on_launch(const Context& context, const std::string& profile_id,
                                    const LaunchAnswers& answers, std::stop_token stop) {
    // Comes before the listing, so that the loop sees the packs as the migration leaves them.
    migrate_legacy_mod_lists(context, stop);
    for (const SyncPack& listed : context.store.list()) {
        // One try for each pack: a damaged one is passed over and the next gets its turn. Any
        // other error leaves the loop and keeps the remaining packs from being applied.
        try {
            // Asked without the lock first, so that a launch doesn't wait for a pack that it
            // wouldn't apply.
            if (!entries_at_launch(context, listed, profile_id)) continue;
            // While the lock is awaited, the pack may be deleted, unlinked or switched off.
            const std::optional<OpenPack> pack = context.store.open_if_listed(listed.id, stop);
            if (pack && entries_at_launch(context, pack->record, profile_id))
                Application(context, *pack, *answers, profile_id).run({profile_id}, stop);
        } catch (const DamagedPack& error) {
            std::cerr << "[Torvane] " + std::string(error.what()) + "\n";
        }
    }
}

} // namespace packs
