/*
 * Builds the manifest for a server or a friend's world. For a server the bridge service names the
 * client pack, and its answer has to agree with what the site's catalog publishes; for a world the
 * hosted session names the pack and the manifest is filled from the catalog. Either way the file
 * list is made from the fetched client pack, and check_server_pack_manifest() has the last word
 * before anything is returned. A missing pack gives an empty result, while contradictions and
 * failed requests throw.
 */
#include "servers/pack/server_pack_lookup.h"

#include "content/torvane_records.h"
#include "core/text/identifier.h"
#include "core/with_text.h"
#include "modpacks/pack_state.h"
#include "servers/bridge_service.h"
#include "servers/pack/server_pack_checks.h"

namespace servers {
namespace {

using ClientPack = content::TorvaneModpackDetail;

// 512 KiB, or 524288 bytes, for the whole reply of the bridge service.
constexpr std::size_t largest_reply = 512 << 10;

std::shared_ptr<const ClientPack> fetch_client_pack(const content::TorvaneCatalog& catalog,
                                                    const std::string& id, std::stop_token stop) {
    return with_text("Homepage-Client-Pack konnte nicht geladen werden", [&] {
        return std::make_shared<ClientPack>(catalog.fetch_torvane_modpack_detail(id, stop));
    });
}

std::vector<PackFile> client_pack_mod_files(const ClientPack& pack) {
    std::vector<PackFile> files;
    for (const content::TorvaneModpackMod& mod : pack.mods) {
        // Optional mods are skipped before their hash and address are looked at, so an incomplete
        // one doesn't spoil the pack.
        if (!mod.required) continue;
        with_prefix("Client-Mod " + mod.fileName + ": ", [&] {
            if (!mod.fileHash) throw Error("Prüfsumme fehlt im Homepage-Pack.");
            const std::string url = resolve_client_pack_download_url(mod.fileUrl);
            // The empty path sends the file to "mods/" plus its name. The size 0 stands for
            // unknown, which passes the size limits.
            files.push_back({"", mod.fileName, *mod.fileHash, 0, url});
        });
    }
    return files;
}

/// The required mods, and then the other required files.
std::vector<PackFile> client_pack_file_catalog(const ClientPack& pack) {
    std::vector<PackFile> files = client_pack_mod_files(pack);
    for (const content::TorvaneModpackFile& file : pack.files) {
        // Files that name a record are left out of the list even when they are marked as required.
        if (!file.required || modpacks::names_a_record(file)) continue;
        if (!file.fileHash) throw Error("Datei-Prüfsumme fehlt im Homepage-Pack");
        const std::string url = resolve_client_pack_download_url(file.fileUrl);
        // With no path the file name becomes the path, which keeps it out of the mods folder:
        // "options.txt" goes to the game directory itself and is allowed there, while a lone
        // "x.jar" is refused by the later path check.
        files.push_back(
            {file.path.empty() ? file.fileName : file.path, file.fileName, *file.fileHash, 0, url});
    }
    return files;
}

// Only a 404 means that the server has no pack. Any other failure throws, so that an outage isn't
// mistaken for a server that needs nothing.
std::optional<Manifest> ask_for_manifest(http::Web& web, const std::string& address, std::uint16_t port,
                                         std::stop_token stop) {
    const std::string query = http::write_form({{"address", address}, {"port", std::to_string(port)}});
    http::Response response = with_text("Server-Pack konnte nicht geprüft werden", [&] {
        return ask_bridge_service(web, {.url = "servers/resolve?" + query}, stop);
    });
    if (response.status() == 404) return std::nullopt;
    if (!response.ok()) throw Error("Server-Pack-Dienst ist derzeit nicht erreichbar.");
    // The length is limited while reading, before the parser sees the text.
    const std::string body = read_limited_body(response, largest_reply);
    const json::Value reply = with_text("Ungültige Pack-Antwort", [&] { return json::parse(body); });
    const json::Value* data = reply.find("data");
    if (!data) throw Error("Pack-Antwort fehlt");
    return with_text("Ungültige Pack-Antwort", [&] { return json::read_record_value<Manifest>(*data); });
}

/// The service and the site must mean the same pack, in the same state.
void cross_check(const Manifest& manifest, const ClientPack& pack) {
    const content::TorvaneModpack& site = pack.modpack;
    // Computed here from the fetched pack rather than taken from a field of the site, so a pack
    // that was changed after the service recorded its revision no longer matches.
    const std::string revision = modpacks::compute_pack_catalog_hash(pack);
    // Compared exactly, letter case included. The loader's version takes no part.
    if (site.id == manifest.clientPackId && site.projectId == manifest.projectId &&
        site.mcVersion == manifest.minecraftVersion && site.loader == manifest.loader &&
        site.side == "client" && revision == manifest.revision) {
        return;
    }
    throw Error("Prüfschritt: Homepage-Zuordnung\n"
                "Grund: PELK-Zuordnung und Homepage-Clientpack unterscheiden sich.\n"
                "PELK: Pack " +
                manifest.clientPackId + ", Projekt " + manifest.projectId + ", Minecraft " +
                manifest.minecraftVersion + ", Loader " + manifest.loader + ", Revision " +
                manifest.revision + "\nHomepage: Pack " + site.id + ", Projekt " + site.projectId +
                ", Minecraft " + site.mcVersion + ", Loader " + site.loader + ", Seite " + site.side +
                ", Revision " + revision);
}

} // namespace

std::optional<Manifest> resolve_server_pack(http::Web& web, const content::TorvaneCatalog& catalog,
                                            const std::string& address, std::uint16_t port,
                                            std::stop_token stop) {
    // Comes first because the address goes into the query of the request.
    check_server_address(address, port);
    std::optional<Manifest> manifest = ask_for_manifest(web, address, port, stop);
    if (!manifest) return std::nullopt;
    // The identity is checked before the client pack's id from the reply is used for another
    // request. The files can wait, as they are replaced below.
    check_manifest_identity(*manifest, address, port);
    manifest->clientPack = fetch_client_pack(catalog, manifest->clientPackId, stop);
    cross_check(*manifest, *manifest->clientPack);
    // Replaces whatever list the service sent. Only the required mods are taken for a server;
    // other files of the client pack are not, unlike for a world.
    manifest->files = with_prefix("Prüfschritt: Pflicht-Mods aus dem Homepage-Clientpack\n",
                                  [&] { return client_pack_mod_files(*manifest->clientPack); });
    manifest->isServers = true;
    // The full check runs on the final list, so the targets, hashes and addresses from the site
    // are held to the same rules.
    check_server_pack_manifest(*manifest, address, port);
    return manifest;
}

std::optional<Manifest> resolve_world_pack(const content::TorvaneCatalog& catalog,
                                           const std::string& world_id, const json::Value& world,
                                           std::stop_token stop) {
    Manifest manifest;
    manifest.clientPackId = world.text_at({"modpack", "id"});
    if (manifest.clientPackId.empty()) return std::nullopt;
    // The id comes from the session's data and is tested before it is used to fetch a pack.
    if (!is_plain_identifier(manifest.clientPackId)) throw Error("Ungültige Client-Pack-Zuordnung");
    manifest.clientPack = fetch_client_pack(catalog, manifest.clientPackId, stop);
    const content::TorvaneModpack& site = manifest.clientPack->modpack;
    const auto world_has = [&](std::string_view key, const std::string& text) {
        // A key that the session lacks counts as a mismatch, so a world that doesn't tell its
        // version or loader is refused.
        return world.find(key) && *world.find(key) == json::Value(text);
    };
    if (site.id != manifest.clientPackId || site.side != "client" ||
        !world_has("mcVersion", site.mcVersion) || !world_has("loader", site.loader)) {
        throw Error("Welt und Homepage-Client-Pack stimmen nicht überein.");
    }
    manifest.serverId = world_id;
    manifest.projectId = site.projectId;
    // A world is reached through the relay and has no address of its own.
    manifest.address = "127.0.0.1";
    // The manifest check refuses port 0, so a placeholder is needed. Address and port are compared
    // with themselves below and match.
    manifest.port = 1;
    // Taken from the pack itself, so there is no second revision to compare it with, and
    // cross_check() isn't used here.
    manifest.revision = modpacks::compute_pack_catalog_hash(*manifest.clientPack);
    manifest.minecraftVersion = site.mcVersion;
    manifest.loader = site.loader;
    manifest.loaderVersion = site.loaderVersion.value_or("");
    // Here the other required files come along with the mods. isServers keeps its default of
    // false.
    manifest.files = client_pack_file_catalog(*manifest.clientPack);
    check_server_pack_manifest(manifest, manifest.address, manifest.port);
    return manifest;
}

} // namespace servers
