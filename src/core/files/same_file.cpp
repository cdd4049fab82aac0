#include "core/files/same_file.h"

#include "core/text/text.h"

bool is_same_file(const std::filesystem::path& left, const std::filesystem::path& right) {
    std::error_code missing;
    // A second name of another spelling isn't the same: it can go without the first.
    return left == right || (to_lower(left.native()) == to_lower(right.native()) &&
                             std::filesystem::equivalent(left, right, missing));
}
