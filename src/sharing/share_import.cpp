/*
 * Turns a share's code into a stored profile. The archive found under the code must have the
 * digest that the user agreed to; it is then downloaded into a staging folder, checked and
 * unpacked into the game directory of a profile in the making, which is stored last. Up to that
 * point a cancel or a change of account ends the import. The shared outfits are merged only
 * afterwards, and a failure there is passed over.
 */
#include "sharing/share_import.h"

#include "core/crypto/crypto.h"
#include "profiles/profile_in_making.h"
#include "sharing/share_archive.h"
#include "sharing/share_checks.h"

#include <fcntl.h>

namespace fs = std::filesystem;

namespace sharing {
namespace {

// Writes the archive in pieces of at most 1 MiB and hashes them on the way, so it is neither held
// in memory as a whole nor read again for the digest.
void download_archive(const ShareOperation& operation, const ShareClient& client, const Share& share,
                      const fs::path& archive) {
    http::Response response = client.send_share_request(
        {.url = "/by-code/" + normalize_share_code(share.code) + "/content", .idle_limit = share_idle_limit},
        operation.stop());
    const std::uint64_t size = share.archiveSizeBytes;
    // A response that declares no size passes here; the count of received bytes decides then.
    if (declared_size(response).value_or(size) != size) throw Error("Falsche Archivgröße");

    // O_EXCL makes this fail if the file already exists, rather than write into it.
    Descriptor file = open_file(archive, O_WRONLY | O_CREAT | O_EXCL);
    Digest digest(DigestKind::sha256);
    std::uint64_t received = 0;
    std::vector<char> buffer(1 << 20);
    while (const std::size_t count = response.read(buffer.data(), buffer.size())) {
        operation.ensure_share_not_cancelled();
        client.ensure_share_account_unchanged();
        received += count;
        // Comes before the write, so the file never outgrows the confirmed size: of 100 bytes, two
        // pieces of 60 leave only the first on disk.
        if (received > size) throw Error("Download überschreitet die bestätigte Größe");
        const std::string_view piece(buffer.data(), count);
        digest.add(piece);
        write_all(file.number(), piece);
        operation.emit_share_progress("Herunterladen", received, size);
    }
    // Some file systems report a failed write only on closing.
    if (const int error = file.close()) throw SystemError(error);
    // The size catches a connection that ended early, the digest any other difference.
    if (received != size || digest.hex() != share.archiveSha256) throw Error("Archivprüfung fehlgeschlagen");
}

} // namespace

Profile import_profile_share(const ShareOperation& operation, const ShareClient& client, Profiles& profiles,
                             cosmetics::Outfits& outfits, const std::string& code,
                             const std::string& expected_sha256, const std::string& name) {
    const auto [share, manifest] = client.look_up(code, operation.stop());
    if (share.archiveSha256 != expected_sha256) {
        throw Error("Freigabe hat sich seit der Vorschau geändert; bitte erneut prüfen");
    }
    validate_shared_profile({name, share.version, share.loader, share.loaderVersion});
    const Profile record =
        profiles.new_profile_record(name, share.version, share.loader, share.loaderVersion);
    // Has to come before the first folder is created below, or files could land wherever a link
    // leads.
    profiles.user_folders().ensure_path_not_linked(profiles.resolve_profile_game_dir(record));

    ProfileInMaking profile(profiles, record);
    // Beside the game directory, not in it, so the download never mixes with the files of the
    // game.
    const fs::path staging = profile.game_dir().parent_path() / ".share-import",
                   archive = staging / "download.zip";
    create_folders(staging);
    download_archive(operation, client, share, archive);

    auto ensure_still_wanted = [&] {
        operation.ensure_share_not_cancelled();
        client.ensure_share_account_unchanged();
    };
    install_shared_files(archive, manifest, profile.game_dir(), ensure_still_wanted, operation.stop());
    remove_folder(staging);
    // The installation may have taken long. This is the last check before the profile is stored.
    ensure_still_wanted();
    const Profile& stored = profile.store(operation.stop());
    // Nobody looks for outfits in a profile: they belong to all.
    const fs::path shared = profiles.resolve_profile_game_dir(stored) / cosmetics::outfits_file_name;
    // The profile is already stored, so a bad outfits file must not make the import look failed.
    pass_over_errors([&] { outfits.add_from(shared); });
    std::error_code missing;
    // With an error_code this doesn't throw, and most shares may well have no such file.
    fs::remove(shared, missing);
    return stored;
}

} // namespace sharing
