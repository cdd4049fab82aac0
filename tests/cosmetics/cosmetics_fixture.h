// What the tests of capes and skins share. Their players have names that pass for ids: "ada", "bea".
#pragma once

#include "core/files/files.h"
#include "core/http/address.h"
#include "core/torvane_services.h"
#include "stand_ins/launcher_fixture.h"

inline std::string content_host() { return http::Address::parse(TorvaneServices::get().content).host; }
inline constexpr const char *skin_host = "api.minecraftservices.com", *skin_path = "/minecraft/profile/skins";

/// Begins as an image of this size does, and goes on with every kind of byte.
inline std::string png_of(std::uint32_t width, std::uint32_t height, std::size_t bytes = 600) {
    std::string png("\x89PNG\r\n\x1a\n\0\0\0\x0dIHDR", 16);
    for (const std::uint32_t number : {width, height}) {
        for (const int shift : {24, 16, 8, 0}) png += static_cast<char>(number >> shift);
    }
    png += "\r\n--\r\n\r\n";
    while (png.size() < bytes) png += static_cast<char>(png.size());
    return png;
}

inline json::Value skin_entry(const std::string& id, const std::string& variant = "classic",
                              const std::string& file_name = {}) {
    return json::Object{
        {"id", id},       {"name", "Skin " + id}, {"variant", variant},
        {"createdAt", 7}, {"isFavorite", false},  {"fileName", file_name.empty() ? id + ".png" : file_name}};
}

inline void put_skin_library(const std::filesystem::path& data_dir, const json::Object& library) {
    put_file(data_dir / "skins/library.json", json::write_compact_json(json::Value(library)));
}

/// The upload of this skin, to the byte.
inline void expect_skin_form(const PretendedRequest& request, const std::string& variant,
                             const std::string& png) {
    constexpr std::string_view type = "multipart/form-data; boundary=";
    ASSERT_TRUE(request.header("content-type").starts_with(type));
    const std::string line = "--" + request.header("content-type").substr(type.size());
    EXPECT_EQ(request.method, "POST");
    EXPECT_TRUE(request.body ==
                line + "\r\nContent-Disposition: form-data; name=\"variant\"\r\n\r\n" + variant + "\r\n" +
                    line +
                    "\r\nContent-Disposition: form-data; name=\"file\"; filename=\"skin.png\"\r\n"
                    "Content-Type: image/png\r\n\r\n" +
                    png + "\r\n" + line + "--\r\n")
        << request.body.substr(0, 400);
}

inline constexpr const char* nothing_worn =
    R"({"instrument":null,"cape":null,"hat":null,"wings":null,"back":null,"shoulder":null,"hand":null})";

/// As the content service sends an entry of an inventory.
inline std::string inventory_entry(const std::string& id, const std::string& more = {}) {
    return R"({"acquiredAt":"today","item":{"slot":"hat","id":")" + id + R"(","name":"Hut","imageUrl":"u",)" +
           more +
           R"("creatorUuid":"c","isPublic":true,"moderationStatus":"ok","createdAt":"then"},"acquiredVia":"store"})";
}
