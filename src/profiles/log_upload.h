// Sends a log to the public paste service, so that the user can share it. The access token that a game is
// started with stays here.
#pragma once

#include "core/http/web.h"

/// The line with every value after "--accessToken " and "--session " replaced by "[REDACTED]".
std::string redact_log_line(std::string_view line);

/// The text with each line redacted, "\n" between them and none at the end.
std::string normalize_line_endings(std::string_view text);

/// Gives the address under which the text can be read. The text is sent as it is.
std::string upload_log_to_paste_service(http::Web& web, const std::string& text, std::stop_token stop = {});
