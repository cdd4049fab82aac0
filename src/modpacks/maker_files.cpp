/*
 * Puts the pack's listed files, apart from those that name a record, into the game directory and
 * reports what became of them. place_pack_files() judges them with look_at() and fetches the
 * pack's archive when many are missing. Then place() runs side by side: it takes a missing file
 * from the archive, or else from its own URL, into the staging folder. Content waits in content_
 * until place_content() has asked for its origins in one go; other files go straight to GameFiles.
 * So `site` has to be set before the first place(), and place_content() has to come after the
 * last.
 */
#include "modpacks/maker_files.h"

#include "content/file_checks.h"
#include "content/room.h"
#include "core/text/text.h"
#include "modpacks/mod_archives.h"
#include "modpacks/pack_archive.h"
#include "modpacks/pack_paths.h"
#include "modpacks/pack_state.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace modpacks {
namespace {

// Counted after look_at(), so files that are kept don't weigh in: with 39 missing they are
// downloaded one by one, with 40 the archive is tried first.
constexpr std::size_t worth_an_archive = 40; // missing files
// 1 GiB for the download and 512 MiB for one unpacked file. Both shifts are done in int, where 2
// << 30 no longer fits; a larger limit needs a 64-bit operand.
constexpr std::uint64_t largest_archive = 1 << 30, largest_entry = 512 << 20;

using ownership::is_content;

/// All files of a pack, as the site has them in one archive.
class SiteArchive {
public:
    /// Nothing when it can't be had; the log says why.
    static std::unique_ptr<SiteArchive> fetch(const Context& context, const std::string& pack_id,
                                              std::stop_token stop) {
        const auto log = [&](const std::string& line) {
            context.base.log.write_diagnostic_log("pack-archive", line);
        };
        const auto begin = context.base.clock.steady_now();
        std::unique_ptr<SiteArchive> site;
        std::uint64_t size = 0;
        // An Error from making the folder or from the download costs the archive, not the
        // installation: place() still has the files' own URLs.
        try {
            site.reset(new SiteArchive(context));
            size = site->download(context, pack_id, stop);
        } catch (const Error& error) {
            log("kein Archiv fuer " + pack_id + " (" + error.what() + ") - lade Dateien einzeln");
            return nullptr;
        }
        try {
            site->open(stop);
        } catch (const Error& error) {
            log("Archiv fuer " + pack_id + " unbrauchbar (Archiv nicht lesbar: " + error.what() +
                ") - lade Dateien einzeln");
            return nullptr;
        }
        const auto took =
            std::chrono::floor<std::chrono::milliseconds>(context.base.clock.steady_now() - begin);
        log(pack_id + ": " + std::to_string(size) + " Bytes, " + std::to_string(site->entries_.size()) +
            " Dateien in " + std::to_string(took.count()) + " ms geladen");
        return site;
    }

    /// Into a new file. Gives its digests; nothing when the archive lacks it or has another.
    std::optional<Digests> unpack(const std::string& path, const std::string& digest, const fs::path& file,
                                  std::stop_token stop) {
        const auto entry = entries_.find(path);
        if (entry == entries_.end() || entry->second.size > largest_entry) return std::nullopt;
        // The list's kind of digest is needed for the comparison below, the other two for the
        // Arrival that place() makes. With |= a SHA-512 that the list asks for stays on for a file
        // that is no content.
        WantedDigests kinds = content::digest_kind_of(digest);
        kinds.sha1 = true;
        kinds.sha512 |= is_content(path);
        RunningDigests digests(kinds);
        try {
            archive_->extract(entry->second.name, file, stop,
                              [&](std::string_view piece) { digests.add(piece); });
        } catch (const Error&) {
            // download() is given the same place next, so nothing half-written may stay behind.
            remove_folder(file);
            return std::nullopt;
        }
        const Digests made = digests.finish();
        if (content::checksum_matches(made, digest)) return made;
        remove_folder(file);
        return std::nullopt;
    }

private:
    explicit SiteArchive(const Context& context) : folder_(context.scratch_folder()) {}

