#include "modpacks/before_launch.h"

#include "content/room.h"
#include "core/text/text.h"
#include "modpacks/maker_packs.h"
#include "modpacks/maker_services.h"
#include "modpacks/mod_archives.h"
#include "modpacks/pack_state.h"
#include "versions/download_progress.h"

#include <algorithm>

namespace modpacks {
namespace {

using content::TorvaneModpackDetail;

PackQuestion ask_about(const Context& context, const TorvanePackState& state) {
    const auto fetch = [&catalog = context.content.catalog,
                        pack_id = state.packId](std::stop_token quitting) {
        return std::make_shared<const TorvaneModpackDetail>(
            catalog.fetch_torvane_modpack_detail(pack_id, quitting, content::time_limit_before_launch));
    };
    return {state.packId, state.packVersion, state.packCatalogHash, run_apart(context.base.tasks, fetch)};
}

/// The optional ones, too: the state's check passes over them.
bool lists_one_of(const TorvanePackState& state, const std::set<std::string>& broken) {
    return std::ranges::any_of(state.mods, [&](const content::TorvaneModpackMod& mod) {
        return broken.contains(std::string(trim(mod.fileName)));
    });
}

std::string listed(const std::set<std::string>& names) {
    return to_valid_utf8(join(std::vector(names.begin(), names.end()), ", "));
}

/// The game would start without a broken mod, and a world lose what belongs to it. So nothing is deleted: the
/// mod comes again, or the player is told of it.
void replace_broken_mods(const Context& context, const Profiles::AtWork& work,
                         const std::set<std::string>& broken, std::stop_token stop) {
    std::set<std::string> left;
    for (const std::string& name : broken) {
        if (soundness_of(work.game_dir / "mods" / name) != Soundness::broken) continue;
        bool has_come = false;
        pass_over_errors([&] { has_come = context.content.installation.fetch_mod_again(work, name, stop); });
        if (!has_come) left.insert(name);
    }
    if (left.empty()) return;
    throw Error("Beschädigt oder noch nicht vollständig kopiert: " + listed(left) +
                ". Bitte im Ordner „mods“ ersetzen oder entfernen, sonst fehlen Teile deiner Welten.");
}

bool lags_behind(const TorvanePackState& state, const TorvaneModpackDetail& detail) {
    const auto required = [](const std::vector<content::TorvaneModpackFile>& files) {
        return std::ranges::count_if(files, [](const content::TorvaneModpackFile& file) {
            return file.required && !names_a_record(file);
        });
    };
    return pack_has_changed(state, detail) || required(state.files) < required(detail.files);
}

/// Whether there was anything to repair.
bool repair_pack(const Context& context, const Profiles::AtWork& work, const ModArchives& mods,
                 PackQuestion question, std::stop_token stop,
                 std::optional<std::chrono::steady_clock::time_point> end_of_patience) {
    std::optional<TorvanePackState> state = load_torvane_pack_state(work.game_dir);
    if (!state) return false;
    emit_download_init(context.base.events, "Modpack wird geprüft…", 2);
    // The launch may have waited for the pack's installation or update,
    // which an older answer would take back.
    if (!question.answer || question.pack_id != state->packId || question.version != state->packVersion ||
        question.catalog_hash != state->packCatalogHash)
        question = ask_about(context, *state);
    ownership::GameFiles game = game_files_of(context, work);
    list_together(game, state->mods, state->files);
    const bool has_all = !lists_one_of(*state, mods.broken) &&
                         check_torvane_pack_files(game, *state, mods.whole, context.base.digests, stop);
    const bool is_whole = has_all && (state->game.empty() || state->game == game_of(work.profile));
    std::shared_ptr<const TorvaneModpackDetail> detail;
    try {
        detail = is_whole && end_of_patience
                     ? question.answer->wait_until(stop, *end_of_patience).value_or(nullptr)
                     : *question.answer->wait(stop);
    } catch (const content::UnknownModpack&) {
        return false; // what is missing can't be had any more, so the player plays without it
    } catch (const Error&) {
        // It counts only when there is something to repair.
    }
    if (is_whole && !detail) return false;
    if (has_all && detail && !lags_behind(*state, *detail)) {
        if (is_whole && follows_pack(work.profile, detail->modpack)) return false;
        // An older record of the profile has been saved, or another one in its folder has moved on.
        with_prefix("Modpack konnte nicht repariert werden: ",
                    [&] { take_packs_game(context, work, std::move(*state), detail->modpack, stop); });
        return true;
    }

    if (is_whole) {
        try {
            check_services_answer(context, work, *detail, stop);
        } catch (const Error&) {
            return false; // the pack is as good as it was, and its next version can wait
        }
    }

    emit_download_init(context.base.events, "Modpack wird repariert…", 3);
    try {
        // A site that has failed isn't asked again: this throws what it said.
        detail = *question.answer->wait(stop);
        if (!is_whole && changes_game(work.profile, *state, detail->modpack))
            check_services_answer(context, work, *detail, stop);
        bring_in_line(context.patient(), work, std::move(*state), *detail, stop);
    } catch (const Error& error) {
        if (is_whole && dynamic_cast<const LacksRequiredMod*>(&error)) return false; // it is played as it was
        const std::string which = mods.broken.empty() ? "" : " (beschädigt: " + listed(mods.broken) + ")";
        throw Error("Modpack konnte nicht repariert werden: " + std::string(error.what()) + which);
    }
    return true;
}

} // namespace

PackQuestion ask_about_pack(const Context& context, const Profile& profile) {
    const auto state = load_torvane_pack_state(context.profiles.resolve_profile_game_dir(profile));
    return state ? ask_about(context, *state) : PackQuestion();
}

CheckedProfile check_before_launch(const Context& context, const std::string& profile_id,
                                   PackQuestion question, std::stop_token stop,
                                   std::optional<std::chrono::steady_clock::time_point> end_of_patience) {
    const Profiles::AtWork work = context.profiles.take_turn(profile_id, stop);
    ModArchives mods = find_broken_mod_archives(work.game_dir, stop);
    // These two pass over hidden files, such as a Mac's "._mod.jar", and the player may not even see them.
    if (work.profile.loader == ModLoader::fabric || work.profile.loader == ModLoader::quilt)
        std::erase_if(mods.broken, [](const std::string& name) { return name.starts_with('.'); });
    const bool is_repaired = repair_pack(context, work, mods, std::move(question), stop, end_of_patience);
    replace_broken_mods(context, work, mods.broken, stop);
    return {is_repaired ? context.profiles.find_profile(profile_id) : work.profile, is_repaired};
}

} // namespace modpacks
