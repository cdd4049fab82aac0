#include "content/mandatory_mods.h"

#include "content/file_checks.h"
#include "content/installed_content.h"
#include "content/modrinth_records.h"
#include "content/torvane_records.h"
#include "core/files/folders.h"
#include "core/text/text.h"

#include <unistd.h>

#include <algorithm>

namespace fs = std::filesystem;

namespace {

struct GameOfFiles {
    std::string version, loader;
};

} // namespace

template <>
struct json::Describe<GameOfFiles> {
    static constexpr Field fields[] = {field<&GameOfFiles::version>(), field<&GameOfFiles::loader>()};
    static constexpr Info info{"GameOfFiles", fields};
};

namespace content {
namespace {

/// By the file's name.
using Owners = std::map<std::string, std::string>;
using AwaitedDigests = std::map<std::string, std::string>;

struct Run {
    std::vector<const MandatoryMod*> placed; // their files are as the list wants them
    std::vector<const MandatoryMod*> failed; // required, but not looked up or not fetched
};

/// What is noted of the required files that the launcher has put into a profile.
class RequiredRecord {
public:
    RequiredRecord(Foundation& base, const InstalledContent& installed)
        : base_(base), installed_(installed),
          owners_(installed.own_folder / "torvane_required_owners.json", base.clock, base.log),
          awaited_(installed.own_folder / "torvane_required_awaited.json", base.clock, base.log),
          game_(installed.own_folder / "torvane_required_game.json", base.clock, base.log) {}

    /// Those that are there.
    Owners load(std::stop_token stop) const {
        Owners noted = owners_.load(), files;
        AwaitedDigests awaited = awaited_.load();
        for (const std::string& name : installed_.load_required_mod_files()) {
            const std::optional<std::string> filename = last_path_part(name);
            // What has another digest is no file that came, but one of the user's.
            if (filename && file_matches_checksum(base_.digests, installed_.game_dir / "mods" / *filename,
                                                  awaited[*filename], stop))
                files[*filename] = noted[*filename];
        }
        return files;
    }

    /// An older launcher hasn't noted which it is.
    bool is_for_another_game(const GameFilter& game) const {
        const GameOfFiles noted = game_.load();
        return !noted.version.empty() && GameFilter{noted.version, noted.loader} != game;
    }

    /// Adds those that are about to come, so that the next run knows them should the launcher end meanwhile.
    void add_awaited(const Owners& before, const MandatoryList& list) const {
        Owners files = before;
        AwaitedDigests awaited;
        for (const MandatoryMod& mod : list.mods) {
            if (!mod.required || mod.filename.empty() || mod.url.empty() ||
                path_exists(installed_.game_dir / "mods" / mod.filename, Links::followed))
                continue;
            files[mod.filename] = mod.owner;
            awaited[mod.filename] = mod.expected.sha512 + mod.expected.sha256; // it has one of them at most
        }
        if (awaited.empty() && !path_exists(awaited_.file(), Links::not_followed)) return;
        pass_over_errors([&] {
            // Those of an earlier run stay: the launcher may end before their names are dropped.
            awaited_.change([&](AwaitedDigests& stored) {
                std::erase_if(stored, [&](const auto& file) { return before.contains(file.first); });
                awaited.merge(stored);
                stored = awaited;
            });
            write(names_of(files), files);
        });
    }

    /// When nothing is awaited any more.
    void save(const std::vector<std::string>& names, const Owners& owners, const GameFilter& game) const {
        pass_over_errors([&] {
            write(names, owners);
            game_.change([&](GameOfFiles& stored) {
                stored = names.empty() ? GameOfFiles() : GameOfFiles{game.game_version, game.loader};
            });
            remove_folder(awaited_.file());
        });
    }

    static std::vector<std::string> names_of(const Owners& files) {
        std::vector<std::string> names;
        for (const auto& [filename, owner] : files) names.push_back(filename);
        return names;
    }

private:
    void write(const std::vector<std::string>& names, const Owners& owners) const {
        owners_.change([&](Owners& stored) { stored = owners; });
        JsonStore<std::vector<std::string>>(installed_.required_mods_path(), base_.clock, base_.log)
            .change([&](std::vector<std::string>& stored) { stored = names; });
    }

