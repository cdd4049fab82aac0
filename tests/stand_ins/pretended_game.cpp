#include "stand_ins/pretended_game.h"

#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/launcher_program.h"

#include <algorithm>

std::filesystem::path pretended_jar(const std::string& name) {
    return launcher_program().parent_path() / ("pretended-" + name + ".jar");
}

void make_playable(PretendedMinecraft& minecraft) {
    minecraft.record["downloads"]["client"] =
        minecraft.serve(minecraft.file_host, "/client.jar", read_file(pretended_jar("game")));
}

std::string game_begins_to_send(const std::filesystem::path& game_dir, json::Object request) {
    request.insert({{"token", "CAPABILITY"}, {"address", ""}, {"port", 0}});
    const std::string name = game_dir / random_uuid();
    write_file_atomic(name + ".ask", json::write_compact_json(json::Value(request)) + "\n");
    return name;
}

std::string game_sends(const std::filesystem::path& game_dir, json::Object request) {
    const std::string name = game_begins_to_send(game_dir, std::move(request));
    if (!eventually([&] { return std::filesystem::exists(name + ".answer"); })) return "no answer";
    const std::string answer = read_file(name + ".answer");
    std::filesystem::remove(name + ".answer");
    return answer;
}

json::Value game_asks(const std::filesystem::path& game_dir, json::Object request) {
    const std::string line = game_sends(game_dir, std::move(request));
    if (!line.starts_with('{')) return line;
    json::Value answer = json::parse(line);
    return answer[answer["ok"] == true ? "data" : "error"];
}

void leave_game(const std::filesystem::path& game_dir) { write_file_atomic(game_dir / "leave", ""); }

bool somebody_works_in(const std::filesystem::path& folder) {
    std::error_code gone;
    return std::ranges::any_of(
        std::filesystem::directory_iterator("/proc"), [&](const std::filesystem::directory_entry& process) {
            if (std::filesystem::read_symlink(process.path() / "cwd", gone) == folder) return true;
            // A starting Java is elsewhere for a moment.
            std::string arguments;
            pass_over_errors([&] { arguments = read_file(process.path() / "cmdline"); });
            return arguments.find("@" + folder.native() + "/") != std::string::npos;
        });
}
