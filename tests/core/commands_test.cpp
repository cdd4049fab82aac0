/*
 * Checks that Commands reads a command's parameters from JSON, writes its result as JSON and
 * reports failures as an Error. answer turns both outcomes into one string, and runs counts the
 * bodies that were reached.
 */
#include "core/commands.h"

#include <gtest/gtest.h>

namespace {

std::string answer(const Commands& commands, std::string_view name, std::string_view arguments) {
    try {
        return commands.run(name, json::parse(arguments));
    } catch (const Error& error) {
        return error.what();
    }
}

} // namespace

TEST(Commands, ReadTheirArgumentsAndWriteTheirResult) {
    Commands commands;
    int runs = 0;
    commands.add("rename", {"id", "newName", "copies"},
                 [&](std::string id, std::optional<std::string> name, std::uint32_t copies) {
                     ++runs;
                     if (id == "gone") throw Error("Profil nicht gefunden");
                     return std::vector<std::string>(copies, name.value_or("unnamed"));
                 });
    commands.add_immediate("forget", {}, [&](std::stop_token) { ++runs; });

    // The missing newName leaves name empty, so value_or gives "unnamed", once for each of the 2
    // copies.
    EXPECT_EQ(answer(commands, "rename", R"({"id":"a","copies":2})"), R"(["unnamed","unnamed"])");
    EXPECT_EQ(answer(commands, "forget", "{}"), "null");
    EXPECT_EQ(answer(commands, "rename", R"({"id":"gone","newName":null,"copies":1})"),
              "Profil nicht gefunden");
    // The body that throws counts too, as it adds to runs first.
    EXPECT_EQ(runs, 3);

    // Both arguments are wrong here, and id is reported because it comes first.
    EXPECT_EQ(answer(commands, "rename", R"({"copies":"x"})"),
              "invalid args `id` for command `rename`: command rename missing required key id");
    EXPECT_EQ(answer(commands, "rename", R"({"id":"a","copies":"x"})"),
              R"(invalid args `copies` for command `rename`: invalid type: string "x", expected u32)");
    EXPECT_EQ(answer(commands, "nothing", "{}"), "Command nothing not found");
    EXPECT_EQ(runs, 3) << "a body ran with arguments that it can't have";
}
