/*
 * Packs a share into a ZIP file and reads one back against its manifest. Writing is one pass: the
 * manifest, then the listed files in its order. Verifying and installing both go through
 * Verification and differ in whether it gets a game directory to write into. The manifest and the
 * archive's size are checked before the archive is opened, the entries are counted before the
 * first is read, and then each entry is checked while it streams by. An error ends the reading
 * where it shows, so earlier files may be on the disk by then.
 */
#include "sharing/share_archive.h"

#include "core/archive/archive.h"
#include "core/crypto/crypto.h"
#include "core/error.h"
#include "core/files/file_digests.h"
#include "core/files/folders.h"
#include "core/files/names.h"
#include "core/text/text.h"
#include "sharing/share_checks.h"
#include "sharing/share_files.h"

#include <fcntl.h>

#include <algorithm>
#include <set>

namespace fs = std::filesystem;

namespace sharing {
namespace {

constexpr std::string_view manifest_name = "manifest.json", files_folder = "files/";

Error unpacks_too_large() { return Error("Entpacktes Archiv zu groß"); }

/// One reading of an archive. Without a game directory nothing is written.
class Verification {
public:
    Verification(const fs::path& archive, const Manifest& manifest, std::optional<fs::path> game_dir,
                 std::stop_token stop)
        : manifest_(manifest), game_dir_(std::move(game_dir)), stop_(std::move(stop)),
          reader_(open(archive, manifest, stop_)) {}

    // Reads the entries once, in the archive's order. `before_each_file` runs ahead of each entry
    // below "files/", not ahead of the manifest, and an exception from it ends the reading.
    void run(const std::function<void()>& before_each_file = {}) {
        check_entry_count();
        std::set<std::string> names;
        while (const std::optional<ArchiveEntry> entry = reader_.next()) {
            // The limit on a path's length applies without the "files/" before it.
            const bool is_below_files = entry->name.starts_with(files_folder);
            // "files/mods/a.jar" becomes "mods/a.jar", while "manifest.json" stays as it is.
            const std::string path = entry->name.substr(is_below_files ? files_folder.size() : 0);
            validate_relative_path(path);
            // Names are compared in lower case, because "files/A.txt" and "files/a.txt" would be
            // one file on a disk that ignores case.
            if (entry->kind != ArchiveEntry::Kind::file || !names.insert(to_lower(entry->name)).second) {
                throw Error("Ungültiger Archiveintrag");
            }
            const bool is_manifest = entry->name == manifest_name;
            // This is the size stated for the entry. The bytes that really come out are counted in
            // read_entry.
            if (entry->size > (is_manifest ? largest_description : largest_shared_file)) {
                throw Error("Entpackte Datei zu groß");
            }
            if (is_manifest) {
                check_manifest(*entry);
                continue;
            }
            if (!is_below_files) throw Error("Unerwarteter Archiveintrag");
            if (before_each_file) before_each_file();
            take_file(*entry, listed_file(path));
        }
        if (!names.contains(std::string(manifest_name))) throw Error("Unvollständiges Archiv");
    }

private:
    static ArchiveReader open(const fs::path& archive, const Manifest& manifest,
                              const std::stop_token& stop) {
        // Comes first because the later steps rely on the listed paths being distinct and the
        // listed sizes being in range.
        validate_share_manifest(manifest);
        if (file_state(archive).size > largest_share) throw Error("Archiv zu groß");
        return ArchiveReader(archive, stop);
    }

    /// With one entry more than files, none twice and none unlisted, nothing can be missing.
    void check_entry_count() const {
        const std::size_t expected = manifest_.files.size() + 1;
        // A second reader does the counting, so that reader_ still stands before the first entry.
        // With 3 files, 4 entries are expected and the loop gives up at 5, however many follow.
        ArchiveReader counting = reader_.another();
        std::size_t count = 0;
        while (count <= expected && counting.next()) ++count;
        if (count != expected) throw Error("Archiv enthält fehlende/unerwartete Dateien");
    }

    /// Hands on the entry's content, and gives its size.
    std::uint64_t read_entry(std::uint64_t limit, const std::function<void(std::string_view piece)>& seen) {
        std::uint64_t size = 0;
        while (const std::size_t count = reader_.read(buffer_.data(), buffer_.size())) {
            if (stop_.stop_requested()) throw Stopped();
            size += count;
            // Checked before the piece is handed on, so `seen` gets no more than `limit` bytes in
            // all.
            if (size > limit) throw unpacks_too_large();
            seen({buffer_.data(), count});
        }
        return size;
    }

