// A few mods, a resource pack and a shader, as they come to players: from Modrinth, from CurseForge, from the
// maker, and in everybody's modpacks. New versions appear while the test goes on.
#pragma once

#include "modpacks/pretended_packs.h"
#include "stand_ins/pretended_backend.h"
#include "stand_ins/pretended_server_packs.h"
#include "together/dice.h"

#include <deque>

// Keeps a small world of projects and their released files, and publishes packs made of them.
// Publishing a project adds one or two releases to a common list and offers them on the platforms
// that have the project. The pack methods then let dice choose from these releases, and write each
// one as a platform reference, a file hosted by the maker or an override inside the archive.
// Releases and choices are tied together by pointers, so the projects and releases have to stay
// where they are in memory. The filenames of each choice are remembered, and bytes can be traced
// back to a label and a project, so that a test can judge what a player ended up with.
struct Project {
    std::string name, folder;
    std::uint64_t number; // on CurseForge; 0: not there
    bool is_on_modrinth;
    bool keeps_name; // its file is called alike in each version
    int versions = 0;
};

// One file as it was released. A version can have two of these, with the same filename but
// different bytes, when the platforms differ. The project pointer leads into Publishers::projects.
struct Release {
    Project* project;
    std::string label, filename, bytes;
    std::string modrinth_id = {};    // empty: not there
    std::uint64_t curseforge_id = 0; // 0: not there
    std::string path() const { return project->folder + "/" + filename; }
};

class Publishers : public PretendedPacks {
public:
    static inline const std::string server = "play.example.net";

    Publishers(PretendedInternet& internet, PretendedTorvane& torvane)
        : PretendedPacks(internet), server_packs_(internet, torvane, site) {
        // The number under which publish_curseforge_pack adds its files; the two have to agree.
        curseforge.add_project(9, "Insel", 4471);
        for (Project& project : projects) {
            const std::uint64_t class_id = project.folder == "mods"            ? 6
                                           : project.folder == "resourcepacks" ? 12
                                                                               : 6552;
            if (project.number != 0) curseforge.add_project(project.number, project.name, class_id);
            if (project.is_on_modrinth) modrinth.add_project(project.name, project.name, type_of(project));
            // Two versions each, so that any_of finds at least one release of every project, and
            // an older one besides the newest, before a test publishes anything.
            for (int i = 0; i < 2; ++i) publish(project);
        }
        modrinth.add_project("insel", "Insel", "modpack");
    }

