// The articles of the maker's site, for the start page. Nothing is kept.
#pragma once

#include "core/commands.h"
#include "core/http/web.h"

namespace integrations {

void add_news_commands(Commands& commands, http::Web& web);

} // namespace integrations
