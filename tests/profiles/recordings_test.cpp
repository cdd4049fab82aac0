/*
 * Checks how a profile's recordings are listed, renamed, measured, previewed, deleted and opened.
 * World recordings are built byte by byte: frame() makes the frames, gzip() packs them and
 * recording() puts the head before them, so that a test can spoil a single field. Clips need no
 * real content, as only their names, times and the files beside them matter here. What a user has
 * changed lies in an .info.json beside the recording, which update_recording writes and
 * list_recordings reads.
 */
#include "profiles/recordings.h"

#include "profiles/profile_fixture.h"

#include <isa-l/crc.h>

namespace fs = std::filesystem;

namespace {

// Takes the bytes from the highest down: 0x0102 in 2 bytes shifts by 8, then by 0, and gives 01
// 02. Whatever doesn't fit into the given bytes is cut off. At most 8 bytes may be asked for, as a
// shift by 64 is undefined.
std::string big_endian(std::uint64_t value, int bytes) {
    std::string text;
    while (bytes-- > 0) text += static_cast<char>(value >> 8 * bytes);
    return text;
}

// Cuts off like big_endian, which gzip() relies on for the two-byte complement of a 64-bit size.
std::string little_endian(std::uint64_t value, int bytes) {
    const std::string text = big_endian(value, bytes);
    return {text.rbegin(), text.rend()};
}

/// One stored block.
std::string gzip(const std::string& content) {
    // The sum covers the unpacked content, and a reader compares it after unpacking.
    const auto checksum =
        crc32_gzip_refl(0, reinterpret_cast<const unsigned char*>(content.data()), content.size());
    // The explicit 11 is needed because the text holds zero bytes. A stored block has a two-byte
    // length, so content must stay below 64 KiB; the largest here is 40,039 bytes.
    return std::string("\x1f\x8b\x08\0\0\0\0\0\0\x03\x01", 11) + little_endian(content.size(), 2) +
           little_endian(~content.size(), 2) + content + little_endian(checksum, 4) +
           little_endian(content.size(), 4);
}

// The head takes 8 + 1 + 4 = 13 bytes before the payload. A time of -1 becomes eight bytes of
// 0xff, which lets a test write a negative time.
std::string frame(std::int64_t time, int type, const std::string& payload = "") {
    return big_endian(static_cast<std::uint64_t>(time), 8) + big_endian(type, 1) +
           big_endian(payload.size(), 4) + payload;
}

// By default the only frame is one of type 0, which ends a recording, so this is the shortest that
// is complete.
std::string recording(const std::string& header, const std::string& frames = frame(0, 0)) {
    return "TRPL" + big_endian(1, 4) + big_endian(header.size(), 4) + header + gzip(frames);
}

class RecordingsTest : public ProfileTest {
protected:
    // The first call makes and saves the standard profile, so the call for game below gets the
    // same one.
    const std::string id = profiles.selected_profile().id;
    const fs::path game = game_dir(profiles.selected_profile());
    const fs::path worlds = game / "torvane/replays", clips = game / "torvane/clips";
    const std::string world_name = "0F8c2d1e-5b7a-4c39-9e61-2a4b8d7c3f10.treplay";
    const std::string header = R"({"name":"Insel","minecraft":"1.21","loader":"fabric","createdAt":5})";
    const RecordingName world{id, "recording", world_name}, clip{id, "clip", "a.mp4"};

    // Keeps the order of the list and puts a star behind favorites, so one text shows names, order
    // and marks.
    std::string listed() {
        std::string names;
        for (const RecordingEntry& entry : list_recordings(profiles, id)) {
            names += entry.name + (entry.favorite ? "*|" : "|");
        }
        return names;
    }
    // The seconds count from 1970 and have to be converted, as the file clock may start elsewhere.
    static void set_time(const fs::path& file, int seconds) {
        fs::last_write_time(file, fs::file_time_type(std::chrono::file_clock::from_sys(
                                      std::chrono::sys_seconds(std::chrono::seconds(seconds)))));
    }
};

} // namespace

