// What a profile with a mod loader has brought up to date before its game starts. All that needs only the web
// is asked at the launch's beginning, side by side, so that a service that is down or silent costs its time
// limit once; the steps then act on the answers, one after another. What the game can do without isn't
// awaited for that long.
#pragma once

#include "content/room.h"
#include "modpacks/before_launch.h"
#include "packs/apply/application.h"

class ContentBeforeLaunch {
public:
    ContentBeforeLaunch(Foundation& base, content::Room& content, const modpacks::Context& modpacks,
                        const packs::Context& packs)
        : base_(base), content_(content), modpacks_(modpacks), packs_(packs) {}

    /// Answers that are on their way.
    /// The questions take no turn and change no file, and may outlive the launch.
    struct Questions {
        Profile profile;
        content::MandatoryMods::Answer mandatory_mods = {};
        packs::LaunchAnswers packs = {};
        modpacks::PackQuestion modpack = {};
    };
    /// Doesn't wait: each question is a task (run_apart). Nothing for a profile without a loader.
    std::optional<Questions> ask(const Profile& profile);

    /// Each step takes its own turn. What is thrown ends the launch. After the end of patience, nothing is
    /// awaited that the game can do without.
    void bring_up_to_date(const Questions& questions, std::chrono::steady_clock::time_point end_of_patience,
                          std::stop_token stop);

private:
    Foundation& base_;
    content::Room& content_;
    const modpacks::Context& modpacks_;
    const packs::Context& packs_;
};
