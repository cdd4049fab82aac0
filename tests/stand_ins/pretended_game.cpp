#include "stand_ins/pretended_game.h"

#include "core/files/files.h"
#include "stand_ins/launcher_program.h"

std::filesystem::path pretended_jar(const std::string& name) {
    return launcher_program().parent_path() / ("pretended-" + name + ".jar");
}

void make_playable(PretendedMinecraft& minecraft) {
    minecraft.record["downloads"]["client"] =
        minecraft.serve(minecraft.file_host, "/client.jar", read_file(pretended_jar("game")));
}
