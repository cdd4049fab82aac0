#include "content/mandatory_mods.h"

#include "content/file_checks.h"
#include "content/installed_content.h"
#include "content/modrinth_records.h"
#include "content/torvane_records.h"
#include "core/files/folders.h"
#include "core/http/address.h"
#include "core/text/text.h"
#include "ownership/game_files.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace {

/// What else is kept of the required files.
struct RequiredFilesNotes {
    std::string version, loader;        // of the game that they are for
    std::vector<std::string> laidThere; // before the maker demanded them: they stay when he no longer does
    std::vector<std::string> offered; // not required: they are nobody's, but no build of the player's either

    /// Unless it is the player's.
    void add_offered(const std::string& filename) {
        if (std::ranges::count(laidThere, filename) + std::ranges::count(offered, filename) == 0)
            offered.push_back(filename);
    }
};

} // namespace

template <>
struct json::Describe<RequiredFilesNotes> {
    using R = RequiredFilesNotes;
    static constexpr Field fields[] = {field<&R::version>(), field<&R::loader>(), field<&R::laidThere>(),
                                       field<&R::offered>().defaulted()};
    static constexpr Info info{"RequiredFilesNotes", fields};
};

namespace content {
namespace {

using ownership::Fate;
using Kind = ownership::Bringer::Kind;

/// Wide enough that a silent service costs its time limit once.
constexpr std::size_t questions_at_once = 32;

/// By the file's name.
using Owners = std::map<std::string, std::string>;

/// The required files of a profile.
struct Required {
    Owners owners;
    RequiredFilesNotes notes;

    bool has(const std::string& filename) const { return owners.contains(filename); }
    void add(const MandatoryMod& mod) { owners[mod.filename] = mod.owner; }
};

class RequiredRecord {
public:
    RequiredRecord(Foundation& base, const InstalledContent& installed)
        : installed_(installed), names_(installed.required_mods_path(), base.clock, base.log),
          owners_(installed.own_folder / "torvane_required_owners.json", base.clock, base.log),
          notes_(installed.own_folder / "torvane_required_game.json", base.clock, base.log) {}

    /// Those that are there.
    Required load() const {
        Required required{{}, notes_.load()};
        std::erase_if(required.notes.offered, [&](const std::string& name) {
            const std::string path = "mods/" + name;
            return !path_exists(installed_.game_dir / path, Links::followed) &&
                   !path_exists(installed_.game_dir / ownership::switched_off(path), Links::followed);
        });
        Owners noted = owners_.load();
        for (const std::string& name : names_.load()) {
            const std::optional<std::string> filename = last_path_part(name);
            if (filename && path_exists(installed_.game_dir / "mods" / *filename, Links::followed))
                required.owners[*filename] = noted[*filename];
        }
        return required;
    }

    /// So that the record changes together with the files.
    void add_to(ownership::Change& change, const Required& required) const {
        std::vector<std::string> names;
        for (const auto& [filename, owner] : required.owners) names.push_back(filename);
        RequiredFilesNotes notes = required.notes;
        std::erase_if(notes.laidThere, [&](const std::string& name) { return !required.has(name); });
        std::erase_if(notes.offered, [&](const std::string& name) { return required.has(name); });
        add(change, notes_, notes);
        add(change, owners_, required.owners);
        add(change, names_, names);
    }

private:
    template <class T>
    static void add(ownership::Change& change, const JsonStore<T>& store, const T& value) {
        const StoreLock lock = store.lock();
        const std::string text = json::write_pretty_json(value);
        if (text == json::write_pretty_json(store.read_or_set_aside().value_or(T{}))) return;
        change.files.push_back({store.file(), FileChange::Bytes{text}});
    }

