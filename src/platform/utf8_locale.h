// Java reads the names of files by its environment's locale: without one whose texts are UTF-8 it can't open
// "saves/Wüste".
#pragma once

#include "core/environment.h"

/// Sets LC_ALL to C.UTF-8 in these variables, unless they name a UTF-8 locale that is installed.
void ensure_utf8_locale(std::map<std::string, std::string, std::less<>>& variables);
