// What a server pack may do. Its files are fetched and written without a question to the player, so they come
// only from a few hosts and go only to a few places.
#pragma once

#include "servers/pack/server_pack_manifest.h"

namespace servers {

inline constexpr std::uint64_t largest_pack_file = 128 << 20, largest_pack = 2ull << 30;

/// That the manifest is well formed and meant for this server; its files aren't looked at. Throws.
void check_manifest_identity(const Manifest& manifest, std::string_view address, std::uint16_t port);
/// The same, and all its files. Throws what is wrong with the first bad one.
void check_server_pack_manifest(const Manifest& manifest, std::string_view address, std::uint16_t port);

/// Throws "Ungültige Serveradresse".
void check_server_address(std::string_view address, std::uint16_t port);

bool is_allowed_pack_path(std::string_view target);
bool is_safe_mod_file_name(std::string_view name);
bool is_verifiable_checksum(std::string_view hash);

/// The target below this folder.
/// Throws when it isn't allowed, or the folder or anything on the way is a link.
std::filesystem::path resolve_pack_file_path(const std::filesystem::path& base, std::string_view target);
/// The same for a name of our own.
std::filesystem::path path_without_links(const std::filesystem::path& base, std::string_view name);

bool is_allowed_download_url(const std::string& url);
/// Completes a path on the maker's site. Throws when there is no address, or one that isn't allowed.
std::string resolve_client_pack_download_url(const std::optional<std::string>& url);

} // namespace servers