    static std::string type_of(const Project& project) {
        return project.folder == "mods"            ? "mod"
               : project.folder == "resourcepacks" ? "resourcepack"
                                                   : "shader";
    }
    static std::string jar(const std::string& mod_id, const std::string& about) {
        return zip_of({{"fabric.mod.json", R"({"id":")" + mod_id + "\"}"}, {"about.txt", about}});
    }

    /// Its next version. Every second one is another file on CurseForge than on Modrinth.
    void publish(Project& project) {
        // The count goes up first, as the sizes, the even versions and the CurseForge number below
        // all use the new value: the first alpha is alpha-1.
        const std::string id = project.name + "-" + std::to_string(++project.versions);
        const std::string ending = project.folder == "mods" ? ".jar" : ".zip";
        const std::string filename = (project.keeps_name ? project.name : id) + ending;
        const auto bytes = [&](const std::string& label) {
            // Version 2 gets 100 dots and version 3 gets 150. The longer label of a CurseForge
            // twin adds only 15 characters, so it does not catch up with the next version.
            const std::string about = label + std::string(project.versions * 50, '.'); // none is as large
            return project.folder == "mods" ? jar(project.name, about) : jar_of(about);
        };
        Release* release = &releases.emplace_back(&project, id, filename, bytes(id));
        if (project.is_on_modrinth) {
            release->modrinth_id = id;
            modrinth.add_version({.id = id,
                                  .project = project.name,
                                  .filename = filename,
                                  .bytes = release->bytes,
                                  .loaders = {project.folder == "mods" ? "fabric" : "minecraft"},
                                  .changes = {{"date_published", next_date()}}});
            // Applies to alpha and beta, which are on both platforms. alpha-2 then has only a
            // Modrinth id, and "alpha-2 for CurseForge" only a CurseForge id. Moving the pointer
            // makes the lines below number and upload the twin; in odd versions one release
            // carries both ids.
            if (project.number != 0 && project.versions % 2 == 0)
                release = &releases.emplace_back(&project, id + " for CurseForge", filename,
                                                 bytes(id + " for CurseForge"));
        }
        if (project.number == 0) return;
        // alpha's second version becomes 101002. This stays unique as long as no project reaches
        // 1000 versions.
        release->curseforge_id = project.number * 1000 + static_cast<std::uint64_t>(project.versions);
        curseforge.add_file({.id = release->curseforge_id,
                             .project = project.number,
                             .filename = filename,
                             .bytes = release->bytes,
                             .changes = {{"fileDate", next_date()}}});
    }

    void publish_mandatory(Dice& dice) {
        Array mods;
        for (Project* project : {&projects[4], &projects[0]}) { // core, and sometimes alpha
            // Core is left out one time in five and alpha every other time, so the list can also
            // be empty. Both are found by their position in projects, so a new order there changes
            // which mods are mandatory.
            if (project == &projects[0] ? !dice.one_in(2) : dice.one_in(5)) continue;
            const Release& release = any_of(dice, *project);
            Object entry = site.mandatory_file(hosted_name(release), release.bytes);
            entry["filename"] = release.filename;
            if (project == &projects[0]) entry["required"] = dice.one_in(2);
            mods.push_back(entry);
        }
        site.set_mandatory_mods(mods);
    }

    void publish_makers_pack(Dice& dice) {
        Array mods, files{site.modpack_file("config/pack.toml", "the pack's")};
        // The dice only permit a reference to Modrinth; add still hosts a release that has no
        // Modrinth id, and everything that is not a mod.
        for (const Release* release : choose(dice)) add(*release, mods, files, dice.one_in(2));
        site.set_modpack("p", mods, files, {{"version", std::to_string(++makers_versions_)}});
    }

    void publish_mrpack(Dice& dice) {
        Array files;
        Entries overrides{{"overrides/config/pack.toml", "the pack's"}};
        for (const Release* release : choose(dice)) {
            // Three in four releases with a Modrinth id are listed, and a quarter of those are
            // optional. All others travel inside the archive, so that no chosen release is lost.
            if (!release->modrinth_id.empty() && !dice.one_in(4))
                files.push_back(
                    listed(release->path(), release->bytes, dice.one_in(4) ? "optional" : "required"));
            else
                overrides.emplace_back("overrides/" + release->path(), release->bytes);
        }
        // The counter is shared with the CurseForge packs: after insel-1 the next pack there is
        // 9002. The id also goes into the archive as versionId, so both name the same version.
        const std::string id = "insel-" + std::to_string(++platform_versions_);
        newest_mrpack = mrpack(files, overrides, {{"versionId", id}});
        modrinth.add_version({.id = id,
                              .project = "insel",
                              .filename = id + ".mrpack",
                              .bytes = newest_mrpack,
                              .changes = {{"date_published", next_date()}}});
    }

    void publish_curseforge_pack(Dice& dice) {
        Array files;
        Entries overrides{{"overrides/config/pack.toml", "the pack's"}};
        for (const Release* release : choose(dice)) {
            // A Modrinth twin such as alpha-2 has no CurseForge id and therefore goes into the
            // overrides, even though its project is on CurseForge.
            if (release->curseforge_id != 0)
                files.push_back(Object{{"projectID", release->project->number},
                                       {"fileID", release->curseforge_id},
                                       {"required", !dice.one_in(4)}});
            else
                overrides.emplace_back("overrides/" + release->path(), release->bytes);
        }
        const std::uint64_t id = 9000 + ++platform_versions_;
        newest_curseforge_pack = curseforge_zip(files, overrides);
        curseforge.add_file({.id = id,
                             .project = 9,
                             .filename = "Insel-" + std::to_string(id) + ".zip",
                             .bytes = newest_curseforge_pack,
                             .changes = {{"fileDate", next_date()}}});
    }

    /// What the server, and a friend's world with the same pack, want from now on.
    std::vector<const Release*> publish_server_pack(Dice& dice) {
        std::vector<const Release*> chosen = choose(dice);
        // choose also picks resource packs and shaders; they are dropped before the pack is set,
        // so the caller gets exactly the mods that the server wants.
        std::erase_if(chosen, [](const Release* release) { return release->project->folder != "mods"; });
        set_server_pack(chosen);
        return chosen;
    }
    // Binds the same entries to the server and to the skyblock pack, so the two cannot drift
    // apart. Nothing is taken from Modrinth here: each file is hosted by the site. A test can call
    // this with releases of its own choice, which are not added to the remembered lists.
    void set_server_pack(const std::vector<const Release*>& releases_in_it) {
        Array mods, files;
        for (const Release* release : releases_in_it) add(*release, mods, files, false);
        server_packs_.bind(server, mods, files, {{"loader", "fabric"}, {"loaderVersion", "0.15.7"}});
        site.set_modpack("skyblock", mods, files);
    }

    // Two times in three the newest release, otherwise any of them, which may be the newest again.
    // The project is compared by address, so it has to be an element of projects and not a copy,
    // and it needs at least one release.
    const Release& any_of(Dice& dice, const Project& project) {
        std::vector<const Release*> own;
        for (const Release& release : releases) {
            if (release.project == &project) own.push_back(&release);
        }
        return dice.one_in(3) ? *dice.one_of(own) : *own.back();
    }
    /// The release's label; none of one that nobody has published.
    std::string label_of(const std::string& bytes) const {
        // Goes by the bytes because filenames do not tell versions apart: beta.jar is called that
        // in each version.
        const auto found = std::ranges::find(releases, bytes, &Release::bytes);
        return found == releases.end() ? "" : found->label;
    }
    // Accepts the labels of twins too: "alpha-2 for CurseForge" leads to alpha. Null if no release
    // has the label.
    const Project* project_of(const std::string& label) const {
        const auto found = std::ranges::find(releases, label, &Release::label);
        return found == releases.end() ? nullptr : found->project;
    }

    /// Whether somebody has published a list with all of these files.
    bool has_listed_together(const std::set<std::string>& names) const {
        // std::includes needs sorted ranges, which sets are. The names have to be within a single
        // list; being spread over two does not count.
        return std::ranges::any_of(
            lists_, [&](const std::set<std::string>& list) { return std::ranges::includes(list, names); });
    }

    // Alpha and beta are on both platforms, delta and glow only on CurseForge, the rest only on
    // Modrinth. Releases and the two fashion pointers point into this vector, so nothing may be
    // added or removed once publishing has begun.
    std::vector<Project> projects = {
        {"alpha", "mods", 101, true, false},      {"beta", "mods", 102, true, true},
        {"gamma", "mods", 0, true, false},        {"delta", "mods", 104, false, false},
        {"core", "mods", 0, true, false},         {"paint", "resourcepacks", 0, true, false},
        {"glow", "shaderpacks", 107, false, true}};
    // A deque, because adding at its end leaves the earlier elements in place. In a vector, the
    // pointers in chosen lists would dangle after the next release.
    std::deque<Release> releases;
    const Project *in_fashion = nullptr, *out_of_fashion = nullptr; // every new list has it, or none
    std::string newest_mrpack, newest_curseforge_pack;

