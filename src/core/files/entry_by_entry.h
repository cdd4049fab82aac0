// A store's list that is read entry by entry: one that can't be read (a later launcher or a hand has written
// it) hides no other. It is kept as it stands and written back where it was.
//
//     struct Shelf {
//         std::vector<Book> books;
//         UnreadEntries unread_books;
//     };
//     static constexpr Field fields[] = {entry_by_entry<&Shelf::books, &Shelf::unread_books>(), ...};
#pragma once

#include "core/json/records.h"

#include <vector>

struct UnreadEntry {
    std::size_t position = 0; // in the list as it was read
    json::Value content;

    bool operator==(const UnreadEntry&) const = default;
};
using UnreadEntries = std::vector<UnreadEntry>;

/// The list's field, under its member's name. What is no list at all is an error, as ever.
template <auto list, auto unread>
constexpr json::Field entry_by_entry() {
    using Record = decltype(json::class_of(list));
    using Entry = typename decltype(json::member_of(list))::value_type;
    json::Field made = json::field<list>();
    made.read = [](json::Reader& reader, void* record) {
        std::vector<json::OrUnknown<Entry>> entries;
        json::read(reader, entries);
        auto& into = *static_cast<Record*>(record);
        for (std::size_t position = 0; position < entries.size(); ++position) {
            if (Entry* entry = std::get_if<Entry>(&entries[position]))
                (into.*list).push_back(std::move(*entry));
            else
                (into.*unread).push_back({position, std::move(std::get<json::Value>(entries[position]))});
        }
    };
    made.write = [](json::Writer& writer, const void* record) {
        const auto& from = *static_cast<const Record*>(record);
        auto kept = (from.*unread).begin();
        std::size_t position = 0;
        const auto write_kept = [&](bool all) {
            for (; kept != (from.*unread).end() && (all || kept->position <= position); ++kept, ++position) {
                writer.element();
                json::write(writer, kept->content);
            }
        };
        writer.begin_array();
        for (const Entry& entry : from.*list) {
            write_kept(false);
            writer.element();
            json::write(writer, entry);
            ++position;
        }
        write_kept(true);
        writer.end_array();
    };
    return made;
}
