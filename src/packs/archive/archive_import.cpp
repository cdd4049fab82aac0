/*
 * Reads a pack archive, either to describe it or to make a new pack from it. The reader counts the
 * entries, takes each one in turn as manifest text or as digests, and leaves the verdict on the
 * whole to check_portable. A preview gives it no store, so only digests remain; an import lets the
 * files flow into the store of a folder still in the making. That folder is filled first, then
 * gets its place under the new pack's id, and is recorded last.
 */
#include "packs/archive/sync_archive.h"

#include "core/archive/archive.h"
#include "core/files/folders.h"
#include "core/files/names.h"
#include "core/text/text.h"
#include "packs/archive/portable.h"
#include "packs/data/data_paths.h"
#include "packs/store/pack_store.h"
#include "platform/foundation.h"

#include <array>

namespace fs = std::filesystem;

namespace packs {
namespace {

using Sink = ContentStore::Sink;

/// Reads an archive once. With a store, its files go there on the way.
class SyncArchiveReader {
public:
    SyncArchiveReader(const fs::path& path, const ContentStore* store, std::stop_token stop)
        : archive_(path, stop), store_(store), stop_(std::move(stop)) {}

    Portable read_sync_archive() {
        // A separate reader does the counting, so an archive with too many entries is refused
        // before the first one is unpacked or stored.
        ArchiveReader counted = archive_.another();
        for (std::size_t count = 0; counted.next();) {
            if (++count > most_archive_entries) throw Error("Zu viele Archiveinträge");
        }
        while (const std::optional<ArchiveEntry> entry = archive_.next()) take(*entry);
        if (!manifest_) throw Error("manifest.json fehlt");

        // find() moves the same reader that the loop above uses, so contents can be asked for only
        // once that loop is through.
        files_.read = [&](const std::string& hash) {
            archive_.find(archive_name_of(hash));
            return archive_.read_all(largest_list);
        };
        // A cleaned form is added beside the file as it was unpacked; fill() removes the latter.
        // Without a store, check_portable still works out the new hash but the bytes are dropped.
        if (store_) files_.stored_anew = [&](std::string_view bytes) { store_->add_bytes(bytes, stop_); };
        return check_portable(json::read_record_text<Portable>(*manifest_, json::from_a_stranger), files_);
    }

private:
    // Takes one entry, checking its name, kind and stated size before any of it is unpacked. A
    // folder entry lands in `by_name` like a file, where check_portable holds it to the same
    // rules.
    void take(const ArchiveEntry& entry) {
        validate_relative_path(entry.kind == ArchiveEntry::Kind::folder ? entry.name + "/" : entry.name);
        const bool is_manifest = entry.name == portable_manifest;
        const bool is_repeated = is_manifest ? manifest_.has_value() : files_.by_name.contains(entry.name);
        if (entry.kind == ArchiveEntry::Kind::link || is_repeated)
            throw Error("Verknüpfung oder doppelter Archiveintrag");
        const std::uint64_t limit = is_manifest ? largest_list : largest_file;
        // An entry may state no size, which passes here as 0. unpack() counts the real bytes in
        // either case.
        if (entry.size.value_or(0) > limit) throw Error("Archiveintrag zu groß");

        if (is_manifest) {
            // emplace() comes before the reading, so even an empty manifest counts as present and
            // a second one as repeated.
            unpack(limit, [&text = manifest_.emplace()](std::string_view piece) { text += piece; });
        } else if (store_) {
            // The digests come from the bytes, not from the entry's name. Whether the two agree is
            // for check_portable to say.
            files_.by_name[entry.name] = store_->add_stream([&](const Sink& sink) { unpack(limit, sink); });
        } else {
            RunningDigests digests({.sha256 = true});
            unpack(limit, [&](std::string_view piece) { digests.add(piece); });
            files_.by_name[entry.name] = digests.finish();
        }
    }

