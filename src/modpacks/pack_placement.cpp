/*
 * Gathers a modpack's files in a staging folder before they are moved into the game directory.
 * for_each_file runs the caller's work on the listed files, which may call fetch_file, while the
 * overrides are unpacked beside it. Failures of overrides are kept in unpacked_ until
 * unpacked_override is asked for that one, so it must come after for_each_file. Both kinds end as
 * an Arrival that moves the staged file to its target.
 */
#include "modpacks/pack_placement.h"

#include "content/room.h"
#include "modpacks/mod_archives.h"

namespace fs = std::filesystem;

namespace modpacks {

PackPlacement::PackPlacement(const Context& context, const PackArchive& archive,
                             std::vector<Override> overrides, const fs::path& game_dir)
    : context_(context), archive_(archive), overrides_(std::move(overrides)), folder_(staging_dir(game_dir)),
      unpacked_(overrides_.size()) {}

// The set sorts the paths and merges equal ones, so a target that is both a listed file and an
// override comes once.
std::vector<std::string> PackPlacement::targets_with(const std::vector<ListedFile>& files) const {
    std::set<std::string> targets;
    for (const ListedFile& file : files) targets.insert(file.target);
    for (const Override& each : overrides_) targets.insert(*each.target);
    return {targets.begin(), targets.end()};
}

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

ownership::Arrival PackPlacement::fetch_file(std::size_t index, const ListedFile& file,
                                             std::stop_token stop) {
    // The prefix keeps listed files apart from overrides in the same folder: file 3 is "file-3",
    // override 3 is "3".
    const fs::path place = folder_.path() / ("file-" + std::to_string(index));
    ownership::Arrival arrival{file.wanted(), FileChange::MoveOf{place}};
    try {
        arrival.digests = download(file, place, stop).keep();
    } catch (const SystemError& error) {
        throw Error(file.name + not_stored + error.what());
    }
    return arrival;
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
    http::Destination destination{target, http::expected_digest(file.digest)};
    // Without a known digest the size and a look at the content have to do. A size of 0 counts as
    // untold and isn't checked.
    if (!is_known_digest(file.digest)) {
        if (file.size != 0) destination.expected.size = file.size;
        destination.expected.also.sha1 = true;
        destination.check = [&](const fs::path& received) { content::check_content(received, file.target); };
    }
    try {
        return silent_.download(context_.content.access, file.url, destination, stop,
                                content::Addresses::only_public);
    } catch (const http::WrongFile&) {
        throw Error("Prüfsumme stimmt nicht für " + file.name);
    } catch (const SystemError&) {
        // Goes on unchanged to fetch_file, which words it as a failure to store and not as a
        // failed download.
        throw;
    } catch (const Error& error) {
        throw Error(file.name + " konnte nicht heruntergeladen werden: " + error.what());
    }
}

void PackPlacement::unpack_overrides(std::stop_token stop) {
    const std::size_t limit = context_.content.access.write_concurrency_limit(4);
    run_parallel(overrides_.size(), limit, stop, [&](std::size_t index, std::stop_token inner) {
        // They tell whether the very file is there already, and the platforms what it is.
        RunningDigests digests({.sha1 = true, .sha512 = ownership::is_content(*overrides_[index].target)});
        try {
            archive_.extract(overrides_[index].entry, folder_.path() / std::to_string(index), inner,
                             [&](std::string_view piece) { digests.add(piece); });
        } catch (const Error& error) {
            // Kept instead of thrown, so that one bad override doesn't end the unpacking of the
            // others.
            unpacked_[index].error = error.what();
        }
        // Each task writes only its own slot, and the constructor gave unpacked_ its full size, so
        // no lock is needed. After a failure the digests cover just a part, but unpacked_override
        // throws before it reads them.
        unpacked_[index].digests = digests.finish();
    });
}

ownership::Arrival PackPlacement::unpacked_override(std::size_t index) const {
    const std::string& target = *overrides_[index].target;
    if (unpacked_[index].error) throw Error(target + not_stored + *unpacked_[index].error);
    return {{target, unpacked_[index].digests, {}},
            FileChange::MoveOf{folder_.path() / std::to_string(index)}};
}

} // namespace modpacks