    std::uint64_t download(const Context& context, const std::string& pack_id, std::stop_token stop) const {
        const content::PlatformAccess& access = context.content.access;
        try {
            return http::download_with_retries(
                       access.web, access.mod_platform_client(),
                       content::TorvaneCatalog::modpack_archive_url(pack_id),
                       {folder_.path() / "archive", {.largest_size = largest_archive}}, stop,
                       {.after_error_status = false})
                .keep()
                .size;
        } catch (const http::WrongFile&) {
            throw Error("Archiv zu gross fuer den Arbeitsspeicher");
        }
    }

    // Files the entries under their plain paths, which unpack() is asked with; the entry keeps its
    // name from the archive for extract(). Folders and entries without a plain relative path are
    // left out. When two entries come to the same path, the later one counts.
    void open(std::stop_token stop) {
        archive_.emplace(folder_.path() / "archive", stop);
        for (ArchiveEntry& entry : archive_->entries()) {
            const std::optional<std::string> path = plain_relative_path(entry.name);
            if (path && entry.kind == ArchiveEntry::Kind::file) entries_[*path] = std::move(entry);
        }
    }

    // Declared before archive_ and so destroyed after it: the open archive is gone before the
    // folder that its file lies in.
    const FolderInMaking folder_;
    std::optional<PackArchive> archive_;
    std::map<std::string, ArchiveEntry> entries_; // by their plain paths
};

// `missing` is to be fetched. `own` is left as it is and counted in kept_own, even if it equals
// the pack's file. `present` is a file that looks broken but has the listed digest. `written`
// means fetched; content gets its place later.
enum class Fate { missing, own, present, written, failed };

struct PackFile {
    const content::TorvaneModpackFile& listed;
    std::string path = {}; // empty when it has no safe one
    Fate fate = Fate::missing;
    std::string failure = {}; // after its name
    bool may_pass = false;    // the failure

    ownership::Wanted wanted() const {
        return {path, ownership::published_digest(listed.fileHash.value_or("")), {}};
    }
    void fail(std::string text) {
        fate = Fate::failed;
        failure = std::move(text);
    }
};

// place() runs on several threads at once. By then recorded_, players_worlds_ and site are fixed;
// the counters are atomic, and content_ has its mutex.
class PackFiles {
public:
    PackFiles(const Context& context, ownership::GameFiles& game,
              const std::vector<content::TorvaneModpackFile>& recorded,
              const std::vector<content::TorvaneModpackFile>& listed, std::stop_token stop)
        : context_(context), game_(game), fetched_(staging_dir(game.game_dir)),
          players_worlds_(context.base.digests, game.game_dir, listed, std::move(stop)) {
        for (const content::TorvaneModpackFile& file : recorded)
            recorded_[path_of(file)] = file.fileHash.value_or("");
    }

    std::unique_ptr<SiteArchive> site;
    std::atomic<std::size_t> from_archive = 0;

