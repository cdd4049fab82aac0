/*
 * Builds the whole body of a form with files in memory, its parts divided by one random boundary
 * that the header names too.
 */
#include "core/http/multipart.h"

#include "core/crypto/crypto.h"

http::Request http::multipart_request(std::string url, std::initializer_list<FormPart> parts) {
    const std::string boundary = to_hex(random_bytes(16)); // no content can foresee it
    std::string body;
    for (const FormPart& part : parts) {
        body += "--" + boundary + "\r\n";
        body += "Content-Disposition: form-data; name=\"" + std::string(part.name) + "\"";
        // A part without a file name is a plain field; a type given with it is passed over.
        if (!part.file_name.empty()) {
            body += "; filename=\"" + std::string(part.file_name) + "\"\r\n";
            body += "Content-Type: " + std::string(part.type);
        }
        // The last line break belongs to the boundary that follows, not to the content.
        body.append("\r\n\r\n").append(part.content).append("\r\n");
    }
    body += "--" + boundary + "--\r\n";
    return {.method = "POST",
            .url = std::move(url),
            .headers = {{"Content-Type", "multipart/form-data; boundary=" + boundary}},
            .body = std::move(body)};
}
