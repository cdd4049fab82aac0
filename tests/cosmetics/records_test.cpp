/*
 * Reads JSON text into the records of the cosmetics service and writes them out again, to fix
 * which input is accepted and what exactly is passed on. Every row of one table names a record
 * type, a text and the expected output, where "refused" stands for a read error. Together the rows
 * settle defaults, unknown fields, nulls and the array form of records.
 */
#include "cosmetics/cosmetics_fixture.h"
#include "cosmetics/gallery_records.h"

using namespace cosmetics;

namespace {

// Only json::ReadError counts as a refusal; any other exception fails the test.
template <class T>
std::string passed_on(const std::string& text) {
    try {
        return json::write_compact_json(json::read_record_text<T>(text));
    } catch (const json::ReadError&) {
        return "refused";
    }
}

TEST(CosmeticRecords, AreReadAndPassedOn) {
    const std::string cape = R"({"id":"i","name":"n","imageUrl":"u","creatorUuid":null,"isPublic":true,)"
                             R"("createdAt":"t","categoryId":null})";
    // A cape as an array, its fields in order. The last one, the category, may be missing and
    // becomes null; without "createdAt" as well it is refused.
    const std::string short_cape = R"(["i","n","u",null,true,"t"])";
    const std::string item =
        R"("id":"i","slot":"s","name":"n","description":null,"imageUrl":"u","creatorUuid":"c",)"
        R"("isPublic":false,"categoryId":null,"moderationStatus":"m","createdAt":"t")";
    // Lacks the opening brace, so that a row can put further fields in front.
    const std::string least = R"("userUuid":"u","equipped":{"Odd":null},"inventory":[]})";
    // A function pointer for each row lets records of different types share the table. A missing
    // field may get its default where an explicit null is refused, as with "imageUrl" and
    // "variantsSupported". Of the doubled "x" the last value counts, and 2147483648 is one more
    // than a signed 32-bit number holds.
    const struct {
        std::string (*pass_on)(const std::string&);
        std::string read, written;
    } cases[] = {
        {passed_on<PlayerEquipped>, "[]", nothing_worn},
        {passed_on<PlayerEquipped>, R"({"Hat":{"itemId":"x"},"tail":1,"cape":null})", nothing_worn},
        {passed_on<PlayerEquipped>, R"({"hat":{"imageUrl":"u"}})", "refused"},
        {passed_on<EquippedSlot>, R"({"itemId":"x"})", R"({"itemId":"x","imageUrl":""})"},
        {passed_on<EquippedSlot>, R"({"itemId":"x","imageUrl":null})", "refused"},
        {passed_on<UserCosmeticsV2>, "{" + least,
         R"({"avatarPolicies":{},"variants":{},"ownedVariantIds":[],"variantsSupported":false,)" + least},
        {passed_on<UserCosmeticsV2>, R"({"variantsSupported":null,)" + least, "refused"},
        {passed_on<UserCosmeticsV2>, R"({"variants":{"a":null},)" + least, "refused"},
        {passed_on<UserCosmeticsV2>, R"({"userUuid":"u","equipped":{}})", "refused"},
        {passed_on<UploadItemResult>, R"({"message":"m","item":{)" + item + R"(,"x":1,"x":2}})",
         R"({"item":{"x":2,)" + item + R"(},"message":"m"})"},
        {passed_on<CosmeticItem>, R"(["i","s","n",null,"u","c",true,null,"m","t"])", "refused"},
        {passed_on<Cape>, R"(["i","n","u",null,true])", "refused"},
        {passed_on<UploadCapeResult>, "[" + short_cape + R"(,"m"])",
         R"({"cape":)" + cape + R"(,"message":"m"})"},
        {passed_on<UserCosmetics>, R"({"capes":[)" + cape + R"(],"userUuid":"u"})",
         R"({"userUuid":"u","equippedCapeId":null,"capes":[)" + cape + "]}"},
        {passed_on<CapeCategory>, R"(["i","n",-3])", R"({"id":"i","name":"n","displayOrder":-3})"},
        {passed_on<CapeCategory>, R"(["i","n",2147483648])", "refused"},
        {passed_on<FavoriteResult>, R"(["i",true])", R"({"capeId":"i","isFavorite":true})"},
        {passed_on<DeleteResult>, "{}", "refused"},
    };
    for (const auto& one : cases) EXPECT_EQ(one.pass_on(one.read), one.written) << one.read;
}

} // namespace
