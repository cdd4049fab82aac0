/*
 * Turns chosen files of a profile into a draft on the disk: a folder with the packed archive and a
 * description. `prepare` checks or digests each file, builds the manifest, packs the archive and
 * writes the description last, so a folder with a description is a finished draft. An error on the
 * way removes the folder, and remove_unfinished clears those left behind otherwise. load_verified
 * compares a stored draft with its own description before handing it on. The source profile must
 * not be running, and is kept from modpack updates while it is read.
 */
#include "sharing/share_drafts.h"

#include "core/files/files.h"
#include "core/files/folders.h"
#include "packs/data/capped_file.h"
#include "packs/data/data_paths.h"
#include "profiles/token_files.h"
#include "profiles/whole_copies.h"
#include "sharing/share_archive.h"
#include "sharing/share_checks.h"
#include "sharing/share_files.h"

#include <fcntl.h>

namespace fs = std::filesystem;

namespace sharing {
namespace {

constexpr std::string_view archive_name = "snapshot.zip", description_name = "draft.json";
constexpr std::string_view checked_folder = "checked"; // while a draft is prepared

/// The folder of a draft, gone again unless it has got its description.
class DraftFolder {
public:
    // Makes the draft's folder along with the one for checked copies inside it.
    explicit DraftFolder(fs::path folder) : path(std::move(folder)) { create_folders(path / checked_folder); }
    // A copy would remove the same folder a second time.
    DraftFolder(const DraftFolder&) = delete;
    ~DraftFolder() {
        // Errors are passed over because a destructor that throws, here often during another
        // exception, would end the program.
        if (!finished_) pass_over_errors([&] { remove_folder(path); });
    }

    void finish(const Draft& draft) {
        // The copies are in the archive by now. If removing them or writing the description fails,
        // finished_ is still false and the whole folder goes.
        remove_folder(path / checked_folder);
        // Last and atomic, because its presence is what tells remove_unfinished that the draft is
        // complete.
        write_json_atomic(path / description_name, draft);
        finished_ = true;
    }

