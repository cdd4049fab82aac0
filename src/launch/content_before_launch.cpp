#include "launch/content_before_launch.h"

#include "versions/download_progress.h"

std::optional<ContentBeforeLaunch::Questions> ContentBeforeLaunch::ask(const Profile& profile) {
    if (profile.loader == ModLoader::vanilla) return std::nullopt;
    Questions questions{profile};
    questions.mandatory_mods = content_.mandatory_mods.ask(content::GameFilter::of(profile));
    questions.packs = packs::ask_before_launch(packs_, profile);
    questions.modpack = modpacks::ask_about_pack(modpacks_, profile);
    return questions;
}

void ContentBeforeLaunch::bring_up_to_date(const Questions& questions, std::stop_token stop) {
    const Profile& profile = questions.profile;

    emit_download_init(base_.events, "Pflicht-Mods werden synchronisiert…", 1);
    // The game starts without them, too.
    pass_over_errors(
        [&] { content_.mandatory_mods.apply(profile.id, *questions.mandatory_mods->wait(stop), stop); });

    packs::apply_prepared_packs_on_launch(packs_, profile.id, questions.packs, stop);

    const Profile repaired = modpacks::check_before_launch(modpacks_, profile.id, questions.modpack, stop);
    // The pack has moved to another game version or loader, which has other mandatory mods.
    if (content::GameFilter::of(repaired) != content::GameFilter::of(profile))
        pass_over_errors([&] { content_.mandatory_mods.sync_mandatory_mods(repaired, stop); });

    emit_download_init(base_.events, "Minecraft wird vorbereitet…", 13);
}
