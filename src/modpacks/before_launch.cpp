#include "modpacks/before_launch.h"

#include "content/room.h"
#include "core/text/text.h"
#include "modpacks/maker_packs.h"
#include "modpacks/mod_archives.h"
#include "modpacks/pack_state.h"
#include "versions/download_progress.h"

#include <algorithm>
#include <iostream>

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

void tell_removed(std::vector<std::string> names) {
    if (names.empty()) return;
    for (std::string& name : names) name = json::write_compact_json(to_valid_utf8(name));
    std::cerr << "[Torvane] Removed " + std::to_string(names.size()) +
                     " corrupt archive(s) from mods before launch: [" + join(names, ", ") + "]\n";
}

bool lags_behind(const TorvanePackState& state, const TorvaneModpackDetail& detail) {
    const auto required = [](const std::vector<content::TorvaneModpackFile>& files) {
        return std::count_if(files.begin(), files.end(), [](const auto& file) { return file.required; });
    };
    return pack_has_changed(state, detail) || required(state.files) < required(detail.files);
}

} // namespace

PackQuestion ask_about_pack(const Context& context, const Profile& profile) {
    const auto state = load_torvane_pack_state(context.profiles.resolve_profile_game_dir(profile));
    return state ? ask_about(context, *state) : PackQuestion();
}

Profile check_before_launch(const Context& context, const std::string& profile_id, PackQuestion question,
                            std::stop_token stop) {
    const Profiles::AtWork work = context.profiles.take_turn(profile_id, stop);
    const ModArchives mods = remove_broken_mod_archives(work.game_dir, stop);
    tell_removed(mods.removed);

    std::optional<TorvanePackState> state = load_torvane_pack_state(work.game_dir);
    if (!state) return work.profile;
    emit_download_init(context.base.events, "Modpack wird geprüft…", 2);
    // The launch may have waited for the pack's installation or update,
    // which an older answer would take back.
    if (!question.answer || question.pack_id != state->packId || question.version != state->packVersion ||
        question.catalog_hash != state->packCatalogHash)
        question = ask_about(context, *state);
    const bool is_whole = check_torvane_pack_files(work.game_dir, *state, mods.whole);
    std::shared_ptr<const TorvaneModpackDetail> detail;
    pass_over_errors([&] { detail = *question.answer->wait(stop); });
    if (is_whole && (!detail || !lags_behind(*state, *detail))) {
        // An older record of the profile may have been saved since the pack moved on.
        if (!detail || follows_pack(work.profile, detail->modpack)) return work.profile;
        with_prefix("Modpack konnte nicht repariert werden: ",
                    [&] { follow_pack(context, work.profile, detail->modpack, stop); });
        return context.profiles.find_profile(profile_id);
    }

    emit_download_init(context.base.events, "Modpack wird repariert…", 3);
    with_prefix("Modpack konnte nicht repariert werden: ", [&] {
        // A site that has failed isn't asked again: this throws what it said.
        refresh_torvane_modpack(context, work, std::move(*state), **question.answer->wait(stop), stop);
    });
    return context.profiles.find_profile(profile_id);
}

} // namespace modpacks
