/*
 * Turns a pack's entry into one with a file name, an address and, where known, a digest. The
 * source and the presence of a fileUrl decide the path: to CurseForge by file id, to Modrinth by
 * version or project, or straight back unchanged. Modrinth's answer is left in the caller's
 * `version`, which spares a second lookup. Failures become an Error with a German text for the
 * player, but a Modrinth that is silent on the first lookup stays an http::TimedOut.
 */
#include "content/pack_mod_download.h"

#include "content/curseforge_records.h"
#include "content/manual_download.h"
#include "content/modrinth_records.h"
#include "content/torvane_records.h"
#include "core/text/text.h"

namespace content {

bool is_asked_of_curseforge(const TorvaneModpackMod& mod) {
    return mod.source == "curseforge" && !mod.fileUrl;
}

// A "modrinth-project" entry is looked up even when it has a fileUrl, because it names a project
// and the version is still to be chosen.
bool is_asked_of_modrinth(const TorvaneModpackMod& mod) {
    return mod.source == "modrinth-project" || (mod.source == "modrinth" && !mod.fileUrl);
}

// The check trims, the result doesn't: " abc " comes back with its blanks.
std::optional<std::string> modrinth_source_id(const TorvaneModpackMod& mod) {
    if (mod.source != "modrinth" || !mod.sourceId || trim(*mod.sourceId).empty()) return std::nullopt;
    return mod.sourceId;
}

std::optional<std::uint64_t> curseforge_file_id(const TorvaneModpackMod& mod) {
    if (!mod.sourceId) return std::nullopt;
    // Without a separator find_last_of gives npos, and npos + 1 wraps to 0, so "345" is taken
    // whole. In "12/345" the separator is at 2 and the text from 3 on is "345".
    return parse_number(mod.sourceId->substr(mod.sourceId->find_last_of(":/") + 1));
}

TorvaneModpackMod
PackModResolver::resolve_modpack_mod_download(const TorvaneModpackMod& mod, const GameFilter& game,
                                              std::string_view channel, std::stop_token stop,
                                              std::optional<ModrinthVersion>& version) const {
    if (is_asked_of_curseforge(mod)) {
        const std::optional<std::uint64_t> file_id = curseforge_file_id(mod);
        if (!file_id) throw Error("CurseForge-Datei-ID fehlt für " + mod.fileName);
        return resolve_curseforge_file(mod, curseforge_.fetch_curseforge_file(*file_id, stop), stop);
    }
    if (!is_asked_of_modrinth(mod)) return mod;

    const bool names_project = mod.source == "modrinth-project";
    // A version that is passed in is used without a check that it belongs to this mod, so the
    // caller must not carry one over from another mod.
    if (!version)
        version = names_project ? version_of_project(mod, game, channel, stop)
                                : named_version(mod, game, channel, stop);
    // Points into *version, which therefore has to stay untouched until the result is built.
    const ModrinthFile* file = version->main_file();
    if (file == nullptr)
        throw Error(names_project ? "Keine Download-Datei für " + mod.id + " gefunden"
                                  : "Keine Download-Datei gefunden");
    // The source becomes "modrinth" and the address is set, so resolving the result again returns
    // it as it is, even if it began as "modrinth-project". The values go by position and must
    // follow the order of TorvaneModpackMod's members.
    return {mod.id, "modrinth", version->id, file->filename, file->url, file->hashes.sha512, mod.required};
}

TorvaneModpackMod PackModResolver::resolve_curseforge_file(TorvaneModpackMod mod, const CurseForgeFile& file,
                                                           std::stop_token stop) const {
    // Comes first, so that a name that is refused gets neither a lookup nor a place in the mod.
    validate_curseforge_file_name(file.fileName);
    try {
        // A verified copy fetched by hand goes before the download address: for file 345 the
        // address is "manual-curseforge:345".
        mod.fileUrl = curseforge_files_.verified_manual_curseforge_file(file, stop)
                          ? std::string(manual_curseforge_url) + std::to_string(file.id)
                          : curseforge_.fetch_curseforge_download_url(file, stop);
    } catch (const NoDownloadUrl&) {
        throw Error(curseforge_manual_download_marker(
            curseforge_files_.build_curseforge_manual_download(file, stop)));
    }
    mod.fileName = file.fileName;
    // Without a published SHA-1 the digest from the pack's entry stays.
    if (file.sha1()) mod.fileHash = file.sha1();
    return mod;
}

ModrinthVersion PackModResolver::version_of_project(const TorvaneModpackMod& mod, const GameFilter& game,
                                                    std::string_view channel, std::stop_token stop) const {
    if (!mod.sourceId) throw Error("Modrinth-Projekt-ID fehlt");
    const std::string failure =
        "Keine kompatible Version für " + mod.id + " (" + game.game_version + " " + game.loader + "): ";
    try {
        return modrinth_.pick_modrinth_version(*mod.sourceId, game, channel, stop);
    } catch (const http::TimedOut& silence) {
        // Thrown anew as the same type, so that the caller can still tell silence from a refusal.
        // The handler below turns the rest, NoFittingVersion included, into a plain Error.
        throw http::TimedOut(failure + silence.what());
    } catch (const Error& error) {
        throw Error(failure + error.what());
    }
}

/// Packs also have a project's id where a version's belongs.
ModrinthVersion PackModResolver::named_version(const TorvaneModpackMod& mod, const GameFilter& game,
                                               std::string_view channel, std::stop_token stop) const {
    if (!mod.sourceId) throw Error("Modrinth-Version-ID fehlt");
    try {
        return modrinth_.fetch_modrinth_version(*mod.sourceId, stop);
    } catch (const http::TimedOut&) {
        throw; // it would be as silent about a project
    } catch (const Error& as_version) {
        try {
            return modrinth_.pick_modrinth_version(*mod.sourceId, game, channel, stop);
        } catch (const Error& as_project) {
            // Both reasons are told, since the id alone doesn't show which of the two was meant.
            throw Error(*mod.sourceId + ": weder Version (" + as_version.what() + ") noch Projekt (" +
                        as_project.what() + ")");
        }
    }
}

} // namespace content
