// Small ZIP archives, as the bytes that a service sends.
#pragma once

#include <string>
#include <utility>
#include <vector>

/// Names and contents, in this order.
std::string zip_of(const std::vector<std::pair<std::string, std::string>>& entries);
/// A mod or resource pack that opens as an archive; the same bytes for the same text.
std::string jar_of(const std::string& text);