    Foundation& base_;
    const InstalledContent& installed_;
    const JsonStore<Owners> owners_;
    const JsonStore<AwaitedDigests> awaited_;
    const JsonStore<GameOfFiles> game_;
};

/// "sodium-fabric-" of "Sodium-Fabric-0.5.8.jar".
std::string name_before_version(const std::string& filename) {
    return to_lower_ascii(filename.substr(0, filename.find_first_of("0123456789")));
}

/// Whether a file of the last run has to stand in for one that couldn't be had in this one.
bool stands_in(const std::string& filename, const Owners& before, const Run& run) {
    const auto is_its_file = [&](const MandatoryMod* mod, const auto& file) {
        return file.first == mod->filename || (!mod->owner.empty() && file.second == mod->owner);
    };
    const auto& file = *before.find(filename);
    if (std::ranges::any_of(run.failed, [&](const MandatoryMod* mod) { return is_its_file(mod, file); }))
        return true;
    if (!file.second.empty()) return false;

    // Nobody has noted whose it is. It may belong to a failed mod that has no other file, unless its name
    // shows that one of this run has taken its place.
    const auto has_no_file = [&](const MandatoryMod* mod) {
        return std::ranges::none_of(before, [&](const auto& other) { return is_its_file(mod, other); });
    };
    const auto has_replaced_it = [&](const MandatoryMod* mod) {
        return !before.contains(mod->filename) &&
               name_before_version(mod->filename) == name_before_version(filename);
    };
    return std::ranges::any_of(run.failed, has_no_file) && std::ranges::none_of(run.placed, has_replaced_it);
}

/// Removes the files of the last run that nobody claims any more, and records those of this one.
void clean_up_and_record(const RequiredRecord& record, const Owners& before, const fs::path& folder,
                         const MandatoryList& list, const Run& run) {
    std::vector<std::string> recorded, unclaimed;
    Owners owners;
    for (const MandatoryMod* mod : run.placed) {
        if (!mod->required) continue;
        recorded.push_back(mod->filename);
        owners[mod->filename] = mod->owner;
    }
    for (const auto& [filename, owner] : before) {
        if (std::ranges::count(run.placed, filename, &MandatoryMod::filename) > 0) continue;
        const bool stays = stands_in(filename, before, run);
        (stays ? recorded : unclaimed).push_back(filename);
        if (stays) owners[filename] = owner;
    }
    // A list that demands nothing is more likely a fault of the service than the end of all mandatory mods,
    // unless those that are there are for another game.
    if (recorded.empty() && std::ranges::none_of(list.mods, &MandatoryMod::has_no_version) &&
        !record.is_for_another_game(list.game))
        return record.save(RequiredRecord::names_of(before), before, list.game);

    for (const std::string& filename : unclaimed) {
        const bool is_written_anew = std::ranges::any_of(run.placed, [&](const MandatoryMod* mod) {
            return is_same_file(folder / mod->filename, folder / filename);
        });
        if (!is_written_anew) unlink((folder / filename).c_str());
    }
    record.save(recorded, owners, list.game);
}

} // namespace

MandatoryMods::Answer MandatoryMods::ask(const GameFilter& game) {
    const std::lock_guard lock(mutex_);
    std::erase_if(under_way_, [](const auto& question) { return question.second->is_set(); });
    if (!under_way_.contains(game))
        under_way_.emplace(game, run_apart(base_.tasks, [this, game](std::stop_token quitting) {
                               return fetch_list(game, quitting);
                           }));
    return under_way_.at(game);
}

MandatoryList MandatoryMods::fetch_list(const GameFilter& game, std::stop_token stop) const {
    const auto answer = catalog_.fetch_mandatory_mods_list(game, stop, time_limit_before_launch);
    if (!answer) return {game, {}, false};
    const std::vector<MandatoryModEntry>& entries = *answer;
    MandatoryList list{game, std::vector<MandatoryMod>(entries.size())};
    // Wide enough that a silent Modrinth costs its time limit once.
    constexpr std::size_t lookups_at_once = 32;
    run_parallel(entries.size(), lookups_at_once, stop, [&](std::size_t i, std::stop_token inner) {
        const MandatoryModEntry& entry = entries[i];
        MandatoryMod& mod = list.mods[i];
        if (entry.modrinthProjectId) {
            mod = find_on_modrinth(*entry.modrinthProjectId, game, inner);
        } else {
            if (!entry.name.value_or("").empty()) mod.owner = "name:" + *entry.name;
            mod.filename = last_path_part(entry.filename).value_or("");
            mod.url = entry.downloadUrl.value_or("");
            mod.expected.sha256 = entry.sha256.value_or("");
        }
        mod.required = entry.required;
    });
    return list;
}

MandatoryMod MandatoryMods::find_on_modrinth(const std::string& project_id, const GameFilter& game,
                                             std::stop_token stop) const {
    MandatoryMod mod{"modrinth:" + project_id};
    try {
        const ModrinthVersion version = modrinth_.pick_modrinth_version(project_id, game, "stable", stop);
        if (const ModrinthFile* file = version.main_file()) {
            mod.filename = last_path_part(file->filename).value_or("");
            mod.url = file->url;
            mod.expected.sha512 = file->hashes.sha512.value_or("");
        }
    } catch (const NoFittingVersion&) {
        mod.has_no_version = true;
    } catch (const Error&) {
        // It has no file name then, and counts as failed.
    }
    return mod;
}

bool MandatoryMods::is_in_place(const MandatoryMod& mod, const fs::path& file, std::stop_token stop) const {
    const std::string& sha256 = mod.expected.sha256;
    const std::string& sha512 = mod.expected.sha512;
    try {
        if (sha256.empty() && sha512.empty())
            return is_jar_or_zip(file) ? opens_as_zip(file) : path_exists(file, Links::followed);
        const Digests made =
            base_.digests.of(file, {.sha256 = !sha256.empty(), .sha512 = !sha512.empty()}, stop);
        return (sha256.empty() || equal_ignoring_ascii_case(made.sha256, sha256)) &&
               (sha512.empty() || equal_ignoring_ascii_case(made.sha512, sha512));
    } catch (const SystemError&) {
        return false;
    }
}

std::uint32_t MandatoryMods::apply(const std::string& profile_id, const MandatoryList& list,
                                   std::stop_token stop) {
    const Profiles::AtWork work = profiles_.take_turn(profile_id, stop);
    // The user has given it another game meanwhile: its next launch brings that one's mods.
    if (GameFilter::of(work.profile) != list.game) return 0;
    const InstalledContent installed(base_, profile_id, work.game_dir);
    const fs::path folder = work.game_dir / "mods";
    create_folders(folder);
    if (!list.is_known) return 0;
    const RequiredRecord record(base_, installed);
    const Owners before = record.load(stop);
    record.add_awaited(before, list);

    std::atomic<std::uint32_t> written = 0;
    std::vector<char> is_placed(list.mods.size());
    OneAtATime files; // two entries may name one
    run_parallel(list.mods.size(), access_.write_concurrency_limit(16), stop,
                 [&](std::size_t i, std::stop_token inner) {
                     const MandatoryMod& mod = list.mods[i];
                     if (mod.filename.empty() || mod.url.empty()) return;
                     const fs::path target = folder / mod.filename;
                     const OneAtATime::Turn turn = files.wait_for(target, inner);
                     pass_over_errors([&] {
                         if (!is_in_place(mod, target, inner)) {
                             http::ReceivedFile file =
                                 access_.download_with_retries(mod.url, {target, mod.expected}, inner);
                             file.file().flush_to_disk(); // the file that it replaces is about to go
                             base_.digests.remember(target, file.keep());
                             ++written;
                         }
                         is_placed[i] = true;
                     });
                 });

    Run run;
    for (std::size_t i = 0; i < list.mods.size(); ++i) {
        const MandatoryMod& mod = list.mods[i];
        if (is_placed[i])
            run.placed.push_back(&mod);
        else if (mod.required && !mod.has_no_version && !(mod.owner.empty() && mod.filename.empty()))
            run.failed.push_back(&mod);
    }
    clean_up_and_record(record, before, folder, list, run);
    return written;
}

std::uint32_t MandatoryMods::sync_mandatory_mods(const Profile& profile, std::stop_token stop) {
    if (profile.loader == ModLoader::vanilla) return 0;
    return apply(profile.id, *ask(GameFilter::of(profile))->wait(stop), stop);
}

} // namespace content
