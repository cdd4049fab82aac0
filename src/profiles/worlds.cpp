#include "profiles/worlds.h"

#include "core/archive/archive.h"
#include "core/files/folders.h"
#include "core/files/names.h"
#include "core/process.h"
#include "core/text/text.h"
#include "profiles/folder_archive.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>

namespace fs = std::filesystem;

namespace {

constexpr std::string_view default_world_name = "Welt";

fs::path saves_of(Profiles& profiles, const std::string& profile_id) {
    return profiles.find_profile_with_game_dir(profile_id).game_dir / "saves";
}

/// Any folder of "saves" that is named; an empty name would be "saves" itself.
fs::path find_world(const fs::path& saves, const std::string& name) {
    if (name.empty() || !is_folder(saves / name)) {
        throw Error("Welt '" + name + "' nicht gefunden.");
    }
    return saves / name;
}

/// With "/" alone, which also ends the name of a folder.
std::string entry_path(const ArchiveEntry& entry) {
    std::string path = replace_all(entry.name, "\\", "/");
    if (entry.kind == ArchiveEntry::Kind::folder) path += '/';
    return path;
}

/// Where an archive has the world: "maps/Insel/", or "" when it fills the archive. That is the folder of the
/// topmost level.dat, and of several the first.
std::string find_world_in(const fs::path& archive, std::stop_token stop) {
    constexpr std::string_view level = "level.dat";
    std::optional<std::string> folder;
    const auto depth = [](const std::string& path) { return std::ranges::count(path, '/'); };
    ArchiveReader reader(archive, stop);
    while (std::optional<ArchiveEntry> entry = reader.next()) {
        std::string path = entry_path(*entry);
        if (entry->kind != ArchiveEntry::Kind::file || path.substr(path.rfind('/') + 1) != level) continue;
        path.resize(path.size() - level.size());
        if (!folder || depth(path) < depth(*folder)) folder = path;
    }
    if (!folder) throw Error("Keine gültige Welt-ZIP-Datei (level.dat fehlt).");
    return *folder;
}

/// Unpacks what lies in this folder of the archive. What lies beside it stays out.
void unpack(const fs::path& archive, const std::string& folder, const fs::path& into, std::stop_token stop) {
    ArchiveReader reader(archive, stop), sizes = reader.another();
    std::uint64_t size = 0;
    while (std::optional<ArchiveEntry> entry = sizes.next())
        if (entry_path(*entry).starts_with(folder)) size = add_sizes(size, entry->size.value_or(0));
    ensure_free_space(into, size);
    while (std::optional<ArchiveEntry> entry = reader.next()) {
        const std::string path = entry_path(*entry);
        if (!path.starts_with(folder) || path.find("..", folder.size()) != std::string::npos) continue;
        const std::string rest = path.substr(folder.size());
        // "a:b" is a name like any other; only "a:/b" names a drive.
        const bool is_plain = stays_inside(rest) && rest.find(":/") != 1;
        const std::optional<fs::path> target = is_plain ? into / rest : path_inside(into, rest);
        if (!target) continue;
        if (path.ends_with("/")) {
            create_folders(*target);
        } else if (entry->kind == ArchiveEntry::Kind::file) {
            create_folders(target->parent_path());
            // Of two entries with one name the later one counts.
            std::error_code missing;
            fs::remove(*target, missing);
            reader.extract_to(*target, entry->size.value_or(UINT64_MAX), stop);
        }
    }
}

/// Some disks, as layered ones are, refuse to rename a folder.
void replace_by_copy(const fs::path& world, const fs::path& saves, const std::string& name,
                     std::stop_token stop) {
    FolderInMaking copy(saves);
    copy_folder_recursive(world, copy.path(), stop);
    ensure_world_not_played(world); // since the copying began
    copy.appear_as(name, stop);
    remove_large_folder(world, saves, {});
}

bool is_open_in_java(const fs::path& world) {
    const fs::path folder = resolve_links(world);
    for (const FolderEntry& process : list_folder("/proc")) {
        const std::optional<ProcessStatus> status = ProcessStatus::of(process.name);
        if (!status || status->name != "java") continue;
        std::error_code gone, closed; // meanwhile; another user's can't be seen
        for (fs::directory_iterator file("/proc/" + process.name + "/fd", gone), end; !gone && file != end;
             file.increment(gone)) {
            if (lies_in(fs::read_symlink(*file, closed), folder)) return true;
        }
    }
    return false;
}

} // namespace

