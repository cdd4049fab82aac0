/*
 * Installs one of the maker's packs as a new profile, or brings an existing profile in line with
 * what the site now lists. Both ways end in install_torvane_modpack_files(), which plans the mods,
 * records the newcomers, places mods and then other files, and finally writes the new state
 * together with the removals. The stored state carries a run over an interruption: without a
 * packCatalogHash it counts as unfinished, and its game tells changes_game() whether the mods
 * there are for the pack's game. When the game changes, the profile gets it only after the files
 * are placed.
 */
#include "modpacks/maker_packs.h"

#include "content/room.h"
#include "core/text/text.h"
#include "modpacks/maker_files.h"
#include "modpacks/maker_services.h"
#include "modpacks/mod_archives.h"
#include "modpacks/pack_paths.h"
#include "modpacks/pack_state.h"
#include "profiles/whole_copies.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace modpacks {
namespace {

using content::TorvaneModpackDetail;

ResolvedLoader resolve_loader(const Context& context, const content::TorvaneModpack& pack,
                              std::stop_token stop) {
    return resolve_torvane_modpack_loader_version(context.base.web, pack.loader, pack.loaderVersion,
                                                  pack.mcVersion, stop);
}

/// The profile as the pack wants it. Stores nothing yet.
Profile following_pack(const Context& context, Profile profile, const content::TorvaneModpack& pack,
                       std::stop_token stop) {
    const ModLoader loader = parse_torvane_modpack_loader(pack.loader);
    check_modpack_has_version_and_loader(pack);
    // A pack that leaves the loader's version open doesn't move to each new one.
    if (loader != ModLoader::vanilla && !pack.loaderVersion && profile.version == pack.mcVersion &&
        profile.loader == loader && profile.loaderVersion)
        return profile;
    // Vanilla gets here too, as does a pack that names a loader version or differs from the
    // profile in game or loader. Only the three fields below change; the rest of the profile stays
    // as it was.
    const ResolvedLoader resolved = resolve_loader(context, pack, stop);
    profile.version = pack.mcVersion;
    profile.loader = resolved.loader;
    profile.loaderVersion = resolved.version;
    ensure_not_too_large(profile);
    return profile;
}

/// Stores this profile's game version and loader.
void store_game(const Context& context, const Profile& profile) {
    // The caller's profile is a copy and may be out of date. So it is looked up again by its id
    // and only these three fields are written, which keeps other changes that were made in the
    // meantime.
    context.profiles.change([&](ProfileStore& store) {
        Profile* stored = store.find(profile.id);
        if (stored == nullptr) throw Error("Profil nicht gefunden");
        stored->version = profile.version;
        stored->loader = profile.loader;
        stored->loaderVersion = profile.loaderVersion;
    });
}

/// The paths in the three folders that the pack lists among its other files. What was recorded there of its
/// mods isn't dropped.
std::set<std::string> content_among_files(const std::vector<content::TorvaneModpackFile>& files) {
    // Without mods, only the paths of the other files come back.
    const std::vector<std::string> paths = content_paths({}, files);
    return {paths.begin(), paths.end()};
}

/// What the pack no longer lists goes with its last version, and a library with what needed it.
void settle(ownership::GameFiles& game, const MakerMods& mods, const TorvanePackState& before,
            TorvanePackState state, const std::vector<content::TorvaneModpackFile>& listed,
            std::stop_token stop) {
    // The last step of an installation. `before` is the state as it was, whose files may have to
    // go, and `state` is the new one, which gets its mods here.
    const std::set<std::string> files = content_among_files(listed);
    std::set<std::string> spared;
    // The recorded mods are compared by bare name, so "mods/a.jar" is spared as "a.jar".
    for (const std::string& path : files) spared.insert(fs::path(path).filename());
    Settled settled = mods.settle(spared);
    state.mods = std::move(settled.mods);
    for (const std::string& path : files) {
        if (path_exists(game.game_dir / path, Links::not_followed)) settled.in_place.push_back({{path}, {}});
    }
    FoldersElsewhere elsewhere(game.game_dir);
    for (const content::TorvaneModpackFile& file : before.files) {
        const std::string path = path_of(file);
        // Without a known content it may be the player's.
        if (ownership::is_content(path) && !files.contains(path) && !elsewhere.hold(path) &&
            is_known_digest(file.fileHash.value_or("")))
            settled.dropped.push_back({path, ownership::published_digest(file.fileHash.value_or(""))});
    }
    // This only works out the change; nothing is removed before carry_out().
    ownership::Change change =
        game.plan(the_modpack, std::move(settled.in_place), settled.dropped, std::move(stop));
    // The new state goes into the same change as the removals, so that the record and the
    // directory move on together.
    change.files.push_back(
        {game.game_dir / torvane_pack_state_name, FileChange::Bytes{json::write_pretty_json(state)}});
    ownership::carry_out({&change}, {});
}

/// Whether a mod, resource pack or shader pack may have to come: it is missing, or a file of its name is
/// there that neither the pack nor the index knows.
bool may_lack_content(const ownership::GameFiles& game, const ModPlan& plan,
                      const TorvaneModpackDetail& detail) {
    std::set<std::string> unknown;
    for (const std::string& path : game.unknown_files()) {
        if (!game.is_named_by(ownership::Owner::Kind::modpack, path))
            unknown.insert(ownership::name_of(path));
    }
    // One such path is enough. A file that is merely switched off isn't missing.
    return std::ranges::any_of(content_paths(plan.mods, detail.files), [&](const std::string& path) {
        return unknown.contains(path) ||
               (!path_exists(game.game_dir / path, Links::not_followed) &&
                !path_exists(game.game_dir / ownership::switched_off(path), Links::not_followed));
    });
}

void save(const Context& context, const Profiles::AtWork& work, const TorvanePackState& state) {
    save_torvane_pack_state(work.game_dir, state, context.base.clock, context.base.log);
}

Progress progress_of(const Context& context, const Profiles::AtWork& work, const QueuedJob& job) {
    return {context.base.events, install_event, work.profile.id, job.id};
}

/// Takes the game directory from the state that is stored there to the pack as it is published, and the
/// profile to the game of `following`. Counts what it wrote as repaired.
ModpackInstallResult install_torvane_modpack_files(const Context& context, const Profiles::AtWork& work,
                                                   const Profile& following, TorvanePackState state,
                                                   const TorvaneModpackDetail& detail, ModLookup& lookup,
                                                   Progress& progress, std::stop_token stop) {
    // A world would lose what belongs to a missing mod, so another game comes after all that it needs.
    const bool changes = changes_game(work.profile, state, detail.modpack);
    // Here at most the loader's version differs, or the profile has strayed from the pack's game,
    // and that can be stored at once. When the pack's game changes, it waits until the files are
    // in place.
    if (!changes && following != work.profile) store_game(context, following);

    // The total starts with what the pack lists, follows the plan once that is known, and returns
    // to the listed number at the end. With 10 mods and 2 files it is 12, with three added
    // dependencies 15, and 12 again when done.
    const std::size_t listed = detail.mods.size() + detail.files.size();
    create_folders(work.game_dir / "mods");
    progress.total = listed;
    const ownership::GameFiles before = game_files_of(context, work);
    ModPlan plan = lookup.plan(before, progress, stop);
    plan.changes_game = changes;
    // Thrown while the stored state and the profile are still untouched, so the old version can go
    // on being used.
    if (changes && !plan.missing.empty()) throw LacksRequiredMod(plan.missing);
    progress.total = plan.mods.size() + detail.files.size();

    // What the index doesn't know may be of the same project as what comes.
    if (may_lack_content(before, plan, detail)) context.content.lookup.identify_files(work.game_dir, stop);
    // Taken anew, since identify_files() may have told more about the files than `before` knows.
    ownership::GameFiles game = game_files_of(context, work);
    if (changes) game.expect_game(following.id, following.version, loader_name(following.loader));
    list_together(game, plan.mods, detail.files);
    // The plan is moved away here, so what reads it has to stand above. `game` is held by
    // reference and must outlive `mods`.
    MakerMods mods(context, game, state.mods, std::move(plan), stop);
    // Should this run be broken off, the next one must not take them for the user's.
    const std::vector<content::TorvaneModpackMod> newcomers = mods.newcomers();
    // `mods` took its copy of the recorded mods before this, so the newcomers count as recorded
    // only for a later run. Saving has to come before place(), which writes the first of their
    // files.
    if (changes || !newcomers.empty()) {
        state.mods.insert(state.mods.end(), newcomers.begin(), newcomers.end());
        state.packCatalogHash.reset();
        // No game_of() gives this text, so after an interruption changes_game() says yes for
        // whatever the pack then names, even the old game.
        if (changes) state.game = "between two";
        save(context, work, state);
    }
    Placed placed = mods.place(progress, stop);
    // With a change of game, a needed mod that may come next time ends the run here. The profile
    // keeps its old game and the stored state stays between the two. Without a change, the failure
    // is only named in the result.
    if (changes && !placed.not_yet.empty()) throw Error(placed.not_yet);
    // Has to follow place(), as installed_count() reads the fates that it leaves.
    PlacedFiles files =
        place_pack_files(context, game, state.files, detail, progress, mods.installed_count(), stop);
    if (changes && !files.not_yet.empty()) throw Error(files.not_yet);

    // The hash is also gone if it was reset above. The files must have reached the disk before a
    // state that vouches for them is written; where nothing was written and the state was whole,
    // the flush is spared.
    const bool was_whole = state.packCatalogHash.has_value();
    if (!was_whole || placed.written + files.written > 0) flush_whole_disk(work.game_dir);
    if (changes) {
        // If the run ends between this and settle(), the stored state still says that the game is
        // changing, and the next run does the work again.
        store_game(context, following);
        state.game = game_of(following);
    }

    TorvanePackState installed = build_torvane_pack_state(detail);
    installed.game = state.game;
    // Joined before the check below, since with a change of game the failure of any listed file
    // leaves the pack unfinished. Without one, only a needed mod does.
    placed.failures.insert(placed.failures.end(), files.failures.begin(), files.failures.end());
    // The old versions of what has failed are gone, so the next launch tries once more.
    if (mods.lacks_needed() || (changes && !placed.failures.empty())) installed.packCatalogHash.reset();
    installed.files = std::move(files.in_place);
    settle(game, mods, state, std::move(installed), detail.files, stop);
    progress.total = listed;
    progress.done();

    // The name is read from the store again, as it may have changed during the work. The 0 is for
    // the mods installed; install_torvane_modpack() swaps it with the number after it.
    return {work.profile.id,
            context.profiles.find_profile(work.profile.id).name,
            0,
            placed.written + files.written,
            placed.kept_own + files.kept_own,
            std::move(placed.failures)};
}

} // namespace

