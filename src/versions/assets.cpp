/*
 * Brings a version's assets into place in two rounds. ensure_assets fetches and parses the index,
 * missing_assets looks at the disk in parallel and keeps what has to be fetched, and fetch
 * downloads that and hands back what failed. The failed ones get a second round, in which an Error
 * is no longer caught. One AssetProgress accompanies all of it and is told of an object when it is
 * found, recognised as a duplicate or fetched, so its count can reach the total.
 */
#include "versions/assets.h"

#include "core/files/files.h"
#include "core/tasks/tasks.h"
#include "versions/minecraft_services.h"

#include <algorithm>
#include <atomic>
#include <thread>
#include <unordered_set>

#include <fcntl.h>
#include <sys/stat.h>

namespace {

using Tell = std::function<void(const LauncherDownloadProgress&)>;

// Here an unknown size is 0, for the sums of the progress; file.expected.size stays empty in that
// case, so that no file is measured against 0.
struct Asset {
    GameFile file;
    std::uint64_t size = 0;
};

/// Counts the assets that are in place and tells every so many.
class AssetProgress {
public:
    // Keeps a reference to `tell`, which therefore has to outlive this object. The first event is
    // sent even when there are no assets at all.
    AssetProgress(std::uint64_t count, std::uint64_t total, const Tell& tell)
        : count_(count), total_(total), tell_(tell) {
        tell_({"assets", "", 0, total, 86});
    }

    // Sends an event at each multiple of told_every and at the last asset, so with 250 assets and
    // 100 the events come at 100, 200 and 250. told_every must not be 0.
    void add(std::uint64_t size, std::uint64_t told_every) {
        std::lock_guard lock(mutex_);
        ++done_;
        bytes_ += size;
        if (done_ % told_every != 0 && done_ != count_) return;
        // The assets take the stretch from 86 to 98. Multiplying before dividing keeps the
        // whole-number steps: 500 of 1000 give 86 + 6000 / 1000 = 92. count_ can't be 0 here, as
        // add is called for objects that it includes.
        const auto percent = static_cast<std::uint32_t>(86 + 12 * done_ / count_);
        tell_({"assets", std::to_string(done_) + "/" + std::to_string(count_) + " Dateien", bytes_, total_,
               std::min(percent, 98u)});
    }

    void tell_repetition(std::size_t files) {
        std::lock_guard lock(mutex_);
        tell_({"assets", std::to_string(files) + " Dateien werden wiederholt…", bytes_, total_, 97});
    }

private:
    const std::uint64_t count_, total_;
    const Tell& tell_;
    std::mutex mutex_; // guards what follows, and keeps the events in their order
    std::uint64_t done_ = 0, bytes_ = 0;
};

/// All assets of the index, in ascending order of their names.
std::vector<AssetObject> read_objects(const json::Object& entries) {
    std::vector<AssetObject> objects;
    objects.reserve(entries.size());
    // An entry that can't be read as an asset is left out, and so it counts neither in the number
    // of files nor in the total size.
    for (const auto& [name, entry] : entries) {
        if (std::optional<AssetObject> object = read_asset_object(entry))
            objects.push_back(std::move(*object));
    }
    return objects;
}

// The first two digits of the digest name the folder, both in the address and on the disk: "ab12…"
// lies at "ab/ab12…". asset_object throws for a digest that isn't 40 hexadecimal digits.
Asset describe(const AssetObject& object, const GameFolders& folders, const std::string& service) {
    Asset asset;
    asset.size = object.size.value_or(0);
    asset.file.path = folders.asset_object(object.hash);
    asset.file.url = service + "/" + object.hash.substr(0, 2) + "/" + object.hash;
    asset.file.expected.size = object.size;
    asset.file.expected.sha1 = object.hash;
    asset.file.persistent = true;
    return asset;
}

/// Looks at thousands of files in a few milliseconds:
/// by their short names, seen from the folder of all assets.
class AssetFolder {
public:
    explicit AssetFolder(const GameFolders& folders)
        : folder_(open((folders.assets() / "objects").c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)) {}

