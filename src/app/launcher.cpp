#include "app/launcher.h"

#include "platform/desktop_commands.h"
#include "profiles/profile_commands.h"
#include "settings/settings_commands.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

DataDirectoryLock::DataDirectoryLock(const std::filesystem::path& data_dir) {
    std::error_code ignored;
    std::filesystem::create_directories(data_dir, ignored);
    descriptor_ = open((data_dir / "launcher.lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0644);
    // A disk that is full or can't be written is no reason not to start.
    if (descriptor_ < 0) return;
    if (flock(descriptor_, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK) return;
    close(descriptor_);
    throw Error("Der Launcher läuft bereits mit diesem Datenordner: " + data_dir.string());
}

DataDirectoryLock::~DataDirectoryLock() {
    if (descriptor_ >= 0) close(descriptor_);
}

Launcher::Launcher(Environment environment, std::filesystem::path program)
    : environment_(std::move(environment)), folders_(UserFolders::of(environment_)),
      lock_(folders_.launcher_data_dir()), log_(folders_.launcher_data_dir(), clock_),
      web_(environment_, clock_, log_, folders_.launcher_cache_dir() / "network-backoff.json"),
      settings_(folders_.launcher_data_dir(), environment_, clock_, log_),
      autostart_(folders_, std::move(program)), desktop_(environment_),
      profiles_(folders_, settings_, clock_, log_, {}) {
    add_settings_commands(commands_, settings_, autostart_, [this](const LauncherSettings& saved) {
        profiles_.apply_settings_to_profiles(saved);
    });
    add_desktop_commands(commands_, desktop_, folders_);
    add_profile_commands(commands_, profiles_);
    add_profile_file_commands(commands_, profiles_, web_);
    add_profile_transfer_commands(commands_, profiles_, log_);
    add_recording_commands(commands_, profiles_, desktop_);
}

Launcher::~Launcher() { tasks_.stop(); }
