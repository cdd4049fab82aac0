/*
 * Turns a prepared game, the user's choices and a launch request into the list of arguments that
 * follows "java", and can write that list in the quoted form of a Java argument file. Java's own
 * arguments come first, then the main class, then the game's; this order matters, as Java passes
 * everything after the main class on to the game. Templates from the game's version are filled
 * from tables of placeholders. The destination and the window are added after that, in a form that
 * depends on the version and on what the templates already asked for.
 */
#include "launch/command_line.h"

#include "core/launcher_version.h"
#include "core/text/text.h"
#include "platform/system_values.h"
#include "versions/game_version.h"

#include <algorithm>
#include <utility>

namespace {

constexpr std::string_view launcher_name = "Torvane", account_type = "msa";

using Placeholders = std::vector<std::pair<std::string_view, std::string>>;

/// Adds the templates with their placeholders filled in; unknown ones stay.
void add_filled(std::vector<std::string>& arguments, const std::vector<std::string>& templates,
                const Placeholders& placeholders) {
    // Each template is copied, as the lists are used again for later starts. The names include the
    // closing brace, so "${classpath}" doesn't match inside "${classpath_separator}".
    for (std::string text : templates) {
        for (const auto& [name, value] : placeholders) text = replace_all(text, name, value);
        arguments.push_back(std::move(text));
    }
}

void add_java_arguments(std::vector<std::string>& arguments, const PreparedGame& game,
                        const GameChoices& choices, const std::string& profile_id,
                        const std::string& game_dir) {
    const std::string separator(1, this_system.class_path_separator);
    const std::string class_path = join(game.class_path, separator);
    arguments.push_back("-Xms" + std::to_string(choices.least_memory_mb) + "m");
    arguments.push_back("-Xmx" + std::to_string(choices.most_memory_mb) + "m");
    arguments.push_back("-Djava.library.path=" + game.natives_dir.string());
    arguments.push_back("-Dtorvane.profile=" + profile_id);
    add_filled(arguments, game.jvm_arguments,
               {
                   {"${library_directory}", game.libraries_dir},
                   {"${classpath_separator}", separator},
                   {"${classpath}", class_path},
                   {"${version_name}", game.version_id},
                   {"${assets_root}", game.assets_dir},
                   {"${game_directory}", game_dir},
                   {"${natives_directory}", game.natives_dir},
                   {"${launcher_name}", std::string(launcher_name)},
                   {"${launcher_version}", std::string(launcher_version)},
               });
    // The user's words come after the launcher's and the version's, because HotSpot lets the last
    // of two equal options win: "-Xmx6G" here overrides the "-Xmx4096m" from above.
    for (const std::string_view word : split_white_space(choices.java_arguments))
        arguments.emplace_back(word);
    // The class path closes Java's part, so it also wins over one named earlier. The main class
    // must come directly after it.
    arguments.insert(arguments.end(), {"-cp", class_path});
}

/// What every game since 1.13 is told. Older ones name all their arguments themselves.
const std::vector<std::string> usual_game_arguments = {
    "--username",    "${auth_player_name}",  "--version",   "${version_name}",
    "--gameDir",     "${game_directory}",    "--assetsDir", "${assets_root}",
    "--assetIndex",  "${assets_index_name}", "--uuid",      "${auth_uuid}",
    "--accessToken", "${auth_access_token}", "--userType",  "${user_type}",
    "--versionType", "${version_type}",
};

// An IPv6 address has colons of its own, so it needs brackets before a port can follow: "::1"
// becomes "[::1]", and with the port "[::1]:25565". Names, IPv4 addresses and hosts already in
// brackets stay as they are.
std::string in_brackets(const std::string& host) {
    const bool is_plain = host.starts_with('[') || host.find(':') == std::string::npos;
    return is_plain ? host : "[" + host + "]";
}

// A server goes before a world when the request has both. Versions without quick play take host
// and port as separate arguments, so the host gets no brackets there. They have no argument for a
// world, so such a request starts the game without a destination.
void add_destination(std::vector<std::string>& arguments, const LaunchRequest& request) {
    const bool quick_play = supports_quick_play(request.profile.version);
    if (const std::optional<ServerAddress>& server = request.serverJoin) {
        const std::string port = std::to_string(server->port);
        if (quick_play)
            arguments.insert(arguments.end(),
                             {"--quickPlayMultiplayer", in_brackets(server->host) + ":" + port});
        else
            arguments.insert(arguments.end(), {"--server", server->host, "--port", port});
    } else if (request.world && quick_play) {
        arguments.insert(arguments.end(), {"--quickPlaySingleplayer", *request.world});
    }
}

/// The user's window takes the place of any that a loader asks for.
void apply_window_arguments(std::vector<std::string>& arguments, const GameChoices& choices) {
    // Both spellings are dropped, "--width 800" as well as "--width=800". From "--width 800
    // --height=600 --demo" only "--demo" is kept, and the user's size is added behind it.
    std::vector<std::string> kept;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        const std::string& argument = arguments[i];
        if (argument == "--width" || argument == "--height") {
            // Together with the loop's own step this passes over two entries. An option at the
            // very end, without a value, just ends the loop.
            ++i; // its value goes too
        } else if (argument != "--fullscreen" && !argument.starts_with("--fullscreen=") &&
                   !argument.starts_with("--width=") && !argument.starts_with("--height=")) {
            kept.push_back(argument);
        }
    }
    // Every earlier size is gone by now, so the game finds each of these options once.
    kept.insert(kept.end(), {"--width", std::to_string(choices.window_width), "--height",
                             std::to_string(choices.window_height)});
    if (choices.fullscreen) kept.emplace_back("--fullscreen");
    arguments = std::move(kept);
}

