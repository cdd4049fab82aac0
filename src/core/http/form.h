// Forms, and the queries of addresses, which have the same form: "code=a%26b&scope=one+two".
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace http {

/// Keys and values in their order; a key may come more than once.
using Form = std::vector<std::pair<std::string, std::string>>;

std::string write_form(const Form& form);
/// A part without "=" is a key with an empty value; bytes that are no Unicode become U+FFFD.
Form read_form(std::string_view text);

/// All values of a key, in their order.
std::vector<std::string> form_values(const Form& form, std::string_view key);

} // namespace http
