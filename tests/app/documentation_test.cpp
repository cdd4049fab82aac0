// docs/commands.md names every command with its arguments, and every event.
#include "app/launcher.h"
#include "core/files/files.h"
#include "core/text/text.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/launcher_program.h"

#include <re2/re2.h>

namespace fs = std::filesystem;

namespace {

using Lines = std::multiset<std::string>;

fs::path project() { return read_file(launcher_program().parent_path() / "project-folder.txt"); }

/// The first two cells of the rows in the tables with this heading, without their marks.
std::vector<std::pair<std::string, std::string>> documented(std::string_view heading) {
    const std::string text = replace_all(read_file(project() / "docs/commands.md"), "`", "");
    std::vector<std::pair<std::string, std::string>> rows;
    bool in_table = false;
    for (const std::string_view line : split_lines(text)) {
        const std::vector<std::string_view> cells = split(line, '|');
        if (cells.size() < 4)
            in_table = false;
        else if (trim(cells[1]) == heading)
            in_table = true;
        else if (in_table && cells[1] != "---")
            rows.emplace_back(trim(cells[1]), trim(cells[2]));
    }
    return rows;
}

std::vector<std::string> only_in(const Lines& these, const Lines& others) {
    std::vector<std::string> found;
    std::ranges::set_difference(these, others, std::back_inserter(found));
    return found;
}

bool launches(const std::string& command) {
    return command.starts_with("launch_") || command == "join_server";
}

class Documentation : public LauncherTest {};

} // namespace

TEST_F(Documentation, ListsEveryCommandWithItsArguments) {
    Lines built, told;
    for (const std::string& name : launcher().commands().names()) {
        std::vector<std::string> keys = launcher().commands().find(name).keys;
        if (launches(name)) std::erase(keys, "profileId?"); // the launcher fills it in
        built.insert(name + "(" + join(keys, ", ") + ")");
    }
    for (const auto& [name, keys] : documented("Command")) told.insert(name + "(" + keys + ")");
    EXPECT_EQ(join(only_in(built, told), "\n"), "") << "missing in docs/commands.md";
    EXPECT_EQ(join(only_in(told, built), "\n"), "") << "only in docs/commands.md";
}

TEST_F(Documentation, ListsEveryEvent) {
    std::string sources;
    for (const std::string& file : files_below(project() / "src")) {
        if (file.ends_with(".cpp") || file.ends_with(".h")) sources += read_file(project() / "src" / file);
    }
    std::set<std::string> told;
    for (const auto& [name, meaning] : documented("Event")) {
        told.insert(name);
        EXPECT_NE(sources.find('"' + name + '"'), std::string::npos) << name << " is never sent";
    }
    const RE2 sending(R"re(events_?\.send\(\s*"([a-z-]+)")re");
    re2::StringPiece rest(sources);
    for (std::string name; RE2::FindAndConsume(&rest, sending, &name);)
        EXPECT_TRUE(told.contains(name)) << name;
}
