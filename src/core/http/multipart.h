// Forms that carry files.
#pragma once

#include "core/http/web.h"

namespace http {

/// All but the content go into header lines as they are: they must not come from outside.
struct FormPart {
    std::string_view name;
    std::string_view content;
    std::string_view file_name = {}; // empty for a text
    std::string_view type = {};      // of a file
};

/// A POST of the parts, in their order.
Request multipart_request(std::string url, std::initializer_list<FormPart> parts);

} // namespace http
