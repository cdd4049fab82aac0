#include "modpacks/pack_update.h"

#include "content/room.h"
#include "core/text/text.h"
#include "modpacks/maker_packs.h"
#include "modpacks/managed_files.h"
#include "modpacks/mod_archives.h"
#include "modpacks/modpack_source.h"
#include "modpacks/pack_placement.h"
#include "modpacks/pack_releases.h"
#include "modpacks/pack_search.h"
#include "modpacks/pack_state.h"
#include "profiles/whole_copies.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace modpacks {
namespace {

ExternalPackState source_to_update(const Context& context, const fs::path& game_dir) {
    std::optional<ExternalPackState> source = load_external_pack_state(context.base, game_dir);
    if (!source) throw Error("Dieses Profil besitzt keine aktualisierbare Modpack-Herkunft");
    if (!platform_named(source->source)) throw Error("Unbekannte Modpack-Quelle");
    return std::move(*source);
}

void add_missing(std::vector<std::string>& paths, const std::vector<std::string>& more) {
    const std::set<std::string> known(paths.begin(), paths.end());
    std::copy_if(more.begin(), more.end(), std::back_inserter(paths),
                 [&](const std::string& path) { return !known.contains(path); });
}

/// One update, from the moment at which the new version's archive is there.
class Update {
public:
    Update(const Context& context, const Profiles::AtWork& work, ExternalPackState installed,
           const PlatformPack& pack)
        : context_(context), work_(work), source_(std::move(installed)), pack_(pack),
          from_modrinth_(pack.platform == Platform::modrinth), managed_(work.game_dir, source_.managedPaths),
          progress_(context.base.events, install_event, work.profile.id) {}

    ModpackInstallResult run(const PackRelease& release, std::stop_token stop) {
        const std::vector<ListedFile> files = claim_files(stop);
        PackPlacement placement(context_, pack_.archive, claim_overrides(), work_.game_dir);
        find_addresses(files, stop);
        progress_.total = files.size();
        fetch(placement, files, stop);

        // Should the launcher be killed from here on, the next update knows what may be the pack's.
        record(managed_.old_and_claimed());
        try {
            managed_.clear_the_way();
            place(placement, files, stop);
        } catch (...) {
            pass_over_errors([&] { record(managed_.old_and_written()); });
            throw;
        }
        flush_whole_disk(work_.game_dir);
        managed_.remove_stale_files();
        source_.projectId = release.project_id;
        source_.versionId = release.id;
        source_.versionDate = release.date;
        record(managed_.new_paths());
        progress_.done();
        return {work_.profile.id,         work_.profile.name,    0,
                managed_.times_written(), managed_.kept_count(), failures_};
    }

private:
    /// An optional file that CurseForge withholds is no reason to stay with the old version.
    bool may_fail(const ListedFile& file) const { return file.optional && !from_modrinth_; }

    std::vector<ListedFile> claim_files(std::stop_token stop) {
        std::vector<ListedFile> files;
        for (ListedFile& file : pack_.list_files(context_.content.curseforge, stop)) {
            if (file.fault && !may_fail(file)) throw Error(file.fault->of_update);
            if (file.fault) {
                failures_.push_back(file.fault->of_update);
                continue;
            }
            managed_.claim(file.target);
            files.push_back(std::move(file));
        }
        return files;
    }

    std::vector<Override> claim_overrides() {
        std::vector<Override> overrides;
        for (Override& each : pack_.overrides()) {
            if (!each.target) throw Error("Ungültiger Modpack-Dateipfad");
            if (managed_.claim(*each.target)) overrides.push_back(std::move(each));
        }
        return overrides;
    }

    /// Throws for a required file that has to come and that nobody can fetch: once the first file is written,
    /// that would leave the profile between two versions.
    void find_addresses(const std::vector<ListedFile>& files, std::stop_token stop) {
        if (from_modrinth_) return; // its index has them all
        std::vector<std::string> targets;
        for (const ListedFile& file : files) targets.push_back(file.target);
        const auto find_address = [&](std::size_t index, std::stop_token inner) {
            const ListedFile& file = files[index];
            if (may_fail(file) || !managed_.may_write(file.target)) return;
            if (!trim(file.on_curseforge->downloadUrl.value_or("")).empty()) return;
            if (has_digest(context_.base.digests, work_.game_dir / file.target, file.digest, inner)) return;
            const content::CurseForgeFiles& curseforge = context_.content.curseforge_files;
            try {
                curseforge.ensure_obtainable(*file.on_curseforge, inner);
            } catch (const content::NoDownloadUrl&) {
                throw Error(content::curseforge_manual_download_marker(
                    curseforge.build_curseforge_manual_download(*file.on_curseforge, inner)));
            }
        };
        place_side_by_side(targets, context_.content.access.download_concurrency_limit(16), stop,
                           find_address);
    }

    /// Nothing in the game directory changes before all that is required has come.
    void fetch(PackPlacement& placement, const std::vector<ListedFile>& files, std::stop_token stop) {
        missing_.resize(files.size());
        const auto fetch_file = [&](std::size_t index, std::stop_token inner) {
            if (!managed_.may_write(files[index].target)) return;
            try {
                placement.fetch_file(index, files[index], inner);
            } catch (const Error& error) {
                if (!may_fail(files[index])) throw;
                missing_[index] = error.what();
            }
        };
        placement.for_each_file(files, stop, fetch_file, [&](std::size_t index) {
            if (!missing_[index].empty()) failures_.push_back(missing_[index]);
            progress_.count(from_modrinth_ ? "files" : split(files[index].target, '/').front(),
                            files[index].name);
        });
        placement.check_overrides();
    }

