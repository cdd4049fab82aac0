#include "packs/apply/application.h"

#include "content/room.h"
#include "core/files/folders.h"
#include "core/text/text.h"
#include "packs/apply/content_plan.h"
#include "packs/apply/data_plan.h"
#include "packs/apply/transaction.h"
#include "packs/store/migration.h"
#include "platform/foundation.h"
#include "profiles/profiles.h"
#include "profiles/running_games.h"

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
        total_ = (2 * planner_.entries().size() + 2) * profile_ids.size() + 1;
        tell(0, "Vorbereiten");
        for (const std::string& id : profile_ids) plan_for(linked_profile(id), stop);
        outfits_ = plan_shared_outfits(context_, pack_, launched_id_, stop);

        const auto changes = [&](const ProfileApplyPlan& plan) {
            return changes_anything(context_, plan, stop);
        };
        if (launched_id_ && std::ranges::none_of(all_plans(), changes)) return {};

        tell(total_ - 1, "Sichern und anwenden");
        const fs::path backup = write(stop);
        tell(total_, "Abgeschlossen");
        return "Pack auf " + std::to_string(profile_ids.size()) + " Profil(e) angewendet. " +
               std::to_string(resolved_) + " Kataloginhalte aufgelöst; " + std::to_string(unavailable_) +
               " nicht verfügbar. Sicherung: " + to_valid_utf8(backup.native()) +
               (report_.empty() ? "" : "\nDateibericht:\n" + join(report_, "\n"));
    }

private:
    struct Planned {
        std::string profile_id;
        Game game;
        ProfileApplyPlan plan;
        std::vector<ownership::ContentIndexEntry> origins;
    };

    Profile linked_profile(const std::string& id) const {
        const ProfileStore profiles = context_.profiles.load_profile_store();
        if (!profiles.find(id)) throw Error("Verknüpftes Profil fehlt");
        return *profiles.find(id);
    }

    void plan_for(const Profile& profile, const std::stop_token& stop) {
        profile_ = profile;
        const fs::path game_dir = context_.profiles.resolve_profile_game_dir(profile);
        ContentPlan content = planner_.plan(game_dir, game_of(profile), *this, false, stop);
        if (!launched_id_ && context_.games.is_running_or_starting(profile.id)) fail_playing(profile.name);

        ProfileApplyPlan plan = begin_plan(game_dir, ownership_file(game_dir, pack_.record.id));
        plan.files = std::move(content.files);
        tell(completed_++, "Dateien vorbereiten", profile.name);
        add_to_report(plan_pack_data_for_profile(context_, pack_.folder, game_of(profile), plan, stop));
        add_to_report(leave_changed_templates(context_, planner_.entries(), plan, stop));
        check_profile_targets(context_, plan, stop);

        // A directory has one ownership file, so of profiles that share it the last one counts.
        std::erase_if(planned_,
                      [&](const Planned& other) { return is_same_folder(other.plan.game, game_dir); });
        planned_.push_back({profile.id, game_of(profile), std::move(plan), std::move(content.origins)});
    }

    std::vector<ProfileApplyPlan> all_plans() const {
        std::vector<ProfileApplyPlan> plans;
        for (const Planned& planned : planned_) plans.push_back(planned.plan);
        if (outfits_) plans.push_back(*outfits_);
        return plans;
    }

    /// The turns are taken only now, so that no launch waits for the downloads.
    /// Much may have happened meanwhile.
    fs::path write(const std::stop_token& stop) {
        name_origins(stop);
        const OneAtATime::Turn turns = context_.profiles.take_turns(game_dirs_of(all_plans()), stop);
        for (const Planned& planned : planned_) {
            const Profile profile = linked_profile(planned.profile_id);
            if (game_of(profile) != planned.game ||
                !is_same_folder(context_.profiles.resolve_profile_game_dir(profile), planned.plan.game))
                throw Error("Profil " + profile.name + " wurde inzwischen geändert. Bitte erneut versuchen.");
            if (const auto name = find_playing_in(context_, {planned.plan.game}, launched_id_))
                fail_playing(*name);
        }
        if (outfits_ && !may_change_shared_outfits(context_, launched_id_)) outfits_.reset();

        const fs::path backup = apply_pack_files_to_profiles(context_, pack_.folder, all_plans(), stop);
        std::ranges::sort(planned_, {}, &Planned::profile_id);
        for (const Planned& planned : planned_) record_origins(planned);
        return backup;
    }

    /// The plan knows what the releases are called, and the list shows the projects' titles.
    void name_origins(const std::stop_token& stop) {
        std::set<content::ProjectKey> projects;
        for (const Planned& planned : planned_) {
            for (const ownership::ContentIndexEntry& file : planned.origins)
                projects.emplace(file.source, file.projectId);
        }
        const auto titles = context_.content.lookup.titles_of(projects, stop);
        for (Planned& planned : planned_) {
            for (ownership::ContentIndexEntry& file : planned.origins) {
                if (const auto title = titles.find({file.source, file.projectId}); title != titles.end())
                    file.title = title->second;
            }
        }
    }

    void record_origins(const Planned& planned) {
        if (planned.origins.empty()) return;
        try {
            ownership::ContentIndex(planned.plan.game, context_.base.clock, context_.base.log)
                .record_content_index_entries(planned.origins);
        } catch (const Error& error) {
            report_.push_back("Katalogzuordnung für Profil " + planned.profile_id +
                              " konnte nicht gespeichert werden: " + error.what());
        }
    }

    void add_to_report(const Notes& notes) { report_.insert(report_.end(), notes.begin(), notes.end()); }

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
        report_.push_back(in_profile(project_name) + ": Version " + version_id +
                          " durch feste Abhängigkeitsvorgabe gewählt");
    }

    void found(const PackMod& entry, const PackVersionChoice& choice) override {
        if (choice.name != entry.name) report_.push_back(in_profile(entry.name) + " → " + choice.name);
        ++resolved_;
        tell(completed_ - 1, "Dateien und Abhängigkeiten laden", entry.name);
    }

    void unavailable(const PackMod& entry) override {
        ++unavailable_;
        report_.push_back("NICHT VERFÜGBAR: " + in_profile(entry.name) +
                          " — keine Veröffentlichung für Minecraft " + describe(game_of(profile_)) +
                          " gefunden. Unter Pack-Inhalt eine passende Alternative zuordnen.");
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
        return "Pack konnte nicht angewendet werden.\nPack: " + pack_.record.name +
               "\nProfil: " + profile_.name + "\nZiel: Minecraft " + describe(game_of(profile_)) +
               "\nPack-Eintrag: " + entry_name + "\nSchritt: " + step + "\n\n" + cause +
               "\n\nStatus: Die Vorbereitung wurde abgebrochen. Es wurden noch keine Profildateien "
               "verändert.";
    }

    const Context& context_;
    const OpenPack& pack_;
    const std::optional<std::string> launched_id_;
    ContentPlanner planner_;
    Profile profile_; // whose plan is being made
    std::vector<Planned> planned_;
    std::optional<ProfileApplyPlan> outfits_;
    std::uint64_t completed_ = 0, total_ = 0; // steps
    std::uint32_t resolved_ = 0, unavailable_ = 0;
    Notes report_;
};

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
    if (!pack.links(profile_id)) return std::nullopt;
    PreparedPack prepared = context.store.folder_of(pack.id).load_prepared_pack();
    return prepared.applyOnLaunch ? std::optional(std::move(prepared.mods)) : std::nullopt;
}

} // namespace