    const fs::path path;

private:
    bool finished_ = false;
};

/// A chosen file. The manifest comes first in the archive and lists all digests,
/// so the content waits on the disk.
struct Chosen {
    // Size and digest are those of the content that gets packed, which may differ from the file in
    // the profile.
    SharedFile listed;
    // Either the checked copy in the draft's folder or the profile's own file.
    fs::path content;
    std::optional<FileState> state = {}; // while it lies in the profile, where it may change
};

/// Checks the file's content and writes the result to `copy`,
/// so that the archive gets exactly what was checked.
Chosen take_checked(SharedFile file, const fs::path& source, const fs::path& copy) {
    const std::string original = packs::read_file_capped(source, largest_shared_file);
    file.sizeBytes = original.size();
    needs_content_check(file); // throws when it has grown too large meanwhile
    const std::string stored = check_share_file_content(file, original, Way::out);
    // Throws when the text, indented anew, is over a limit that the original kept:
    // it would be refused when it is published.
    if (stored != original) check_share_file_content(file, stored, Way::out);

    Descriptor target = open_file(copy, O_WRONLY | O_CREAT | O_EXCL);
    write_all(target.number(), stored);
    if (const int error = target.close()) throw SystemError(error);
    // Set again after the check: a text of 900 bytes that is stored with 1000 is listed with 1000,
    // as the archive is later compared with these values.
    file.sizeBytes = stored.size();
    file.sha256 = sha256_hex(stored);
    return {std::move(file), copy};
}

// Digests the file where it lies, without a copy. The state taken along lets `pack` notice a
// change between this reading and the packing.
Chosen take_as_it_is(SharedFile file, const fs::path& source, FileDigests& digests, std::stop_token stop) {
    const DigestedFile digested = digests.of(source, {.sha256 = true}, std::move(stop));
    file.sizeBytes = digested.size;
    file.sha256 = digested.sha256;
    return {std::move(file), source, digested.state};
}

void pack(const fs::path& archive, const Manifest& manifest, const std::map<std::string, Chosen>& chosen,
          std::stop_token stop) {
    auto ensure_unchanged = [](const Chosen& file) {
        if (file.state) packs::ensure_unchanged(file.content, *file.state, file.listed.path);
    };
    // Called by write_share_archive right before it adds the file, so a change since the digest
    // was taken stops the packing there.
    auto content_of = [&](const SharedFile& file) {
        ensure_unchanged(chosen.at(file.path));
        return chosen.at(file.path).content;
    };
    write_share_archive(archive, manifest, content_of, std::move(stop));
    // A file may also change while it is being packed or afterwards, so all are compared once more
    // at the end.
    for (const auto& [path, file] : chosen) ensure_unchanged(file);
    // The files together are within the limit already, but a ZIP adds its own headers, and some
    // content hardly shrinks.
    if (file_state(archive).size > largest_share) throw Error("Archiv ist größer als 512 MiB");
}

} // namespace

ShareDrafts::ShareDrafts(Profiles& profiles, const RunningGames& games, const Settings& settings,
                         FileDigests& digests)
    : profiles_(profiles), games_(games), settings_(settings), digests_(digests),
      all_drafts_(profiles.user_folders().launcher_data_dir() / "profile-share-drafts") {}

/// Kept from being changed by a modpack's update for as long as the result lasts.
Profiles::Kept ShareDrafts::load_share_source(const std::string& profile_id, std::stop_token stop) const {
    // Checked before the id is used for any lookup.
    validate_share_id(profile_id);
    if (games_.is_running_or_starting(profile_id)) throw Error("Das Quellprofil bitte zuerst beenden");
    profiles_.find_profile(profile_id); // throws "Profil nicht gefunden"
    return begin_whole_copy(profiles_, profile_id, std::move(stop));
}

/// The outfits of all profiles, which are shared in the place of a profile's own copy.
std::optional<fs::path> ShareDrafts::common_outfits_file() const {
    const fs::path file = settings_.resolve_game_dir() / packs::shared_outfits_path;
    std::error_code missing;
    // With the error code given, a file that is missing or can't be examined counts as absent
    // instead of throwing.
    return fs::is_regular_file(file, missing) ? std::optional(file) : std::nullopt;
}

fs::path ShareDrafts::source_file(const fs::path& game_dir, const std::string& path) const {
    const bool is_common = path == packs::shared_outfits_path && common_outfits_file();
    const fs::path folder = is_common ? settings_.resolve_game_dir() : game_dir;
    // A link on the way could lead out of the folder, so the path is checked before anyone reads
    // from it.
    profiles_.user_folders().ensure_path_not_linked(folder / path, folder);
    return folder / path;
}

fs::path ShareDrafts::share_draft_dir(const std::string& draft_id) const {
    // The id becomes the name of a folder, so it must be a UUID before it is joined: "../x" would
    // lead out of all_drafts_.
    validate_share_id(draft_id);
    const fs::path folder = all_drafts_ / draft_id;
    profiles_.user_folders().ensure_path_not_linked(folder);
    return folder;
}

std::vector<SharedFile> ShareDrafts::scan(const std::string& profile_id, std::stop_token stop) const {
    // `kept` isn't read, but has to live until the end of the method: it holds off modpack
    // updates.
    const auto [profile, game_dir, kept] = load_share_source(profile_id, stop);
    std::vector<SharedFile> files = scan_shareable_files(game_dir, std::move(stop));
    const TokenFiles token_files(profiles_);
    const ownership::Records records = profiles_.records_of(game_dir);
    std::erase_if(files, [&](const SharedFile& file) {
        return token_files.contains(game_dir / file.path) || records.is_only_the_makers(file.path);
    });
    // When the common file exists, it takes the place of the profile's own entry, so the list
    // never has both. Without it, the profile's own entry stays. No digest is set here; `prepare`
    // works it out.
    if (const std::optional<fs::path> outfits = common_outfits_file()) {
        std::erase_if(files, [](const SharedFile& file) { return file.path == packs::shared_outfits_path; });
        files.push_back({std::string(packs::shared_outfits_path), "outfits", file_state(*outfits).size});
    }
    return files;
}

Draft ShareDrafts::prepare(const ShareOperation& operation, const std::string& profile_id,
                           const std::vector<std::string>& paths, const std::string& name) const {
    const auto [profile, game_dir, kept] = load_share_source(profile_id, operation.stop());
    Manifest manifest{std::string(share_format),
                      share_schema_version,
                      {name, profile.version, profile.loader, profile.loaderVersion}};
    validate_shared_profile(manifest.profile);
    if (paths.size() > most_shared_files) throw Error("Zu viele Dateien");

    const TokenFiles token_files(profiles_);
    const std::string draft_id = random_uuid();
    // From here on, leaving by an exception removes the folder with all that was put into it.
    DraftFolder folder(share_draft_dir(draft_id));
    std::map<std::string, Chosen> chosen;
    std::uint64_t size = 0;
    const ownership::Records records = profiles_.records_of(game_dir);
    for (const std::string& path : paths) {
        operation.ensure_share_not_cancelled();
        // Skipped without an error, by the same rule that keeps such files out of the list from
        // `scan`.
        if (records.is_only_the_makers(path)) continue;
        SharedFile file{path, share_file_allowed(path, Way::out)};
        const fs::path source = source_file(game_dir, path);
        token_files.refuse(source);
        // needs_content_check looks at the size too, so it has to be known by then.
        file.sizeBytes = packs::check_file_capped(source, largest_shared_file);
        const Chosen taken =
            needs_content_check(file)
                ? take_checked(file, source, folder.path / checked_folder / std::to_string(chosen.size()))
                : take_as_it_is(file, source, digests_, operation.stop());
        // Adds the size after the check, since a rewritten text may have grown.
        size = add_to_share_size(size, taken.listed);
        // Catches the same spelling chosen twice; paths that differ only in case fail in
        // validate_share_manifest.
        if (!chosen.emplace(path, taken).second) throw Error("Datei doppelt ausgewählt");
        operation.emit_share_progress("Vorbereiten", chosen.size(), paths.size());
    }
    // The map is sorted by path, so the order in which the files were chosen doesn't affect the
    // manifest.
    for (const auto& [path, file] : chosen) manifest.files.push_back(file.listed);
    // The same check that a receiver runs, made before the effort of packing.
    validate_share_manifest(manifest);

    const fs::path archive = folder.path / archive_name;
    pack(archive, manifest, chosen, operation.stop());
    const DigestedFile packed = digests_.of(archive, {.sha256 = true}, operation.stop());
    // The manifest is moved only now, because `pack` needed it.
    const Draft draft{draft_id, packed.sha256, packed.size, std::move(manifest)};
    folder.finish(draft);
    return draft;
}

// Goes from cheap to costly: the description, then the archive's size, its digest, and last a full
// reading of its entries.
ShareDrafts::Verified ShareDrafts::load_verified(const std::string& draft_id, std::stop_token stop) const {
    const fs::path folder = share_draft_dir(draft_id), archive = folder / archive_name;
    auto draft = json::read_record_text<Draft>(
        packs::read_file_capped(folder / description_name, largest_description));
    // The description must belong to the folder it lies in.
    if (draft.draftId != draft_id) throw Error("Entwurf stimmt nicht überein");
    validate_share_manifest(draft.manifest);
    profiles_.user_folders().ensure_path_not_linked(archive);
    if (draft.archiveSizeBytes > largest_share || file_state(archive).size != draft.archiveSizeBytes ||
        digests_.of(archive, {.sha256 = true}, stop).sha256 != draft.archiveSha256) {
        throw Error("Entwurf wurde verändert; bitte neu vorbereiten");
    }
    // The digest ties the archive to the description; this ties its entries to the manifest.
    verify_share_archive(archive, draft.manifest, stop);
    return {std::move(draft), archive};
}

void ShareDrafts::discard(const std::string& draft_id) const { remove_folder(share_draft_dir(draft_id)); }

// Must not run while a draft is being prepared, since that one has no description yet either and
// would be removed.
void ShareDrafts::remove_unfinished() const {
    std::vector<FolderEntry> drafts;
    // If the folder can't be listed, for example because no draft was ever made, the list stays
    // empty and nothing happens.
    pass_over_errors([&] { drafts = list_folder(all_drafts_); });
    for (const FolderEntry& draft : drafts) {
        std::error_code unknown;
        // A draft is kept when it can't be told whether its description exists.
        if (fs::exists(all_drafts_ / draft.name / description_name, unknown) || unknown) continue;
        // A name that isn't a UUID makes `discard` throw, so a foreign entry is left alone and the
        // loop goes on.
        pass_over_errors([&] { discard(draft.name); });
    }
}

} // namespace sharing