    Fate look_at(const PackFile& file, std::stop_token stop) const {
        // Comes first, so that nothing is put into such a world even where the file is missing.
        if (players_worlds_.hold(file.path)) return Fate::own;
        const fs::path target = game_.game_dir / file.path;
        const std::string digest = file.listed.fileHash.value_or("");
        // Links aren't followed: a link whose target is gone still counts as something that lies
        // there, and isn't written over.
        if (!path_exists(target, Links::not_followed)) {
            // Another version may stand for it, and one that is switched off is there.
            const bool comes = !is_content(file.path) ||
                               game_.fate_of(the_modpack, file.wanted(), stop) == ownership::Fate::comes;
            return comes ? Fate::missing : Fate::own;
        }
        // A broken file with the listed digest is just what the pack ships; fetching it again
        // would bring the same bytes.
        if (soundness_of(target) == Soundness::broken)
            return has_digest(context_.base.digests, target, digest, stop) ? Fate::present : Fate::missing;
        // With the recorded content it is the pack's, and its next version takes its place.
        const auto recorded = recorded_.find(file.path);
        // Example: recorded digest A, listed digest B. A file with digest A gives `missing` and is
        // replaced; one that the player has changed has digest C and stays `own`. If A and B are
        // equal, the file is `own` and has_digest() isn't called, as the cheap comparisons come
        // first.
        const bool is_outdated = is_content(file.path) && recorded != recorded_.end() &&
                                 !equal_ignoring_ascii_case(trim(recorded->second), trim(digest)) &&
                                 has_digest(context_.base.digests, target, recorded->second, stop);
        return is_outdated ? Fate::missing : Fate::own;
    }

    /// Fetches the file if it is missing. Content gets its place with place_content().
    void place(PackFile& file, std::stop_token stop) {
        // Once more: the pack may list it twice, and a game may have written it while the archive came.
        if (file.fate == Fate::missing) file.fate = look_at(file, stop);
        if (file.fate != Fate::missing) return;
        // Numbered instead of named, since files from different folders may share a name. The
        // counter is atomic, so two threads don't get the same number.
        const fs::path place = fetched_.path() / std::to_string(fetched_count_++);
        ownership::Arrival arrival{file.wanted(), FileChange::MoveOf{place}};
        const std::string digest = file.listed.fileHash.value_or("");
        if (const std::optional<Digests> unpacked =
                site ? site->unpack(file.path, digest, place, stop) : std::nullopt) {
            arrival.digests = *unpacked;
            ++from_archive;
        } else if (const std::optional<Digests> received = download(file, place, stop)) {
            arrival.digests = *received;
        } else {
            return;
        }
        // Content isn't brought yet, for its origins are asked for together later. Its fate
        // becomes `written` all the same, which holds only if place_content() follows.
        if (is_content(file.path)) {
            const std::lock_guard lock(mutex_);
            content_.push_back(std::move(arrival));
        } else {
            game_.bring(the_modpack, std::move(arrival), stop);
        }
        file.fate = Fate::written;
    }

    /// The platforms are asked once for all of it.
    void place_content(std::stop_token stop) {
        context_.content.lookup.find_origins(content_, stop);
        // Two listings of one path can both be fetched, because content isn't in the game
        // directory yet when the second is looked at. The one that was queued first is brought,
        // the other is passed over.
        std::set<std::string> placed;
        for (ownership::Arrival& arrival : content_) {
            if (placed.insert(arrival.path).second) game_.bring(the_modpack, std::move(arrival), stop);
        }
    }

private:
    std::optional<Digests> download(PackFile& file, const fs::path& place, std::stop_token stop) {
        if (!file.listed.fileUrl) {
            file.fail("keine Download-URL hinterlegt");
            return std::nullopt;
        }
        http::Destination destination{place, http::expected_digest(file.listed.fileHash.value_or(""))};
        destination.expected.also.sha1 = true;
        destination.expected.also.sha512 = is_content(file.path);
        // Without a known digest to compare with, the received file is judged by its content
        // instead.
        if (!is_known_digest(file.listed.fileHash.value_or("")))
            destination.check = [&](const fs::path& received) {
                content::check_content(received, file.path);
            };
        try {
            return silent_.download(context_.content.access, *file.listed.fileUrl, destination, stop).keep();
        } catch (const http::WrongFile&) {
            file.fail("Hash-Prüfung fehlgeschlagen");
        } catch (const SystemError&) {
            // Stands before the handler for Error, so that a failure of the system, such as a full
            // disk, ends the whole run instead of being noted file by file.
            throw;
        } catch (const Error& error) {
            file.fail("Download fehlgeschlagen: " + std::string(error.what()));
            file.may_pass = is_no_answer(error);
        }
        return std::nullopt;
    }

