/*
 * Turns a modpack's archive into a new profile, or goes on with one begun earlier. The archive is
 * opened and its files are listed before an Import exists, because its constructor begins the
 * profile. Import::run then brings the listed files on several threads, after them the overrides
 * on one, flushes the disk and last writes the record of which files are the pack's. Failures are
 * gathered as messages: for Modrinth those of listed files end the import, for CurseForge they are
 * handed back with the result.
 */
#include "modpacks/pack_import.h"

#include "content/file_checks.h"
#include "content/room.h"
#include "core/text/text.h"
#include "modpacks/mod_archives.h"
#include "modpacks/modpack_source.h"
#include "modpacks/pack_placement.h"

#include <algorithm>

namespace modpacks {
namespace {

/// What the player has to fetch himself, and where the pack wants it.
struct FilesByHand {
    // Handed to the player with the result.
    std::vector<content::CurseForgeManualDownload> downloads;
    // Paths in the game directory, which run records as managed although the files aren't there
    // yet.
    std::set<std::string> targets;
};

/// Sees to it that every file has an address or a copy fetched by hand. Takes the others off the list, and
/// gives those of them that the player can fetch.
FilesByHand take_manual_downloads(const content::Room& content, std::vector<ListedFile>& files,
                                  std::stop_token stop) {
    // One place for each file, so the tasks need no lock and the order is kept. An empty one means
    // that the file stays on the list.
    std::vector<std::optional<content::CurseForgeManualDownload>> manual(files.size());
    const auto find_address = [&](std::size_t index, std::stop_token inner) {
        if (!files[index].on_curseforge) return;
        content::CurseForgeFile& file = *files[index].on_curseforge;
        try {
            content.curseforge_files.ensure_obtainable(file, inner);
        } catch (const content::NoDownloadUrl&) {
            try {
                manual[index] = content.curseforge_files.build_curseforge_manual_download(file, inner);
            } catch (const Error& error) {
                // Neither an address nor a page to fetch it from: the file stays on the list with
                // this fault, and place_file later reports it as failed without trying to fetch
                // it.
                files[index].fault = {file.fileName + ": " + error.what(), {}};
            }
        }
    };
    run_parallel(files.size(), content.access.download_concurrency_limit(16), stop, find_address);

    FilesByHand by_hand;
    std::vector<ListedFile> others;
    for (std::size_t index = 0; index < files.size(); ++index) {
        if (!manual[index]) {
            others.push_back(std::move(files[index]));
            continue;
        }
        by_hand.downloads.push_back(std::move(*manual[index]));
        // With a fault the player is still told of the download, but its target isn't recorded as
        // the pack's.
        if (!files[index].fault) by_hand.targets.insert(std::move(files[index].target));
    }
    // From here on an index into the list no longer fits the one used above.
    files = std::move(others);
    return by_hand;
}

/// One import, from the moment at which its profile is there.
class Import {
public:
    // The members are set up in the order of their declaration, and this relies on it:
    // profile_name() reads the wish, the pack and the platform while work_ is being made, and
    // game_ and progress_ need work_. The context, wish and pack are held by reference and must
    // outlive the import.
    Import(const Context& context, const ImportWish& wish, const PlatformPack& pack, std::stop_token stop)
        : context_(context), wish_(wish), pack_(pack), from_modrinth_(pack.platform == Platform::modrinth),
          work_(begin_profile(context, wish.job, profile_name(), pack.game_version, pack.loader, stop)),
          game_(game_files_of(context, work_)),
          progress_(context.base.events, import_event, work_.profile.id, wish.job.id) {}

