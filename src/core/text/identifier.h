// The form of the ids that the maker's services give out.
#pragma once

#include <algorithm>
#include <string_view>

/// 1 to 128 ASCII letters, digits and these signs.
inline bool is_plain_identifier(std::string_view text, std::string_view signs = "-_") {
    const auto is_plain = [&](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
               signs.find(c) != signs.npos;
    };
    return !text.empty() && text.size() <= 128 && std::ranges::all_of(text, is_plain);
}
