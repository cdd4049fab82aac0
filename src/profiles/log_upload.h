// Sends a log to the public paste service, so that the user can share it. The user's tokens stay here.
#pragma once

#include "core/http/web.h"
#include "profiles/known_tokens.h"

/// The line with "[REDACTED]" in the place of every value
/// after "--accessToken ", "--session " and "Session ID is ".
std::string redact_log_line(std::string_view line);

/// The text with each line redacted, "\n" between them and none at the end.
std::string normalize_line_endings(std::string_view text);

/// The end of the text, in whole lines: as much as the service keeps beside this other text. The whole text
/// when there is no room for its last line.
std::string_view end_that_is_kept(std::string_view text, std::string_view beside = {});

/// Gives the address under which the text can be read. It is sent without the known tokens, and of a text
/// that is too long for the service comes the end.
std::string upload_log_to_paste_service(http::Web& web, const KnownTokens& tokens, std::string text,
                                        std::stop_token stop = {});