bool follows_pack(const Profile& profile, const content::TorvaneModpack& pack) {
    if (trim(pack.mcVersion).empty() || trim(pack.loader).empty()) return true; // it names none
    const std::string loader_version(trim(pack.loaderVersion.value_or("")));
    // A loader version counts only if the pack names one and the loader isn't vanilla. If the pack
    // leaves it blank, a profile with any version of that loader follows it.
    return profile.version == pack.mcVersion && profile.loader == parse_torvane_modpack_loader(pack.loader) &&
           (loader_version.empty() || profile.loader == ModLoader::vanilla ||
            profile.loaderVersion == loader_version);
}

// The loader's version is left out, so a new one alone doesn't make another game.
std::string game_of(const Profile& profile) {
    return profile.version + " " + std::string(loader_name(profile.loader));
}

// Goes through the parsed loader, so that the name is spelt as it is for a profile and the two
// texts can be compared.
std::string game_of(const content::TorvaneModpack& pack) {
    return pack.mcVersion + " " + std::string(loader_name(parse_torvane_modpack_loader(pack.loader)));
}

bool changes_game(const Profile& profile, const TorvanePackState& state,
                  const content::TorvaneModpack& pack) {
    // A state that records no game is taken to be for that of its profile. If that is 1.20.1 and
    // the pack now names 1.21, the answer is yes.
    return (state.game.empty() ? game_of(profile) : state.game) != game_of(pack);
}

