#include "ownership/game_files.h"

#include "core/files/folders.h"
#include "core/tasks/tasks.h"
#include "core/text/text.h"
#include "ownership/meeting.h"
#include "ownership/mod_ids.h"
#include "platform/foundation.h"

#include <algorithm>

namespace fs = std::filesystem;

template <>
struct json::Describe<ownership::Replacement> {
    using R = ownership::Replacement;
    static constexpr Field fields[] = {
        field<&R::path>(),
        field<&R::by>(),
        field<&R::sha1>(),
        field<&R::sha256>(),
        field<&R::sha512>(),
        field<&R::onlyFor>().defaulted(),
        field<&R::isPlayers>().defaulted(),
    };
    static constexpr Info info{"Replacement", fields};
};

namespace ownership {
namespace {

using Kind = Bringer::Kind;

fs::path replacements_file(const fs::path& game_dir) { return game_dir / ".torvane/replaced-files.json"; }

std::optional<FileState> state_of(const fs::path& path) {
    try {
        FileState state = file_state(path);
        state.changed_at = 0; // a copy of its name moves it
        return state;
    } catch (const SystemError&) {
        return std::nullopt;
    }
}

fs::path source_of(const Arrival& arrival) {
    if (const auto* move = std::get_if<FileChange::MoveOf>(&arrival.content)) return move->source;
    if (const auto* copy = std::get_if<FileChange::CopyOf>(&arrival.content)) return copy->source;
    return {};
}

} // namespace

/// Gathers what one piece of work changes.
class GameFiles::Planning {
public:
    Planning(GameFiles& files, const Bringer& bringer, const std::stop_token& stop)
        : files_(files), bringer_(bringer), stop_(stop), change_{.in = &files}, notes_(files.replacements_) {}

    /// Before the arrivals.
    void take_away(const Departure& departure, const std::vector<Arrival>& arrivals) {
        if (is_kept_out(bringer_, departure.path)) return;
        // An undo may take even from a file's owner what has stood in that file's place.
        const bool gives_place_back =
            bringer_.kind == Kind::undo && std::ranges::any_of(arrivals, [&](const Arrival& arrival) {
                return name_of(arrival.path) == name_of(departure.path) ||
                       has_replaced(name_of(departure.path), arrival);
            });
        const bool is_named = !gives_place_back && files_.belongs_to_another(bringer_, departure.path);
        const std::string name = name_of(departure.path);
        for (const std::string& path : {name, name + std::string(disabled_ending)}) {
            std::error_code missing;
            if (!fs::is_regular_file(fs::symlink_status(files_.game_dir / path, missing))) continue;
            const Digests& known = departure.digests;
            const WantedDigests kinds{!known.sha1.empty(), !known.sha256.empty(), !known.sha512.empty()};
            const bool is_told = kinds.sha1 || kinds.sha256 || kinds.sha512;
            if (!is_told && has_become_the_players(name)) continue;
            if (is_told && are_equal(digests_of(path, kinds), known) != true) continue;
            // The other one may mean another file, which doesn't lie here any more.
            if (is_named && (!is_told || files_.belongs_to_another(bringer_, path, digests_of(path))))
                continue;
            leaving_.insert(path);
        }
    }

    /// With what the jar says of itself.
    void add(Arrival arrival, const std::set<std::string>& mod_ids) {
        const std::optional<Fate> fate = files_.fate_by_name(bringer_, arrival, stop_);
        if (fate == Fate::place_taken) return tell(*fate, "");
        const std::lock_guard lock(files_.mutex_);
        if (files_.together_.contains(name_of(arrival.path))) {
            for (const std::string& id : mod_ids) {
                if (const auto first = by_mod_id_.find(id); first != by_mod_id_.end())
                    return take_no_place(arrival, first->second);
            }
        }
        if (fate == Fate::is_there) {
            const std::string name = name_of(arrival.path);
            const bool leaves =
                files_.together_.contains(name) &&
                (leaving_.contains(name) || leaving_.contains(name + std::string(disabled_ending)));
            return leaves ? tell(Fate::place_taken, "") : keep(arrival, mod_ids);
        }
        // An undo takes away what has taken the place.
        const std::set<std::string> none;
        const Meeting meeting =
            files_.meet(bringer_, arrival, mod_ids, stop_, bringer_.kind == Kind::undo ? leaving_ : none);
        if (meeting.fate == Fate::place_taken) {
            return take_no_place(arrival, name_of(meeting.taken_by));
        }
        for (const std::string& id : mod_ids) by_mod_id_.emplace(id, name_of(arrival.path));
        place(std::move(arrival), meeting.replaced);
    }

