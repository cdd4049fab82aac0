/*
 * Answers requests below one path of the social host from two lists in memory, open uploads and
 * published shares. The handler set in the constructor holds the mutex while `answer` picks a
 * branch by the path. An upload is opened, filled chunk by chunk and completed, which turns it
 * into a published share that can be listed, fetched by its code and revoked. The private methods
 * lock nothing themselves and need the mutex held.
 */
#include "stand_ins/pretended_shares.h"

#include "core/crypto/crypto.h"
#include "core/http/address.h"
#include "core/text/text.h"
#include "core/torvane_services.h"

#include <gtest/gtest.h>

namespace {

constexpr std::string_view root = "/api/profile-shares";
constexpr std::uint64_t chunk_size = 16'777'216;

PretendedAnswer with_data(json::Value data) {
    data["servedBy"] = "node-7";
    return {.body = json::write_compact_json(json::Value(json::Object{{"data", data}, {"requestId", 1}}))};
}

// `code` goes into the JSON text as it is, so it must not contain quotes or backslashes.
PretendedAnswer refusal(int status, const std::string& code) {
    return {.status = status, .body = R"({"error":{"message":"no","code":")" + code + R"("}})"};
}

} // namespace

std::string PretendedShares::host() { return http::Address::parse(TorvaneServices::get().social).host; }

PretendedShares::PretendedShares(PretendedInternet& internet, PretendedTorvane& torvane)
    : torvane_(torvane), service_(internet) {
    service_.answer(host(), std::string(root) + "*", [this](const PretendedRequest& request) {
        std::unique_lock lock(mutex_);
        PretendedAnswer given = answer(request);
        // The meddler is copied under the lock but called without it: it may call `add` or
        // `meddle`, which take the same mutex and would otherwise wait forever.
        const Meddler meddler = meddler_;
        lock.unlock();
        if (meddler) meddler(request, given);
        return given;
    });
}

void PretendedShares::meddle(Meddler meddler) {
    std::lock_guard lock(mutex_);
    meddler_ = std::move(meddler);
}

json::Value PretendedShares::add(const json::Value& manifest, std::string archive) {
    std::lock_guard lock(mutex_);
    return publish("somebody", manifest, std::move(archive));
}

json::Value PretendedShares::publish(const std::string& owner, const json::Value& manifest,
                                     std::string archive) {
    std::string code;
    // The alphabet has 32 characters, so the low five bits of a byte choose one evenly: 33 & 31 is
    // 1, which gives "B".
    for (const char byte : random_bytes(16)) code += "ABCDEFGHJKLMNPQRSTUVWXYZ23456789"[byte & 31];
    json::Value share = json::Object{{"id", random_uuid()},
                                     {"code", code},
                                     {"archiveSha256", sha256_hex(archive)},
                                     {"archiveSizeBytes", archive.size()},
                                     {"createdAt", "2026-12-01T10:00:00Z"},
                                     {"expiresAt", "2026-12-31T10:00:00Z"},
                                     {"revoked", false}};
    // The manifest must have an object `profile`. Its members are laid over those above, so one of
    // the same name wins; null ones are left out.
    for (const auto& [key, value] : *manifest.find("profile")->get<json::Object>()) {
        if (!value.is_null()) share[key] = value;
    }
    // The archive is moved only here, after its digest and size have been taken.
    published_.push_back({owner, share, manifest, std::move(archive)});
    return share;
}

PretendedAnswer PretendedShares::answer(const PretendedRequest& request) {
    const std::string user = torvane_.bearer_of(request);
    if (user.empty()) return {.status = 401, .body = "{}"};
    const std::size_t query = request.path.find("?serviceScope=" + TorvaneServices::get().clientId);
    EXPECT_NE(query, std::string::npos) << request.path;
    // "/by-code/X/content" splits into "", "by-code", "X" and "content", and the empty first part
    // is dropped; the bare root leaves no parts. Without a scope the test has failed but goes on,
    // and `substr` takes the whole rest. The parts are views into `request.path`.
    Path path = split(std::string_view(request.path).substr(root.size(), query - root.size()), '/');
    path.erase(path.begin());

    if (path.empty()) {
        json::Array shares;
        // Revoked shares stay in their owner's list, marked as such.
        for (const Published& one : published_) {
            if (one.owner == user) shares.push_back(one.share);
        }
        return with_data(json::Object{{"shares", shares}});
    }
    if (path[0] == "capabilities") {
        return with_data(
            json::parse(R"({"schemaVersion":1,"maxArchiveBytes":536870912,"maxFileBytes":67108864,
            "maxFiles":512,"minExpiryDays":1,"maxExpiryDays":90,"defaultExpiryDays":30,"maxActiveShares":5})"));
    }
    if (path[0] == "by-code") return by_code(path);
    if (path[0] == "uploads")
        return path.size() == 1 ? open_upload(request) : go_on_with_upload(request, path, user);

    EXPECT_EQ(request.method, "DELETE");
    // Somebody else's share gets the same 404 as an unknown one. A revoked share is kept, so that
    // `by_code` can answer 410 instead of 404.
    for (Published& one : published_) {
        if (one.owner != user || one.share.text_at("id") != path[0]) continue;
        one.share["revoked"] = true;
        return {.status = 204};
    }
    return refusal(404, "share_not_found");
}