bool is_world_played(const fs::path& world) {
    // The file alone means nothing: it stays.
    const fs::path file = world / "session.lock";
    struct stat status {};
    // To open a pipe or a device would do something to it.
    if (stat(file.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return false;
    // Closing a file drops the locks that its own process has by fcntl; this program takes none.
    const Descriptor opened(open(file.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    struct flock lock {};
    lock.l_type = F_WRLCK;
    if (fcntl(opened.number(), F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK) return true;
    // Games up to 1.15.2 lock nothing. They write the time into the file, in 8 bytes, and keep the regions
    // that they have loaded open.
    return status.st_size == 8 && is_open_in_java(world);
}

void ensure_world_not_played(const fs::path& world) {
    if (!is_world_played(world)) return;
    const fs::path name = (world / "").parent_path().filename(); // also of "saves/Insel/"
    throw Error("Die Welt '" + to_valid_utf8(name.native()) +
                "' wird gerade gespielt. Bitte zuerst beenden.");
}

std::vector<WorldEntry> list_worlds(Profiles& profiles, const std::string& profile_id, bool include_size,
                                    std::stop_token stop) {
    const fs::path saves = saves_of(profiles, profile_id);
    if (!is_folder(saves)) return {};
    std::vector<WorldEntry> worlds;
    for (const FolderEntry& found : list_folder(saves)) {
        if (found.kind != FolderEntry::Kind::folder) continue;
        const fs::path folder = saves / found.name;
        struct stat level {};
        if (stat((folder / "level.dat").c_str(), &level) != 0 || !S_ISREG(level.st_mode)) continue;
        WorldEntry& world = worlds.emplace_back();
        world.name = to_valid_utf8(found.name);
        world.path = to_valid_utf8(folder.native());
        if (include_size) world.sizeBytes = folder_size(folder, stop);
        world.modifiedAt = static_cast<std::uint64_t>(std::max<std::int64_t>(level.st_mtime, 0));
    }
    std::stable_sort(worlds.begin(), worlds.end(),
                     [](const auto& left, const auto& right) { return left.modifiedAt > right.modifiedAt; });
    return worlds;
}

void delete_world_folder(Profiles& profiles, const std::string& profile_id, const std::string& world_name,
                         std::stop_token stop) {
    check_file_name(world_name);
    const Profiles::Kept profile = profiles.keep_while_copying(profile_id, stop);
    const fs::path saves = profile.game_dir / "saves", world = find_world(saves, world_name);
    ensure_world_not_played(world);
    // At once, so that nobody exports or copies what is left of it.
    remove_large_folder(world, saves, {});
}

void rename_world_folder(Profiles& profiles, const std::string& profile_id, const std::string& world_name,
                         const std::string& new_name, std::stop_token stop) {
    check_file_name(world_name);
    check_file_name(new_name);
    const std::string target_name(trim(new_name));
    if (target_name.empty()) throw Error("Der Weltname darf nicht leer sein.");
    check_file_name(target_name);
    const Profiles::Kept profile = profiles.keep_while_copying(profile_id, stop);
    const fs::path saves = profile.game_dir / "saves";
    const fs::path world = find_world(saves, world_name);
    if (target_name == world_name) return;

    if (path_exists(saves / target_name, Links::not_followed)) {
        throw Error("Es existiert bereits eine Welt namens '" + target_name + "'.");
    }
    ensure_world_not_played(world); // the game would go on saving under the old name
    std::error_code error;
    fs::rename(world, saves / target_name, error);
    if (error == std::errc::cross_device_link)
        replace_by_copy(world, saves, target_name, stop);
    else if (error)
        throw SystemError(error.value());
}

std::string copy_world_between_profiles(Profiles& profiles, const std::string& source_profile_id,
                                        const std::string& world_name, const std::string& target_profile_id,
                                        const std::optional<std::string>& target_name, std::stop_token stop) {
    check_file_name(world_name);
    if (target_name) check_file_name(*target_name);
    const Profiles::Kept source = profiles.keep_while_copying(source_profile_id, stop);
    const Profiles::Kept target = profiles.keep_while_copying(target_profile_id, stop);
    const fs::path world = find_world(source.game_dir / "saves", world_name);
    const bool is_named = target_name && !target_name->empty();
    ensure_world_not_played(world);

    FolderInMaking copy(target.game_dir / "saves");
    const TokenFiles tokens(profiles);
    copy_folder_recursive(world, copy.path(), stop, [&](const FolderEntry&, const std::string& path) {
        return tokens.contains(world / path);
    });
    ensure_world_not_played(world); // since the copying began
    return copy.appear_as(is_named ? *target_name : world_name, stop);
}

void export_world_zip(Profiles& profiles, const std::string& profile_id, const std::string& world_name,
                      const fs::path& output, std::stop_token stop) {
    check_file_name(world_name);
    const Profiles::Kept source = profiles.keep_while_copying(profile_id, stop);
    const fs::path world = find_world(source.game_dir / "saves", world_name);
    if (lies_in(resolve_links(output), resolve_links(world))) {
        throw Error("Die Exportdatei darf nicht selbst ausgewählt sein");
    }
    ensure_world_not_played(world);
    ZipWriter archive(output, time(nullptr));
    FolderArchive(archive, TokenFiles(profiles), nullptr, stop).add_folder_to_archive(world, world_name);
    ensure_world_not_played(world); // since the copying began
    archive.finish();
}

std::string import_world_zip(Profiles& profiles, const std::string& profile_id, const fs::path& archive,
                             const std::optional<std::string>& name, std::stop_token stop) {
    const Profiles::Kept target = profiles.keep_while_copying(profile_id, stop);
    const std::string folder = find_world_in(archive, stop);

    std::string wanted(trim(name.value_or("")));
    if (wanted.empty() && folder != "./") wanted = fs::path(folder).parent_path().filename();
    if (wanted.empty()) wanted = default_world_name;
    check_file_name(wanted);

    FolderInMaking world(target.game_dir / "saves");
    unpack(archive, folder, world.path(), stop);
    return world.appear_as(wanted, stop);
}
