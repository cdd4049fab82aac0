// A whole launcher with a player signed in, and a game that a real Java runs.
#pragma once

#include "core/files/files.h"
#include "core/text/text.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/pretended_game.h"

class LaunchTest : public LauncherTest {
protected:
    LaunchTest() {
        environment.variables["TORVANE_CORE_PORT"] = "1";
        make_playable(minecraft);
        minecraft.publish();
        sign_in("anna");
    }

    PretendedMinecraft minecraft{internet};
};