    void check_manifest(const ArchiveEntry& entry) {
        std::string text;
        if (read_entry(largest_description, [&](std::string_view piece) { text += piece; }) > entry.size) {
            throw unpacks_too_large();
        }
        // Compared as records, not as text, so the spacing of the JSON makes no difference.
        if (json::read_record_text<Manifest>(text, json::from_a_stranger) != manifest_) {
            throw Error("Archiv stimmt nicht mit der bestätigten Vorschau überein");
        }
    }

    const SharedFile& listed_file(const std::string& path) const {
        // The spelling must match exactly, case included.
        const auto found = std::ranges::find(manifest_.files, path, &SharedFile::path);
        if (found == manifest_.files.end()) throw Error("Datei fehlt im Manifest");
        return *found;
    }

    void take_file(const ArchiveEntry& entry, const SharedFile& file) {
        Descriptor target;
        if (game_dir_) {
            const fs::path path = *game_dir_ / file.path;
            create_folders(path.parent_path());
            // O_EXCL makes this fail when the path exists already, even as a symbolic link, so
            // nothing is overwritten.
            target = open_file(path, O_WRONLY | O_CREAT | O_EXCL);
        }
        auto keep = [&](std::string_view bytes) {
            // A rewritten file can be many times as large as the listed one.
            kept_ += bytes.size();
            // Bytes count here even when nothing is written, so verifying refuses for size what
            // installing would refuse.
            if (kept_ > largest_share + largest_description) throw unpacks_too_large();
            if (game_dir_) write_all(target.number(), bytes);
        };

        const bool is_looked_into = needs_content_check(file);
        std::string content;
        Digest digest(DigestKind::sha256);
        // Bytes of the listed size still to come. With 10 listed and two pieces of 8, the first
        // passes whole, the second is cut to 2, and read_entry still returns 16, which fails the
        // comparison below.
        std::uint64_t listed_rest = file.sizeBytes;
        const std::uint64_t size = read_entry(largest_shared_file, [&](std::string_view piece) {
            piece = piece.substr(0, listed_rest); // what goes beyond it is only counted
            listed_rest -= piece.size();
            digest.add(piece);
            if (is_looked_into) {
                content += piece;
            } else {
                keep(piece);
            }
        });
        // Both halves are needed: the digest covers no more than the listed bytes, so a surplus
        // shows in the size alone.
        if (size != file.sizeBytes || digest.hex() != file.sha256) throw Error("Dateiprüfsumme stimmt nicht");
        if (size > entry.size) throw unpacks_too_large();
        // The digest is that of the archived bytes, so the content is checked after it. What the
        // check returns is written, and that may differ from what was read.
        if (is_looked_into) keep(check_share_file_content(file, std::move(content), Way::in));
        // Closed by hand, since a failed write may be reported only on closing.
        if (const int error = target.close()) throw SystemError(error);
    }

    // A reference: the caller's manifest must outlive this object.
    const Manifest& manifest_;
    const std::optional<fs::path> game_dir_;
    // Declared before reader_, which is opened with it; members are initialised in this order.
    const std::stop_token stop_;
    ArchiveReader reader_;
    std::vector<char> buffer_ = std::vector<char>(256 << 10);
    std::uint64_t kept_ = 0; // bytes of all files so far
};

} // namespace

void write_share_archive(const fs::path& archive, const Manifest& manifest,
                         const std::function<fs::path(const SharedFile&)>& content_of, std::stop_token stop) {
    ZipWriter writer(archive, std::time(nullptr));
    writer.add_bytes(manifest_name, json::write_compact_json(manifest));
    for (const SharedFile& file : manifest.files) {
        // `content_of` is called right before its file is added, so a caller can use it to check
        // the file at that moment.
        writer.add_file(std::string(files_folder) + file.path, content_of(file), ZipWriter::Method::deflated,
                        stop);
    }
    writer.finish();
}

void verify_share_archive(const fs::path& archive, const Manifest& manifest, std::stop_token stop) {
    Verification(archive, manifest, std::nullopt, std::move(stop)).run();
}

void install_shared_files(const fs::path& archive, const Manifest& manifest, const fs::path& game_dir,
                          const std::function<void()>& before_each_file, std::stop_token stop) {
    // Made here too, so that the folder exists even when the manifest lists no files.
    create_folders(game_dir);
    Verification(archive, manifest, game_dir, std::move(stop)).run(before_each_file);
}

} // namespace sharing
