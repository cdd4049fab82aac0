/*
 * Brings the bytes of a CurseForge file to disk, from a copy that the user fetched by hand if a
 * matching one exists, otherwise by download. If CurseForge gives no address,
 * prepare_curseforge_manual_download returns what the user needs to fetch the file, and
 * import_curseforge_manual_file stores the picked file in a folder named by the file's id. Later
 * downloads look there first, so both sides must build the path with manual_curseforge_file_path.
 * A published SHA-1 has to match on either way; without one, size and content have to do.
 */
#include "content/curseforge_files.h"

#include "content/curseforge_records.h"
#include "content/file_checks.h"
#include "content/manual_download.h"
#include "core/files/names.h"
#include "core/services.h"
#include "core/text/text.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace content {
namespace {

// Begins the part of an error text that carries a record; the JSON follows directly and runs to
// the end of the text.
constexpr std::string_view marker = "CURSEFORGE_MANUAL_DOWNLOAD:";
// 512 shifted by 20 bits is 536870912 bytes, the 512 MiB that the message names.
constexpr std::uint64_t largest_manual_file = 512 << 20;

[[noreturn]] void fail_sha1() {
    throw http::WrongFile(http::WrongFile::Fault::sha1, "SHA-1-Prüfung der CurseForge-Datei fehlgeschlagen.");
}

// Passes when no SHA-1 was published. The digests must have been taken with sha1 switched on, or
// there is nothing to compare with.
void verify_sha1(const CurseForgeFile& file, const Digests& digests) {
    const std::optional<std::string> published = file.sha1();
    if (published && !equal_ignoring_ascii_case(trim(*published), digests.sha1)) fail_sha1();
}

void verify_size_limit(std::uint64_t size) {
    if (size == 0 || size > largest_manual_file)
        throw Error("Die ausgewählte Datei ist leer oder überschreitet 512 MiB.");
}

// A published length of 0 means that it isn't known; then only the general limit counts.
void verify_size(const CurseForgeFile& file, std::uint64_t size) {
    verify_size_limit(size);
    if (file.fileLength == 0 || file.fileLength == size) return;
    throw Error("Dateigröße stimmt nicht: erwartet " + std::to_string(file.fileLength) + " Bytes, erhalten " +
                std::to_string(size) + " Bytes.");
}

std::string curseforge_file_page_url(std::string website, std::uint64_t file_id) {
    const auto sites =
        json::read_record_value<std::vector<std::string>>(*services_section("curseforge").find("sites"));
    // The added slash makes the match end where the site's name ends, so a longer name that merely
    // begins alike doesn't pass. An empty website matches none and throws as well.
    if (std::ranges::none_of(sites, [&](const std::string& site) { return website.starts_with(site + "/"); }))
        throw Error("CurseForge hat keine sichere offizielle Projektseite geliefert.");
    while (website.ends_with('/')) website.pop_back();
    return website + "/files/" + std::to_string(file_id);
}

} // namespace

// Returns the name trimmed but in its own case; lowering serves only the comparison. A bare ".jar"
// is refused, because a path takes a leading dot as part of the name and finds no extension.
std::string validate_curseforge_file_name(std::string_view name) {
    name = trim(name);
    if (!child_inside("mods", name)) throw Error("CurseForge hat einen ungültigen Dateinamen geliefert.");
    const std::string extension = to_lower_ascii(fs::path(name).extension().native());
    if (extension.empty()) throw Error("CurseForge-Datei hat keinen zulässigen Dateityp.");
    if (extension != ".jar" && extension != ".zip" && extension != ".mrpack")
        throw Error("Nicht unterstützter CurseForge-Dateityp: " + extension);
    return std::string(name);
}

std::string curseforge_manual_download_marker(const CurseForgeManualDownload& download) {
    return std::string(marker) + json::write_compact_json(download);
}

// The marker may stand anywhere, as others may have put words before it. A record that can't be
// read counts as no marker.
std::optional<CurseForgeManualDownload> manual_download_in(std::string_view failure) {
    const std::size_t start = failure.find(marker);
    if (start == failure.npos) return std::nullopt;
    try {
        return json::read_record_text<CurseForgeManualDownload>(failure.substr(start + marker.size()));
    } catch (const json::ReadError&) {
        return std::nullopt;
    }
}

// With a readable record, the label and all text before the marker are dropped, so that the result
// begins with the marker. Any other failure becomes "label: failure".
std::string parse_curseforge_manual_download_marker(std::string_view label, std::string_view failure) {
    if (manual_download_in(failure)) return std::string(failure.substr(failure.find(marker)));
    return std::string(label) + ": " + std::string(failure);
}

CurseForgeFiles::CurseForgeFiles(const PlatformAccess& access, const CurseForge& curseforge,
                                 FileDigests& digests, const fs::path& data_dir)
    : access_(access), curseforge_(curseforge), digests_(digests), folder_(data_dir / "manual-curseforge") {}

