/*
 * Holds what modpack installations share: finding the game folder, starting or resuming the
 * profile that a job fills, and reporting progress. A profile is begun with its folder's turn
 * already taken, and the turn is handed to the caller along with the record. Progress goes out as
 * events that carry the profile's id and the cause.
 */
#include "modpacks/installation.h"

#include "content/installed_content.h"

namespace modpacks {

std::filesystem::path Context::game_dir_of(const std::string& profile_id) const {
    return content::InstalledContent(base, profiles, profile_id).game_dir;
}

ownership::GameFiles game_files_of(const Context& context, const Profiles::AtWork& work) {
    return {context.base, work.game_dir, context.profiles.playing_in(work.game_dir), work.turn};
}

// Measures the profile as compact JSON, in bytes; one of exactly the limit still passes.
void ensure_not_too_large(const Profile& profile) {
    if (json::write_compact_json(profile).size() > longest_profile_of_a_stranger)
        throw Error("Die Angaben des Modpacks sind zu groß.");
}

Profiles::AtWork begin_profile(const Context& context, const QueuedJob& job, const std::string& name,
                               const std::string& game_version, const ResolvedLoader& loader,
                               std::stop_token stop) {
    Profiles& profiles = context.profiles;
    // A job that runs again goes on with the profile it noted, provided that the store still has
    // it; otherwise a new one is begun.
    if (job.begun_profile && profiles.load_profile_store().find(*job.begun_profile) != nullptr)
        return profiles.take_turn(*job.begun_profile, stop);

    Profile profile = profiles.new_profile_record(name, game_version, loader.loader, loader.version);
    ensure_not_too_large(profile);
    std::filesystem::path game_dir = profiles.resolve_profile_game_dir(profile);
    // Before anybody sees the profile, so that a launch of it waits for its files.
    OneAtATime::Turn turn = profiles.take_turns({game_dir}, stop);
    // Noted before it is stored: if the work ends between the two, the noted id isn't found next
    // time and a new profile is begun. The other way round, a stored profile could be left that
    // the job doesn't know.
    if (job.note_profile) job.note_profile(profile.id);
    profiles.append_profile(profile);
    return {std::move(profile), std::move(game_dir), std::move(turn)};
}

// The phase "done" alone sets the done flag, and the error stays empty here.
void Progress::tell(std::string_view phase, std::size_t current, std::string_view text) const {
    events_.send(event_,
                 TorvaneInstallProgress{static_cast<std::uint32_t>(total),
                                        static_cast<std::uint32_t>(current),
                                        std::string(text),
                                        std::string(phase),
                                        phase == "done",
                                        profile_id_,
                                        {}},
                 cause_);
}

void Progress::count(std::string_view phase, std::string_view text) {
    // Held while sending too, so that parallel callers' counts go out in rising order.
    const std::lock_guard lock(mutex_);
    tell(phase, ++counted_, text);
}

} // namespace modpacks