std::vector<std::string> game_arguments(const PreparedGame& game, const GameChoices& choices,
                                        const LaunchRequest& request, const std::string& game_dir) {
    const Placeholders placeholders = {
        {"${auth_player_name}", request.username},
        {"${version_name}", game.version_id},
        {"${game_directory}", game_dir},
        {"${assets_root}", game.assets_dir},
        {"${game_assets}", game.assets_dir},
        {"${assets_index_name}", game.assets_name},
        {"${auth_uuid}", request.uuid},
        {"${auth_access_token}", request.accessToken},
        {"${auth_session}", "token:" + request.accessToken + ":" + request.uuid}, // before 1.6
        {"${user_type}", std::string(account_type)},
        {"${version_type}", std::string(launcher_name)},
        {"${clientid}", ""},
        {"${auth_xuid}", ""},
        {"${user_properties}", "{}"},
    };
    std::vector<std::string> arguments;
    // Versions that bring a complete list would otherwise get each of these arguments twice.
    if (!game.names_all_game_arguments) add_filled(arguments, usual_game_arguments, placeholders);
    add_filled(arguments, game.game_arguments, placeholders);
    add_destination(arguments, request);
    // Has to come last, since it can only remove window arguments that are already in the list.
    apply_window_arguments(arguments, choices);
    return arguments;
}

} // namespace

std::vector<std::string> build_command_line(const PreparedGame& game, const GameChoices& choices,
                                            const LaunchRequest& request,
                                            const std::filesystem::path& game_dir) {
    std::vector<std::string> arguments;
    add_java_arguments(arguments, game, choices, request.profile.id, game_dir);
    arguments.push_back(game.main_class);
    for (std::string& argument : game_arguments(game, choices, request, game_dir))
        arguments.push_back(std::move(argument));
    return arguments;
}

// Snapshots are judged by year and week, all others by their number. "23w14a" and "24w03a" are
// accepted, "23w13a" isn't. A name with a "w" but without a number on both sides of it is treated
// like a release.
bool supports_quick_play(std::string_view version) {
    // "23w14a": year and week.
    if (const std::size_t week_begins = version.find('w'); week_begins != std::string_view::npos) {
        const std::string_view rest = version.substr(week_begins + 1);
        // Cuts off the letter behind the week: "14a" has two digits. When only digits follow, npos
        // is cut down to the length.
        const std::size_t digits = std::min(rest.find_first_not_of("0123456789"), rest.size());
        const std::optional<std::uint64_t> year = parse_number(version.substr(0, week_begins));
        const std::optional<std::uint64_t> week = parse_number(rest.substr(0, digits));
        if (year && week) return *year > 23 || (*year == 23 && *week >= 14);
    }
    const GameVersion number = parse_game_version(version);
    // "26.1-snapshot-1" has no second number, only a second part.
    if (number.major > 1u) return version.find('.') != std::string_view::npos;
    // "1.20.4" passes with 20 as its second number, "1.19.4" doesn't.
    return number.major == 1u && number.minor >= 20u;
}

// Between quotes Java reads a backslash as the start of an escape, so backslashes and quotes get
// one in front: C:\games is written as "C:\\games". The quotes also keep spaces within one
// argument, and keep an empty argument as "" instead of losing it.
std::string argument_file_text(const std::vector<std::string>& arguments) {
    std::string text;
    for (const std::string& argument : arguments) {
        text += '"';
        for (const char c : argument) {
            if (c == '\n' || c == '\r') {
                text += c == '\n' ? "\\n" : "\\r"; // the end of a line would end the argument
                continue;
            }
            if (c == '"' || c == '\\') text += '\\';
            text += c;
        }
        text += "\"\n";
    }
    return text;
}
