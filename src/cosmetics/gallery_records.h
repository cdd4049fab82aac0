// The content service's answers about its galleries of capes and items.
// The launcher has no command yet that asks for them.
#pragma once

#include "cosmetics/inventory_records.h"

namespace cosmetics {

struct Cape {
    std::string id;
    std::string name;
    std::string imageUrl;
    std::optional<std::string> creatorUuid;
    bool isPublic = false;
    std::string createdAt;
    std::optional<std::string> categoryId;
};

struct CapeCategory {
    std::string id;
    std::string name;
    std::int32_t displayOrder = 0;
};

struct UserCosmetics {
    std::string userUuid;
    std::optional<std::string> equippedCapeId;
    std::vector<Cape> capes;
};

struct UploadCapeResult {
    Cape cape;
    std::string message;
};

struct UploadItemResult {
    CosmeticItem item;
    std::string message;
};

struct DeleteResult {
    bool success = false;
};

struct FavoriteResult {
    std::string capeId;
    bool isFavorite = false;
};

} // namespace cosmetics

template <>
struct json::Describe<cosmetics::Cape> {
    using R = cosmetics::Cape;
    static constexpr Field fields[] = {
        field<&R::id>(),
        field<&R::name>(),
        field<&R::imageUrl>(),
        field<&R::creatorUuid>(),
        field<&R::isPublic>(),
        field<&R::createdAt>(),
        field<&R::categoryId>().defaulted(),
    };
    static constexpr Info info{"Cape", fields};
};

template <>
struct json::Describe<cosmetics::CapeCategory> {
    using R = cosmetics::CapeCategory;
    static constexpr Field fields[] = {field<&R::id>(), field<&R::name>(), field<&R::displayOrder>()};
    static constexpr Info info{"CapeCategory", fields};
};

template <>
struct json::Describe<cosmetics::UserCosmetics> {
    using R = cosmetics::UserCosmetics;
    static constexpr Field fields[] = {field<&R::userUuid>(), field<&R::equippedCapeId>(),
                                       field<&R::capes>()};
    static constexpr Info info{"UserCosmetics", fields};
};

template <>
struct json::Describe<cosmetics::UploadCapeResult> {
    using R = cosmetics::UploadCapeResult;
    static constexpr Field fields[] = {field<&R::cape>(), field<&R::message>()};
    static constexpr Info info{"UploadCapeResult", fields};
};

template <>
struct json::Describe<cosmetics::UploadItemResult> {
    using R = cosmetics::UploadItemResult;
    static constexpr Field fields[] = {field<&R::item>(), field<&R::message>()};
    static constexpr Info info{"UploadItemResult", fields};
};

template <>
struct json::Describe<cosmetics::DeleteResult> {
    using R = cosmetics::DeleteResult;
    static constexpr Field fields[] = {field<&R::success>()};
    static constexpr Info info{"DeleteResult", fields};
};

template <>
struct json::Describe<cosmetics::FavoriteResult> {
    using R = cosmetics::FavoriteResult;
    static constexpr Field fields[] = {field<&R::capeId>(), field<&R::isFavorite>()};
    static constexpr Info info{"FavoriteResult", fields};
};