// Moves no files. The state is saved first: should the profile not be stored after that,
// changes_game() says no, and the next refresh finds that the profile differs and stores its game.
void take_packs_game(const Context& context, const Profiles::AtWork& work, TorvanePackState state,
                     const content::TorvaneModpack& pack, std::stop_token stop) {
    const Profile following = following_pack(context, work.profile, pack, std::move(stop));
    state.game = game_of(following);
    save(context, work, state);
    store_game(context, following);
}

ModpackInstallResult install_torvane_modpack(const Context& context, const std::string& pack_id,
                                             const std::optional<std::string>& profile_name,
                                             std::stop_token stop, const QueuedJob& job) {
    // What can fail without a profile comes first: the detail, the CurseForge mods, the pack's
    // version and loader, and the resolving of the loader. The lookup keeps references to
    // `patient` and `detail`, so both must outlive it.
    const TorvaneModpackDetail detail = context.content.catalog.fetch_torvane_modpack_detail(pack_id, stop);
    const content::TorvaneModpack& pack = detail.modpack;
    const Context patient = context.patient();
    ModLookup lookup(patient, detail);
    lookup.check_curseforge_mods_downloadable(stop);
    check_modpack_has_version_and_loader(pack);
    const Profiles::AtWork work = begin_profile(context, job, profile_name.value_or(pack.name),
                                                pack.mcVersion, resolve_loader(context, pack, stop), stop);

    // There is a state already when the profile is one that an interrupted job had begun.
    std::optional<TorvanePackState> state = load_torvane_pack_state(work.game_dir);
    Profile following = work.profile;
    if (state) {
        // The pack may have changed since the job was interrupted.
        following = following_pack(context, following, pack, stop);
    } else {
        // Saved before anything is fetched, with the pack's whole list, so that files which come
        // before an interruption are known as the pack's. The profile was just made for the pack's
        // game, so no change of game is recorded.
        state = {pack.id, pack.version, std::nullopt, detail.mods, detail.files};
        save(context, work, *state);
    }
    Progress progress = progress_of(context, work, job);
    progress.total = detail.mods.size() + detail.files.size();
    progress.tell("profile", 0, "Profil wird erstellt...");
    ModpackInstallResult result = install_torvane_modpack_files(context, work, following, std::move(*state),
                                                                detail, lookup, progress, stop);
    // The shared work counts what it wrote as repaired, but in a new profile it is installed.
    std::swap(result.modsInstalled, result.modsRepaired);
    return result;
}