PretendedAnswer PretendedShares::open_upload(const PretendedRequest& request) {
    EXPECT_EQ(request.method, "POST");
    const std::string key = request.header("idempotency-key");
    const json::Value announced = json::parse(request.body);
    if (key.empty() || *announced.find("redistributionConfirmed") != true)
        return refusal(400, "invalid_request");
    // A repeated key finds the upload with the chunks it already has, and what was announced first
    // stays. Once the upload is completed or deleted, its key opens a new one.
    auto upload = std::ranges::find(uploads_, key, &Upload::key);
    if (upload == uploads_.end()) upload = uploads_.insert(upload, {random_uuid(), key, announced});
    return with_data(json::Object{{"uploadId", upload->id}, {"chunkSizeBytes", chunk_size}});
}

PretendedAnswer PretendedShares::go_on_with_upload(const PretendedRequest& request, const Path& path,
                                                   const std::string& user) {
    const auto upload = std::ranges::find(uploads_, path[1], &Upload::id);
    if (upload == uploads_.end()) return refusal(404, "share_not_found");
    if (request.method == "DELETE") {
        uploads_.erase(upload);
        return {.status = 204};
    }
    if (request.method == "PUT" && path.at(2) == "chunks") {
        const std::string digest = sha256_hex(request.body);
        EXPECT_EQ(request.header("content-type"), "application/octet-stream");
        // A refused chunk isn't stored, so a good one sent earlier under this index stays.
        if (request.header("x-content-sha256") != digest || request.body.size() > chunk_size) {
            return refusal(422, "share_upload_invalid");
        }
        const std::uint64_t index = parse_number(path.at(3)).value();
        // Chunks may come in any order: the map sorts them by index, and one sent again replaces
        // the former.
        upload->chunks[index] = request.body;
        return with_data(
            json::Object{{"index", index}, {"sha256", digest}, {"sizeBytes", request.body.size()}});
    }

    EXPECT_EQ(request.method + " " + std::string(path.at(2)), "POST complete");
    std::string archive;
    for (const auto& [index, chunk] : upload->chunks) {
        // A chunk counts only if it starts where the archive ends so far. With chunks 0 and 2
        // alone, 2 would start at 33,554,432 but the archive ends at 16,777,216 or earlier, so it
        // is skipped and the checks below see a shorter archive.
        if (archive.size() == index * chunk_size) archive += chunk;
    }
    const std::string digest = sha256_hex(archive);
    // The digest must match both the announcement and the completing request. After a refusal the
    // upload remains, so chunks can be sent again.
    if (upload->announced.text_at("archiveSha256") != digest ||
        json::parse(request.body).text_at("archiveSha256") != digest ||
        *upload->announced.find("archiveSizeBytes") != archive.size()) {
        return refusal(422, "share_upload_invalid");
    }
    const json::Value share = publish(user, *upload->announced.find("manifest"), std::move(archive));
    // `publish` reads the manifest out of the upload, so this has to come after it.
    uploads_.erase(upload);
    return with_data(share);
}

// Whose share it is doesn't matter here. Revocation is checked first, so it blocks the content as
// well as the description.
PretendedAnswer PretendedShares::by_code(const Path& path) const {
    for (const Published& one : published_) {
        if (one.share.text_at("code") != path.at(1)) continue;
        if (*one.share.find("revoked") == true) return refusal(410, "share_revoked");
        if (path.back() == "content") return {.body = one.archive, .type = "application/zip"};
        return with_data(json::Object{{"share", one.share}, {"manifest", one.manifest}});
    }
    return refusal(404, "share_not_found");
}
