#include "platform/utf8_locale.h"

#include <langinfo.h>
#include <locale.h>

namespace {

/// The name alone doesn't tell: "de_DE.UTF-8" may not be installed, and "de_AT@euro" has other texts.
bool is_installed_with_utf8(const std::string& name) {
    const locale_t locale = newlocale(LC_CTYPE_MASK, name.c_str(), nullptr);
    if (locale == nullptr) return false;
    const bool is_utf8 = std::string_view(nl_langinfo_l(CODESET, locale)) == "UTF-8";
    freelocale(locale);
    return is_utf8;
}

} // namespace

void ensure_utf8_locale(std::map<std::string, std::string, std::less<>>& variables) {
    std::string name = "C";
    for (const char* variable : {"LANG", "LC_CTYPE", "LC_ALL"}) { // the last one that is set counts
        const auto set = variables.find(variable);
        if (set != variables.end() && !set->second.empty()) name = set->second;
    }
    if (!is_installed_with_utf8(name)) variables["LC_ALL"] = "C.UTF-8";
}
