/*
 * Turns the mods that a pack lists into a ModPlan that also has the mods they require.
 * ModLookup::resolve() looks the listed mods up in parallel and keeps a mod or an error for each
 * in resolutions_. plan() hands the mods to Dependencies, whose expand() adds what they require,
 * round by round, and then marks what the required mods depend on. A mod's place in the plan is
 * also its index in links_. check_curseforge_mods_downloadable() may run before plan(), which then
 * reuses the mods it found; plan() moves them out, so it is meant for one call per object.
 */
#include "modpacks/maker_mod_plan.h"

#include "content/room.h"
#include "core/text/text.h"
#include "modpacks/curseforge_lookup.h"
#include "modpacks/pack_paths.h"

namespace modpacks {
namespace {

using content::ModrinthDependency, content::ModrinthVersion, content::TorvaneModpackMod;

constexpr std::uint32_t lookups_at_once = 16;

/// As far as Modrinth knows them, by their ids. The others are to be asked for one by one: an answer then
/// tells what is wrong, and packs also have a project's id there.
std::map<std::string, ModrinthVersion> fetch_versions(const Context& context, SilentServices& silent,
                                                      const std::vector<std::string>& ids,
                                                      std::stop_token stop) {
    std::map<std::string, ModrinthVersion> versions;
    if (ids.empty()) return versions;
    // A failed bulk request leaves the map empty and is otherwise passed over: ask() and
    // resolve_one() then go after the ids one by one.
    pass_over_errors([&] {
        silent.ask("modrinth", [&] {
            for (ModrinthVersion& version : context.modrinth.fetch_modrinth_versions(ids, stop))
                versions.emplace(version.id, std::move(version));
        });
    });
    return versions;
}

/// Adds what Modrinth mods require, and what that requires:
/// one round of lookups for each step away from the pack.
class Dependencies {
public:
    Dependencies(const Context& context, const content::TorvaneModpack& pack, SilentServices& silent,
                 ModPlan& plan)
        : context_(context), pack_(pack), silent_(silent), plan_(plan) {}

    /// Gives the mod's place in the plan. A mod whose file name is already there isn't added again.
    std::size_t add(TorvaneModpackMod mod, std::optional<ModrinthVersion> version,
                    std::optional<content::ProjectKey> project = {}) {
        // size() is the place of a new mod and also the sign of one. With three mods in the plan
        // and "lib.jar" at place 1, adding "Lib.jar" gives 1, which is less than 3, so just
        // `required` is merged; an unknown name gives 3 and is added. A mod without a file name is
        // added in any case.
        std::size_t place = plan_.mods.size();
        if (!mod.fileName.empty())
            place = by_name_.emplace(to_lower_ascii(mod.fileName), place).first->second;
        if (place < plan_.mods.size()) {
            plan_.mods[place].required |= mod.required;
            return place;
        }
        if (const std::optional<std::string> id = content::modrinth_source_id(mod)) {
            by_question_.emplace(Question{Kind::version, *id}, place);
            // The project's id has to be read before the version is moved into answers_. With the
            // answer stored here, ask() doesn't put this question again.
            if (version) {
                by_question_.emplace(Question{Kind::project, version->project_id}, place);
                answers_[{Kind::version, *id}].version = std::move(version);
            }
        }
        // The three lists grow together, so that one place fits them all.
        plan_.mods.push_back(std::move(mod));
        plan_.projects.push_back(std::move(project));
        links_.emplace_back();
        return place;
    }

    // What one round adds is looked at in the next. If 10 mods need 2 more, the rounds cover the
    // places 0 to 9, then 10 and 11; when a round adds nothing, `begin` meets size() and the loop
    // ends. The questions of a round are gathered first, so that they go out together.
    void expand(std::stop_token stop) {
        for (std::size_t begin = 0; begin < plan_.mods.size();) {
            const std::size_t end = plan_.mods.size();
            // The pointers in `versions` lead into answers_. They outlast the insertions by ask()
            // and add(), since a std::map doesn't move its elements.
            const Versions versions = read_versions(begin, end, stop);
            std::set<Question> questions;
            for (const auto& [place, version] : versions) {
                for (const Question& question : required_by(*version)) {
                    if (!by_question_.contains(question)) questions.insert(question);
                }
            }
            ask(questions, stop);
            for (const auto& [place, version] : versions) {
                for (const Question& question : required_by(*version)) follow(place, question);
            }
            begin = end;
        }
        mark_needed();
    }

private:
    enum class Kind { version, project };
    using Question = std::pair<Kind, std::string>;
    struct Answer {
        std::optional<ModrinthVersion> version;
        std::string error;
        bool fits_none = false; // the project has no version for this game and loader
    };
    struct Links {
        std::vector<std::size_t> needs;
        bool lacks_one = false;
        std::string missing; // as in the plan
    };
    using Versions = std::vector<std::pair<std::size_t, const ModrinthVersion*>>;

