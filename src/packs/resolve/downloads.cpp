/*
 * Fetches mod files into a pack's store and returns their SHA-256. Each public method prepares a
 * way to get the file and hands it to fetch_once, together with the digest that the platform
 * publishes and an address. fetch_once first looks for a noted file that is still at hand, and
 * otherwise fetches each key once. The notes lead from published digests to SHA-256, are read in
 * the constructor and written in the destructor.
 */
#include "packs/resolve/downloads.h"

#include "content/file_checks.h"
#include "content/room.h"
#include "core/files/folders.h"
#include "core/files/json_store.h"
#include "core/text/text.h"
#include "packs/data/data_paths.h"
#include "packs/store/pack_store.h"

namespace fs = std::filesystem;

namespace packs {

// A notes file that is missing or damaged counts as empty. The path is read while noted_ is
// initialised, so notes_file_ has to be declared before noted_.
Downloads::Downloads(const Context& context, const PackFolder& folder)
    : context_(context), files_(folder.files), notes_file_(folder.published()),
      noted_(read_json_if_whole<Hashes>(notes_file_).value_or(Hashes())) {
    remove_left_temporary_files(files_.folder());
}

Downloads::~Downloads() {
    if (added_.empty()) return;
    // insert() keeps keys that are already there, so a hash found in this run wins over the older
    // note for the same digest.
    added_.insert(noted_.begin(), noted_.end());
    // Without the note a file is only fetched once more.
    pass_over_errors([&] { write_json_atomic(notes_file_, added_); });
}

std::string Downloads::fetch(const content::ModrinthVersion& version, const content::ModrinthFile& file,
                             const fs::path& place, std::stop_token stop) {
    // SHA-512 is preferred to SHA-1. The same choice decides below which digest the download is
    // compared with.
    const std::string published = file.hashes.sha512.value_or(file.hashes.sha1.value_or(""));
    // SHA-256 is computed besides the published digest, because the store and the notes go by it.
    http::Expected expected{.also = {.sha256 = true}, .largest_size = largest_file};
    (file.hashes.sha512 ? expected.sha512 : expected.sha1) = published;

    const auto receive = [&](const fs::path& path) {
        const content::PlatformAccess& access = context_.content.access;
        try {
            http::Response response =
                access.web.request_file(access.mod_platform_client(), {.url = file.url}, stop);
            response.fail_unless_ok(http::Wording::full);
            return http::ReceivedFile(response, {path, expected});
        } catch (const Error& error) {
            const auto* wrong = dynamic_cast<const http::WrongFile*>(&error);
            // A file that is too large isn't reported as a wrong checksum but with the general
            // message, which names the cause.
            if (wrong && wrong->fault != http::WrongFile::Fault::too_large)
                throw Error("Mod-Prüfsumme stimmt nicht");
            throw Error("Download fehlgeschlagen (Modrinth).\nDatei: " + file.filename +
                        "\nVersion: " + version.id + "\nUrsache: " + error.what());
        }
    };
    return fetch_once(published, file.url, place, stop, [&] { return files_.add_download(receive); });
}

std::string Downloads::fetch(const content::CurseForgeFile& file, const fs::path& place,
                             std::stop_token stop) {
    const std::string id = std::to_string(file.id);
    const auto receive = [&](const fs::path& path) {
        return with_prefix(
            "Download fehlgeschlagen (CurseForge).\nDatei: " + file.fileName + " (ID " + id + ")\nUrsache: ",
            [&] {
                return context_.content.curseforge_files.download_curseforge_file(file, path, stop,
                                                                                  {.sha256 = true});
            });
    };
    // Without a SHA-1 the file's id serves as the key; the prefix keeps it apart from the
    // addresses of other sources.
    return fetch_once(file.sha1().value_or(""), "curseforge:" + id, place, stop,
                      [&] { return files_.add_download(receive); });
}

std::string Downloads::fetch(const content::TorvaneCatalogContent& release, const fs::path& place,
                             std::stop_token stop) {
    const auto receive = [&](const fs::path& path) {
        return context_.content.catalog.download_release(release, path, stop);
    };
    // Here the published digest is a SHA-256 itself, so the note leads from a hash to the same
    // hash.
    return fetch_once(release.sha256, release.downloadUrl, place, stop,
                      [&] { return files_.add_download(receive); });
}

std::string Downloads::fetch_pack_mod_into_cache(const content::TorvaneModpackMod& mod, const fs::path& place,
                                                 std::stop_token stop) {
    // The cache lies in the data folder and goes by file name, so different packs can meet in one
    // file.
    const fs::path cached = context_.base.data_dir / "mod_cache" / mod.fileName;
    return fetch_once(mod.fileHash.value_or(""), cached, place, stop, [&] {
        // Held until the file is in the store, so that nobody who takes the same turn replaces it
        // between the check and the copy.
        const OneAtATime::Turn turn = context_.store.lock_cached_mod(mod.fileName, stop);
        create_folders(cached.parent_path());
        if (!content::file_matches_checksum(context_.base.digests, cached, mod.fileHash, stop))
            fill_cache(mod, cached, stop);
        return files_.add_file(cached, stop);
    });
}

// The caller has to hold the turn for this file name, as the cached file is written here.
void Downloads::fill_cache(const content::TorvaneModpackMod& mod, const fs::path& cached,
                           const std::stop_token& stop) const {
    if (!mod.fileUrl) throw Error("Kein Download-Link; die Datei muss von Hand geholt werden");
    const http::Destination destination{cached, http::expected_digest(mod.fileHash.value_or(""))};
    try {
        // Such a file isn't downloaded: it is taken from where the user's own download is
        // expected, and compared with the same digest as the others.
        if (mod.fileUrl->starts_with(content::manual_curseforge_url)) {
            const std::uint64_t file_id = content::curseforge_file_id(mod).value_or(0);
            const fs::path copy =
                context_.content.curseforge_files.manual_curseforge_file_path(file_id, mod.fileName);
            http::ReceivedFile(copy, destination, stop).keep();
        } else {
            context_.content.access.download_with_retries(*mod.fileUrl, destination, stop).keep();
        }
    } catch (const http::WrongFile&) {
        throw Error("Die heruntergeladene Datei passt nicht zu ihrer Prüfsumme");
    } catch (const SystemError& error) {
        throw Error(std::string("Zwischenspeicher nicht beschreibbar: ") + error.what());
    }
}

std::string Downloads::fetch_once(const std::string& published, const std::string& address,
                                  const fs::path& place, const std::stop_token& stop,
                                  const std::function<Digests()>& add_to_store) {
    // Platforms may write a digest in capitals or with blanks around it; in one spelling it gives
    // one key.
    const std::string digest = to_lower_ascii(trim(published));
    // The lengths of SHA-1, SHA-256 and SHA-512 in hex. Only the length is tested, not the
    // characters.
    const bool is_digest = digest.size() == 40 || digest.size() == 64 || digest.size() == 128;
    // An address doesn't tell whether its file is still the same, so the result holds for this
    // object's life but is never noted.
    if (!is_digest) return fetched_.get(address, stop, [&] { return add_to_store().sha256; });

    // A note alone isn't enough, since the file may have been deleted since. noted_ isn't changed
    // after the constructor, so it is read without the lock.
    if (const auto noted = noted_.find(digest);
        noted != noted_.end() && is_at_hand(noted->second, place, stop))
        return noted->second;
    return fetched_.get(digest, stop, [&] {
        const std::string hash = add_to_store().sha256;
        // Taken only after the file has been fetched, so that downloads for different keys don't
        // wait for each other; it guards added_ alone.
        const std::lock_guard lock(mutex_);
        return added_[digest] = hash;
    });
}

// The file may lie in its place without being in the store, so a hash returned from a note doesn't
// prove that the store holds it.
bool Downloads::is_at_hand(const std::string& hash, const fs::path& place,
                           const std::stop_token& stop) const {
    bool is_in_place = false;
    // A file that is missing or can't be read counts as not in place, and the store is asked
    // instead.
    pass_over_errors([&] { is_in_place = digest_capped(context_.base.digests, place, stop).sha256 == hash; });
    return is_in_place || files_.holds(hash, stop);
}

} // namespace packs