    // Any failure of fstatat counts as missing. Without a known size a file must at least not be
    // empty, the same rule as in file_matches.
    bool holds(const AssetObject& object) const {
        const std::string name = object.hash.substr(0, 2) + "/" + object.hash;
        struct stat file {};
        if (fstatat(folder_.number(), name.c_str(), &file, 0) != 0) return false;
        return object.size ? static_cast<std::uint64_t>(file.st_size) == *object.size : file.st_size > 0;
    }

private:
    Descriptor folder_;
};

/// Counts what is there and gives the rest, each file once.
std::vector<Asset> missing_assets(const std::vector<AssetObject>& objects, const GameFolders& folders,
                                  FileCheck check, AssetProgress& progress, std::stop_token stop) {
    const std::string service = MinecraftServices::read().assetObjects;
    const AssetFolder folder(folders);
    // One char for each object, not vector<bool>: the threads write to neighbouring elements at
    // the same time, and packed bits would share their bytes.
    std::vector<char> whole(objects.size());
    run_parallel(objects.size(), std::thread::hardware_concurrency(), stop,
                 [&](std::size_t i, std::stop_token) {
                     // The cheap look comes first, so that under FileCheck::digest just the files
                     // of the right size are read and hashed.
                     whole[i] = folder.holds(objects[i]) &&
                                (check == FileCheck::size ||
                                 file_matches(describe(objects[i], folders, service).file, check));
                 });
    std::vector<Asset> missing;
    std::unordered_set<std::string_view> seen;
    for (std::size_t i = 0; i < objects.size(); ++i) {
        // Several names may share one digest and thus one file. The first missing one is listed,
        // the others are counted at once, because the count and the total include them too. The
        // loop runs after the parallel part, so `seen` needs no lock.
        if (whole[i] || !seen.insert(objects[i].hash).second)
            progress.add(objects[i].size.value_or(0), 100);
        else
            missing.push_back(describe(objects[i], folders, service));
    }
    return missing;
}

/// Fetches what it can and gives the rest.
std::vector<Asset> fetch(GameDownloads& downloads, std::vector<Asset>& missing, std::size_t parallel,
                         AssetProgress& progress, std::stop_token stop) {
    std::vector<Asset> failed;
    std::mutex mutex; // guards failed
    std::atomic<std::size_t> failures_in_a_row = 0;
    for_each_parallel(missing, parallel, stop, [&](Asset& asset, std::stop_token inner) {
        try {
            // Without a network, thousands of files would each wait for theirs.
            if (failures_in_a_row < parallel) {
                downloads.ensure(asset.file, FileCheck::digest, inner);
                failures_in_a_row = 0;
                return progress.add(asset.size, 25);
            }
        } catch (const SystemError&) {
            throw; // a full disk stays full
        } catch (const Error&) {
            ++failures_in_a_row;
        }
        std::lock_guard lock(mutex);
        // Moves the asset out of `missing`, whose elements are not to be used after this.
        failed.push_back(std::move(asset));
    });
    return failed;
}

} // namespace

void ensure_assets(GameDownloads& downloads, const AssetIndex& index, const GameFolders& folders,
                   std::size_t parallel, FileCheck check, std::stop_token stop, const Tell& tell) {
    const GameFile index_file{folders.asset_index(index.id), index.url, expected_file(index)};
    // The index is checked by its digest whatever `check` says, since all that follows is read
    // from it.
    downloads.ensure(index_file, FileCheck::digest, stop);

    const json::Value content = json::parse(read_file(index_file.path));
    const json::Object* entries = content.find<json::Object>("objects");
    if (entries == nullptr) return;
    const std::vector<AssetObject> objects = read_objects(*entries);
    std::uint64_t total = 0;
    for (const AssetObject& object : objects) total += object.size.value_or(0);

    AssetProgress progress(objects.size(), total, tell);
    std::vector<Asset> missing = missing_assets(objects, folders, check, progress, stop);
    std::vector<Asset> failed = fetch(downloads, missing, parallel, progress, stop);
    if (failed.empty()) return;
    progress.tell_repetition(failed.size());
    for_each_parallel(failed, parallel, stop, [&](Asset& asset, std::stop_token inner) {
        // The first round has already repeated after wrong answers; now such an answer ends the
        // attempts for this file.
        asset.file.persistent = false;
        downloads.ensure(asset.file, FileCheck::digest, inner);
        progress.add(asset.size, 1);
    });
}
