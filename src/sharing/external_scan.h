// Finds the instances of other launchers.
// A scan only reads, and never fails: what can't be read adds nothing.
#pragma once

#include "platform/user_folders.h"
#include "sharing/external_instance.h"

#include <stop_token>

namespace sharing {

/// Where this launcher usually keeps its instances, whether the folders exist or not.
std::vector<std::filesystem::path> default_instance_folders(const UserFolders& user,
                                                            ExternalLauncherKind kind);

/// Those directly in the default folders, or in the custom one,
/// which may also be an instance itself. Sorted by name.
std::vector<ExternalInstance> scan_external_instances(const UserFolders& user, ExternalLauncherKind kind,
                                                      const std::optional<std::string>& custom_folder,
                                                      std::stop_token stop);

/// Those in the default folders of all kinds, in one sorted list.
std::vector<ExternalInstance> scan_all_external_instances(const UserFolders& user, std::stop_token stop);

} // namespace sharing