    // Passes on pieces of up to 128 KiB, until read() gives 0. Both limits are tested before a
    // piece reaches the sink, so the one that crosses a limit is never stored. `total_` runs on
    // across all entries, while `size` starts anew for each.
    void unpack(std::uint64_t limit, const Sink& sink) {
        std::array<char, 128 << 10> buffer;
        std::uint64_t size = 0;
        while (const std::size_t count = archive_.read(buffer.data(), buffer.size())) {
            size += count;
            total_ += count;
            if (size > limit || total_ > largest_pack) throw Error("Archiv überschreitet das Größenlimit");
            sink({buffer.data(), count});
        }
    }

    // Declared before `stop_`, and so initialised first: it gets its copy of the stop token before
    // the constructor moves that away.
    ArchiveReader archive_;
    const ContentStore* const store_;
    const std::stop_token stop_;
    std::uint64_t total_ = 0;
    std::optional<std::string> manifest_;
    ArchivedFiles files_;
};

// Expects a folder that nobody else uses yet, as it removes from the store whatever the manifest
// does not name.
void fill(const PackFolder& folder, const fs::path& archive, const std::stop_token& stop) {
    create_folders(folder.files.folder());
    // The hashes in the result are already those of the stored forms. If file A was cleaned into
    // B, both lie in the store now, but hashes() gives only B.
    Portable portable = SyncArchiveReader(archive, &folder.files, stop).read_sync_archive();
    // Of a file that was cleaned, only the clean form stays.
    const std::set<std::string> hashes = portable.hashes();
    for (const FolderEntry& file : list_folder(folder.files.folder())) {
        if (!hashes.contains(file.name)) remove_folder(folder.files.path_of(file.name));
    }
    // Overrides whatever strategy the archive brought, and has to happen before the manifest is
    // saved.
    for (DataEntry& entry : portable.data.entries) entry.strategy = "keep";
    portable.pack.applyOnLaunch = false; // it would run a stranger's jars unasked
    folder.save_prepared_pack(portable.pack);
    folder.save_data_manifest(portable.data);
}

} // namespace

// Runs the same checks as an import, so a bad archive throws here too. The first number counts all
// entries of the pack, templates included; the second counts the data files, which get one line
// each.
std::string preview_sync_archive(const fs::path& archive, std::stop_token stop) {
    const Portable portable = SyncArchiveReader(archive, nullptr, std::move(stop)).read_sync_archive();
    std::vector<std::string> lines;
    for (const DataEntry& entry : portable.data.entries) {
        lines.push_back(entry.path + " · " + entry.category + " · " + std::to_string(entry.size) +
                        " Bytes · " + entry.gameVersion + " / " + entry.loader);
    }
    return std::to_string(portable.pack.mods.size()) + " Projekteinträge, " + std::to_string(lines.size()) +
           " eigene Dateien. Neues unabhängiges Pack; keine Profile werden verändert.\n" + join(lines, "\n");
}

SyncPack import_sync_archive(const Context& context, const fs::path& archive, const std::string& name,
                             std::stop_token stop) {
    const fs::path parent = context.store.prepared_packs_dir();
    std::optional<SyncPack> pack; // nobody knows it before it is whole, so there is nothing to lock
    try {
        FolderInMaking making(parent);
        fill(PackFolder(name, making.path(), context.base.digests), archive, stop);
        // Comes after fill(), so a refused archive uses up no new pack.
        pack = context.store.new_sync_pack(name);
        making.appear_as(pack->id, stop);
        // The list names the pack only once its folder is whole.
        context.store.ensure_sync_pack_record(*pack);
        return *pack;
    } catch (const Error&) {
        std::error_code ignored;
        // Needed when the folder has already appeared but recording the pack failed. If it never
        // appeared there is nothing to remove. An error in this clean-up is ignored, so that the
        // caller gets the first one.
        if (pack) fs::remove_all(parent / pack->id, ignored);
        throw;
    }
}

} // namespace packs