    const InstalledContent& installed_;
    const JsonStore<std::vector<std::string>> names_;
    const JsonStore<Owners> owners_;
    const JsonStore<RequiredFilesNotes> notes_;
};

struct Run {
    std::vector<const MandatoryMod*> placed; // their files are as the list wants them
    std::vector<const MandatoryMod*> failed; // required, but not looked up or not fetched
    bool another_stands = false;             // for one of them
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

/// The mod's file, as far as its place and its bytes are known.
ownership::Wanted wanted_by(const MandatoryMod& mod) {
    return {"mods/" + mod.filename,
            ownership::published_digest(mod.expected.sha512 + mod.expected.sha256), // it has one at most
            {}};
}

Kind bringer_of(const MandatoryMod& mod) { return mod.required ? Kind::mandatory : Kind::recommended; }

/// Two entries may name one file.
std::vector<MandatoryMod> each_file_once(const std::vector<MandatoryMod>& mods) {
    std::vector<MandatoryMod> once;
    for (const MandatoryMod& mod : mods) {
        const auto same = std::ranges::find(once, mod.filename, &MandatoryMod::filename);
        if (mod.filename.empty() || same == once.end())
            once.push_back(mod);
        else
            same->required |= mod.required;
    }
    return once;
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
    run_parallel(entries.size(), questions_at_once, stop, [&](std::size_t i, std::stop_token inner) {
        const MandatoryModEntry& entry = entries[i];
        MandatoryMod& mod = list.mods[i];
        if (entry.modrinthProjectId) {
            mod = find_on_modrinth(*entry.modrinthProjectId, game, inner);
        } else {
            if (!entry.name.value_or("").empty()) mod.owner = "name:" + *entry.name;
            mod.filename = last_path_part(entry.filename).value_or("");
            mod.url = entry.downloadUrl.value_or("");
            mod.project = project_named_in(mod.url);
            mod.expected.sha256 = entry.sha256.value_or("");
        }
        mod.required = entry.required;
    });
    return list;
}

MandatoryMod MandatoryMods::find_on_modrinth(const std::string& project_id, const GameFilter& game,
                                             std::stop_token stop) const {
    MandatoryMod mod{"modrinth:" + project_id};
    mod.project = {"modrinth", project_id};
    // Without an answer it has no file name, and counts as failed: its old file stays.
    patience_.ask("modrinth", stop, [&](std::stop_token inner) {
        try {
            const ModrinthVersion version =
                modrinth_.pick_modrinth_version(project_id, game, "stable", inner);
            if (const ModrinthFile* file = version.main_file()) {
                mod.filename = last_path_part(file->filename).value_or("");
                mod.url = file->url;
                mod.expected.sha512 = file->hashes.sha512.value_or("");
            }
        } catch (const NoFittingVersion&) {
            mod.has_no_version = true;
        }
    });
    return mod;
}

/// One work on one profile's mandatory mods.
class MandatoryMods::Placing {
public:
    Placing(const MandatoryMods& room, const Profiles::AtWork& work, const MandatoryList& list,
            std::stop_token stop)
        : room_(room), work_(work), game_(list.game), mods_(each_file_once(list.mods)),
          stop_(std::move(stop)), installed_(room.base_, work.profile.id, work.game_dir),
          record_(room.base_, installed_), before_(record_.load()), now_(before_), fates_(mods_.size()) {}

    /// Gives the number of files that were written.
    std::uint32_t bring_in_line() {
        std::unique_ptr<ownership::GameFiles> files = game_files();
        look(*files);
        if (std::ranges::count(fates_, Fate::comes) > 0) {
            room_.lookup_.identify_files(work_.game_dir, stop_);
            files = game_files();
            look(*files);
            fetch(*files);
        }
        for (std::size_t i = 0; i < mods_.size(); ++i) {
            const MandatoryMod& mod = mods_[i];
            if (fates_[i] == Fate::is_there)
                run_.placed.push_back(&mod);
            else if (fates_[i] == Fate::place_taken)
                run_.another_stands = true;
            else if (mod.required && !mod.has_no_version && !(mod.owner.empty() && mod.filename.empty()))
                run_.failed.push_back(&mod);
        }
        clean_up(*files);
        return written_;
    }

private:
    std::unique_ptr<ownership::GameFiles> game_files() const {
        return std::make_unique<ownership::GameFiles>(room_.base_, work_.game_dir,
                                                      room_.profiles_.playing_in(work_.game_dir), work_.turn);
    }

    /// Finds out what is to be fetched.
    void look(const ownership::GameFiles& files) {
        for (std::size_t i = 0; i < mods_.size(); ++i) {
            const MandatoryMod& mod = mods_[i];
            if (mod.filename.empty() || mod.url.empty()) continue;
            fates_[i] = files.fate_of({bringer_of(mod)}, wanted_by(mod), stop_);
            if (fates_[i] == Fate::is_there && has_no_digest(mod) &&
                !opens(work_.game_dir / "mods" / mod.filename))
                fates_[i] = Fate::comes;
        }
    }

