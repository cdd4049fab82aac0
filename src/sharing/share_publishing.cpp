/*
 * Publishes a verified draft in three requests to the backend: one opens an upload, a series of
 * PUTs sends the archive chunk by chunk, and the last completes it. Until completion starts, a
 * cancel stops the work and has the upload deleted by a separate task; from then on only the
 * launcher's end interrupts it. The next publication first waits for that deletion. What the
 * backend answers is compared with the draft at each stage: the chunk size, the receipts and the
 * finished share.
 */
#include "sharing/share_publishing.h"

#include "core/files/descriptor.h"
#include "core/text/text.h"
#include "sharing/share_checks.h"

#include <fcntl.h>

#include <algorithm>

using namespace std::chrono_literals;

namespace sharing {
namespace {

struct Upload {
    std::string uploadId;
    std::uint64_t chunkSizeBytes = 0;
};

// The backend's confirmation of one chunk. The sender fills one in itself and compares all three
// members with the answer.
struct ChunkReceipt {
    std::uint64_t index = 0;
    std::string sha256;
    std::uint64_t sizeBytes = 0;

    bool operator==(const ChunkReceipt&) const = default;
};

} // namespace
} // namespace sharing

// A specialization can't be declared inside `sharing`, because `json` isn't part of it; hence the
// namespaces are closed here and opened again below.
template <>
struct json::Describe<sharing::Upload> {
    using R = sharing::Upload;
    static constexpr Field fields[] = {field<&R::uploadId>(), field<&R::chunkSizeBytes>()};
    static constexpr Info info{"Upload", fields};
};

template <>
struct json::Describe<sharing::ChunkReceipt> {
    using R = sharing::ChunkReceipt;
    static constexpr Field fields[] = {field<&R::index>(), field<&R::sha256>(), field<&R::sizeBytes>()};
    static constexpr Info info{"ChunkReceipt", fields};
};

