/*
 * Fetches CurseForge's records for many ids by splitting them into batches that are requested side
 * by side. Both the file records and the projects go through the same batching, which hands each
 * batch to a callback and gathers error texts by id instead of throwing them. The callbacks run
 * concurrently, so each result map has a mutex that is held only while storing. File failures are
 * kept for a later lookup, whereas those of projects are dropped.
 */
#include "modpacks/curseforge_lookup.h"

#include "core/http/download.h"
#include "core/tasks/tasks.h"
#include "modpacks/side_by_side.h"

namespace modpacks {
namespace {

using Ids = std::vector<std::uint64_t>;

/// Gives the error's text for each id whose request failed.
std::map<std::uint64_t, std::string>
ask_in_batches(const Ids& ids, std::stop_token stop,
               const std::function<void(const Ids&, std::stop_token)>& ask) {
    // 120 ids make batches of 50, 50 and 20, and no ids make no batch and so no request.
    constexpr std::size_t batch_size = 50, requests_at_once = 8;
    std::vector<Ids> batches;
    for (const std::uint64_t id : ids) {
        if (batches.empty() || batches.back().size() == batch_size) batches.emplace_back();
        batches.back().push_back(id);
    }
    // One object serves all batches, so what it learns of the service's silence in one can count
    // for the others.
    SilentServices silent;
    std::mutex mutex; // guards failures
    std::map<std::uint64_t, std::string> failures;
    for_each_parallel(batches, requests_at_once, stop, [&](const Ids& batch, std::stop_token inner) {
        const auto attempt = [&] {
            try {
                silent.ask("curseforge", [&] { ask(batch, inner); });
            } catch (const http::TimedOut& silence) {
                throw Error(silence.what()); // which is worth no other attempt
            }
        };
        try {
            http::with_three_attempts({}, inner, attempt);
        } catch (const Error& error) {
            // The whole batch shares one request, so each of its ids gets the same text. The error
            // ends here and the other batches go on.
            const std::lock_guard lock(mutex);
            for (const std::uint64_t id : batch) failures[id] = error.what();
        }
    });
    return failures;
}

} // namespace

CurseForgeFileRecords::CurseForgeFileRecords(const content::CurseForge& curseforge, const Ids& file_ids,
                                             std::stop_token stop) {
    std::mutex mutex; // guards files_
    failures_ = ask_in_batches(file_ids, stop, [&](const Ids& batch, std::stop_token inner) {
        std::vector<content::CurseForgeFile> found = curseforge.fetch_curseforge_files(batch, inner);
        // Locked only after the answer has come; held during the request, it would make the
        // batches wait for each other.
        const std::lock_guard lock(mutex);
        for (content::CurseForgeFile& file : found) files_.try_emplace(file.id, std::move(file));
    });
}

const content::CurseForgeFile& CurseForgeFileRecords::at(std::uint64_t file_id) const {
    // An id in neither map was asked for without an error but not answered, or was never asked
    // for; it gets the general message.
    if (const auto file = files_.find(file_id); file != files_.end()) return file->second;
    const auto failure = failures_.find(file_id);
    throw Error(failure != failures_.end() ? failure->second : "CurseForge-Datei nicht gefunden");
}

std::map<std::uint64_t, content::CurseForgeMod> fetch_projects(const content::CurseForge& curseforge,
                                                               const Ids& project_ids, std::stop_token stop) {
    std::mutex mutex; // guards projects
    std::map<std::uint64_t, content::CurseForgeMod> projects;
    // The returned failures are ignored, so a caller has to expect that an id it asked for is
    // absent from the map.
    ask_in_batches(project_ids, stop, [&](const Ids& batch, std::stop_token inner) {
        std::vector<content::CurseForgeMod> found = curseforge.fetch_curseforge_mods(batch, inner);
        const std::lock_guard lock(mutex);
        for (content::CurseForgeMod& project : found) projects.try_emplace(project.id, std::move(project));
    });
    return projects;
}

} // namespace modpacks
