#include "modpacks/pack_paths.h"

#include "content/content_types.h"
#include "core/text/text.h"

namespace fs = std::filesystem;

namespace modpacks {

std::optional<std::string> modpack_file_name(std::string_view name) {
    if (name.find_first_of("/\\") != name.npos) return std::nullopt;
    return plain_relative_path(trim(name));
}

fs::path disabled_variant_path(fs::path file) { return file += content::disabled_ending; }

bool lies_in_world(std::string_view plain_path) {
    constexpr std::string_view saves = "saves/";
    return plain_path.starts_with(saves) && plain_path.find('/', saves.size()) != plain_path.npos;
}

} // namespace modpacks
