/*
 * Joins two notes of each pack, the chosen files with their SHA-256 and the published digests of
 * stored files, into a list that Modrinth can be asked about by SHA-512. A note that can't be read
 * counts as empty, and a file without a noted SHA-512 is left out.
 */
#include "packs/resolve/last_choices.h"

#include "core/files/json_store.h"

namespace packs {
namespace {

/// Of a pack's stored files, by their SHA-256.
std::map<std::string, std::string> published_sha512s(const PackFolder& pack) {
    using Hashes = std::map<std::string, std::string>;
    constexpr std::size_t digits_of_sha512 = 128;
    Hashes sha512s;
    for (const auto& [published, hash] : read_json_if_whole<Hashes>(pack.published()).value_or(Hashes())) {
        // The notes may hold digests of several kinds, told apart by length: the 64 bytes of a
        // SHA-512 make 128 hex digits, while a SHA-1 has 40 and is skipped.
        if (published.size() == digits_of_sha512) sha512s[hash] = published;
    }
    return sha512s;
}

} // namespace

std::map<std::string, ProjectFile> last_choices_on_modrinth(const std::vector<PackFolder>& packs,
                                                            const Game& game) {
    std::map<std::string, ProjectFile> choices;
    for (const PackFolder& pack : packs) {
        const Chosen chosen = read_json_if_whole<Chosen>(pack.chosen()).value_or(Chosen());
        const std::map<std::string, std::string> sha512s = published_sha512s(pack);
        const bool knows_game = chosen.contains(describe(game));
        std::set<std::string> projects;
        for (const auto& [chosen_for, entries] : chosen) {
            if (knows_game && chosen_for != describe(game)) continue;
            for (const auto& [key, files] : entries) {
                for (const FetchedPackFile& file : files) {
                    const auto sha512 = sha512s.find(file.hash);
                    if (file.source != "modrinth" || sha512 == sha512s.end()) continue;
                    // projects is touched only when the pack knows nothing of this game; the first
                    // file that gets here then stands for its project.
                    if (knows_game || projects.insert(file.project_id).second)
                        choices.emplace(sha512->second, ProjectFile{file.project_id, file.content_type});
                }
            }
        }
    }
    return choices;
}

} // namespace packs
