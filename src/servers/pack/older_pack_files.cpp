/*
 * Finds the mods that an earlier pack left in the game folder and the new manifest no longer has.
 * They come from two records there, the stored manifest of the last sync and the state of an
 * installed modpack. Both are read under a size limit and checked before their entries count.
 * Whatever the new manifest or its client pack still names is left out. The result is a list;
 * nothing is deleted here.
 */
#include "servers/pack/older_pack_files.h"

#include "bridge/launch_mods.h"
#include "content/torvane_records.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/text/text.h"
#include "core/with_text.h"
#include "modpacks/pack_state.h"
#include "servers/pack/server_pack_checks.h"

namespace fs = std::filesystem;

namespace servers {
namespace {

using Targets = std::set<std::string>;

constexpr std::uint64_t largest_binding = 8 << 20;

// No file gives nothing, which is the ordinary case. A file that is there but can't be read
// throws, so that it isn't taken for a missing one.
std::optional<std::string> read_binding(const fs::path& file) {
    bridge::reject_linked_path(file);
    if (!path_exists(file, Links::followed)) return std::nullopt;
    try {
        if (file_state(file).size > largest_binding) throw Error("Pack-Zuordnung zu groß");
        return read_file(file);
    } catch (const SystemError&) {
        throw Error("Pack-Zuordnung fehlt");
    }
}

/// In lower case, and the optional ones too: the player may keep them.
Targets client_pack_targets(const Manifest& manifest) {
    Targets targets;
    if (!manifest.clientPack) return targets;
    for (const auto& mod : manifest.clientPack->mods) targets.insert(to_lower_ascii("mods/" + mod.fileName));
    // A file with a blank path goes by its bare file name.
    for (const auto& file : manifest.clientPack->files)
        targets.insert(to_lower_ascii(trim(file.path).empty() ? file.fileName : file.path));
    return targets;
}

std::vector<PackFile> left_of_stored_manifest(const std::string& text, const Manifest& manifest) {
    Manifest stored = with_text("Gespeicherte Pack-Zuordnung ungültig", [&] {
        return json::read_record_text<Manifest>(text, json::from_a_stranger);
    });
    // It is held against its own address and port, as it may come from another server than the one
    // now asked for.
    check_server_pack_manifest(stored, stored.address, stored.port);
    // A server leaves the mods of other packs alone, and a friend's world those of the last visit go.
    if (manifest.isServers && stored.clientPackId != manifest.clientPackId) return {};
    Targets provided;
    for (const PackFile& file : manifest.files) provided.insert(pack_file_target(file));
    const Targets offered = client_pack_targets(manifest);
    // If the old manifest had mods/a.jar and mods/b.jar and the new one has just mods/a.jar, then
    // mods/b.jar is left, unless the client pack offers it. Files that aren't mods don't get into
    // the list.
    std::erase_if(stored.files, [&](const PackFile& file) {
        const std::string target = pack_file_target(file);
        return !is_mod(target) || provided.contains(target) || offered.contains(to_lower_ascii(target));
    });
    return stored.files;
}

std::vector<PackFile> left_of_pack_state(const std::string& text, const fs::path& game_dir,
                                         const Manifest& manifest) {
    const auto state = with_text("Vorhandene Pack-Zuordnung ist ungültig", [&] {
        return json::read_record_text<modpacks::TorvanePackState>(text, json::from_a_stranger);
    });
    if (state.packId != manifest.clientPackId) return {}; // the player's own modpack is nobody's to change
    Targets kept = client_pack_targets(manifest);
    for (const PackFile& file : manifest.files) kept.insert(to_lower_ascii(pack_file_target(file)));
    std::vector<PackFile> older;
    for (const content::TorvaneModpackMod& mod : state.mods) {
        // Optional mods, and those for which `was_added` holds, aren't counted as leftovers of the
        // pack.
        if (!mod.required || modpacks::was_added(mod)) continue;
        // The name comes from a file on disk and becomes part of a path, so it is checked before
        // that path is built and looked up.
        if (!is_safe_mod_file_name(mod.fileName)) throw Error("Unsichere ältere Pack-Datei");
        const std::string target = "mods/" + mod.fileName;
        // This comes before the checksum is asked for: a mod that stays, or is gone already,
        // doesn't fail for want of one.
        if (kept.contains(to_lower_ascii(target)) || !path_exists(game_dir / target, Links::followed))
            continue;
        if (!is_verifiable_checksum(mod.fileHash.value_or("")))
            throw Error("Ältere Pack-Mod hat keine überprüfbare Prüfsumme; bitte das Profil bereinigen");
        older.push_back({"", mod.fileName, *mod.fileHash, 0, ""});
    }
    return older;
}

} // namespace

std::vector<PackFile> collect_older_pack_files(const fs::path& game_dir, const Manifest& manifest) {
    std::vector<PackFile> older;
    // The stored manifest is read first. If the modpack state then fails for a server, what the
    // manifest gave stays in the list; for a friend's world the error reaches the caller.
    const auto collect = [&] {
        if (const auto stored = read_binding(game_dir / stored_manifest_file))
            older = left_of_stored_manifest(*stored, manifest);
        if (const auto state = read_binding(game_dir / modpacks::torvane_pack_state_name)) {
            for (PackFile& file : left_of_pack_state(*state, game_dir, manifest)) {
                // A mod named by both records is listed once, with the entry from the stored
                // manifest.
                if (std::ranges::count(older, pack_file_target(file), pack_file_target) == 0)
                    older.push_back(std::move(file));
            }
        }
    };
    // A server's pack can do without the removals.
    manifest.isServers ? pass_over_errors(collect) : collect();
    return older;
}

} // namespace servers
