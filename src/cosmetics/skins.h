// The user's library of skins, and putting one on at the Minecraft services. The library is the folder
// `skins`: the images, and library.json, which lists them and says which were worn.
#pragma once

#include "core/tasks/one_at_a_time.h"
#include "platform/foundation.h"

class MicrosoftSessions;

namespace cosmetics {

struct SkinEntry {
    std::string id;
    std::string name;
    std::string variant; // "slim", or else "classic"
    std::uint64_t createdAt = 0;
    bool isFavorite = false;
    std::string fileName;
};

struct SkinHistoryEntry {
    std::string skinId;
    std::uint64_t appliedAt = 0;
};

struct SkinLibrary {
    std::vector<SkinEntry> skins;
    std::vector<SkinHistoryEntry> history; // the oldest first
    std::optional<std::string> currentSkinId;
};

struct SkinEntryWithData {
    SkinEntry entry;
    std::string dataUrl; // empty when the file is missing; without data when it can't be read
};

class Skins {
public:
    Skins(Foundation& base, MicrosoftSessions& sessions)
        : base_(base), sessions_(sessions), folder_(base.data_dir / "skins") {}

    /// Empty when it is missing or can't be read.
    SkinLibrary library() const;
    std::vector<SkinEntryWithData> list_skin_library_entries() const;
    /// The skins that were worn and are still there, the newest first.
    std::vector<SkinEntryWithData> history() const;
    /// For the running game, which takes no large answers.
    SkinEntryWithData load_ingame_skin_preview(const std::string& skin_id) const;

    /// Uploads the skin to the account behind the session reference and notes it as the current one.
    void apply_skin(const std::string& reference, const std::string& skin_id, std::stop_token stop);

private:
    Foundation& base_;
    MicrosoftSessions& sessions_;
    const std::filesystem::path folder_;
    OneAtATime uploads_; // of the page and the game, so that the last one noted is the last one sent
};

} // namespace cosmetics

template <>
struct json::Describe<cosmetics::SkinEntry> {
    using R = cosmetics::SkinEntry;
    static constexpr Field fields[] = {
        field<&R::id>(),        field<&R::name>(),       field<&R::variant>(),
        field<&R::createdAt>(), field<&R::isFavorite>(), field<&R::fileName>(),
    };
    static constexpr Info info{"SkinEntry", fields};
};

template <>
struct json::Describe<cosmetics::SkinEntryWithData> {
    using R = cosmetics::SkinEntryWithData;
    static constexpr Field fields[] = {field<&R::entry>(), field<&R::dataUrl>()};
    static constexpr Info info{"SkinEntryWithData", fields};
};