    const Context& context_;
    ownership::GameFiles& game_;
    const FolderInMaking fetched_;
    const PlayersWorlds players_worlds_; // as they were found
    std::atomic<std::size_t> fetched_count_ = 0;
    std::map<std::string, std::string> recorded_; // digests by path
    std::mutex mutex_;                            // guards content_
    std::vector<ownership::Arrival> content_;     // what has come and has no place yet
    SilentServices silent_;
};

} // namespace

PlacedFiles place_pack_files(const Context& context, ownership::GameFiles& game,
                             const std::vector<content::TorvaneModpackFile>& recorded,
                             const content::TorvaneModpackDetail& detail, const Progress& progress,
                             std::size_t counted, std::stop_token stop) {
    PackFiles placement(context, game, recorded, detail.files, stop);
    std::vector<PackFile> files;
    std::vector<std::string> paths;
    std::size_t missing = 0;
    for (const content::TorvaneModpackFile& listed : detail.files) {
        if (stop.stop_requested()) throw Stopped();
        if (names_a_record(listed)) continue;
        PackFile file{listed, path_of(listed)};
        // A file without a usable path keeps its entry, so that `files` and `paths` have the same
        // indices and its failure can be reported in its turn.
        if (file.path.empty())
            file.fail("ungültiger Dateipfad");
        else
            file.fate = placement.look_at(file, stop);
        missing += file.fate == Fate::missing;
        paths.push_back(file.path);
        files.push_back(std::move(file));
    }
    if (missing >= worth_an_archive) {
        progress.tell("files", counted,
                      "Pack-Archiv wird geladen (" + std::to_string(missing) + " Dateien) ...");
        placement.site = SiteArchive::fetch(context, detail.modpack.id, stop);
    }

    // Files come from an archive faster than anybody reads their names.
    const auto is_told = [&](std::size_t place) {
        // With 60 files and an archive, the places 0, 25, 50 and 59 are told. The first test
        // catches announce() after the last file, which asks for place 60.
        return place < files.size() && (!placement.site || place % 25 == 0 || place + 1 == files.size());
    };
    const auto announce = [&](std::size_t place) {
        if (is_told(place)) progress.tell("files", counted + place, display_name(files[place].listed));
    };
    PlacedFiles placed;
    // Changes `placed` without a lock, so two calls must not overlap.
    const auto finished = [&](std::size_t place) {
        const PackFile& file = files[place];
        const std::string& name = display_name(file.listed);
        placed.written += file.fate == Fate::written;
        placed.kept_own += file.fate == Fate::own;
        if (file.fate == Fate::failed) {
            placed.failures.push_back(name + ": " + file.failure);
            if (file.may_pass && file.listed.required && placed.not_yet.empty())
                placed.not_yet = placed.failures.back();
        } else {
            // Whatever didn't fail goes in, the user's own files too. Content is entered before
            // place_content() has brought it; if that throws, the list isn't returned.
            placed.in_place.push_back(file.listed);
            const char* note = file.fate == Fate::own       ? "Eigene Datei beibehalten: "
                               : file.fate == Fate::present ? "Bereits vorhanden: "
                                                            : "";
            if (is_told(place)) progress.tell("files", counted + place + 1, note + name);
        }
        announce(place + 1);
    };
    announce(0);
    place_side_by_side(
        paths, context.content.access.write_concurrency_limit(12), stop,
        [&](std::size_t place, std::stop_token inner) { placement.place(files[place], inner); }, finished);
    placement.place_content(stop);

    if (placement.from_archive > 0) {
        context.base.log.write_diagnostic_log("pack-archive", std::to_string(placement.from_archive) +
                                                                  " von " + std::to_string(files.size()) +
                                                                  " Dateien kamen aus dem Archiv");
    }
    return placed;
}

} // namespace modpacks
