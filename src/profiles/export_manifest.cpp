#include "profiles/export_manifest.h"

namespace {

constexpr std::string_view custom_mark = "custom:";

} // namespace

std::string profile_icon_text(const ProfileIcon& icon) {
    if (icon.kind == ProfileIcon::Kind::custom) return std::string(custom_mark) + icon.custom;
    const auto index = static_cast<std::size_t>(icon.kind);
    return std::string(json::Describe<ProfileIcon>::variants[index].name);
}

ProfileIcon parse_profile_icon_text(std::string_view text) {
    if (text.starts_with(custom_mark)) {
        return {ProfileIcon::Kind::custom, std::string(text.substr(custom_mark.size()))};
    }
    constexpr auto& variants = json::Describe<ProfileIcon>::variants;
    for (std::size_t index = 0; index < static_cast<std::size_t>(ProfileIcon::Kind::custom); ++index) {
        if (variants[index].name == text) return {static_cast<ProfileIcon::Kind>(index), {}};
    }
    return {};
}
