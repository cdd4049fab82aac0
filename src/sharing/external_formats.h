// How each other launcher marks and describes an instance. Their files are a stranger's: whatever they are or
// hold, reading them ends and doesn't fail, and no link is followed.
#pragma once

#include "sharing/external_instance.h"

#include <filesystem>

namespace sharing {

/// The instance in this folder with its name, versions and what its game directory holds; nothing when the
/// folder is none of this kind.
std::optional<ExternalInstance> read_external_instance(ExternalLauncherKind kind,
                                                       const std::filesystem::path& folder);

/// What the entry itself is, so a link is a link; `not_found` or `none` when it can't be looked at.
std::filesystem::file_type entry_type(const std::filesystem::path& path);

} // namespace sharing