    Change finish() {
        for (const std::string& path : leaving_) {
            if (!is_target(path)) change(path, FileChange::Removal{});
        }
        if (notes_ != files_.replacements_) {
            const fs::path file = replacements_file(files_.game_dir);
            change_.files.push_back({file, FileChange::Bytes{json::write_pretty_json(notes_)}});
        }
        change_.replacements = std::move(notes_);
        return std::move(change_);
    }

private:
    void tell(Fate fate, std::string path) {
        change_.fates.push_back(fate);
        change_.paths.push_back(std::move(path));
    }

    void take_no_place(const Arrival& arrival, const std::string& taken_by) {
        const std::string tag =
            files_.comes_first(taken_by, name_of(arrival.path)) ? whoever_brings_both : tag_of(bringer_);
        if (!tag.empty())
            note({name_of(arrival.path), taken_by, arrival.digests.sha1, arrival.digests.sha256,
                  arrival.digests.sha512, tag});
        tell(Fate::place_taken, "");
    }

    /// The file needs no placing, but it may not be alone.
    void keep(const Arrival& arrival, const std::set<std::string>& mod_ids) {
        const std::string name = name_of(arrival.path);
        const bool is_on = path_exists(files_.game_dir / name, Links::followed);
        const std::string path = is_on ? name : name + std::string(disabled_ending);
        tell(Fate::is_there, path);
        targets_.insert(path);
        enter(arrival);
        for (const Other& other : files_.meet(bringer_, arrival, mod_ids, stop_, {path}).replaced)
            replace(other, name);
    }

    void place(Arrival arrival, const std::vector<Other>& others) {
        const std::string name = name_of(arrival.path);
        const bool is_switched_off =
            others.empty() || bringer_.kind == Kind::undo
                ? arrival.path.ends_with(disabled_ending)
                : leaves_switched_off(bringer_.kind) && std::ranges::none_of(others, &Other::is_on);
        const std::string target = is_switched_off ? name + std::string(disabled_ending) : name;
        tell(Fate::comes, target);
        targets_.insert(target);
        if (!project_folder(target).empty()) {
            rely_on(name);
            rely_on(name + std::string(disabled_ending));
        }
        note_arrival(arrival);
        for (const Other& other : others) replace(other, name);
        enter(arrival);
        change_.placed.emplace_back(files_.game_dir / target, arrival.digests);
        change(target, std::move(arrival.content));
    }

    void replace(const Other& other, const std::string& by) {
        rely_on(other.path);
        if (other.is_own_build) {
            // One that is switched off already stays, unless it has the new file's name.
            if (!other.is_on() && name_of(other.path) != by) return;
            const std::string off = free_name_for(other.path, by);
            change(off, FileChange::CopyOf{files_.game_dir / other.path});
        }
        const Digests digests = digests_of(other.path);
        note({name_of(other.path), by, digests.sha1, digests.sha256, digests.sha512, "",
              bringer_.kind == Kind::player});
        leaving_.insert(other.path);
    }

    /// What the player's own build is called from now on.
    std::string free_name_for(const std::string& path, const std::string& taken) {
        const std::string name = name_of(path);
        const std::size_t dot = name.rfind('.');
        for (int number = 1;; ++number) {
            const std::string numbered =
                number == 1 ? name
                            : name.substr(0, dot) + " (" + std::to_string(number) + ")" + name.substr(dot);
            const std::string off = numbered + std::string(disabled_ending);
            if (numbered == taken || path_exists(files_.game_dir / off, Links::not_followed) ||
                (number > 1 && path_exists(files_.game_dir / numbered, Links::not_followed)))
                continue;
            if (targets_.insert(off).second) return off;
        }
    }

