#include "versions/assets.h"

#include "core/files/files.h"
#include "core/tasks/tasks.h"
#include "versions/minecraft_services.h"

#include <algorithm>
#include <atomic>
#include <thread>
#include <unordered_set>

namespace {

using Tell = std::function<void(const LauncherDownloadProgress&)>;

struct Asset {
    GameFile file;
    std::uint64_t size = 0;
};

/// Counts the assets that are in place and tells every so many.
class AssetProgress {
public:
    AssetProgress(std::uint64_t count, std::uint64_t total, const Tell& tell)
        : count_(count), total_(total), tell_(tell) {
        tell_({"assets", "", 0, total, 86});
    }

    void add(const Asset& asset, std::uint64_t told_every) {
        std::lock_guard lock(mutex_);
        ++done_;
        bytes_ += asset.size;
        if (done_ % told_every != 0 && done_ != count_) return;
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
std::vector<Asset> read_asset_index(const json::Value& index, const GameFolders& folders) {
    const json::Value* objects = index.find("objects");
    const json::Object* list = objects != nullptr ? objects->get<json::Object>() : nullptr;
    std::vector<Asset> assets;
    if (list == nullptr) return assets;
    const std::string service = MinecraftServices::read().assetObjects + "/";
    assets.reserve(list->size());
    for (const auto& [name, entry] : *list) {
        const std::optional<AssetObject> object = read_asset_object(entry);
        if (!object) continue;
        Asset asset;
        asset.size = object->size.value_or(0);
        asset.file.path = folders.asset_object(object->hash);
        asset.file.url = service + object->hash.substr(0, 2) + "/" + object->hash;
        asset.file.expected.size = object->size;
        asset.file.expected.sha1 = object->hash;
        asset.file.persistent = true;
        assets.push_back(std::move(asset));
    }
    return assets;
}

/// Counts what is there and gives the rest, each file once.
std::vector<Asset> missing_assets(std::vector<Asset>& assets, Check check, AssetProgress& progress,
                                  std::stop_token stop) {
    std::vector<char> whole(assets.size());
    run_parallel(assets.size(), std::thread::hardware_concurrency(), stop,
                 [&](std::size_t i, std::stop_token) { whole[i] = file_matches(assets[i].file, check); });
    std::vector<Asset> missing;
    std::unordered_set<std::string> seen;
    for (std::size_t i = 0; i < assets.size(); ++i) {
        if (whole[i] || !seen.insert(assets[i].file.expected.sha1).second)
            progress.add(assets[i], 100);
        else
            missing.push_back(std::move(assets[i]));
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
                downloads.ensure(asset.file, Check::digest, inner);
                failures_in_a_row = 0;
                return progress.add(asset, 25);
            }
        } catch (const Stopped&) {
            throw;
        } catch (const SystemError&) {
            throw; // a full disk stays full
        } catch (const Error&) {
            ++failures_in_a_row;
        }
        std::lock_guard lock(mutex);
        failed.push_back(std::move(asset));
    });
    return failed;
}

} // namespace

void ensure_assets(GameDownloads& downloads, const AssetIndex& index, const GameFolders& folders,
                   std::size_t parallel, Check check, std::stop_token stop, const Tell& tell) {
    GameFile index_file{folders.asset_index(index.id), index.url, {}};
    if (index.size > 0) index_file.expected.size = index.size;
    index_file.expected.sha1 = index.sha1;
    downloads.ensure(index_file, Check::digest, stop);

    const json::Value content = json::parse(read_file(index_file.path));
    if (content.find("objects") == nullptr || content.find("objects")->get<json::Object>() == nullptr) return;
    std::vector<Asset> assets = read_asset_index(content, folders);
    std::uint64_t total = 0;
    for (const Asset& asset : assets) total += asset.size;

    AssetProgress progress(assets.size(), total, tell);
    std::vector<Asset> missing = missing_assets(assets, check, progress, stop);
    std::vector<Asset> failed = fetch(downloads, missing, parallel, progress, stop);
    if (failed.empty()) return;
    progress.tell_repetition(failed.size());
    for_each_parallel(failed, parallel, stop, [&](Asset& asset, std::stop_token inner) {
        asset.file.persistent = false;
        downloads.ensure(asset.file, Check::digest, inner);
        progress.add(asset, 1);
    });
}
