#include "modpacks/pack_placement.h"

#include "content/room.h"
#include "modpacks/mod_archives.h"
#include "modpacks/pack_paths.h"

namespace fs = std::filesystem;

namespace modpacks {
namespace {

const std::string not_stored = " konnte nicht gespeichert werden: ";

template <class Body>
void naming_when_not_stored(const ListedFile& file, Body body) {
    try {
        body();
    } catch (const SystemError& error) {
        throw Error(file.name + not_stored + error.what());
    }
}

} // namespace

PackPlacement::PackPlacement(const Context& context, const PackArchive& archive,
                             std::vector<Override> overrides, fs::path game_dir)
    : context_(context), archive_(archive), overrides_(std::move(overrides)), game_dir_(std::move(game_dir)),
      unpacked_(game_dir_), unpacking_errors_(overrides_.size()) {}

void PackPlacement::for_each_file(const std::vector<ListedFile>& files, std::stop_token stop,
                                  const std::function<void(std::size_t index, std::stop_token stop)>& work,
                                  const std::function<void(std::size_t index)>& finished) {
    std::vector<std::string> targets;
    for (const ListedFile& file : files) targets.push_back(file.target);
    const std::size_t limit = context_.content.access.write_concurrency_limit(16);
    run_together(stop,
                 {[&](std::stop_token inner) { place_side_by_side(targets, limit, inner, work, finished); },
                  [&](std::stop_token inner) { unpack_overrides(inner); }});
}

void PackPlacement::place_file(const ListedFile& file, std::stop_token stop) {
    const fs::path target = game_dir_ / file.target;
    if (has_digest(context_.base.digests, target, file.digest, stop)) return;
    naming_when_not_stored(file, [&] {
        create_folders(target.parent_path());
        context_.base.digests.remember(target, download(file, target, stop).keep());
    });
}

fs::path PackPlacement::fetched_path(std::size_t index) const {
    return unpacked_.path() / ("file-" + std::to_string(index));
}

void PackPlacement::fetch_file(std::size_t index, const ListedFile& file, std::stop_token stop) {
    if (has_digest(context_.base.digests, game_dir_ / file.target, file.digest, stop)) return;
    naming_when_not_stored(file, [&] { download(file, fetched_path(index), stop).keep(); });
}

void PackPlacement::place_fetched_file(std::size_t index, const ListedFile& file,
                                       std::stop_token stop) const {
    if (!path_exists(fetched_path(index), Links::not_followed)) return; // it was in place already
    naming_when_not_stored(file,
                           [&] { move_into_place(fetched_path(index), game_dir_ / file.target, stop); });
}

http::ReceivedFile PackPlacement::download(const ListedFile& file, const fs::path& target,
                                           std::stop_token stop) {
    if (file.on_curseforge) {
        try {
            return context_.content.curseforge_files.download_curseforge_file(*file.on_curseforge, target,
                                                                              stop);
        } catch (const http::WrongFile& wrong) {
            throw Error(file.name + ": " + wrong.what());
        }
    }
    http::Expected expected = http::expected_digest(file.digest);
    if (!is_known_digest(file.digest) && file.size != 0) expected.size = file.size;
    try {
        return silent_.download(context_.content.access, file.url, {target, expected}, stop,
                                content::Addresses::only_public);
    } catch (const http::WrongFile&) {
        throw Error("Prüfsumme stimmt nicht für " + file.name);
    } catch (const SystemError&) {
        throw;
    } catch (const Error& error) {
        throw Error(file.name + " konnte nicht heruntergeladen werden: " + error.what());
    }
}

void PackPlacement::unpack_overrides(std::stop_token stop) {
    const std::size_t limit = context_.content.access.write_concurrency_limit(4);
    run_parallel(overrides_.size(), limit, stop, [&](std::size_t index, std::stop_token inner) {
        try {
            archive_.extract(overrides_[index].entry, unpacked_.path() / std::to_string(index), inner);
        } catch (const Error& error) {
            unpacking_errors_[index] = error.what();
        }
    });
}

void PackPlacement::check_overrides() const {
    for (std::size_t index = 0; index < overrides_.size(); ++index) {
        if (unpacking_errors_[index])
            throw Error(*overrides_[index].target + not_stored + *unpacking_errors_[index]);
    }
}

void PackPlacement::place_override(std::size_t index, std::stop_token stop) const {
    if (stop.stop_requested()) throw Stopped();
    const std::string& target = *overrides_[index].target;
    with_prefix(target + not_stored, [&] {
        if (unpacking_errors_[index]) throw Error(*unpacking_errors_[index]);
        move_into_place(unpacked_.path() / std::to_string(index), game_dir_ / target, stop);
    });
}

} // namespace modpacks