    // An exact version wins when a dependency names a project as well. One that names neither, or
    // isn't of the type "required", is passed over.
    static std::vector<Question> required_by(const ModrinthVersion& version) {
        std::vector<Question> questions;
        for (const ModrinthDependency& dependency : version.dependencies) {
            if (dependency.dependency_type != "required") continue;
            if (dependency.version_id)
                questions.emplace_back(Kind::version, *dependency.version_id);
            else if (dependency.project_id)
                questions.emplace_back(Kind::project, *dependency.project_id);
        }
        return questions;
    }

    void ask(const std::set<Question>& questions, std::stop_token stop) {
        std::vector<std::pair<const Question, Answer>*> open;
        std::vector<std::string> version_ids;
        for (const Question& question : questions) {
            // A question is put once in the life of this object, even if its answer was an error.
            // The pointers in `open` stay valid while more answers are inserted.
            const auto [answer, is_new] = answers_.try_emplace(question);
            if (!is_new) continue;
            open.push_back(&*answer);
            if (question.first == Kind::version) version_ids.push_back(question.second);
        }
        for (auto& [id, version] : fetch_versions(context_, silent_, version_ids, stop))
            answers_[{Kind::version, id}].version = std::move(version);
        // What is left are the questions about projects, which the bulk request doesn't take, and
        // the versions it didn't give. Each call of ask_one writes to its own answer, so they need
        // no lock.
        std::erase_if(open, [](const auto* each) { return each->second.version.has_value(); });
        const content::Modrinth& modrinth = context_.modrinth;
        const auto ask_one = [&](std::pair<const Question, Answer>* each, std::stop_token inner) {
            const std::string& id = each->first.second;
            try {
                silent_.ask("modrinth", [&] {
                    each->second.version =
                        each->first.first == Kind::version
                            ? modrinth.fetch_modrinth_version(id, inner)
                            : modrinth.pick_modrinth_version(id, {pack_.mcVersion, pack_.loader},
                                                             pack_.channel, inner);
                });
            } catch (const Error& error) {
                each->second.error = error.what();
                each->second.fits_none = dynamic_cast<const content::NoFittingVersion*>(&error) != nullptr;
            }
        };
        for_each_parallel(open, context_.content.access.download_concurrency_limit(lookups_at_once), stop,
                          ask_one);
    }

    /// Of the Modrinth mods in these places.
    Versions read_versions(std::size_t begin, std::size_t end, std::stop_token stop) {
        std::map<std::size_t, Question> own;
        std::set<Question> questions;
        for (std::size_t place = begin; place < end; ++place) {
            const std::optional<std::string> id = content::modrinth_source_id(plan_.mods[place]);
            if (!id) continue;
            const Question question{Kind::version, *id};
            // at() finds the question, for add() has entered it with the mod. If another mod had
            // it first, this one merely points there, and the version's dependencies are followed
            // once.
            if (const std::size_t first = by_question_.at(question); first != place) {
                links_[place].needs.push_back(first); // the same version under another name
                continue;
            }
            own.emplace(place, question);
            questions.insert(question);
        }
        ask(questions, stop);

        Versions versions;
        for (const auto& [place, question] : own) {
            const Answer& answer = answers_.at(question);
            if (!answer.version) {
                // The mod stays in the plan, but what it requires is unknown. That counts against
                // the plan only if mark_needed() comes to this mod.
                fail(place, "Abhängigkeiten konnten nicht gelesen werden: " + answer.error);
                links_[place].lacks_one = true;
                continue;
            }
            // Done for the whole round before the first follow(), so a dependency on a project
            // finds the pack's own version even if that mod comes later in the list.
            by_question_.emplace(Question{Kind::project, answer.version->project_id}, place);
            plan_.projects[place] = {"modrinth", answer.version->project_id};
            versions.emplace_back(place, &*answer.version);
        }
        return versions;
    }