private:
    /// Up to four projects, each in one version; some authors list a mod twice.
    std::vector<const Release*> choose(Dice& dice) {
        // The filename as key keeps two files off the same path. If beta is picked twice, the
        // later beta.jar replaces the earlier one, while alpha-1.jar and alpha-2.jar can stand
        // side by side.
        std::map<std::string, const Release*> chosen; // by filename
        for (int i = 0; i < 4; ++i) {
            const Project& project = i == 0 && in_fashion != nullptr ? *in_fashion : dice.one_of(projects);
            // Uses up one of the four turns, so a list can be shorter or even empty.
            if (&project == out_of_fashion) continue;
            const Release& release = any_of(dice, project);
            const bool is_second = std::ranges::any_of(
                chosen, [&](const auto& other) { return other.second->project == release.project; });
            // A project's second pick is taken one time in three, and only for mods; a resource
            // pack or shader is not listed twice.
            if (!is_second || (release.project->folder == "mods" && dice.one_in(3)))
                chosen[release.filename] = &release;
        }
        std::vector<const Release*> list;
        std::set<std::string>& names = lists_.emplace_back();
        for (const auto& [name, release] : chosen) {
            list.push_back(release);
            names.insert(name);
        }
        return list;
    }

    // Named after the contents, so that versions with the same filename do not replace each other
    // on the site.
    static std::string hosted_name(const Release& release) { return sha256_hex(release.bytes); }

    // Writes a release in one of three ways: anything but a mod as a hosted file with its path, a
    // mod as a reference to Modrinth if wanted and possible, or else as a hosted mod. The real
    // filename is set each time, as the hosted name is only a hash.
    void add(const Release& release, Array& mods, Array& files, bool from_modrinth) {
        if (release.project->folder != "mods") {
            Object file = site.modpack_file(hosted_name(release), release.bytes);
            file["path"] = release.path();
            file["fileName"] = release.filename;
            files.push_back(file);
        } else if (from_modrinth && !release.modrinth_id.empty()) {
            mods.push_back(with(platform_mod("modrinth", release.modrinth_id),
                                {{"id", release.project->name}, {"fileName", release.filename}}));
        } else {
            mods.push_back(with(site.modpack_mod(release.project->name, hosted_name(release), release.bytes),
                                {{"fileName", release.filename}}));
        }
    }

    // The first date is in 2027 and each later one a year on. Both platforms share the count, so
    // no two dates are equal and their order is the order of publishing.
    std::string next_date() { return std::to_string(2026 + ++dates_) + "-01-01T00:00:00Z"; }

    PretendedServerPacks server_packs_;
    std::vector<std::set<std::string>> lists_; // the filenames in each
    int dates_ = 0, makers_versions_ = 0;
    std::uint64_t platform_versions_ = 0;
};
