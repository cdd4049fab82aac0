#include "cosmetics/inventory_records.h"

void cosmetics::write_flat_inventory(json::Writer& writer, const void* user_cosmetics) {
    const auto member = [&](std::string_view key, const auto& value) {
        writer.key(key);
        json::write(writer, value);
    };
    writer.begin_array();
    for (const InventoryItem& entry : static_cast<const UserCosmeticsV2*>(user_cosmetics)->inventory) {
        writer.element();
        writer.begin_object();
        for (const auto& [key, value] : entry.item.extra) {
            if (key != "acquiredVia" && key != "acquiredAt") member(key, value); // no key may come twice
        }
        for (const json::Field& field : json::Describe<CosmeticItem>::fields) {
            if (field.remainder) continue;
            writer.key(field.written_key);
            field.write(writer, &entry.item);
        }
        member("acquiredVia", entry.acquiredVia);
        member("acquiredAt", entry.acquiredAt);
        writer.end_object();
    }
    writer.end_array();
}