    void follow(std::size_t place, const Question& question) {
        // A dependency on a project is met by the pack's own version: no loader starts with two of one mod.
        if (const auto there = by_question_.find(question); there != by_question_.end())
            return links_[place].needs.push_back(there->second);
        // at() can't miss: expand() has asked whatever by_question_ lacked, and by_question_ has
        // only grown since.
        const Answer& answer = answers_.at(question);
        if (!answer.version) {
            fail(place,
                 "Abhängigkeit " + question.second + " konnte nicht aufgelöst werden: " + answer.error);
            // Another library may stand for it, as on Quilt for Fabric's.
            if (answer.fits_none) return;
            // fail() has just added its text, so back() is this very failure. mark_needed() may
            // take it over as the plan's `missing`.
            links_[place].lacks_one = true;
            links_[place].missing = plan_.failures.back();
            return;
        }
        const ModrinthVersion& version = *answer.version;
        const content::ModrinthFile* file = version.main_file();
        if (file == nullptr) return;
        // The question may have named a project, so the version's own id is looked up as well
        // before a mod is added. The new mod starts as not required; mark_needed() decides on that
        // later.
        const auto there = by_question_.find({Kind::version, version.id});
        const std::size_t needed =
            there != by_question_.end()
                ? there->second
                : add({std::string(added_dependency) + version.id, "modrinth", version.id, file->filename,
                       file->url, file->hashes.sha512, false},
                      version);
        links_[place].needs.push_back(needed);
    }

    void fail(std::size_t place, const std::string& text) {
        plan_.failures.push_back(plan_.mods[place].fileName + ": " + text);
    }

    void mark_needed() {
        plan_.needed.assign(plan_.mods.size(), false);
        std::vector<std::size_t> open;
        // Pushed from the back, so that the first required mod is popped first and its trouble is
        // the first to be named in plan_.missing. Testing before the decrement ends the loop at 0
        // without wrapping.
        for (std::size_t place = plan_.mods.size(); place-- > 0;) {
            if (plan_.mods[place].required) open.push_back(place);
        }
        while (!open.empty()) {
            const std::size_t place = open.back();
            open.pop_back();
            // Also ends circles of mods that need one another.
            if (plan_.needed[place]) continue;
            plan_.needed[place] = true;
            // Example: a required mod needs an added library, which needs a listed optional mod.
            // All three become needed, but just the library is made required; the pack's own
            // entries keep what the pack says.
            plan_.mods[place].required |= was_added(plan_.mods[place]);
            plan_.lacks_needed |= links_[place].lacks_one;
            if (plan_.missing.empty()) plan_.missing = links_[place].missing;
            open.insert(open.end(), links_[place].needs.begin(), links_[place].needs.end());
        }
    }

