// The game's own log and what the launcher adds to it, with the logging library that games use.
#include "app/launcher.h"
#include "app/rooms.h"
#include "launch_fixture.h"
#include "profiles/logs_and_screenshots.h"
#include "stand_ins/pretended_jar.h"

namespace fs = std::filesystem;

namespace {

/// Like those of the games' version records.
constexpr const char* logging_settings = R"(<?xml version="1.0" encoding="UTF-8"?>
<Configuration status="WARN">
    <Appenders>
        <Console name="SysOut" target="SYSTEM_OUT">
            <XMLLayout />
        </Console>
        <RollingRandomAccessFile name="File" fileName="logs/latest.log" filePattern="logs/%d{yyyy-MM-dd}-%i.log.gz">
            <PatternLayout pattern="[%d{HH:mm:ss}] [%t/%level]: %msg{nolookups}%n" />
            <Policies>
                <TimeBasedTriggeringPolicy />
                <OnStartupTriggeringPolicy />
            </Policies>
        </RollingRandomAccessFile>
    </Appenders>
    <Loggers>
        <Root level="info">
            <AppenderRef ref="SysOut" />
            <AppenderRef ref="File" />
        </Root>
    </Loggers>
</Configuration>
)";

// Plays games that write `logs/latest.log` through Log4j while the launcher adds lines of its own
// to the same file. The configuration rolls the old log into a numbered archive at each start, so
// launcher and game must not archive it twice or lose what the other wrote.
class GameLogTest : public LaunchTest {
protected:
    GameLogTest() {
        for (const std::string name : {"log4j-api", "log4j-core"})
            minecraft.add_library("org.example:" + name + ":1",
                                  read_file("/usr/share/java/" + name + ".jar"));
        // By these Log4j finds its own parts. Debian has lost them on the way to 2.26.
        const std::string services = "META-INF/services/", log4j = "org.apache.logging.log4j.";
        minecraft.add_library("org.example:log4j-services:1",
                              zip_of({{services + log4j + "spi.Provider", log4j + "core.impl.Log4jProvider"},
                                      {services + log4j + "util.PropertySource",
                                       log4j + "util.SystemPropertiesPropertySource"}}));
        json::Object file = minecraft.serve(minecraft.file_host, "/client.xml", logging_settings);
        file["id"] = "client.xml";
        minecraft.record["logging"]["client"] = json::Object{
            {"argument", "-Dlog4j.configurationFile=${path}"}, {"type", "log4j2-xml"}, {"file", file}};
        // The base class has published the record once already; the libraries and the logging
        // entry count only after this second time.
        minecraft.publish();
    }

    /// Plays from beginning to end and gives the log. Without a line the game has no log of its own.
    std::string play(const std::string& line, const std::string& exit_code = "0") {
        // A line left from the play before would make the game log again.
        fs::remove(dir / "to-log");
        if (!line.empty()) put_file(dir / "to-log", line);
        put_file(dir / "end", exit_code);
        run("launch_game", player("anna"));
        // The call returns while the game is still running. The log is complete only after this.
        launcher().wait_for_work();
        return read_file(dir / "logs/latest.log");
    }
    /// The archived logs, the oldest first.
    std::vector<std::string> archived() {
        std::vector<std::string> texts;
        // Relies on the names coming in order: date and number make `-1` stand before `-2`.
        for (const std::string& name : files_below(dir / "logs")) {
            if (name.ends_with(".gz"))
                texts.push_back(read_log_text(launcher().rooms().profiles.store, dir / "logs" / name));
        }
        return texts;
    }

    // Made before the constructor's body runs but after the base class has signed in. `dir` is
    // derived from `id` and so must stay below it. The hook lets each start pass until a file
    // `fail` lies in the game folder.
    const std::string id =
        create_profile("Insel", {{"useCustomHooks", true}, {"gamePreLaunchHook", "[ ! -e fail ]"}});
    const fs::path dir = game_dir(id);
};

// Counts without overlaps. `part` must not be empty, or `at` would never move on.
std::size_t count(std::string_view text, std::string_view part) {
    std::size_t found = 0;
    for (std::size_t at = 0; (at = text.find(part, at)) != text.npos; at += part.size()) ++found;
    return found;
}

} // namespace

TEST_F(GameLogTest, IsTheGamesAloneAndKeptWhenTheNextOneStarts) {
    const std::string first = play("first line");
    // The time before the first bracket differs from run to run and is cut off.
    EXPECT_EQ(first.substr(first.find(']') + 1),
              " [main/INFO]: first line\n[Torvane][launcher] Minecraft wurde beendet\n");
    EXPECT_EQ(archived().size(), 0u);

    // What the game printed last and its log lacks is there when the crash is told.
    const std::string second = play("second line", "3");
    // The archive holds the whole first log, including the line that the launcher added at the
    // end.
    EXPECT_EQ(archived(), std::vector{first});
    // The launcher hears this line on the game's output too, but must not add what the log already
    // has.
    EXPECT_EQ(count(second, "second line"), 1u) << second;
    EXPECT_EQ(count(second, "first line"), 0u) << second;
    EXPECT_TRUE(second.ends_with("[Torvane][stdout] the last words\n"
                                 "[Torvane][launcher] Minecraft ist abgestürzt (Exit-Code 3)\n"))
        << second;

    // This one fails before it begins a log.
    const std::string third = play("", "4");
    // This game ran no Log4j that could have rolled the file, and still the second log is archived
    // and not overwritten.
    EXPECT_EQ(archived(), (std::vector{first, second}));
    EXPECT_TRUE(third.starts_with("[Torvane][launcher] Start Profil 'Insel' (" + id + ") mit 1.20.4\n"));
    EXPECT_EQ(count(third, "[Torvane][stdout] the game runs\n"), 1u) << third;

    // A log of its own for this start, too: the exit code of the crash before must not turn up in
    // it.
    EXPECT_EQ(play("").find("Exit-Code 4"), std::string::npos);
    EXPECT_EQ(archived(), (std::vector{first, second, third}));
    // Three archives and the latest log.
    EXPECT_EQ(files_below(dir / "logs").size(), 4u);
}

TEST_F(GameLogTest, OutlivesARepairAndAFailedStart) {
    const std::string crash = play("java.lang.OutOfMemoryError", "3");
    const auto cause = [&] {
        return run("analyze_crash_log", {{"profileId", id}, {"exitCode", 3}}).text_at("category");
    };
    // A repair is no start. It adds to the log, so the cause of the crash can still be found
    // afterwards.
    run("repair_profile_files", {{"profileId", id}});
    const std::string repaired = read_file(dir / "logs/latest.log");
    EXPECT_TRUE(repaired.starts_with(crash) && repaired.size() > crash.size()) << repaired;
    EXPECT_EQ(cause(), "outOfMemory");

    put_file(dir / "fail");
    EXPECT_EQ(call("launch_game", player("anna")), "Pre-Launch-Hook fehlgeschlagen: exit code: 1");
    const std::string failed = read_file(dir / "logs/latest.log");
    // A failed start is added behind a mark. The analysis looks only at what follows the last
    // mark, so the old lack of memory no longer counts although its text is still in the file.
    EXPECT_TRUE(failed.starts_with(repaired + std::string(GameLogFile::start_of_start))) << failed;
    EXPECT_EQ(cause(), "unknown") << "it is about the last start";
}