http::ReceivedFile CurseForgeFiles::download_curseforge_file(const CurseForgeFile& file,
                                                             const fs::path& target, std::stop_token stop,
                                                             WantedDigests also) const {
    // Forced on whatever the caller asked for, since verify_sha1 needs this digest at the end.
    also.sha1 = true;
    http::Destination destination{target, {.also = also}};
    // A published SHA-1 is enough to recognise the file. Without it, the length, if known, and a
    // look at the content take its place.
    if (const std::optional<std::string> published = file.sha1()) {
        destination.expected.sha1 = trim(*published);
    } else {
        if (file.fileLength != 0) destination.expected.size = file.fileLength;
        destination.check = [&](const fs::path& received) { check_content(received, file.fileName); };
    }
    const auto receive = [&] {
        // The copy comes before the address, so a file without an address can be had once the user
        // has imported it. It is received into the same destination, under the same expectations,
        // as a download.
        if (const auto copy = verified_manual_curseforge_file(file, stop))
            return http::ReceivedFile(*copy, destination, stop);
        // Stays outside the try block: wrapped in a plain Error, NoDownloadUrl would lose its
        // type, and callers couldn't tell that the file has to be fetched by hand.
        const std::string url = curseforge_.fetch_curseforge_download_url(file, stop);
        try {
            return access_.download_with_retries(url, destination, stop);
        } catch (const SystemError&) {
            throw;
        } catch (const Error& error) {
            const auto* wrong = dynamic_cast<const http::WrongFile*>(&error);
            // A wrong SHA-1 gets the same error as in verify_sha1 and stays a WrongFile; other
            // errors are reworded with the file's name.
            if (wrong != nullptr && wrong->fault == http::WrongFile::Fault::sha1) fail_sha1();
            throw Error(file.fileName + " konnte nicht heruntergeladen werden: " + error.what());
        }
    };
    http::ReceivedFile received = receive();
    verify_sha1(file, received.digests());
    return received;
}

// The folder named by the id keeps files of the same name apart. Only the last part of the name is
// used, so directories in it can't lead elsewhere.
fs::path CurseForgeFiles::manual_curseforge_file_path(std::uint64_t file_id,
                                                      std::string_view file_name) const {
    return folder_ / std::to_string(file_id) / last_path_part(file_name).value_or("curseforge-download");
}

std::optional<fs::path> CurseForgeFiles::verified_manual_curseforge_file(const CurseForgeFile& file,
                                                                         std::stop_token stop) const {
    const fs::path copy = manual_curseforge_file_path(file.id, file.fileName);
    try {
        // The size is compared first because it needs no reading of the file, whereas the digest
        // may.
        verify_size(file, file_state(copy).size);
        verify_sha1(file, digests_.of(copy, {.sha1 = true}, stop));
        return copy;
    } catch (const Error&) {
        // A copy that fails a check is treated like none, so the caller goes on to ask for an
        // address.
        return std::nullopt;
    }
}

// Writes the address into the record, so that a later download with it needn't ask again. With a
// good copy the record stays as it is.
void CurseForgeFiles::ensure_obtainable(CurseForgeFile& file, std::stop_token stop) const {
    if (!verified_manual_curseforge_file(file, stop))
        file.downloadUrl = curseforge_.fetch_curseforge_download_url(file, stop);
}

CurseForgeManualDownload CurseForgeFiles::build_curseforge_manual_download(const CurseForgeFile& file,
                                                                           std::stop_token stop) const {
    const CurseForgeMod project = curseforge_.fetch_curseforge_mod(file.modId, stop);
    const std::string website = project.links ? project.links->websiteUrl.value_or("") : "";
    return {file.id,          file.modId,      file.fileName,
            file.displayName, file.fileLength, curseforge_file_page_url(website, file.id)};
}

// Nothing returned means that the file can be had without the user. Only NoDownloadUrl leads to
// the manual way; other errors reach the caller.
std::optional<CurseForgeManualDownload>
CurseForgeFiles::prepare_curseforge_manual_download(std::uint64_t file_id, std::stop_token stop) const {
    CurseForgeFile file = curseforge_.fetch_curseforge_file(file_id, stop);
    validate_curseforge_file_name(file.fileName);
    try {
        ensure_obtainable(file, stop);
        return std::nullopt;
    } catch (const NoDownloadUrl&) {
        return build_curseforge_manual_download(file, stop);
    }
}

// The user may have picked anything, so kind, size and extension are checked before copying, and
// the SHA-1 before the copy is kept.
void CurseForgeFiles::import_curseforge_manual_file(std::uint64_t file_id, const fs::path& picked,
                                                    std::stop_token stop) const {
    const CurseForgeFile file = curseforge_.fetch_curseforge_file(file_id, stop);
    const std::string extension = fs::path(validate_curseforge_file_name(file.fileName)).extension();

    std::error_code error;
    const fs::file_status status = fs::status(picked, error);
    if (error) throw SystemError(error.value());
    if (!fs::is_regular_file(status)) throw Error("Bitte wähle eine einzelne CurseForge-Datei aus.");
    const std::uint64_t size = file_state(picked).size;
    verify_size_limit(size);
    if (!equal_ignoring_ascii_case(picked.extension().native(), extension))
        throw Error("Erwarteter Dateityp: " + extension);
    verify_size(file, size);

    const fs::path copy = manual_curseforge_file_path(file.id, file.fileName);
    // Copies and computes the SHA-1 in one pass. The size just measured is expected, so that a
    // file changing meanwhile doesn't go unnoticed.
    http::ReceivedFile received(picked, {copy, {.size = size, .also = {.sha1 = true}}}, stop);
    verify_sha1(file, received.digests());
    // Flushed before it is kept, so that the final name isn't given to bytes that haven't reached
    // the disk.
    received.file().flush_to_disk();
    // The digests are remembered for the kept copy, which verified_manual_curseforge_file asks
    // digests_ about later.
    digests_.remember(copy, received.keep());
}

} // namespace content
