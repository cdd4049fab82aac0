// All that a built launcher needs to sign somebody in and start a game.
#pragma once

#include "stand_ins/pretended_game.h"
#include "stand_ins/pretended_microsoft.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

class PlayableTest : public testing::Test {
protected:
    PlayableTest() {
        make_playable(minecraft);
        minecraft.publish();
    }

    TemporaryFolder folder;
    PretendedInternet internet;
    PretendedMicrosoft microsoft{internet};
    PretendedMinecraft minecraft{internet};
};