    /// The files by hand are recorded as the pack's now: nobody tells when the player has put them in place.
    ModpackImportResult run(std::vector<ListedFile> files, FilesByHand by_hand, std::stop_token stop) {
        // Both take over what was prepared before the profile existed; place_file and
        // place_overrides add to managed_ later.
        result_.manualDownloads = std::move(by_hand.downloads);
        managed_ = std::move(by_hand.targets);
        result_.profileId = work_.profile.id;
        result_.profileName = work_.profile.name;
        progress_.total = pack_.file_count();
        progress_.tell("metadata", 0,
                       from_modrinth_ ? "Modrinth-Dateien werden vorbereitet..."
                                      : "CurseForge-Dateien werden installiert...");
        find_origins_on_modrinth(context_.content.lookup, files, stop);
        PackPlacement placement(context_, pack_.archive, wanted_overrides(), work_.game_dir);
        game_.belong_together(placement.targets_with(files), ownership::Listed::as_it_is);
        placement.for_each_file(files, stop, [&](std::size_t index, std::stop_token inner) {
            place_file(placement, index, files[index], inner);
        });
        // One failed file is enough to end a Modrinth import here, before any override or record
        // is written. A CurseForge import goes on, and its failures end up in failedFiles. Equal
        // messages are counted once, as they are kept in a set.
        if (from_modrinth_ && !failures_.empty()) {
            throw Error(std::to_string(failures_.size()) +
                        " Modrinth-Datei(en) konnten nicht installiert werden: " +
                        join({failures_.begin(), failures_.end()}, "; "));
        }

        progress_.tell("overrides", result_.modsInstalled, "Overrides werden kopiert...");
        place_overrides(placement, stop);
        // Stands before the record, so that after a loss of power there is no record naming files
        // that hadn't reached the disk.
        flush_whole_disk(work_.game_dir); // whoever hears that it is completed may lose power
        // An archive imported without an origin gets no record.
        if (wish_.origin) {
            pack_source_store(context_.base, work_.game_dir)
                .write({wish_.origin->source,
                        wish_.origin->projectId,
                        wish_.origin->versionId,
                        result_.profileName,
                        {managed_.begin(), managed_.end()},
                        wish_.origin->versionDate});
        }
        progress_.done("Abgeschlossen");
        result_.failedFiles = {failures_.begin(), failures_.end()};
        // A member isn't moved out by a plain return. The result is empty afterwards, so run is
        // good for one call.
        return std::move(result_);
    }

private:
    std::string profile_name() const {
        const std::string platform = from_modrinth_ ? "Modrinth" : "CurseForge";
        // The player's name goes before the pack's. With neither, a Modrinth pack for 1.20.1
        // becomes "Modrinth Pack (1.20.1)".
        return wish_.profile_name.value_or(
            pack_.name.value_or(platform + " Pack (" + pack_.game_version + ")"));
    }

    /// When an interrupted import goes on, somebody may have played in its world meanwhile.
    bool is_played_world(const std::string& target) const {
        // Holds for a job that goes on with a begun profile, and for a file of a world that is
        // already there. Files of that world that are still missing are brought.
        return wish_.job.begun_profile && !ownership::world_of(target).empty() &&
               path_exists(work_.game_dir / target, Links::not_followed);
    }

    std::vector<Override> wanted_overrides() const {
        std::vector<Override> overrides = pack_.overrides();
        // Counted before the removal, so that the log can say "3 von 120".
        const std::size_t all = overrides.size();
        const std::size_t unsafe =
            std::erase_if(overrides, [](const Override& each) { return !each.target; });
        if (unsafe > 0) {
            context_.base.log.write_diagnostic_log(
                "modpacks", work_.profile.name + ": " + std::to_string(unsafe) + " von " +
                                std::to_string(all) + " Overrides mit unsicherem Pfad übersprungen");
        }
        // Must follow the removal above: from there on each override has a target to look into.
        std::erase_if(overrides, [&](const Override& each) { return is_played_world(*each.target); });
        return overrides;
    }

    // Runs on several threads at once. An Error is noted and ends this file alone, so the others
    // still come.
    void place_file(PackPlacement& placement, std::size_t index, const ListedFile& file,
                    std::stop_token stop) {
        // Stays so when the digest is of no known kind: the file is then fetched, and bring
        // decides by what has come.
        auto fate = ownership::Fate::comes;
        try {
            if (file.fault) throw Error(file.fault->of_import);
            // Without a digest, only its content tells whether the file is there.
            if (is_known_digest(file.digest)) fate = game_.fate_of(the_modpack, file.wanted(), stop);
            // A file of a played world is left as it is, but still counts as installed and is
            // recorded below.
            if (fate == ownership::Fate::comes && !is_played_world(file.target))
                fate = bring(file.name, placement.fetch_file(index, file, stop), stop);
        } catch (const Error& error) {
            const std::lock_guard lock(mutex_);
            failures_.insert(error.what());
            return;
        }
        if (from_modrinth_)
            progress_.count("files", content::last_path_part(file.name).value_or(file.name));
        else
            progress_.count(split(file.target, '/').front(), file.name);
        const std::lock_guard lock(mutex_);
        // Where another file holds the place, the target isn't recorded, or a later update would
        // take that file for the pack's and might delete it.
        if (fate != ownership::Fate::place_taken) managed_.insert(file.target);
        ++result_.modsInstalled;
    }

