/*
 * Stores what undoing an application needs, and tells what an undo has yet to do. Writing goes
 * from the contents to undo.json and then to the order list shared by the pack's backups; loading
 * reads undo.json back and points its directories to where they are today. The order list and the
 * undone marks together show whether a later application is still in effect in the same
 * directories, while a mark's content tells which paths an undo has left. All of this state lies
 * in files and is read anew on each call.
 */
#include "packs/apply/backup.h"

#include "core/files/folders.h"
#include "core/files/json_store.h"
#include "core/text/text.h"
#include "packs/data/capped_file.h"
#include "packs/work_ahead.h"
#include "profiles/profiles.h"

#include <ranges>

namespace fs = std::filesystem;

namespace packs {
namespace {

using Ids = std::vector<std::string>;

constexpr const char *undo_file = "undo.json", *undone_mark = "undone";

fs::path order_file(const PackFolder& folder) { return folder.backups() / "order.json"; }

/// A list that can't be read only lets an older application be undone before a newer one.
Ids order_of_applications(const PackFolder& folder) {
    return read_json_if_whole<Ids>(order_file(folder)).value_or(Ids());
}

/// An absolute path was written down, perhaps on a disk or under a user's name that is gone.
fs::path present_game_dir(const Context& context, const UndoTarget& target) {
    const fs::path &game = target.game, profile = game.parent_path();
    // A directory recorded as .../profiles/abc/.minecraft yields the profile id abc, and the path
    // is then resolved afresh from that id instead of relying on the recorded prefix.
    if (game.filename() == ".minecraft" && profile.parent_path().filename() == "profiles") {
        const std::string id = profile.filename();
        // The profile may play elsewhere since, but here are the files; unless the player has moved them,
        // too.
        const fs::path own = context.profiles.resolve_profile_game_dir(id, std::nullopt);
        if (is_folder(own)) return own;
        const ProfileStore profiles = context.profiles.load_profile_store();
        const Profile* known = profiles.find(id);
        // A profile that is no longer known gives the same path as above, although no folder is
        // there.
        return context.profiles.resolve_profile_game_dir(id, known ? known->gameDir : std::nullopt);
    }
    const bool has_outfits = target.ownership.filename().native().starts_with(outfits_ownership_prefix);
    return has_outfits && !is_folder(game) ? context.settings.resolve_game_dir() : game;
}

} // namespace

void Backup::write(const Undo& undo, std::stop_token stop) const {
    std::map<std::string, Place> contents;
    for (const UndoTarget& target : undo.targets) {
        for (const auto& [file, hash] : target.before) {
            if (hash) contents.emplace(*hash, Place{target.game, file});
        }
    }
    // The contents come first: if keeping them fails or is stopped, no undo.json is written, and
    // list_prepared_backups doesn't show the folder.
    keep(contents, stop);
    write_json_atomic(path / undo_file, undo);

    Ids ids = order_of_applications(folder_);
    ids.push_back(id);
    write_json_atomic(order_file(folder_), ids);
}

void Backup::keep(const std::map<std::string, Place>& contents, std::stop_token stop) const {
    const auto keys = std::views::keys(contents);
    const std::vector<std::string> hashes(keys.begin(), keys.end());
    const ContentStore& store = folder_.files;
    const ContentStore own = store.another(path);
    create_folders(path);
    for_each_parallel(hashes, files_at_once, stop, [&](const std::string& hash, std::stop_token inner) {
        const Place& place = contents.at(hash);
        // A content the pack's store lacks is taken from the game directory and hashed. When that
        // hash differs from the recorded one, the file has changed since its state was noted, and
        // the backup fails.
        if (store.holds(hash, inner))
            store.share(hash, path / hash, inner);
        else if (own.add_file(place.game_dir / place.path, inner).sha256 != hash)
            fail_changed_locally(place.path);
    });
    own.flush(hashes, stop);
}

Undo Backup::load(const Context& context) const {
    // It is as long as the application was large.
    auto undo = json::read_record_text<Undo>(read_file_capped(path / undo_file, UINT64_MAX));
    for (UndoTarget& target : undo.targets) {
        target.game = present_game_dir(context, target);
        target.ownership = target.game / target.ownership.filename();
    }
    return undo;
}

std::optional<std::string> Backup::find_newer(const Context& context,
                                              const std::vector<fs::path>& game_dirs) const {
    const auto is_meant = [&](const UndoTarget& target) {
        return target.before != target.after && std::ranges::any_of(game_dirs, [&](const fs::path& dir) {
                   return is_same_folder(dir, target.game);
               });
    };
    const Ids ids = order_of_applications(folder_);
    // Goes from the newest back to this id: with the order a, b, c and this backup a, it looks at
    // c, then b. An id that isn't in the list never ends the walk, which may then reach the oldest
    // application.
    for (auto newer = ids.rbegin(); newer != ids.rend() && *newer != id; ++newer) {
        const Backup backup(folder_, *newer);
        if (path_exists(backup.path / undone_mark, Links::followed)) continue;
        Undo undo;
        // On failure undo stays without targets, so that application is passed over.
        pass_over_errors([&] { undo = backup.load(context); }); // it may have been deleted
        if (std::ranges::any_of(undo.targets, is_meant)) return *newer;
    }
    return std::nullopt;
}

Remainder Backup::still_to_undo(const Undo& undo) const {
    Remainder all;
    for (const UndoTarget& target : undo.targets) {
        std::set<std::string>& paths = all.emplace_back();
        for (const auto& [file, state] : target.before) paths.insert(file);
        paths.insert(target.ownership.filename());
    }
    const auto noted = read_json_if_whole<std::vector<std::vector<std::string>>>(path / undone_mark);
    if (!noted) return all;
    Remainder left(undo.targets.size());
    // Lists and targets match by position. A mark holding an empty list, as mark_as_undone writes
    // by default, leaves each set empty: nothing is left to undo. Surplus lists are ignored.
    for (std::size_t place = 0; place < std::min(left.size(), noted->size()); ++place)
        left[place].insert((*noted)[place].begin(), (*noted)[place].end());
    return left;
}

void Backup::mark_as_undone(const Remainder& left) const {
    std::vector<std::vector<std::string>> noted;
    for (const std::set<std::string>& paths : left) noted.emplace_back(paths.begin(), paths.end());
    write_file_atomic(path / undone_mark, json::write_compact_json(noted));
}

std::vector<std::string> list_prepared_backups(const PackFolder& folder) {
    Ids ids;
    if (!path_exists(folder.backups(), Links::followed)) return ids;
    for (const FolderEntry& entry : list_folder(folder.backups())) {
        if (std::error_code missing; fs::is_regular_file(folder.backups() / entry.name / undo_file, missing))
            ids.push_back(to_valid_utf8(entry.name));
    }
    // Text order isn't the order of application: 10 comes before 9.
    std::ranges::sort(ids);
    return ids;
}

void fail_changed_locally(const std::string& path) {
    throw Error("Lokale Mod-Datei weicht ab: " + path + ". Bitte zuerst sichern oder entfernen.");
}

} // namespace packs
