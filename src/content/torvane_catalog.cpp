/*
 * Asks the maker's site and content service for releases, modpacks and mandatory mods, and turns
 * the answers into checked records. For a resource pack or shader the path is fetch the catalogue,
 * pick one release with `checked_release`, then `download_release`, which relies on the digest
 * checked before. Failures are treated by what the caller can do without: the modpack list is
 * logged and comes back shorter or empty, mandatory mods come back as no value, and the rest
 * throws.
 */
#include "content/torvane_catalog.h"

#include "content/curseforge_files.h"
#include "content/file_checks.h"
#include "content/torvane_records.h"
#include "core/http/address.h"
#include "core/text/text.h"
#include "core/torvane_services.h"

#include <algorithm>
#include <set>

using namespace std::chrono_literals;

namespace {

struct CatalogResponse {
    std::vector<content::TorvaneCatalogContent> items;
};

struct MandatoryModsResponse {
    std::vector<content::MandatoryModEntry> mods;
};

/// The site has had three names for a modpack's files.
struct RawTorvaneModpackDetail {
    content::TorvaneModpack modpack;
    std::vector<content::TorvaneModpackMod> mods;
    std::vector<content::TorvaneModpackFile> files, additionalFiles, packFiles;
};

} // namespace

template <>
struct json::Describe<CatalogResponse> {
    static constexpr Field fields[] = {field<&CatalogResponse::items>()};
    static constexpr Info info{"Response", fields};
};

template <>
struct json::Describe<MandatoryModsResponse> {
    // An answer without "mods" is read as an empty list. `items` above has no such default: a
    // catalogue without it can't be read.
    static constexpr Field fields[] = {field<&MandatoryModsResponse::mods>().defaulted()};
    static constexpr Info info{"MandatoryModsResponse", fields};
};

template <>
struct json::Describe<RawTorvaneModpackDetail> {
    using R = RawTorvaneModpackDetail;
    static constexpr Field fields[] = {
        field<&R::modpack>(),
        field<&R::mods>(),
        field<&R::files>().defaulted(),
        field<&R::additionalFiles>().defaulted(),
        field<&R::packFiles>().defaulted(),
    };
    static constexpr Info info{"RawTorvaneModpackDetail", fields};
};