namespace sharing {
namespace {

// 16,777,216 bytes. An archive of the largest size, 512 MiB, makes 32 chunks.
constexpr std::uint64_t chunk_size = 16 << 20;
constexpr auto time_to_complete = 300s; // the backend checks the whole archive

// Spares the user an upload that the backend would refuse. The bounds are inclusive: with 1 and 30
// days, 0 and 31 fail while 1 and 30 pass.
void ensure_within(const Limits& limits, const Draft& draft, std::uint32_t expires_in_days) {
    const std::vector<SharedFile>& files = draft.manifest.files;
    if (expires_in_days < limits.minExpiryDays || expires_in_days > limits.maxExpiryDays ||
        draft.archiveSizeBytes > limits.maxArchiveBytes || files.size() > limits.maxFiles ||
        std::ranges::any_of(files,
                            [&](const SharedFile& file) { return file.sizeBytes > limits.maxFileBytes; })) {
        throw Error("Laufzeit oder Dateiumfang überschreitet die Servergrenzen");
    }
}

/// Gives the upload's path.
std::string open_upload(const ShareClient& client, const Draft& draft, std::uint32_t expires_in_days,
                        std::stop_token stop) {
    const json::Value body = json::Object{{"manifest", json::to_json_value(draft.manifest)},
                                          {"archiveSha256", draft.archiveSha256},
                                          {"archiveSizeBytes", draft.archiveSizeBytes},
                                          {"expiresInDays", expires_in_days},
                                          {"redistributionConfirmed", true}};
    http::Request request = http::Request::json("POST", "/uploads", body);
    // The draft's id stays the same when publishing is tried again, so the backend can recognise
    // the repetition and answer with the same upload.
    request.headers.emplace_back("Idempotency-Key", draft.draftId);
    const auto upload = client.ask<Upload>(std::move(request), std::move(stop));
    // The id becomes part of the paths of all later requests, so it is validated before it is
    // used.
    validate_share_id(upload.uploadId);
    // The chunks are cut by the constant here, so with another size their indexes would stand for
    // other parts of the archive.
    if (upload.chunkSizeBytes != chunk_size) throw Error("Nicht unterstützte Upload-Teilgröße");
    return "/uploads/" + percent_encode(upload.uploadId);
}

// Gives exactly `size` bytes from the current position of the file. A single read may bring fewer,
// hence the loop.
std::string read_chunk(const Descriptor& archive, std::uint64_t size) {
    std::string chunk(size, '\0');
    for (std::size_t done = 0; done < size;) {
        const std::size_t count = read_some(archive.number(), chunk.data() + done, size - done);
        // The file ended before the size recorded in the draft, so it is shorter than when it was
        // verified.
        if (count == 0) throw Error("Entwurf wurde verändert; bitte neu vorbereiten");
        done += count;
    }
    return chunk;
}

void send_chunks(const ShareOperation& operation, const ShareClient& client, const std::string& upload,
                 const std::filesystem::path& archive, std::uint64_t size) {
    const Descriptor file = open_file(archive, O_RDONLY);
    // Only the last chunk may be shorter: 40 MiB go out as 16, 16 and 8 MiB with the indexes 0, 1
    // and 2.
    for (std::uint64_t index = 0, sent = 0; sent < size; ++index) {
        operation.ensure_share_not_cancelled();
        std::string chunk = read_chunk(file, std::min(chunk_size, size - sent));
        // Must be computed before the chunk is moved into the request, which leaves nothing
        // reliable to hash or measure.
        const ChunkReceipt expected{index, sha256_hex(chunk), chunk.size()};
        http::Request request{
            .method = "PUT",
            .url = upload + "/chunks/" + std::to_string(index),
            .headers = {{"Content-Type", "application/octet-stream"}, {"X-Content-SHA256", expected.sha256}},
            .body = std::move(chunk),
            .idle_limit = share_idle_limit};
        if (client.ask<ChunkReceipt>(std::move(request), operation.stop()) != expected) {
            throw Error("Uploadbestätigung stimmt nicht mit dem übertragenen Teil überein");
        }
        sent += expected.sizeBytes;
        operation.emit_share_progress("Hochladen", sent, size);
    }
    // The last chance to cancel: the completion that follows listens only to the launcher's end.
    operation.ensure_share_not_cancelled();
}

/// Can't be cancelled; only the launcher's end stops it.
Share complete_upload(const ShareOperation& operation, const ShareClient& client, const std::string& upload,
                      const Draft& draft) {
    operation.emit_share_progress("Veröffentlichen", draft.archiveSizeBytes, draft.archiveSizeBytes);
    const json::Value body = json::Object{{"archiveSha256", draft.archiveSha256}};
    http::Request request = http::Request::json("POST", upload + "/complete", body);
    // The idle limit is raised as well, because the connection may stay silent while the backend
    // checks.
    request.time_limit = request.idle_limit = time_to_complete;
    try {
        return client.ask<Share>(std::move(request), operation.quitting());
    } catch (const std::runtime_error& error) { // being stopped too: the user should know
        // An error here doesn't tell whether the backend has finished: the request may have
        // arrived and only the answer been lost. So the message sends the user to look.
        throw Error(std::string(error.what()) +
                    ". Prüfe Meine Freigaben; die Veröffentlichung könnte bereits abgeschlossen sein.");
    }
}

} // namespace

Share SharePublishing::publish(const ShareOperation& operation, const std::string& draft_id,
                               std::uint32_t expires_in_days) {
    const auto [draft, archive] = drafts_.load_verified(draft_id, operation.stop());
    const ShareClient client(backend_);
    ensure_within(client.limits(operation.stop()), draft, expires_in_days);
    // The same draft may get the same upload again, which a late DELETE would take away.
    if (abandoning_) abandoning_->wait(operation.stop());
    // A cancel during the wait must not open another upload.
    operation.ensure_share_not_cancelled();

    const std::string upload = open_upload(client, draft, expires_in_days, operation.stop());
    try {
        send_chunks(operation, client, upload, archive, draft.archiveSizeBytes);
    } catch (const std::runtime_error&) {
        // Only a stop deletes the upload. After other errors it is left, and a new attempt with
        // the same draft may get it again; the chunks are then sent from index 0.
        if (operation.stop().stop_requested()) abandon_upload(operation, client, upload);
        throw;
    }

    const Share share = complete_upload(operation, client, upload, draft);
    validate_share(share);
    // Valid in itself isn't enough: the share must also have the archive and the profile of this
    // draft, and not be revoked.
    if (share.archiveSha256 != draft.archiveSha256 || share.archiveSizeBytes != draft.archiveSizeBytes ||
        share.revoked || share.profile() != draft.manifest.profile) {
        throw Error("Veröffentlichte Freigabe stimmt nicht mit dem Entwurf überein");
    }
    return share;
}

/// The DELETE is a task of its own and is waited for only briefly:
/// the user may have cancelled because the connection is dead.
void SharePublishing::abandon_upload(const ShareOperation& operation, const ShareClient& client,
                                     const std::string& upload) {
    // Captures copies, because the task may outlive this call and the client that belongs to the
    // caller.
    abandoning_ = run_apart(tasks_, [client, upload](std::stop_token quitting) {
        pass_over_errors([&] { client.send_share_request({.method = "DELETE", .url = upload}, quitting); });
        // Says only that the attempt is over, not that the DELETE succeeded; waiting needs no
        // more.
        return true;
    });
    // After half a second the task simply goes on. `abandoning_` keeps hold of it so that the next
    // publication can wait for the rest.
    abandoning_->wait(operation.quitting(), 500ms);
}

} // namespace sharing
