// A service's answer as a record, where the user isn't told what was wrong with it.
#pragma once

#include "core/http/web.h"

namespace http {

/// What is told of a body that doesn't come whole, or is too long.
enum class BrokenBody { own_text, undecodable };

template <class Record>
Record decode(Response& response, BrokenBody broken, std::size_t limit = longest_text) {
    try {
        return json::read_record_text<Record>(response.text(limit));
    } catch (const json::ReadError&) {
    } catch (const Error&) {
        if (broken == BrokenBody::own_text) throw;
    }
    throw Error("error decoding response body");
}

} // namespace http