    void place(const PackPlacement& placement, const std::vector<ListedFile>& files, std::stop_token stop) {
        const auto place = [&](const std::string& target, const std::function<void()>& move) {
            if (!managed_.may_write(target)) return;
            move();
            managed_.note_written(target);
        };
        for (std::size_t index = 0; index < files.size(); ++index) {
            if (!missing_[index].empty()) continue;
            place(files[index].target, [&] { placement.place_fetched_file(index, files[index], stop); });
        }
        for (std::size_t index = 0; index < placement.overrides().size(); ++index)
            place(*placement.overrides()[index].target, [&] { placement.place_override(index, stop); });
    }

    void record(std::vector<std::string> managed_paths) {
        source_.managedPaths = std::move(managed_paths);
        pack_source_store(context_.base, work_.game_dir).write(source_);
    }

    const Context& context_;
    const Profiles::AtWork& work_;
    ExternalPackState source_;
    const PlatformPack& pack_;
    const bool from_modrinth_;
    ManagedFiles managed_;
    Progress progress_;
    std::vector<std::string> missing_; // why an optional file couldn't be had, by its place in the list
    std::vector<std::string> failures_;
};

} // namespace

std::optional<ModpackUpdateStatus> check_modpack_update(const Context& context, const std::string& profile_id,
                                                        std::stop_token stop) {
    if (const std::optional<TorvanePackState> state =
            load_torvane_pack_state(context.game_dir_of(profile_id))) {
        const auto detail = context.content.catalog.fetch_torvane_modpack_detail(state->packId, stop);
        return {{profile_id, "torvane", detail.modpack.name, state->packVersion, detail.modpack.version,
                 pack_has_changed(*state, detail)}};
    }

    const auto [profile, game_dir] = context.profiles.find_profile_with_game_dir(profile_id);
    std::optional<ExternalPackState> source = load_external_pack_state(context.base, game_dir);
    if (!source) {
        const std::optional<ExternalPackState> found = find_imported_pack_source(context, profile, stop);
        if (!found) return std::nullopt;
        // An import that has ended meanwhile knows better.
        source = pack_source_store(context.base, game_dir).change([&](ExternalPackState& stored) {
            if (stored.source.empty()) stored = *found;
        });
    }
    const std::optional<Platform> platform = platform_named(source->source);
    if (!platform) return std::nullopt;
    const std::string& installed = source->versionId;
    const auto releases =
        fetch_pack_updates(context, *platform, *source, content::GameFilter::of(profile), stop);
    return {{profile_id, source->source, source->packName, installed,
             releases.empty() ? installed : releases.front().label,
             !releases.empty() && releases.front().id != installed}};
}

std::optional<ModpackUpdateStatus>
relink_profile_modpack(const Context& context, const std::string& profile_id, std::stop_token stop) {
    const Context patient = context.patient();
    if (!load_torvane_pack_state(context.game_dir_of(profile_id))) {
        const auto [profile, game_dir] = context.profiles.find_profile_with_game_dir(profile_id);
        const std::optional<ExternalPackState> before = load_external_pack_state(context.base, game_dir);
        // Without a turn, because this downloads archives and a launch mustn't wait for that.
        std::optional<ExternalPackState> found = relink_modpack_source(patient, profile, stop);
        if (!found) return std::nullopt;
        const Profiles::AtWork work = context.profiles.take_turn(profile_id, stop);
        pack_source_store(context.base, work.game_dir).change([&](ExternalPackState& stored) {
            // An import or update that has ended meanwhile knows better.
            if (!stored.source.empty() && stored != before) return;
            // An update may have written what the version that was found doesn't have.
            if (stored.source == found->source && stored.projectId == found->projectId)
                add_missing(found->managedPaths, stored.managedPaths);
            stored = std::move(*found);
        });
    }
    return check_modpack_update(patient, profile_id, stop);
}

ModpackInstallResult update_profile_modpack(const Context& context, const std::string& profile_id,
                                            std::stop_token stop) {
    const fs::path game_dir = context.game_dir_of(profile_id);
    if (load_torvane_pack_state(game_dir)) return refresh_torvane_modpack(context, profile_id, stop);
    if (context.profiles.load_profile_store().find(profile_id) == nullptr) {
        // Throws when nothing in the unknown profile's folder can be updated.
        source_to_update(context, game_dir);
        // Throws that there is no such profile.
        context.profiles.find_profile_with_game_dir(profile_id);
    }

    const Profiles::AtWork work = context.profiles.take_turn(profile_id, stop);
    ExternalPackState source = source_to_update(context, work.game_dir);
    const Platform platform = *platform_named(source.source);
    const auto releases =
        fetch_pack_updates(context.patient(), platform, source, content::GameFilter::of(work.profile), stop);
    if (releases.empty()) {
        throw Error(platform == Platform::modrinth ? "Keine kompatible Modrinth-Modpack-Version gefunden"
                                                   : "Keine kompatible CurseForge-Modpack-Version gefunden");
    }
    const DownloadedPack newest(context, releases.front(), stop);
    wait_for_copies(context.profiles, work, stop);
    return Update(context, work, std::move(source), newest.pack).run(releases.front(), stop);
}

} // namespace modpacks