std::string preview_prepared_pack(const Context& context, const std::string& pack_id, std::stop_token stop) {
    const OpenPack pack = context.store.open(pack_id, stop);
    const std::vector<PackMod> entries = pack.folder.load_prepared_pack().mods;
    Platforms platforms(context.content);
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
    return lines.empty() ? "Inhalte hinzufügen und Profile verknüpfen, um die Auflösung zu prüfen."
                         : join(lines, "\n");
}

std::string apply_prepared_pack(const Context& context, const std::string& pack_id, std::stop_token stop) {
    const OpenPack pack = context.store.open(pack_id, stop);
    Platforms platforms(context.content);
    return Application(context, pack, platforms, std::nullopt).run(pack.record.profileIds, stop);
}

LaunchAnswers ask_before_launch(const Context& context, const Profile& profile) {
    const LaunchAnswers answers = std::make_shared<Platforms>(context.content);
    std::vector<PackMod> entries;
    // Whatever fails here is met again by the application, which tells it.
    pass_over_errors([&] {
        for (const SyncPack& pack : context.store.list()) {
            if (const auto more = entries_at_launch(context, pack, profile.id))
                entries.insert(entries.end(), more->begin(), more->end());
        }
    });
    if (entries.empty()) return answers;
    context.base.tasks.start([&context, answers, entries, game = game_of(profile)](std::stop_token stop) {
        const WorkAhead<Choice> choices = resolve_pack_entries(context, *answers, entries, game);
        pass_over_errors([&] {
            for (std::size_t index = 0; index < entries.size(); ++index) choices.take(index, stop);
        });
    });
    return answers;
}

void apply_prepared_packs_on_launch(const Context& context, const std::string& profile_id,
                                    const LaunchAnswers& answers, std::stop_token stop) {
    migrate_legacy_mod_lists(context, stop);
    for (const SyncPack& listed : context.store.list()) {
        if (!entries_at_launch(context, listed, profile_id)) continue;
        // While the lock is awaited, the pack may be deleted, unlinked or switched off.
        const std::optional<OpenPack> pack = context.store.open_if_listed(listed.id, stop);
        if (pack && entries_at_launch(context, pack->record, profile_id))
            Application(context, *pack, *answers, profile_id).run({profile_id}, stop);
    }
}

} // namespace packs