    static bool has_no_digest(const MandatoryMod& mod) {
        return mod.expected.sha256.empty() && mod.expected.sha512.empty();
    }
    static bool opens(const fs::path& file) {
        try {
            return !is_jar_or_zip(file) || opens_as_zip(file);
        } catch (const SystemError&) {
            return false;
        }
    }

    /// Each gets its place as soon as it has come. What doesn't come keeps its fate.
    void fetch(ownership::GameFiles& files) {
        std::set<ProjectKey> projects;
        for (std::size_t i = 0; i < mods_.size(); ++i) {
            if (fates_[i] == Fate::comes && mods_[i].project) projects.insert(*mods_[i].project);
        }
        if (!projects.empty()) titles_ = room_.lookup_.titles_of(projects, stop_);
        // Each host is asked once, and all before the first download: a slow line has no room for more.
        struct Host {
            std::string url; // of one of its files
            bool answers = false;
        };
        std::map<std::string, Host> hosts;
        for (std::size_t i = 0; i < mods_.size(); ++i) {
            if (fates_[i] == Fate::comes)
                pass_over_errors([&] { hosts.try_emplace(host_of(mods_[i]), Host{mods_[i].url}); });
        }
        run_parallel(hosts.size(), questions_at_once, stop_, [&](std::size_t i, std::stop_token inner) {
            auto& [name, host] = *std::next(hosts.begin(), static_cast<std::ptrdiff_t>(i));
            host.answers = host_answers(name, host.url, inner);
        });
        const FolderInMaking fetched(work_.game_dir / ".torvane");
        std::mutex placing;
        run_parallel(mods_.size(), room_.access_.write_concurrency_limit(16), stop_,
                     [&](std::size_t i, std::stop_token inner) {
                         if (fates_[i] != Fate::comes) return;
                         const MandatoryMod& mod = mods_[i];
                         const fs::path file = fetched.path() / mod.filename;
                         pass_over_errors([&] {
                             if (!hosts.at(host_of(mod)).answers) return;
                             http::ReceivedFile received =
                                 room_.access_.download_with_retries(mod.url, {file, mod.expected}, inner);
                             const Digests digests = received.keep();
                             if (has_no_digest(mod) && !opens(file)) return;
                             const std::lock_guard lock(placing);
                             fates_[i] = place(files, mod, file, digests);
                         });
                     });
    }

    static std::string host_of(const MandatoryMod& mod) { return http::Address::parse(mod.url).host; }

    /// Else a launch would wait for the three attempts of a download that hears nothing. Any other failure is
    /// for these to get over.
    bool host_answers(const std::string& host, const std::string& url, std::stop_token stop) const {
        return room_.patience_.ask(host, stop, [&](std::stop_token inner) {
            try {
                room_.access_.send({.method = "HEAD", .url = url, .time_limit = std::chrono::seconds(5)},
                                   inner, http::Admission::awaited_unless_paused);
            } catch (const http::TimedOut&) {
                throw;
            } catch (const Error&) {
            }
        });
    }

    /// Only the jar may tell that another stands for it.
    Fate place(ownership::GameFiles& files, const MandatoryMod& mod, const fs::path& file,
               const Digests& digests) {
        ownership::Arrival arrival{wanted_by(mod), FileChange::MoveOf{file}};
        arrival.digests = digests;
        if (mod.project) arrival.origin = index_entry_for(arrival.path, *mod.project, titles_);
        ownership::Change change = files.plan({bringer_of(mod)}, {arrival}, {}, stop_);
        if (change.fates.front() != Fate::comes) {
            ownership::carry_out({&change},
                                 stop_); // notes it, so that the next launch doesn't fetch it again
            return change.fates.front();
        }
        Required next = now_;
        // What the player had before the maker demanded it is his in its next version, too.
        for (const FileChange& each : change.files) {
            if (std::holds_alternative<FileChange::Removal>(each.content))
                std::ranges::replace(next.notes.laidThere, each.target.filename().native(), mod.filename);
        }
        if (mod.required)
            next.add(mod);
        else
            next.notes.add_offered(mod.filename);
        record_.add_to(change, next);
        ownership::carry_out({&change}, stop_);
        now_ = std::move(next);
        came_.insert(mod.filename);
        ++written_;
        return Fate::is_there;
    }