namespace content {
namespace {

std::string modpacks_url() { return TorvaneServices::get().site + "/api/modpacks"; }

bool is_on_host_of(const http::Address& address, const std::string& service) {
    // The hosts must be the same; a subdomain of the service doesn't count. The scheme isn't
    // looked at here.
    return address.host == http::Address::parse(service).host;
}

/// The first 200 bytes, without a character that is cut.
std::string excerpt(const std::string& text) {
    // `text[length]` is the first byte left out. If it continues a character, the cut moves back
    // to that character's start: with a two-byte "ä" at 199 and 200, 199 bytes are kept. The text
    // must be valid UTF-8, which the caller has seen to.
    std::size_t length = 200;
    if (text.size() <= length) return text;
    while ((text[length] & 0xC0) == 0x80) --length;
    return text.substr(0, length) + "…";
}

} // namespace

std::vector<TorvaneCatalogContent>
TorvaneCatalog::fetch_torvane_catalog_content(const std::string& content_type,
                                              const std::string& game_version, std::stop_token stop) const {
    if (content_type != "resourcepack" && content_type != "shader")
        throw Error("Unbekannter Torvane-Inhaltstyp");
    http::Form query = {{"type", content_type}};
    if (!game_version.empty()) query.emplace_back("mc_version", game_version);
    const std::string url = TorvaneServices::get().content_api() + "/content-catalog" + query_part(query);
    http::Response response = access_.send({.url = url, .time_limit = 300s}, stop);
    // This status has its own message, as it means that the service has no such catalogue yet. It
    // must be asked before the general check, which would throw first.
    if (response.status() == 404)
        throw Error("Der veröffentlichte Torvane-Katalog für Resourcepacks und Shader ist serverseitig noch "
                    "nicht verfügbar.");
    response.fail_unless_ok(http::Wording::full);

    std::vector<TorvaneCatalogContent> items = response.json<CatalogResponse>().items, newest;
    // Newest first, as the loop below keeps the first release it meets of each project. Being
    // stable, the sort leaves releases of the same date in the order of the answer.
    std::ranges::stable_sort(items, std::greater(), &TorvaneCatalogContent::publishedAt);
    std::set<std::string> projects;
    for (TorvaneCatalogContent& item : items) {
        // The filters come before the project is noted. Otherwise a newer release that doesn't fit
        // would hide an older one that does: with release 3 for 1.21 and release 2 for 1.20, a
        // question for 1.20 has to give release 2.
        if (item.publisher != "torvane" || item.contentType != content_type) continue;
        if (!game_version.empty() && std::ranges::count(item.gameVersions, game_version) == 0) continue;
        // `insert` copies the project's id before the item is moved away.
        if (projects.insert(item.projectId).second) newest.push_back(std::move(item));
    }
    return newest;
}

TorvaneCatalogContent TorvaneCatalog::checked_release(const std::vector<TorvaneCatalogContent>& catalog,
                                                      const std::string& project_id,
                                                      const std::string& release_id) {
    const auto release = std::ranges::find_if(catalog, [&](const TorvaneCatalogContent& item) {
        return item.projectId == project_id && item.releaseId == release_id;
    });
    if (release == catalog.end())
        throw Error("Die veröffentlichte Torvane-Version ist nicht mehr verfügbar. Bitte erneut auflösen.");
    // The record comes from the network, so its name, digest and address are checked before
    // anything is fetched or written with them.
    validate_curseforge_file_name(release->filename);
    // A SHA-256 has 32 bytes, which are 64 hex digits. The size rules out shorter and longer
    // texts, `from_hex` those with other characters.
    if (!to_lower_ascii(release->filename).ends_with(".zip") || release->sha256.size() != 64 ||
        !from_hex(release->sha256))
        throw Error("Ungültige Torvane-Katalogdatei oder Prüfsumme");
    const http::Address address = http::Address::parse(release->downloadUrl);
    const TorvaneServices& maker = TorvaneServices::get();
    // Only https, and only the site's or the content service's own host. A release that points
    // anywhere else is refused, even if its digest is well formed.
    if (address.scheme != "https" ||
        !(is_on_host_of(address, maker.site) || is_on_host_of(address, maker.content)))
        throw Error("Ungültige Torvane-Auslieferungsadresse");
    return *release;
}

http::ReceivedFile TorvaneCatalog::download_release(const TorvaneCatalogContent& release,
                                                    const std::filesystem::path& target,
                                                    std::stop_token stop) const {
    try {
        // As a digest is given, `download_with_retries` adds no check of the content. That is why
        // the archive is opened below. The SHA-512 is worked out on the way and not compared with
        // anything here.
        http::ReceivedFile received = access_.download_with_retries(
            release.downloadUrl, {target, {.sha256 = release.sha256, .also = {.sha512 = true}}}, stop);
        if (!opens_as_zip(received.file().readable_path()))
            throw Error("Torvane-Inhalt ist kein lesbares ZIP-Archiv");
        // Errors other than a wrong digest, the one about the archive included, leave this
        // function with their own text.
        return received;
    } catch (const http::WrongFile&) {
        throw Error("Torvane-Datei stimmt nicht mit der veröffentlichten Prüfsumme überein");
    }
}

std::vector<TorvaneModpack> TorvaneCatalog::fetch_torvane_modpack_list(const std::string& game,
                                                                       std::stop_token stop) const {
    std::vector<TorvaneModpack> modpacks;
    try {
        const http::Request request{.url = modpacks_url() + query_part({{"game", game}}), .time_limit = 45s};
        // The status isn't checked. An error page ends as an answer that can't be read or that has
        // no "modpacks", and is logged as such.
        http::Response response =
            with_prefix("Modpack-Liste nicht erreichbar: ", [&] { return access_.send(request, stop); });
        const json::Value answer =
            with_prefix("Modpack-Liste nicht lesbar: ", [&] { return response.json<json::Value>(); });
        const json::Array* list = answer.find<json::Array>("modpacks");
        if (list == nullptr) throw Error(R"(Modpack-Liste hat kein Feld "modpacks")");
        for (const json::Value& element : *list) {
            // One record that can't be read costs only itself: it is logged by its name, or as "?"
            // if it has none, and the others still come.
            try {
                modpacks.push_back(json::read_record_value<TorvaneModpack>(element));
            } catch (const json::ReadError& error) {
                const std::string* name = element.find<std::string>("name");
                log_.write_diagnostic_log("modpacks", "Modpack " + (name != nullptr ? *name : "?") +
                                                          " uebersprungen: " + error.what());
            }
        }
    } catch (const Error& error) {
        // The caller can't tell a failure from a list without entries; the log can.
        log_.write_diagnostic_log("modpacks", error.what());
    }
    return modpacks;
}

TorvaneModpackDetail TorvaneCatalog::fetch_torvane_modpack_detail(const std::string& id, std::stop_token stop,
                                                                  std::chrono::seconds time_limit) const {
    http::Response response =
        access_.send({.url = modpacks_url() + "/" + path_part(id), .time_limit = time_limit}, stop);
    const std::string status = "HTTP " + response.status_text();
    // The body is read before the status is judged, because the message of a failure quotes it.
    const std::string body =
        with_prefix("Modpack-API: Antwort konnte nicht gelesen werden (" + status + "): ",
                    [&] { return to_valid_utf8(response.text()); });
    const std::string failure = "Modpack-API: " + status + " für " + id + ": " + body;
    // Has a type of its own, so that a caller can tell a modpack that doesn't exist from a service
    // that fails.
    if (response.status() == 404) throw UnknownModpack(failure);
    if (!response.ok()) throw Error(failure);
    try {
        auto raw = json::read_record_text<RawTorvaneModpackDetail>(body);
        // The first list that has entries is taken, and they are not joined: with no `files`, two
        // `additionalFiles` and three `packFiles`, the result has the two. If all are empty, so is
        // the result.
        auto& files = !raw.files.empty()             ? raw.files
                      : !raw.additionalFiles.empty() ? raw.additionalFiles
                                                     : raw.packFiles;
        return {std::move(raw.modpack), std::move(raw.mods), std::move(files)};
    } catch (const json::ReadError& error) {
        // Only the beginning of the body is quoted, since an answer that can't be read may be
        // long.
        throw Error("Modpack-API: JSON-Fehler: " + std::string(error.what()) +
                    " — Antwort: " + excerpt(body));
    }
}

std::string TorvaneCatalog::modpack_archive_url(const std::string& id) {
    // Nothing is sent here; it throws for an id that can't be part of a path.
    return modpacks_url() + "/" + path_part(id) + "/archive";
}

std::optional<std::vector<MandatoryModEntry>>
TorvaneCatalog::fetch_mandatory_mods_list(const GameFilter& game, std::stop_token stop,
                                          std::chrono::seconds time_limit) const {
    // Both conditions are sent even when they are empty, unlike the game version of the content
    // catalogue.
    const std::string url = TorvaneServices::get().content_api() + "/mandatory-mods" +
                            query_part({{"mc_version", game.game_version}, {"loader", game.loader}});
    try {
        http::Response response = access_.send({.url = url, .time_limit = time_limit}, stop);
        response.fail_unless_ok();
        return response.json<MandatoryModsResponse>().mods;
    } catch (const Error&) {
        // No value says that the list couldn't be had or read. An empty list says that the service
        // has answered and demands no mods. Callers that must tell these apart depend on it.
        return std::nullopt;
    }
}

} // namespace content