    /// He has put another version in the place of a file of the same name.
    bool has_become_the_players(const std::string& name) const {
        return std::ranges::any_of(notes_, [&](const Replacement& replaced) {
            return replaced.path == name && replaced.by == name && replaced.isPlayers;
        });
    }

    /// The one that comes is replaced by nobody any more, and stands for all that the replaced one stood for.
    void note_arrival(const Arrival& arrival) {
        const std::string name = name_of(arrival.path);
        for (Replacement& replaced : notes_) {
            if (replaced.by == name) replaced.isPlayers = bringer_.kind == Kind::player;
        }
        std::string successor;
        std::erase_if(notes_, [&](const Replacement& replaced) {
            const bool is_it =
                replaced.path == name && are_equal(replaced.digests(), arrival.digests).value_or(true);
            if (is_it && replaced.onlyFor.empty()) successor = replaced.by;
            return is_it;
        });
        if (bringer_.kind != Kind::undo || successor.empty()) return;
        for (Replacement& replaced : notes_) {
            if (replaced.by == successor) replaced.by = name;
        }
        // Whoever names the successor finds its place taken, as before the application.
        if (successor == name || !files_.belongs_to_another(bringer_, successor)) return;
        for (const std::string& path : leaving_) {
            if (name_of(path) != successor) continue;
            const Digests digests = digests_of(path);
            note({successor, name, digests.sha1, digests.sha256, digests.sha512, ""});
        }
    }

    bool has_replaced(const std::string& name, const Arrival& arrival) const {
        return std::ranges::any_of(notes_, [&](const Replacement& replaced) {
            return replaced.onlyFor.empty() && replaced.by == name &&
                   replaced.path == name_of(arrival.path) &&
                   are_equal(replaced.digests(), arrival.digests).value_or(true);
        });
    }

    void note(Replacement fresh) {
        std::erase_if(notes_, [&](const Replacement& known) {
            return known.path == fresh.path && known.onlyFor == fresh.onlyFor &&
                   are_equal(known.digests(), fresh.digests()).value_or(true);
        });
        for (Replacement& known : notes_) {
            if (fresh.onlyFor.empty() && known.by == fresh.path)
                known.by = fresh.by, known.isPlayers = fresh.isPlayers;
        }
        notes_.push_back(std::move(fresh));
    }

    void enter(const Arrival& arrival) {
        if (!arrival.origin || project_folder(arrival.path).empty()) return;
        ContentIndexEntry entry = *arrival.origin;
        const std::string name = name_of(arrival.path);
        entry.folder = project_folder(arrival.path);
        entry.filename = name.substr(entry.folder.size() + 1);
        change_.entries.push_back(std::move(entry));
    }

    void change(const std::string& path, decltype(FileChange::content) content) {
        change_.files.push_back({files_.game_dir / path, std::move(content)});
    }

    void rely_on(const std::string& path) {
        const fs::path file = files_.game_dir / path;
        change_.seen.emplace_back(file, state_of(file));
    }

    /// On some disks two names that differ in case alone are one file.
    bool is_target(const std::string& path) const {
        return std::ranges::any_of(targets_, [&](const std::string& target) {
            return is_same_file(files_.game_dir / path, files_.game_dir / target);
        });
    }

    Digests digests_of(const std::string& path, WantedDigests kinds = all_digests) const {
        try {
            return files_.base_.digests.of(files_.game_dir / path, kinds, stop_);
        } catch (const SystemError&) {
            return {};
        }
    }

