// The answers of the maker's services that are one JSON record.
#pragma once

#include "core/http/decode.h"

namespace integrations {

/// Throws for an error status, and for a body that is longer than `limit` or no such record.
template <class Record>
Record read_answer(http::Response response, std::size_t limit) {
    response.fail_on_error_status(http::Wording::full);
    return http::decode<Record>(response, http::BrokenBody::own_text, limit);
}

} // namespace integrations
