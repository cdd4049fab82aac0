/*
 * Builds content index entries from what is known of a project. The two overloads for full
 * platform records first settle the content type, by the project or else by the fallback, and
 * derive the folder from it, so that both agree. The third has only a platform and an id, and goes
 * the other way, from the folder in the path to the type.
 */
#include "content/index_entries.h"

#include "content/content_types.h"
#include "content/curseforge_records.h"
#include "content/modrinth_records.h"

namespace content {

using ownership::ContentIndexEntry;

ContentIndexEntry index_entry_for(const std::string& filename, const ModrinthModDetail& project,
                                  const std::string& fallback_type) {
    std::string type = project.project_type.empty() ? fallback_type : project.project_type;
    // Modrinth counts resource packs that change the game's own shaders among the shaders.
    if (type == "shader" && project.loaders == std::vector<std::string>{"vanilla"}) type = "resourcepack";
    return {filename,      content_kind_folder(type), "modrinth",       project.id,
            project.title, project.description,       project.icon_url, type};
}

ContentIndexEntry index_entry_for(const std::string& filename, const CurseForgeMod& project,
                                  const std::string& fallback_type) {
    const std::string type = curseforge_class_content_type(project.classId, fallback_type);
    std::optional<std::string> icon;
    // Without a logo the icon has no value; with one, the thumbnail is preferred and the full
    // picture stands in for an empty one.
    if (project.logo)
        icon = project.logo->thumbnailUrl.empty() ? project.logo->url : project.logo->thumbnailUrl;
    return {filename,     content_kind_folder(type), "curseforge", std::to_string(project.id),
            project.name, project.summary,           icon,         type};
}

// Sets source, projectId and contentType, and the title if the map has it; the other fields keep
// their initial values.
ContentIndexEntry index_entry_for(const std::string& path, const ProjectKey& project,
                                  const std::map<ProjectKey, std::string>& titles) {
    ContentIndexEntry entry;
    std::tie(entry.source, entry.projectId) = project;
    if (const auto title = titles.find(project); title != titles.end()) entry.title = title->second;
    // "mods/a.jar" gives "mods". A path without a slash is taken whole, since substr accepts npos
    // as its length.
    entry.contentType = type_of_folder(path.substr(0, path.find('/')));
    return entry;
}

} // namespace content