    GameFiles& files_;
    const Bringer& bringer_;
    const std::stop_token& stop_;
    Change change_;
    std::vector<Replacement> notes_;
    std::set<std::string> leaving_, targets_;
    std::map<std::string, std::string> by_mod_id_; // the names of what is to be placed
};

GameFiles::GameFiles(Foundation& base, fs::path its_game_dir, const std::vector<std::string>& profile_ids)
    : game_dir(std::move(its_game_dir)), base_(base), records_(base.data_dir, game_dir, profile_ids),
      index_(ContentIndex(game_dir, base.clock, base.log).load_content_index()) {
    replacements_ = read_json_if_whole<std::vector<Replacement>>(replacements_file(game_dir), in_game_dir)
                        .value_or(std::vector<Replacement>());
    std::erase_if(replacements_, [&](const Replacement& replaced) { return !is_present(replaced.by); });
}

GameFiles::GameFiles(Foundation& base, fs::path its_game_dir, const std::vector<std::string>& profile_ids,
                     const OneAtATime::Turn&)
    : GameFiles(base, std::move(its_game_dir), profile_ids) {}

GameFiles::~GameFiles() {
    pass_over_errors([&] { enter_into_index(); });
}

void GameFiles::belong_together(const std::vector<std::string>& paths) {
    const std::lock_guard lock(mutex_);
    for (const std::string& path : paths) together_.emplace(name_of(path), together_.size());
}

Change GameFiles::plan(const Bringer& bringer, std::vector<Arrival> arrivals,
                       const std::vector<Departure>& departures, std::stop_token stop) {
    Planning planning(*this, bringer, stop);
    for (const Departure& departure : departures) planning.take_away(departure, arrivals);
    std::vector<std::set<std::string>> mod_ids(arrivals.size());
    run_parallel(arrivals.size(), readings_at_once, stop, [&](std::size_t place, std::stop_token) {
        const fs::path jar = source_of(arrivals[place]);
        if (!jar.empty() && project_folder(arrivals[place].path) == "mods") mod_ids[place] = mod_ids_of(jar);
    });
    for (std::size_t place = 0; place < arrivals.size(); ++place)
        planning.add(std::move(arrivals[place]), mod_ids[place]);
    return planning.finish();
}

Fate GameFiles::bring(const Bringer& bringer, Arrival arrival, std::stop_token stop) {
    const std::lock_guard lock(bringing_);
    std::vector<Arrival> arrivals;
    arrivals.push_back(std::move(arrival));
    Change change = plan(bringer, std::move(arrivals), {}, stop);
    carry_out({&change}, stop, false);
    return change.fates.front();
}

void GameFiles::note_changes(const Change& change) {
    const std::lock_guard lock(mutex_);
    replacements_ = change.replacements;
    for (const FileChange& file : change.files) {
        const std::string path = file.target.lexically_relative(game_dir).native();
        const auto names = names_.find(project_folder(path));
        if (names == names_.end()) continue;
        mod_ids_.erase(path);
        if (std::holds_alternative<FileChange::Removal>(file.content))
            names->second.erase(file.target.filename());
        else
            names->second.insert(file.target.filename());
    }
    for (const ContentIndexEntry& entry : change.entries) {
        index_[index_key(entry.folder, entry.filename)] = entry;
        not_indexed_.push_back(entry);
    }
    for (auto [path, digests] : change.placed) {
        brought_.insert(name_of(path.lexically_relative(game_dir)));
        pass_over_errors([&] { digests.size = file_state(path).size; });
        base_.digests.remember(path, digests);
    }
}

void GameFiles::enter_into_index() {
    std::vector<ContentIndexEntry> entries;
    {
        const std::lock_guard lock(mutex_);
        entries.swap(not_indexed_);
    }
    ContentIndex(game_dir, base_.clock, base_.log).record_content_index_entries(entries);
}

void carry_out(const std::vector<Change*>& changes, std::stop_token stop, bool flush) {
    std::vector<FileChange> files;
    std::set<fs::path> game_dirs;
    ChangeOptions options{.flush = flush};
    for (const Change* change : changes) {
        files.insert(files.end(), change->files.begin(), change->files.end());
        options.folders.resize(files.size(), change->in->game_dir);
        options.journals = &change->in->base_.journals;
        game_dirs.insert(change->in->game_dir);
    }
    // From here on the player can't switch a file on or off, so no second version appears beside a new one.
    options.guard = [&] {
        auto locks = std::make_shared<std::vector<std::unique_ptr<StoreLock>>>();
        for (const fs::path& game_dir : game_dirs) locks->push_back(std::make_unique<StoreLock>(game_dir));
        for (const Change* change : changes) {
            for (const auto& [path, state] : change->seen) {
                if (state_of(path) != state)
                    throw Error(to_valid_utf8(path.filename().native()) +
                                " wurde inzwischen geändert. Bitte erneut versuchen.");
            }
        }
        return locks;
    };
    change_files(files, stop, options);
    for (const Change* change : changes) change->in->note_changes(*change);
}

} // namespace ownership
