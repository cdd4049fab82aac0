#include "launch/content_before_launch.h"

#include "core/files/folders.h"
#include "versions/download_progress.h"

#include <algorithm>
#include <set>

std::optional<ContentBeforeLaunch::Questions> ContentBeforeLaunch::ask(const Profile& profile) {
    if (profile.loader == ModLoader::vanilla) return std::nullopt;
    Questions questions{profile};
    questions.mandatory_mods = content_.mandatory_mods.ask(content::GameFilter::of(profile));
    questions.packs = packs::ask_before_launch(packs_, profile);
    questions.modpack = modpacks::ask_about_pack(modpacks_, profile);
    return questions;
}

void ContentBeforeLaunch::bring_up_to_date(const Questions& questions,
                                           std::chrono::steady_clock::time_point end_of_patience,
                                           std::stop_token stop) {
    const Profile& profile = questions.profile;
    const std::filesystem::path mods = modpacks_.profiles.resolve_profile_game_dir(profile) / "mods";
    const auto names_of_mods = [&] {
        std::set<std::string> names;
        for (const FolderEntry& entry : list_folder(mods)) names.insert(entry.name);
        return names;
    };
    const auto sync_mandatory_mods = [&] {
        const content::MandatoryMods::Answer& answer = questions.mandatory_mods;
        const std::optional<content::MandatoryList> list = content_.mandatory_mods.has_had_answer(profile)
                                                               ? answer->wait_until(stop, end_of_patience)
                                                               : answer->wait(stop);
        if (list) content_.mandatory_mods.apply(profile.id, *list, stop);
    };

    emit_download_init(base_.events, "Pflicht-Mods werden synchronisiert…", 1);
    // The game starts without them, too.
    std::set<std::string> names;
    pass_over_errors([&] {
        sync_mandatory_mods();
        names = names_of_mods();
    });

    const auto apply_packs = [&] {
        packs::apply_prepared_packs_on_launch(packs_, profile.id, questions.packs, stop);
    };
    apply_packs();
    const auto [repaired, has_changed] =
        modpacks::check_before_launch(modpacks_, profile.id, questions.modpack, stop, end_of_patience);
    // The modpack may have taken a mod away that stood for one of theirs, or moved to another game version.
    if (has_changed) apply_packs();
    pass_over_errors([&] {
        // The pack has moved to another game version or loader, which has other mandatory mods.
        if (content::GameFilter::of(repaired) != content::GameFilter::of(profile))
            content_.mandatory_mods.sync_mandatory_mods(repaired, stop);
        // A pack has taken a mod away, which may have stood for a mandatory one.
        else if (!std::ranges::includes(names_of_mods(), names))
            sync_mandatory_mods();
    });

    emit_download_init(base_.events, "Minecraft wird vorbereitet…", 13);
}
