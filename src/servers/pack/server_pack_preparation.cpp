/*
 * Works out what a profile lacks against a server pack's manifest, notes which projects the
 * missing mods belong to, and fetches missing files into a staging folder, leaving the profile
 * itself as it is. A mod is judged by its digest, while for other files it is enough that
 * something exists at the target. Downloads run side by side and share one running total. The
 * manifest is written into staging last, so it is there only when every file has come through.
 */
#include "servers/pack/server_pack_sync.h"

#include "core/files/folders.h"
#include "core/http/download.h"
#include "core/with_text.h"
#include "modpacks/side_by_side.h"
#include "servers/pack/older_pack_files.h"
#include "servers/pack/server_pack_checks.h"

namespace fs = std::filesystem;

namespace servers {
namespace {

constexpr std::size_t downloads_at_once = 8;

Digests download(const PackFile& file, const fs::path& staged, http::Web& web, const http::Client& client,
                 std::stop_token stop) {
    http::Response response = with_text("Moddownload fehlgeschlagen",
                                        [&] { return web.request_file(client, {.url = file.url}, stop); });
    if (!response.ok()) throw Error(file.filename + " konnte nicht heruntergeladen werden");
    http::Expected expected = http::expected_digest(file.hash);
    // A size of 0 counts as not stated. With a stated 5000, both the expected and the largest size
    // become 5000; without one, the cap falls back to largest_pack_file unless expected_digest has
    // set a size.
    if (file.size != 0) expected.size = file.size;
    expected.largest_size = expected.size.value_or(largest_pack_file);
    expected.also = all_digests; // so that the installation needn't read it
    try {
        return http::ReceivedFile(response, {staged, expected}).keep();
    } catch (const http::WrongFile& wrong) {
        // Every fault but this one is told as a checksum that doesn't match.
        if (wrong.fault == http::WrongFile::Fault::too_large) throw Error("Antwort zu groß");
        throw Error("Prüfsumme von " + file.filename + " stimmt nicht");
    } catch (const http::Failure&) {
        throw Error("Download fehlgeschlagen");
    } catch (const SystemError&) {
        throw Error("Mod kann nicht vorbereitet werden");
    }
}

} // namespace

bool PackSync::was_loaded(const PackFile& file) const {
    // A mod that wasn't there at launch gives the same answer as one with another digest: false.
    const auto loaded = launch_mods.find(pack_file_target(file));
    return loaded != launch_mods.end() && bridge::digest_string_matches(loaded->second, file.hash);
}

std::vector<std::string> PackSync::list_server_pack_changes() const {
    std::vector<std::string> changes;
    for (const PackFile& file : manifest.files) {
        const std::string target = pack_file_target(file);
        const fs::path path = resolve_pack_file_path(game_dir, target);
        // A mod put on the disk since the launch is still listed, because the running game hasn't
        // loaded it. Other files aren't compared by content, so one that the player has edited
        // isn't listed.
        if (is_mod(target) ? !was_loaded(file) : !path_exists(path, Links::followed))
            changes.push_back(target);
    }
    for (const PackFile& older : collect_older_pack_files(game_dir, manifest))
        changes.push_back("Entfernen: " + pack_file_target(older));
    return changes;
}

void PackSync::find_origins(const content::ContentLookup& lookup, std::stop_token stop) {
    std::map<std::string, content::ProjectKey> projects;
    for (const PackFile& file : manifest.files) {
        const std::string target = pack_file_target(file);
        const auto project = content::project_named_in(file.url);
        if (project && is_mod(target) && !path_exists(game_dir / target, Links::followed))
            projects.emplace(target, *project);
    }
    if (projects.empty()) return;
    // Two files of one project make one question.
    std::set<content::ProjectKey> asked;
    for (const auto& [target, project] : projects) asked.insert(project);
    const auto titles = lookup.titles_of(asked, stop);
    for (const auto& [target, project] : projects)
        origins[target] = content::index_entry_for(target, project, titles);
}

void PackSync::prepare_server_pack(const StagingFolder& staging, http::Web& web, const http::Client& client,
                                   std::stop_token stop) const {
    /// The bytes that the file counts for.
    const auto stage = [&](const PackFile& file, std::stop_token its_stop) -> std::uint64_t {
        const std::string target = pack_file_target(file);
        const fs::path staged = resolve_pack_file_path(staging.path(), target),
                       in_profile = resolve_pack_file_path(game_dir, target);
        const bool is_there = path_exists(in_profile, Links::followed);
        if (!is_mod(target) && is_there) return 0;
        // A mod that is right already stays where it is.
        if (is_there && bridge::digest_string_matches(
                            bridge::compute_file_digests(in_profile, digests, its_stop), file.hash)) {
            // Counts toward the limit though nothing is fetched, unlike a present file that isn't
            // a mod, which counts 0.
            return with_text("Pack-Datei fehlt", [&] { return file_state(in_profile).size; });
        }
        with_text("Pack-Verzeichnis fehlt", [&] { create_folders(staged.parent_path()); });
        const Digests fetched = download(file, staged, web, client, its_stop);
        digests.remember(staged, fetched);
        return fetched.size;
    };
    // Several downloads add to it at once, hence atomic.
    std::atomic<std::uint64_t> total = 0;
    std::vector<std::string> targets;
    std::ranges::transform(manifest.files, std::back_inserter(targets), pack_file_target);
    modpacks::place_side_by_side(targets, downloads_at_once, stop,
                                 [&](std::size_t index, std::stop_token its_stop) {
                                     // The sum is the new total, so whichever file crosses the
                                     // limit sees it: with a limit of 100, files of 60 and 50
                                     // throw on the second, in either order. A fetched file is
                                     // already in staging by then.
                                     if ((total += stage(manifest.files[index], its_stop)) > largest_pack)
                                         throw Error("Pack überschreitet 2 GiB");
                                 });
    with_text("Pack kann nicht gespeichert werden", [&] {
        write_file_atomic(staging.path() / "manifest.json", json::write_compact_json(manifest));
    });
}

} // namespace servers
