/*
 * Gathers questions in a map, one under each platform or host name, and then asks them side by
 * side. A platform's question looks up some of the pack's mods and sends a HEAD request to the
 * first address it gets; a host's question sends just that request. Both the caller's wish to stop
 * and the time limit reach the questions through one stop source, so afterwards the code has to
 * tell which of the two it was. Errors that count as an answer are swallowed, the others go to the
 * caller.
 */
#include "modpacks/maker_services.h"

#include "content/curseforge_records.h"
#include "content/modrinth_records.h"
#include "content/room.h"
#include "core/http/address.h"
#include "core/tasks/tasks.h"
#include "core/text/text.h"
#include "modpacks/pack_paths.h"
#include "modpacks/pack_state.h"
#include "modpacks/side_by_side.h"

namespace modpacks {
namespace {

using content::TorvaneModpackDetail;
using enum http::Admission;

constexpr std::chrono::seconds patience(5); // with all services together
constexpr std::size_t a_few = 5;            // of a platform's mods, since some have no address

/// What to ask a service, by the name that the player reads.
using Questions = std::map<std::string, Tasks::Body>;

// HEAD brings the headers without the file itself. An error status is thrown here, and
// check_services_answer decides whether it counts as an answer.
void ask_host(const content::PlatformAccess& access, const std::string& url, std::stop_token stop) {
    access.send({.method = "HEAD", .url = url}, std::move(stop), awaited_unless_paused)
        .fail_on_error_status(http::Wording::full);
}

/// A platform tells where its files lie.
void add_platforms(Questions& questions, const content::Room& content, const TorvaneModpackDetail& detail) {
    std::vector<std::string> versions;
    std::vector<std::uint64_t> files;
    for (const content::TorvaneModpackMod& mod : detail.mods) {
        // A mod without an id takes none of the five places: of seven such mods, two of them
        // without an id, the other five are asked for.
        if (mod.source.starts_with("modrinth") && mod.sourceId && versions.size() < a_few)
            versions.push_back(*mod.sourceId);
        const auto file =
            content::is_asked_of_curseforge(mod) ? content::curseforge_file_id(mod) : std::nullopt;
        if (file && files.size() < a_few) files.push_back(*file);
    }
    if (!versions.empty()) {
        const content::GameFilter game{detail.modpack.mcVersion, detail.modpack.loader};
        // The ids and the filter are copied, since these locals are gone when the question is
        // asked. The room is held by reference and has to outlive it.
        questions["Modrinth"] = [&content, game, versions](std::stop_token stop) {
            const content::Modrinth& modrinth = content.modrinth;
            auto found = modrinth.fetch_modrinth_versions(versions, stop, awaited_unless_paused);
            // Tries the first id alone, now with the game version and loader, which a project
            // needs to be narrowed down to fitting versions.
            if (found.empty()) // they are projects
                found = modrinth.fetch_modrinth_project_versions(versions.front(), game, stop,
                                                                 awaited_unless_paused);
            // The first version with a main file settles it. If none has one, the question ends
            // without an error, as the platform itself has replied.
            for (const content::ModrinthVersion& version : found) {
                if (const content::ModrinthFile* file = version.main_file())
                    return ask_host(content.access, file->url, stop);
            }
        };
    }
    if (!files.empty()) {
        questions["CurseForge"] = [&content, files](std::stop_token stop) {
            for (const content::CurseForgeFile& file :
                 content.curseforge.fetch_curseforge_files(files, stop, awaited_unless_paused)) {
                // A missing or blank address is passed over and the next file is tried.
                if (!trim(file.downloadUrl.value_or("")).empty())
                    return ask_host(content.access, *file.downloadUrl, stop);
            }
        };
    }
}

/// The hosts of what the pack requires and links to, as far as it has to be fetched.
void add_hosts(Questions& questions, const Context& context, const Profiles::AtWork& work,
               const TorvaneModpackDetail& detail, std::stop_token stop) {
    const ownership::GameFiles game = game_files_of(context, work);
    const auto comes = [&](const std::string& path, const std::string& digest) {
        // A link that leads nowhere counts as there too, since links aren't followed.
        if (!ownership::is_content(path)) return !path_exists(game.game_dir / path, Links::not_followed);
        return game.fate_of(the_modpack, {path, ownership::published_digest(digest), {}}, stop) ==
               ownership::Fate::comes;
    };
    const auto add = [&](const auto& listed, const std::string& path) {
        if (!listed.required || !listed.fileUrl || path.empty()) return;
        std::string host;
        // An address that can't be parsed leaves the host empty, and the next line skips it.
        pass_over_errors([&] { host = http::Address::parse(*listed.fileUrl).host; });
        // The look at the game directory comes last, for a host that isn't listed yet. A file
        // already in place doesn't enter its host, but a later one from the same host that is
        // still to come does.
        if (host.empty() || questions.contains(host) || !comes(path, listed.fileHash.value_or(""))) return;
        questions[host] = [&access = context.content.access, url = *listed.fileUrl](std::stop_token inner) {
            ask_host(access, url, inner);
        };
    };
    for (const content::TorvaneModpackMod& mod : detail.mods) {
        const std::optional<std::string> name = modpack_file_name(mod.fileName);
        add(mod, name ? "mods/" + *name : "");
    }
    for (const content::TorvaneModpackFile& file : detail.files) {
        if (!names_a_record(file)) add(file, path_of(file));
    }
}

} // namespace

void check_services_answer(const Context& context, const Profiles::AtWork& work,
                           const TorvaneModpackDetail& detail, std::stop_token stop) {
    Questions questions;
    add_platforms(questions, context.content, detail);
    add_hosts(questions, context, work, detail, stop);

    std::stop_source end;
    // Locals go in reverse order: first the timer is told to stop and joined, then this callback
    // is withdrawn, so neither can touch the stop source after its end.
    const std::stop_callback ended_by_caller(stop, [&] { end.request_stop(); });
    const std::jthread timer([&](std::stop_token answered) {
        if (sleep_for(patience, answered)) end.request_stop();
    });
    const std::vector<Questions::value_type> asked(questions.begin(), questions.end());
    // Runs as many at once as there are questions, so a silent service doesn't use up the time of
    // those behind it.
    for_each_parallel(asked, asked.size(), end.get_token(), [&](const auto& question, std::stop_token inner) {
        try {
            question.second(inner);
        } catch (const Stopped&) {
            // Just the timer's stop becomes a time-out that names the service. If the caller has
            // stopped, or neither he nor the timer has, Stopped goes on as it is.
            if (stop.stop_requested() || !end.stop_requested()) throw;
            throw http::TimedOut(question.first + " antwortet nicht");
        } catch (const Error& error) {
            if (is_no_answer(error)) throw;
            // It has answered, or takes no more for now.
        }
    });
}

} // namespace modpacks
