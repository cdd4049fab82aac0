#include "content/index_entries.h"

#include "content/content_types.h"
#include "content/curseforge_records.h"
#include "content/modrinth_records.h"

namespace content {

using ownership::ContentIndexEntry;

ContentIndexEntry index_entry_for(const std::string& filename, const ModrinthModDetail& project,
                                  const std::string& fallback_type) {
    const std::string& type = project.project_type.empty() ? fallback_type : project.project_type;
    return {filename,      content_kind_folder(type), "modrinth",       project.id,
            project.title, project.description,       project.icon_url, type};
}

ContentIndexEntry index_entry_for(const std::string& filename, const CurseForgeMod& project,
                                  const std::string& fallback_type) {
    const std::string type = curseforge_class_content_type(project.classId, fallback_type);
    std::optional<std::string> icon;
    if (project.logo)
        icon = project.logo->thumbnailUrl.empty() ? project.logo->url : project.logo->thumbnailUrl;
    return {filename,     content_kind_folder(type), "curseforge", std::to_string(project.id),
            project.name, project.summary,           icon,         type};
}

} // namespace content
