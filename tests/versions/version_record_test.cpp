/*
 * Checks which version records can be read and with which message the others are refused, and how
 * lenient the reading of asset entries is. Both tests go through tables of JSON texts; failure()
 * turns a record's members into the error's text, or an empty one on success.
 */
#include "versions/version_record.h"

#include <gtest/gtest.h>

namespace {

/// What reading this record fails with; empty when it can be read.
std::string failure(const std::string& members) {
    try {
        json::read_record_text<VersionDetail>(R"({"id":"x",)" + members + "}");
        return "";
    } catch (const json::ReadError& error) {
        const std::string text = error.what();
        // The position would change with each edit of the table, so it is cut off; a message
        // without one stays whole.
        return text.substr(0, text.find(" at line"));
    }
}

} // namespace

TEST(VersionRecord, ReadsWhatServicesAndInstallersWrite) {
    const std::string game = R"("mainClass":"M",)";
    // null is accepted for minecraftArguments but not for libraries, and inheritsFrom doesn't make
    // mainClass optional. 4294967296 is 2 to the 32nd, one too many for the field.
    const std::pair<std::string, const char*> cases[] = {
        {R"("mainClass":"M")", ""},
        {R"("inheritsFrom":"y")", "missing field `mainClass`"},
        {game + R"("minecraftArguments":null,"arguments":{},"logging":{},"complianceLevel":[1,{"a":2}])", ""},
        {game + R"("libraries":null)", "invalid type: null, expected a sequence"},
        {game + R"("downloads":{"server":{}})", "missing field `client`"},
        {game + R"("libraries":[{"name":"a:b:1","downloads":{"artifact":{"path":"p","sha1":"","size":1}}}])",
         "missing field `url`"},
        {game + R"("javaVersion":{"majorVersion":4294967296})",
         "invalid value: integer `4294967296`, expected u32"},
        {game + R"("assets":"a","assets":"a")", "duplicate field `assets`"},
    };
    for (const auto& [members, expected] : cases) EXPECT_EQ(failure(members), expected) << members;
}

TEST(VersionRecord, ReadsAssets) {
    auto object = [](const char* text) { return read_asset_object(json::parse(text)); };
    EXPECT_EQ(object(R"({"hash":"ab","size":7})")->size, 7u);
    for (const char* text :
         {R"({"hash":"ab"})", R"({"hash":"ab","size":-3})", R"({"hash":"ab","size":2.5})"}) {
        // Stops the test here, since the next lines dereference the result.
        ASSERT_TRUE(object(text)) << text;
        EXPECT_EQ(object(text)->hash, "ab");
        EXPECT_FALSE(object(text)->size) << text;
    }
    // Without a hash that is text there is no entry at all, whereas an unusable size is merely
    // left empty.
    for (const char* text : {"7", "{}", R"({"hash":7,"size":7})"}) EXPECT_FALSE(object(text)) << text;
}
