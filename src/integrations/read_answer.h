// The answers of the maker's services that are one JSON record.
#pragma once

#include "core/http/web.h"
#include "core/with_text.h"

namespace integrations {

/// Throws for an error status, and for a body that is longer than `limit` or no such record.
template <class Record>
Record read_answer(http::Response response, std::size_t limit) {
    response.fail_on_error_status(http::Wording::full);
    const std::string text = response.text(limit);
    return with_text("error decoding response body", [&] { return json::read_record_text<Record>(text); });
}

} // namespace integrations
