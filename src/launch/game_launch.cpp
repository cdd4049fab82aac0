/*
 * Takes a launch request through to a running process and hands that process to the watch. The
 * profile's turn is taken first, then the game is prepared, the hook run and the options written;
 * the process itself comes last. What the watch needs later, such as the log, the argument file,
 * the bridge and the exit hook, is gathered in one StartedGame on the way. Failures before the
 * process start go to the caller as they are, those of the start itself get a message for the
 * user.
 */
#include "launch/game_launch.h"

#include "core/text/text.h"
#include "launch/command_line.h"
#include "launch/game_dir_files.h"
#include "platform/utf8_locale.h"

namespace {

// Java reads "@file" arguments from version 9 on, so up to 8 they have to stand in the command
// line itself.
constexpr std::uint32_t last_java_without_argument_files = 8;

} // namespace

GameLaunch::GameLaunch(Foundation& base, SettingsRoom& settings, ProfilesRoom& profiles, BridgeRoom& bridge,
                       VersionsRoom& versions, AccountsRoom& accounts, cosmetics::Room& cosmetics,
                       Hooks& hooks, GameWatch& watch)
    : base_(base), settings_(settings), profiles_(profiles), bridge_(bridge), versions_(versions),
      accounts_(accounts), cosmetics_(cosmetics), hooks_(hooks), watch_(watch) {}

LaunchedGame GameLaunch::launch_minecraft(LaunchRequest request, std::stop_token stop) {
    // Without the turn: other work on the profile needn't wait for a hook that takes its time.
    hooks_.wait_for_post_exit_hook(profiles_.store.resolve_profile_game_dir(request.profile), stop);
    // Kept in a local until the launch returns, as game_dir below refers into it.
    const Profiles::AtWork work = profiles_.store.take_turn(request.profile.id, stop);
    // An update that had the turn before may have given it another game version.
    const Profile& profile = request.profile = work.profile;
    const std::filesystem::path& game_dir = work.game_dir;
    const PreparedGame game = versions_.preparation.prepare(profile, {}, stop);
    const GameChoices choices = choices_for(profile, settings_.store.load_settings_or_default());
    // Reads the request's profile, too, so the request must already hold the current one;
    // otherwise the destination would be chosen for the old game version.
    const std::vector<std::string> command_line = build_command_line(game, choices, request, game_dir);
    emit_download_progress(base_.events, {"launch", "", 0, 0, 100});

    // Runs before options.txt is written, so the user's window choices also hold when the hook
    // changes that file.
    hooks_.run_pre_launch_hook(choices.pre_launch_hook, game_dir, stop);
    cosmetics_.emotes.export_emote_favorites_to_game(game_dir);
    write_options_txt(game_dir, choices);

    // The player may have signed out since his session was checked: a hook or a download takes its time.
    if (!find_stored_microsoft_account(accounts_.vault.load_vault(), request.uuid))
        throw Error("Dieses Microsoft-Konto ist nicht angemeldet.");

    StartedGame started;
    started.log = game.log;
    started.game_dir = game_dir;
    started.post_exit_hook = choices.post_exit_hook;
    Process::Options options = process_options(game, choices, game_dir);
    // A Java of unknown version is given the argument file.
    if (game.java.version && *game.java.version <= last_java_without_argument_files) {
        options.arguments.insert(options.arguments.end(), command_line.begin(), command_line.end());
    } else {
        started.argument_file = write_argument_file(game_dir, command_line);
        options.arguments.push_back("@" + started.argument_file.string());
    }
    // The game does without a bridge, too.
    pass_over_errors([&] {
        // When this throws, started.bridge stays empty and neither variable is set, so the game
        // isn't pointed to a bridge that doesn't run.
        started.bridge = bridge_.core.start_core_bridge(profile, game_dir, request.uuid);
        options.variables[bridge::port_variable] = std::to_string(started.bridge->port);
        options.variables[bridge::capability_variable] = started.bridge->capability;
    });
    // Done before the process exists, and so before it can write any output. Without a bridge, the
    // second entry is empty.
    profiles_.tokens.remember_with_held(
        {request.accessToken, started.bridge ? started.bridge->capability : ""});
    try {
        // start() gets a copy of started, so the path of the argument file is still here for the
        // handler.
        return start(request, game.version_id, options, started);
    } catch (const std::exception& error) {
        std::error_code ignored;
        // No game will read the file now, and it holds the token. For an old Java the path is
        // empty and nothing is removed.
        std::filesystem::remove(started.argument_file, ignored);
        // A launch that was called off passes its error on unchanged, without a line in the log.
        if (stop.stop_requested()) throw;
        game.log->write_game_log_line("launcher",
                                      "Prozessstart fehlgeschlagen: " + std::string(error.what()));
        throw Error("Minecraft konnte nicht gestartet werden: " + std::string(error.what()));
    }
}

/// All but the arguments after "java".
Process::Options GameLaunch::process_options(const PreparedGame& game, const GameChoices& choices,
                                             const std::filesystem::path& game_dir) const {
    Process::Options options;
    // The wrapper's words come before Java's path, so its first word is the program that is run
    // and Java becomes its argument: "nice -n 5" gives "nice -n 5 <java>". Without a wrapper, Java
    // itself comes first.
    for (const std::string_view word : split_white_space(choices.wrapper_hook))
        options.arguments.emplace_back(word);
    options.arguments.push_back(game.java.path);
    options.folder = game_dir;
    options.variables = base_.environment.variables;
    const auto is_chosen = [&](const char* name) { return choices.variables.contains(name); };
    // One chosen locale variable is enough to leave the locale to the user. The test looks at his
    // choices only, not at what the launcher inherited.
    if (!is_chosen("LC_ALL") && !is_chosen("LC_CTYPE") && !is_chosen("LANG"))
        ensure_utf8_locale(options.variables);
    // Comes after the inherited variables, so that the user's value wins where both have a name.
    for (const auto& [name, value] : choices.variables) options.variables.insert_or_assign(name, value);
    // Removes values that were inherited or chosen by the user. launch_minecraft sets them again
    // only when a bridge has started.
    for (const char* name : {bridge::port_variable, bridge::capability_variable})
        options.variables.erase(name);
    options.output = options.errors = Process::Stream::pipe;
    options.is_read_on = true;
    return options;
}

LaunchedGame GameLaunch::start(const LaunchRequest& request, const std::string& version_id,
                               const Process::Options& options, StartedGame started) {
    const Profile& profile = request.profile;
    // Throws when the process can't be started; the watch has nothing to follow then.
    started.process = std::make_shared<Process>(options);
    GameInstance& instance = started.instance;
    instance.pid = static_cast<std::uint32_t>(started.process->pid());
    instance.profileId = profile.id;
    instance.profileName = profile.name;
    instance.version = version_id;
    if (profile.loader != ModLoader::vanilla) instance.loader = loader_name(profile.loader);
    instance.startedAt = base_.clock.unix_seconds();
    instance.onServer = request.serverJoin.has_value();
    instance.minecraft_version = profile.version;
    // Built before the move below, because instance refers into started and must not be read
    // afterwards.
    const LaunchedGame launched{instance.pid, profile.id, profile.name, version_id};
    watch_.follow(std::move(started));
    return launched;
}