TEST_F(RecordingsTest, AreListedWithWhatIsKnownOfThem) {
    // None of the folders exists yet, which means no recordings and is no error.
    EXPECT_EQ(listed(), "");
    make_file(worlds / world_name, recording(header));
    make_file(worlds / "no-uuid.treplay", recording(header));
    make_file(worlds / "1f8c2d1e-5b7a-4c39-9e61-2a4b8d7c3f10.treplay", "TRPL damaged");
    make_file(clips / "a.mp4.mp4");
    make_file(clips / "b.MP4");
    make_file(clips / "b.mp4");
    // The blank name is passed over in favor of the file's name, while the mark and the duration
    // are used.
    make_file(clips / "b.mp4.info.json", R"({"name":" ","favorite":true,"duration":7})");
    make_file(game / "torvane/videos/c.mp4");
    make_file(game / "torvane/videos/c.mp4.info.json",
              R"({"name":")" + std::string(200, 'n') + R"(","favorite":1,"duration":-1})");
    // A link isn't listed, even if it leads to a recording of the same profile.
    fs::create_symlink(game / "torvane/videos/c.mp4", clips / "leads-out.mp4");
    set_time(clips / "a.mp4.mp4", 2);
    // Before 1970, which is listed as createdAt 0.
    set_time(clips / "b.mp4", -1);
    set_time(game / "torvane/videos/c.mp4", 3);
    // Favorites come first, then the newest. createdAt is in milliseconds, so the files of 3 and 2
    // seconds count 3000 and 2000 and stand before Insel with its 5. The 200 letters are cut to
    // 128, "favorite":1 is no true, and "a" has lost both endings.
    EXPECT_EQ(listed(), "b*|" + std::string(128, 'n') + "|a|Insel|");
    const std::vector<RecordingEntry> all = list_recordings(profiles, id);
    EXPECT_EQ(json::write_compact_json(all.front()),
              R"({"filename":"b.mp4","name":"b","kind":"clip","bytes":1,"createdAt":0,"duration":7,)"
              R"("favorite":true,"minecraft":null,"loader":null})");
    // Name, version, loader and time come from the header inside the file. The duration is null
    // until update_recording has read the frames.
    EXPECT_EQ(json::write_compact_json(all.back()),
              R"({"filename":")" + world_name + R"(","name":"Insel","kind":"recording","bytes":)" +
                  std::to_string(fs::file_size(worlds / world_name)) +
                  R"(,"createdAt":5,"duration":null,"favorite":false,"minecraft":"1.21","loader":"fabric"})");
    EXPECT_EQ(error_of([&] { list_recordings(profiles, "p1"); }), "Profil nicht gefunden.");

    fs::rename(clips, folder / "elsewhere");
    // With the whole folder a link, the list fails instead of leaving the clips out.
    fs::create_directory_symlink(folder / "elsewhere", clips);
    EXPECT_EQ(error_of([&] { list_recordings(profiles, id); }),
              "Aufnahmeordner liegt außerhalb des Profils.");
}

TEST_F(RecordingsTest, AreRenamedAndMarked) {
    make_file(clips / "a.mp4");
    make_file(clips / "a.mp4.info.json", R"({"cuts":[1],"name":"x"})");
    // One character, but two units in UTF-16 and four bytes in UTF-8. 64 of them make 128 units
    // and are accepted, 65 make 130 and are refused, so the limit counts UTF-16 units.
    const std::string emoji = "\U0001F3DD";
    auto times = [](int count, const std::string& text) {
        std::string all;
        while (count-- > 0) all += text;
        return all;
    };
    for (const std::string& name :
         {std::string(" "), times(129, "a"), times(65, emoji), std::string("a\nb")}) {
        EXPECT_EQ(error_of([&] { update_recording(profiles, clip, name, true); }),
                  "Name muss 1–128 Zeichen enthalten.");
    }
    update_recording(profiles, clip, times(64, emoji), false);
    update_recording(profiles, clip, "  Urlaub  ", true);
    // The name has lost its outer blanks, and "cuts", which the launcher wasn't asked to change,
    // is kept.
    EXPECT_EQ(read_file(clips / "a.mp4.info.json"),
              "{\n  \"cuts\": [\n    1\n  ],\n  \"favorite\": true,\n  \"name\": \"Urlaub\"\n}");
    EXPECT_EQ(listed(), "Urlaub*|");

    // Kind and name are checked before the file is looked for: only the last one is well formed,
    // and only it is reported as gone. The long name has 241 characters, and a.mp4 has the wrong
    // ending for a world.
    const std::pair<RecordingName, const char*> refused[] = {
        {{id, "film", "a.mp4"}, "Unbekannte Aufnahmeart."},
        {{id, "clip", "../a.mp4"}, "Ungültiger Dateiname."},
        {{id, "clip", "a?.mp4"}, "Ungültiger Dateiname."},
        {{id, "clip", std::string(237, 'a') + ".mp4"}, "Ungültiger Dateiname."},
        {{id, "recording", "a.mp4"}, "Ungültiger Dateiname."},
        {{id, "clip", "b.mp4"}, "Aufnahme nicht mehr vorhanden. Bitte aktualisieren."},
    };
    for (const auto& [name, text] : refused) {
        EXPECT_EQ(error_of([&] { update_recording(profiles, name, "x", true); }), text);
    }
}

