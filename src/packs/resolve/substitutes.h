// A project that has nothing for a game may have a twin that does: a well-known port to the other family of
// loaders, a project of the same name and repository, or the same project on the other platform.
#pragma once

#include "packs/resolve/entry_choice.h"

namespace packs {

/// For a project whose id has been checked. The maker's have no twins.
Choice find_substitute_project(Platforms& platforms, const PackAlternative& project,
                               const std::string& content_type, const Game& game, std::stop_token stop);

/// The name without case, punctuation and the words for loaders: "sodium" for "Sodium (Fabric)".
std::string project_name_key(std::string_view name);
bool same_source_repository(const std::optional<std::string>& left, const std::optional<std::string>& right);

} // namespace packs