    /// Takes away the files of the last run that nobody claims any more, and records those of this one.
    void clean_up(ownership::GameFiles& files) {
        Required after{{}, now_.notes};
        after.notes.version = game_.game_version;
        after.notes.loader = game_.loader;
        for (const MandatoryMod* mod : run_.placed) {
            if (!mod->required) continue;
            if (!before_.has(mod->filename) && !came_.contains(mod->filename) && !is_offered(mod->filename)) {
                if (files.belongs_to_another({Kind::mandatory}, "mods/" + mod->filename)) continue;
                after.notes.laidThere.push_back(mod->filename);
            }
            after.add(*mod);
        }
        std::vector<ownership::Departure> departures;
        for (const auto& [filename, owner] : before_.owners) {
            if (std::ranges::count(run_.placed, filename, &MandatoryMod::filename) > 0) {
                if (!after.has(filename)) after.notes.add_offered(filename);
                continue;
            }
            if (stands_in(filename, before_.owners, run_))
                after.owners[filename] = owner;
            else if (std::ranges::count(before_.notes.laidThere, filename) == 0)
                departures.push_back({"mods/" + filename, {}});
        }
        // A list that demands nothing is more likely a fault of the service than the end of all mandatory
        // mods, unless those that are there are for another game.
        const RequiredFilesNotes& noted = before_.notes;
        const bool is_same_game = noted.version.empty() || GameFilter{noted.version, noted.loader} == game_;
        if (after.owners.empty() && !run_.another_stands &&
            std::ranges::none_of(mods_, &MandatoryMod::has_no_version) && is_same_game) {
            // They are no longer demanded, though: the player may switch them off. What was his is his again.
            for (const auto& [filename, owner] : before_.owners) after.notes.add_offered(filename);
            departures.clear();
        }
        // What was offered for another game wouldn't start.
        std::erase_if(after.notes.offered, [&](const std::string& filename) {
            if (is_same_game || std::ranges::count(run_.placed, filename, &MandatoryMod::filename) > 0)
                return false;
            departures.push_back({"mods/" + filename, {}});
            return true;
        });
        ownership::Change change = files.plan({Kind::mandatory}, {}, departures, stop_);
        record_.add_to(change, after);
        ownership::carry_out({&change}, stop_);
    }

    bool is_offered(const std::string& filename) const {
        return std::ranges::count(before_.notes.offered, filename) > 0;
    }

    const MandatoryMods& room_;
    const Profiles::AtWork& work_;
    const GameFilter& game_;
    const std::vector<MandatoryMod> mods_;
    const std::stop_token stop_;
    const InstalledContent installed_;
    const RequiredRecord record_;
    const Required before_;
    Required now_;
    std::vector<std::optional<Fate>> fates_; // by the places of the mods; none for one that can't be had
    std::map<ProjectKey, std::string> titles_;
    std::set<std::string> came_;
    Run run_;
    std::uint32_t written_ = 0;
};

bool MandatoryMods::has_had_answer(const Profile& profile) const {
    const InstalledContent installed(base_, profile.id, profiles_.resolve_profile_game_dir(profile));
    const RequiredFilesNotes notes = RequiredRecord(base_, installed).load().notes;
    return GameFilter{notes.version, notes.loader} == GameFilter::of(profile);
}

std::uint32_t MandatoryMods::apply(const std::string& profile_id, const MandatoryList& list,
                                   std::stop_token stop) {
    const Profiles::AtWork work = profiles_.take_turn(profile_id, stop);
    // The user has given it another game meanwhile: its next launch brings that one's mods.
    if (GameFilter::of(work.profile) != list.game) return 0;
    create_folders(work.game_dir / "mods");
    return list.is_known ? Placing(*this, work, list, std::move(stop)).bring_in_line() : 0;
}

std::uint32_t MandatoryMods::sync_mandatory_mods(const Profile& profile, std::stop_token stop,
                                                 std::optional<std::chrono::milliseconds> limit) {
    if (profile.loader == ModLoader::vanilla) return 0;
    const std::optional<MandatoryList> list = ask(GameFilter::of(profile))->wait(stop, limit);
    return list ? apply(profile.id, *list, stop) : 0;
}

} // namespace content