TEST_F(RecordingsTest, OfWorldsGetTheirLengthFromTheFrames) {
    const std::string large(40'000, 'p');
    // The second and third end before any frames, so the format is refused from the head alone.
    // After that come an end that never follows, a time that goes back from 5 to 4, a negative
    // time, a type of 10, an end with a payload and a byte behind the end. In the last, 5 may
    // repeat and type 9 is accepted.
    const std::pair<std::string, const char*> cases[] = {
        {recording("{}"), "Aufnahmeheader unvollständig."},
        {"TRPL" + big_endian(2, 4) + big_endian(2, 4) + "{}", "Unbekanntes Aufnahmeformat."},
        {"TRPL" + big_endian(1, 4) + big_endian(1, 4) + "1", "Unbekanntes Aufnahmeformat."},
        {recording(header, frame(5, 1, large)), "Aufnahme ist unvollständig."},
        {recording(header, frame(5, 1) + frame(4, 0)), "Aufnahme ist beschädigt."},
        {recording(header, frame(-1, 0)), "Aufnahme ist beschädigt."},
        {recording(header, frame(5, 10)), "Aufnahme ist beschädigt."},
        {recording(header, frame(5, 0, "x")), "Ungültiges Aufnahmeende."},
        {recording(header, frame(5, 0) + "x"), "Daten nach Aufnahmeende."},
        {recording(header, frame(5, 1, large) + frame(5, 9) + frame(700, 0)), ""},
    };
    for (const auto& [bytes, text] : cases) {
        // Looks at what the round before has left: a refused recording must get no .info.json.
        EXPECT_FALSE(fs::exists(worlds / (world_name + ".info.json"))) << text;
        make_file(worlds / world_name, bytes);
        EXPECT_EQ(error_of([&] { update_recording(profiles, world, "x", false); }), text);
    }
    // The time of the end frame, 700, is the length.
    EXPECT_EQ(list_recordings(profiles, id).at(0).duration, 700u);
}

TEST_F(RecordingsTest, ShowTheirPreviewAndGoWithAllThatIsTheirs) {
    make_file(clips / "a.mp4");
    EXPECT_EQ(read_recording_preview(profiles, clip), std::nullopt);
    const std::string png = "\x89PNG\r\n\x1a\n";
    // The ending says PNG but the content doesn't, and the content decides.
    make_file(clips / "a.mp4.png", "JFIF picture");
    EXPECT_EQ(read_recording_preview(profiles, clip), std::nullopt);
    // The signature has 8 bytes, so the file has 8 + 2,097,152 - 7 = 2,097,153, one more than 2
    // MiB.
    make_file(clips / "a.mp4.png", png + std::string((2 << 20) - 7, 'x'));
    EXPECT_EQ(read_recording_preview(profiles, clip), std::nullopt);
    make_file(clips / "a.mp4.png", png);
    EXPECT_EQ(read_recording_preview(profiles, clip), "data:image/png;base64,iVBORw0KGgo=");

    make_file(clips / "a.mp4.markers.json");
    // Begins like the clip, but has no dot behind a.mp4, so it belongs to another clip and is the
    // one file left.
    make_file(clips / "a.mp4x.mp4");
    delete_recording(profiles, clip);
    const auto left = fs::directory_iterator(clips);
    EXPECT_EQ(std::distance(begin(left), end(left)), 1);
}

TEST_F(RecordingsTest, OpenOnTheDesktop) {
    const fs::path opened = folder / "opened";
    // Notes its argument in a file instead of opening anything. printf adds no newline, so the
    // text can be compared as it is.
    make_file(folder / "bin/xdg-open", "#!/bin/sh\nprintf %s \"$1\" > " + opened.string() + "\n");
    fs::permissions(folder / "bin/xdg-open", fs::perms::owner_all);
    environment.variables["PATH"] = (folder / "bin").string() + ":/usr/bin:/bin";
    const Desktop desktop(environment);
    // Without a file name the folder is opened, though no test step has made it yet.
    open_recording(profiles, desktop, id, "clip", {});
    EXPECT_EQ(read_file(opened), clips.string());
    make_file(clips / "a.mp4");
    open_recording(profiles, desktop, id, "clip", "a.mp4");
    EXPECT_EQ(read_file(opened), (clips / "a.mp4").string());
    // No such file exists, so the kind is refused before the file is looked for.
    EXPECT_EQ(error_of([&] { open_recording(profiles, desktop, id, "recording", world_name); }),
              "Weltaufnahmen werden im Replay-Mod mit F8 geöffnet.");
}