    // Runs after for_each_file has returned, on one thread, so it touches the sets and counters
    // without the lock. First it unpacks each override, then looks up the origins of all in one
    // go, and then brings them one by one.
    void place_overrides(const PackPlacement& placement, std::stop_token stop) {
        // These may be empty folders, which no file would create. One that can't be made doesn't
        // end the import.
        for (const std::string& folder : pack_.override_folders())
            pass_over_errors([&] { create_folders(work_.game_dir / folder); });
        std::vector<ownership::Arrival> overrides;
        for (std::size_t index = 0; index < placement.overrides().size(); ++index) {
            try {
                overrides.push_back(placement.unpacked_override(index));
            } catch (const Error& error) {
                // An override that can't be unpacked is left out, and the rest go on.
                failures_.insert(error.what());
            }
        }
        context_.content.lookup.find_origins(overrides, stop);
        for (ownership::Arrival& arrival : overrides) {
            try {
                if (stop.stop_requested()) throw Stopped();
                // Copied first, because the arrival is moved away in the next line and the path is
                // needed for the record.
                const std::string target = arrival.path;
                bring(target, std::move(arrival), stop);
                managed_.insert(target);
                ++result_.overridesCopied;
            } catch (const Error& error) {
                failures_.insert(error.what());
            }
        }
    }

    ownership::Fate bring(const std::string& name, ownership::Arrival arrival, std::stop_token stop) {
        return with_prefix(name + not_stored,
                           [&] { return game_.bring(the_modpack, std::move(arrival), stop); });
    }

    const Context& context_;
    const ImportWish& wish_;
    const PlatformPack& pack_;
    const bool from_modrinth_;
    const Profiles::AtWork work_;
    ownership::GameFiles game_;
    Progress progress_;

    std::mutex mutex_; // guards what follows while the files come
    std::set<std::string> managed_, failures_;
    ModpackImportResult result_;
};

} // namespace

ModpackImportResult import_mrpack_file(const Context& context, const ImportWish& wish, std::stop_token stop) {
    const PlatformPack pack(Platform::modrinth, wish.archive, stop);
    // No files by hand here: a Modrinth pack's list goes to run as it is.
    return Import(context, wish, pack, stop).run(pack.list_files(context.content.curseforge, stop), {}, stop);
}

ModpackImportResult import_curseforge_zip(const Context& context, const ImportWish& wish,
                                          std::stop_token stop) {
    // Asked before the archive is opened, so without a key nothing has been read or created.
    if (!context.content.access.has_curseforge_key())
        throw Error("CurseForge API-Key nicht konfiguriert. Bitte in den Einstellungen hinterlegen.");
    const PlatformPack pack(Platform::curseforge, wish.archive, stop);
    context.content.access.require_curseforge_key();
    std::vector<ListedFile> files = pack.list_files(context.content.curseforge, stop);
    // Has to come before the Import, which gets the shortened list together with what was taken
    // off it.
    FilesByHand by_hand = take_manual_downloads(context.content, files, stop);
    return Import(context, wish, pack, stop).run(files, std::move(by_hand), stop);
}

ModpackImportResult import_downloaded_modpack(const Context& context,
                                              const content::DownloadedModpack& modpack, std::stop_token stop,
                                              const QueuedJob& job) {
    // The wish points to the caller's modpack instead of copying it, which holds because the
    // import is over when this function returns. With an origin set, run writes the record that
    // later updates go by.
    const ImportWish wish{.archive = modpack.archive, .job = job, .origin = &modpack};
    // Whatever isn't from Modrinth takes the CurseForge way and so needs its key.
    return platform_named(modpack.source) == Platform::modrinth ? import_mrpack_file(context, wish, stop)
                                                                : import_curseforge_zip(context, wish, stop);
}

} // namespace modpacks
