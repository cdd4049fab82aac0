/*
 * Fetches an installer with its signature, later hands a checked installer over to be started, and
 * clears out old downloads. A download opens the installer's response, reads the whole signature,
 * streams the body into the update folder and only then gives both files their final names.
 * Installing is a separate call that works on a path. The naming step and the purge share one
 * mutex, so a purge can't fall between the two files.
 */
#include "integrations/update/updater.h"

#include "core/files/folders.h"
#include "core/http/address.h"
#include "core/http/download.h"
#include "core/services.h"
#include "core/text/text.h"
#include "platform/installer.h"

#include <sys/stat.h>
#include <unistd.h>

namespace integrations {
namespace {

constexpr std::int64_t seconds_kept = 7 * 24 * 60 * 60;

// Takes what follows the last slash: "/dl/setup.bin" gives "setup.bin". An empty name, as from
// "/dl/", a dot name or one with a backslash or colon gives way to the fixed name, so the file
// stays directly in the update folder.
std::string file_name_for(const http::Address& address) {
    std::string name = address.path.substr(address.path.rfind('/') + 1);
    const bool leads_elsewhere = is_one_of(name, "", ".", "..") || name.find_first_of("\\:") != name.npos;
    return leads_elsewhere ? "torvane-update" : name;
}

std::string signature_address(const http::Address& installer) {
    std::string url = installer.text;
    // The ending belongs to the path, so "setup.bin?v=2" gets it before the "?". Without a query
    // or fragment, npos is cut down to the length and the ending goes last.
    return url.insert(std::min(url.find_first_of("?#"), url.size()), CheckedInstaller::signature_ending);
}

http::Response request_file(http::Web& web, const std::string& url, std::stop_token stop) {
    http::Response response = web.request_file({}, {.url = url}, std::move(stop));
    response.fail_unless_ok(http::Wording::full);
    return response;
}

std::string_view known_channel(std::string_view channel) {
    channel = trim(channel);
    if (channel == "release") return "stable";
    return is_one_of(channel, "dev", "beta", "stable") ? channel : "latest";
}

} // namespace

Updater::Updater(Foundation& base, const Settings& settings)
    : base_(base), settings_(settings), folder_(base.data_dir / "updates") {}

std::string Updater::download_launcher_update(const std::string& url, std::stop_token stop) {
    const auto address = http::Address::parse(url);
    http::Response response = request_file(base_.web, url, stop);
    // Before the installer's body, which is of no use without it.
    const std::string signature = with_prefix("Die Signatur des Updates konnte nicht geladen werden: ", [&] {
        return request_file(base_.web, signature_address(address), stop)
            .text(CheckedInstaller::longest_signature);
    });

    std::uint64_t told = 0;
    const auto tell_percent = [&](std::uint64_t received, std::uint64_t total) {
        // 1500 of 2000 bytes give 75. An unknown total counts as 0 percent, which equals the first
        // value of told, so no event is sent then.
        const std::uint64_t percent = total == 0 ? 0 : std::min<std::uint64_t>(received * 100 / total, 100);
        if (percent != std::exchange(told, percent)) base_.events.send(update_download_event, percent);
    };
    const std::filesystem::path target = folder_ / file_name_for(address);
    http::ReceivedFile installer(response,
                                 {target, {.largest_size = CheckedInstaller::largest_size}, tell_percent});
    std::lock_guard lock(naming_mutex_);
    // If this throws, keep() isn't reached, and the installer doesn't get its final name without a
    // signature.
    write_file_atomic(target.native() + CheckedInstaller::signature_ending, signature);
    installer.keep();
    return to_valid_utf8(target.native());
}

void Updater::install_launcher_update(const std::filesystem::path& installer,
                                      std::optional<std::string> channel) {
    const CheckedInstaller checked(installer, services_section("update").text_at("publisherKey"));
    // Settings that can't be read leave the channel empty: none is noted then, and the
    // installation goes on.
    if (!channel) pass_over_errors([&] { channel = settings_.load_settings().updateChannel; });
    if (channel) write_file_atomic(base_.data_dir / "installed_channel", known_channel(*channel));
    checked.hand_over(base_.environment);
    handed_over_ = true;
}

void Updater::purge_stale_update_files() {
    std::vector<FolderEntry> entries;
    pass_over_errors([&] { entries = list_folder(folder_); });
    const auto oldest_kept = static_cast<std::int64_t>(base_.clock.unix_seconds()) - seconds_kept;
    std::lock_guard lock(naming_mutex_);
    for (const FolderEntry& entry : entries) {
        const std::filesystem::path file = folder_ / entry.name;
        struct stat status {};
        // The time is read under the mutex, so a file that a download has replaced since the
        // listing counts by its new time.
        if (stat(file.c_str(), &status) == 0 && status.st_mtime < oldest_kept) unlink(file.c_str());
    }
}

} // namespace integrations