ModpackInstallResult refresh_torvane_modpack(const Context& context, const std::string& profile_id,
                                             std::stop_token stop,
                                             const std::optional<std::string>& wanted_pack,
                                             const QueuedJob& job) {
    // Without a pack there is nothing to wait for.
    file_state(context.game_dir_of(profile_id) / torvane_pack_state_name);
    const Profiles::AtWork work = context.profiles.take_turn(profile_id, stop);
    // Read only once the turn is ours, as another job may have changed or removed it while this
    // one waited.
    std::optional<TorvanePackState> state =
        read_json_file<TorvanePackState>(work.game_dir / torvane_pack_state_name, in_game_dir);
    if (!state) throw SystemError(ENOENT);
    // Without a wanted pack, whichever one the profile holds is refreshed.
    if (wanted_pack && wanted_pack != state->packId)
        throw Error("Dieses Profil gehört zu einem anderen Modpack");
    const TorvaneModpackDetail detail =
        context.content.catalog.fetch_torvane_modpack_detail(state->packId, stop);
    // Asked before the work begins, since a change of game can't be finished while needed mods
    // don't come.
    if (changes_game(work.profile, *state, detail.modpack))
        check_services_answer(context, work, detail, stop);
    return bring_in_line(context.patient(), work, std::move(*state), detail, stop, job);
}

ModpackInstallResult bring_in_line(const Context& context, const Profiles::AtWork& work,
                                   TorvanePackState state, const TorvaneModpackDetail& detail,
                                   std::stop_token stop, const QueuedJob& job) {
    wait_for_copies(context.profiles, work, stop);
    // If the loader can't be resolved, this throws before the state or the profile is touched.
    const Profile following = following_pack(context, work.profile, detail.modpack, stop);
    // The CurseForge mods aren't checked beforehand as they are for a new profile, because here
    // the profile already exists.
    ModLookup lookup(context, detail);
    Progress progress = progress_of(context, work, job);
    return install_torvane_modpack_files(context, work, following, std::move(state), detail, lookup, progress,
                                         stop);
}

} // namespace modpacks