    const Context& context_;
    const content::TorvaneModpack& pack_;
    SilentServices& silent_;
    ModPlan& plan_;
    std::vector<Links> links_;                    // by the places of the plan's mods
    std::map<std::string, std::size_t> by_name_;  // in lower case
    std::map<Question, std::size_t> by_question_; // the first mod that is of this version or project
    std::map<Question, Answer> answers_;
};

} // namespace

// One resolution for each listed mod, at the same index.
ModLookup::ModLookup(const Context& context, const content::TorvaneModpackDetail& detail)
    : context_(context), detail_(detail), resolutions_(detail.mods.size()) {}

// Without a GameFiles, resolve() keeps to the mods that are asked of CurseForge, and a file
// already lying in the game directory doesn't help. Mods not looked up have no error and are
// passed over; the first error in the pack's order is thrown.
void ModLookup::check_curseforge_mods_downloadable(std::stop_token stop) {
    resolve(nullptr, stop);
    for (const Resolution& resolution : resolutions_) {
        if (resolution.error) throw Error(*resolution.error);
    }
}

ModPlan ModLookup::plan(const ownership::GameFiles& game, const Progress& progress, std::stop_token stop) {
    progress.tell("metadata", 0, "Mod-Metadaten werden aufgelöst...");
    resolve(&game, stop);

    ModPlan plan;
    Dependencies dependencies(context_, detail_.modpack, silent_, plan);
    // The listed mods all go in before expand(), so that dependencies are met by them where
    // possible. A place without a mod has an error, for resolve_one() leaves one of the two.
    for (std::size_t place = 0; place < resolutions_.size(); ++place) {
        Resolution& resolution = resolutions_[place];
        if (resolution.mod) {
            dependencies.add(std::move(*resolution.mod), std::move(resolution.version),
                             std::move(resolution.project));
            continue;
        }
        const TorvaneModpackMod& listed = detail_.mods[place];
        const std::string text = content::parse_curseforge_manual_download_marker(
            listed.id + " konnte nicht aufgelöst werden", *resolution.error);
        // A file that has to be fetched by hand ends the plan at once. With another error the mod
        // goes to `unresolved`, and the plan goes on.
        if (content::manual_download_in(text)) throw Error(text);
        plan.failures.push_back(text);
        plan.unresolved.push_back(listed);
        plan.lacks_needed |= listed.required;
        if (listed.required && plan.missing.empty()) plan.missing = text;
    }

    progress.tell("dependencies", 0, "Abhängigkeiten werden geprüft...");
    dependencies.expand(stop);
    return plan;
}

void ModLookup::resolve(const ownership::GameFiles* game, std::stop_token stop) {
    std::vector<std::size_t> open;
    std::vector<std::uint64_t> file_ids;
    std::vector<std::string> version_ids;
    const auto file_id_of = [](const TorvaneModpackMod& mod) {
        return is_asked_of_curseforge(mod) ? content::curseforge_file_id(mod) : std::nullopt;
    };
    const auto version_id_of = [](const TorvaneModpackMod& mod) {
        return content::is_asked_of_modrinth(mod) ? content::modrinth_source_id(mod) : std::nullopt;
    };
    for (std::size_t place = 0; place < resolutions_.size(); ++place) {
        const TorvaneModpackMod& mod = detail_.mods[place];
        // A mod found by an earlier call isn't looked up again; one that failed is tried once
        // more.
        if (resolutions_[place].mod || (game == nullptr && !is_asked_of_curseforge(mod))) continue;
        open.push_back(place);
        if (const std::optional<std::uint64_t> id = file_id_of(mod)) file_ids.push_back(*id);
        if (const std::optional<std::string> id = version_id_of(mod)) version_ids.push_back(*id);
    }
    const CurseForgeFileRecords records(context_.content.curseforge, file_ids, stop);
    const std::map<std::string, ModrinthVersion> versions =
        fetch_versions(context_, silent_, version_ids, stop);
    for (const std::size_t place : open) {
        const auto known = versions.find(version_id_of(detail_.mods[place]).value_or(""));
        // Copied, not moved: the pack may list the same version more than once.
        if (known != versions.end()) resolutions_[place].version = known->second;
    }

    const content::PackModResolver resolver(context_.modrinth, context_.content.curseforge,
                                            context_.content.curseforge_files);
    const content::TorvaneModpack& pack = detail_.modpack;
    // From when CurseForge still gave it to everybody, or the player has fetched it.
    const auto is_there = [&](const content::CurseForgeFile& file, std::stop_token inner) {
        // True when CurseForge names no download URL and fate_of() gives anything but `comes` for
        // the file. resolve_one() then takes the name and the SHA-1 from the record and leaves the
        // resolver out. Without a usable name or a SHA-1 there is nothing to compare, and the
        // resolver gets its turn.
        const std::optional<std::string> name = modpack_file_name(file.fileName);
        return game != nullptr && name && file.sha1() && trim(file.downloadUrl.value_or("")).empty() &&
               game->fate_of(the_modpack, {"mods/" + *name, ownership::published_digest(*file.sha1()), {}},
                             inner) != ownership::Fate::comes;
    };
    const auto resolve_one = [&](std::size_t place, std::stop_token inner) {
        const TorvaneModpackMod& mod = detail_.mods[place];
        Resolution& resolution = resolutions_[place];
        const auto ask = [&] {
            const std::optional<std::uint64_t> id = file_id_of(mod);
            if (id && records.at(*id).modId != 0)
                resolution.project = {"curseforge", std::to_string(records.at(*id).modId)};
            if (id && is_there(records.at(*id), inner)) {
                resolution.mod = mod;
                resolution.mod->fileName = records.at(*id).fileName;
                resolution.mod->fileHash = records.at(*id).sha1();
                return;
            }
            resolution.mod =
                id ? resolver.resolve_curseforge_file(mod, records.at(*id), inner)
                   : resolver.resolve_modpack_mod_download(mod, {pack.mcVersion, pack.loader}, pack.channel,
                                                           inner, resolution.version);
        };
        try {
            // silent_ takes part just where Modrinth is still to be asked, which is when the bulk
            // request gave no version for the mod.
            content::is_asked_of_modrinth(mod) && !resolution.version ? silent_.ask("modrinth", ask) : ask();
        } catch (const Error& error) {
            // Kept as text instead of thrown, so that one mod's error doesn't end the lookups of
            // the others; the callers of resolve() decide what it means.
            resolution.error = error.what();
        }
    };
    for_each_parallel(open, context_.content.access.download_concurrency_limit(lookups_at_once), stop,
                      resolve_one);
}

} // namespace modpacks
