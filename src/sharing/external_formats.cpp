/*
 * Turns one folder of another launcher into an ExternalInstance, or into nothing when the folder
 * lacks that launcher's marks. `read_external_instance` picks a reader from `formats` by the kind;
 * the reader gathers raw texts from the launcher's own files as Facts, in which an empty text
 * means "not told". Those texts are then shortened, lowered or stripped of the game's version, and
 * the game directory is looked through for what it holds. Files that can't be read or parsed leave
 * their facts empty, so the instance is still reported.
 */
#include "sharing/external_formats.h"

#include "core/error.h"
#include "core/files/folders.h"
#include "core/text/text.h"
#include "packs/data/capped_file.h"

namespace fs = std::filesystem;

namespace sharing {
namespace {

// Only these members are kept of files that list every mod. Each may be of any type, so that an odd one
// doesn't hide the others.
struct ComponentFile {
    json::Value components;
};
struct CurseForgeFile {
    json::Value name, gameVersion;
    json::Value baseModLoader = false; // null says "none", which a missing key doesn't
};
struct ModrinthFile {
    json::Value metadata;
};

} // namespace
} // namespace sharing

// These specialisations can't stand inside namespace `sharing`, and have to come before
// `read_instance_record` is instantiated with the types. That is why the namespaces are closed
// above and opened again below.
template <>
struct json::Describe<sharing::ComponentFile> {
    static constexpr Field fields[] = {field<&sharing::ComponentFile::components>().defaulted()};
    static constexpr Info info{"ComponentFile", fields};
};

template <>
struct json::Describe<sharing::CurseForgeFile> {
    using R = sharing::CurseForgeFile;
    static constexpr Field fields[] = {field<&R::name>().defaulted(), field<&R::gameVersion>().defaulted(),
                                       field<&R::baseModLoader>().defaulted()};
    static constexpr Info info{"CurseForgeFile", fields};
};

template <>
struct json::Describe<sharing::ModrinthFile> {
    static constexpr Field fields[] = {field<&sharing::ModrinthFile::metadata>().defaulted()};
    static constexpr Info info{"ModrinthFile", fields};
};

namespace sharing {
namespace {

// 32 * 1,048,576 = 33,554,432 bytes. A larger file reads as empty text, just like a missing one.
constexpr std::uint64_t largest_instance_file = 32 << 20;
constexpr std::size_t longest_fact = 255; // characters; a name ends up in profiles.json

/// What an instance's files tell; empty where they don't.
struct Facts {
    fs::path game_dir;
    std::string name = {}, game_version = {}, loader = {}, loader_version = {};
};

/// Empty when it is no plain file, too large or unreadable.
std::string read_instance_text(const fs::path& file) {
    std::string text;
    pass_over_errors([&] { text = packs::read_file_capped(file, largest_instance_file); });
    constexpr std::string_view byte_order_mark = "\xEF\xBB\xBF";
    // Left in place, the mark would become part of the first line, and a key there would not be
    // found.
    if (text.starts_with(byte_order_mark)) text.erase(0, byte_order_mark.size());
    return is_valid_utf8(text) ? text : to_valid_utf8(text);
}

// Gives empty text for a value of any other type, so a number or null as a name counts as not
// told.
std::string text_of(const json::Value& value) {
    const std::string* text = value.get<std::string>();
    return text ? *text : std::string();
}

template <class File>
File read_instance_record(const fs::path& file) {
    File record;
    // The assignment happens after reading has succeeded, so on an error `record` keeps its
    // default members and the callers need no case of their own for it.
    pass_over_errors([&] { record = json::read_record_text<File>(read_instance_text(file)); });
    return record;
}

// MultiMC and Prism -----------------------------------------------------------------------------------------

std::string without_quotes(std::string_view value) {
    // The size is checked because a lone quote is both the first and the last character, and would
    // otherwise be taken for a pair.
    if (value.size() >= 2 && value.front() == '"' && value.back() == '"')
        value = value.substr(1, value.size() - 2);
    std::string plain;
    for (std::size_t at = 0; at < value.size(); ++at) {
        // Steps over the backslash, so that the line below adds the character after it: `My
        // \"Big\" Pack` becomes `My "Big" Pack`. A match is two characters long, so `at` stays in
        // range. Before other characters the backslash is kept.
        if (is_one_of(value.substr(at, 2), "\\\"", "\\\\")) ++at;
        plain += value[at];
    }
    return plain;
}

/// Of the lines before any section and those in [General].
std::string general_setting(std::string_view text, std::string_view key) {
    bool general = true;
    while (!text.empty()) {
        // Takes the line break along, or the rest when there is none. For "a=1\nb=2" the first end
        // is 3 + 1 = 4; for the remaining "b=2" find gives npos, the smaller value is 2, and the
        // end is 3. The text must not be empty here, or size() - 1 would wrap around.
        const std::size_t end = std::min(text.find('\n'), text.size() - 1) + 1;
        const std::string_view line = trim(text.substr(0, end));
        text.remove_prefix(end);
        if (line.starts_with('[')) general = line == "[General]";
        // Splits at the first equals sign, so "name=A=B" gives the value "A=B". The first line
        // with the key wins.
        const std::size_t equals = line.find('=');
        if (general && equals != line.npos && trim(line.substr(0, equals)) == key) {
            return without_quotes(trim(line.substr(equals + 1)));
        }
    }
    return {};
}

// The file instance.cfg marks the folder; its name comes from there, the versions from
// mmc-pack.json. When neither game folder exists, "minecraft" is reported all the same.
std::optional<Facts> multimc_facts(const fs::path& folder) {
    if (!path_exists(folder / "instance.cfg", Links::not_followed)) return std::nullopt;
    Facts facts{folder /
                (path_exists(folder / ".minecraft", Links::not_followed) ? ".minecraft" : "minecraft")};
    facts.name = general_setting(read_instance_text(folder / "instance.cfg"), "name");

    const auto pack = read_instance_record<ComponentFile>(folder / "mmc-pack.json");
    const auto* components = pack.components.get<json::Array>();
    // Without a list of components the loader stays unknown rather than becoming "vanilla", which
    // matters later: the import refuses an instance that has mods but no known loader.
    if (components == nullptr) return facts;
    constexpr std::pair<std::string_view, std::string_view> loaders[] = {
        {"net.fabricmc.fabric-loader", "fabric"},
        {"org.quiltmc.quilt-loader", "quilt"},
        {"net.minecraftforge", "forge"},
        {"net.neoforged", "neoforge"},
    };
    // Holds unless a component below names one of the loaders. Should several do so, the last one
    // in the list counts.
    facts.loader = "vanilla";
    for (const json::Value& component : *components) {
        const std::string uid = component.text_at("uid");
        if (uid == "net.minecraft") facts.game_version = component.text_at("version");
        for (const auto& [loader_uid, loader] : loaders) {
            if (uid != loader_uid) continue;
            facts.loader = loader;
            facts.loader_version = component.text_at("version");
        }
    }
    return facts;
}

// CurseForge and Modrinth -----------------------------------------------------------------------------------

std::optional<Facts> curseforge_facts(const fs::path& folder) {
    if (!path_exists(folder / "minecraftinstance.json", Links::not_followed)) return std::nullopt;
    const auto file = read_instance_record<CurseForgeFile>(folder / "minecraftinstance.json");
    Facts facts{folder, text_of(file.name), text_of(file.gameVersion)};
    const std::string loader = file.baseModLoader.text_at("name"); // "forge-47.2.0"
    // "fabric-0.15.7-1.20.1" splits at the first hyphen into "fabric" and "0.15.7-1.20.1"; the
    // game's version is taken off in `read_external_instance`. Without a hyphen the whole text is
    // the loader and its version stays empty.
    const std::size_t hyphen = loader.find('-');
    facts.loader = file.baseModLoader.is_null() ? "vanilla" : loader.substr(0, hyphen);
    if (hyphen != loader.npos) facts.loader_version = loader.substr(hyphen + 1);
    return facts;
}

/// Its newer versions keep the facts in a database, and leave only the game's own files here.
std::optional<Facts> modrinth_facts(const fs::path& folder) {
    // Any one of the three entries is enough. When profile.json isn't among them, the metadata is
    // missing and the instance goes by its folder's name.
    if (!path_exists(folder / "profile.json", Links::not_followed) &&
        !path_exists(folder / "mods", Links::not_followed) &&
        !path_exists(folder / "options.txt", Links::not_followed)) {
        return std::nullopt;
    }
    const json::Value metadata = read_instance_record<ModrinthFile>(folder / "profile.json").metadata;
    return Facts{folder, metadata.text_at("name"), metadata.text_at("game_version"),
                 metadata.text_at("loader"), metadata.text_at({"loader_version", "id"})};
}

// What all have in common -----------------------------------------------------------------------------------

struct Format {
    std::string_view label;
    std::optional<Facts> (*facts)(const fs::path& folder);
};

/// In the order of ExternalLauncherKind.
constexpr Format formats[] = {
    {"MultiMC", multimc_facts},
    {"Prism Launcher", multimc_facts},
    {"CurseForge", curseforge_facts},
    {"Modrinth App", modrinth_facts},
};

std::optional<std::string> if_told(std::string_view fact) {
    // The trimmed text serves the test alone: a fact of blanks counts as not told, while any other
    // keeps its outer spaces.
    if (trim(fact).empty()) return std::nullopt;
    return std::string(first_characters(fact, longest_fact));
}

/// "1.20.1-47.2.0" and "0.15.7-1.20.1" name the game's version too.
std::string_view without_game_version(std::string_view version, const std::string& game_version) {
    // With the game's version "1.20.1" both cuts are 6 + 1 = 7 characters long: "1.20.1-47.2.0"
    // becomes "47.2.0" and "0.15.7-1.20.1" becomes "0.15.7". The result is a view into the
    // caller's text, which has to live until it is copied.
    if (version.starts_with(game_version + "-")) version.remove_prefix(game_version.size() + 1);
    if (version.ends_with("-" + game_version)) version.remove_suffix(game_version.size() + 1);
    return version;
}

/// Counts up to `enough` of the plain files and folders directly in the folder that the test accepts.
template <class Test>
std::uint32_t count_entries(const fs::path& folder, std::uint32_t enough, Test accepts) {
    // A folder that is itself a link counts as holding nothing.
    if (entry_type(folder) != fs::file_type::directory) return 0;
    std::uint32_t count = 0;
    std::error_code error;
    // The forms that take an error code don't throw for a folder that can't be read on; the loop
    // ends and what was counted so far stands.
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end && count < enough;
         entry.increment(error)) {
        std::error_code unknown;
        // Has to come first, because the two tests below follow a link and would report its
        // target.
        if (entry->is_symlink(unknown)) continue;
        const bool is_file = entry->is_regular_file(unknown);
        if ((is_file || entry->is_directory(unknown)) && accepts(entry->path(), is_file)) ++count;
    }
    return count;
}

void note_contents(ExternalInstance& instance, const fs::path& game_dir) {
    // Folders and names like "a.jar.disabled" don't count. The number also decides whether the
    // import accepts an instance without a known loader.
    instance.modsCount = count_entries(game_dir / "mods", UINT32_MAX, [](const fs::path& path, bool is_file) {
        return is_file && path.native().ends_with(".jar");
    });
    // With `enough` at 1 the count stops at the first hit. An empty folder, or one that holds
    // nothing but links, gives false.
    auto has = [&](std::string_view folder) {
        return count_entries(game_dir / folder, 1, [](const fs::path&, bool) { return true; }) > 0;
    };
    instance.hasConfig = has("config");
    instance.hasResourcepacks = has("resourcepacks");
    instance.hasShaderpacks = has("shaderpacks");
    instance.hasWorlds = has("saves");
    instance.hasScreenshots = has("screenshots");
    instance.hasOptions = entry_type(game_dir / "options.txt") == fs::file_type::regular;
}

} // namespace

fs::file_type entry_type(const fs::path& path) {
    std::error_code unknown;
    return fs::symlink_status(path, unknown).type();
}

std::optional<ExternalInstance> read_external_instance(ExternalLauncherKind kind, const fs::path& folder) {
    // The kind is the index into `formats`, so a new kind needs its row there at the same
    // position.
    const Format& format = formats[static_cast<std::size_t>(kind)];
    const std::optional<Facts> facts = format.facts(folder);
    if (!facts) return std::nullopt;

    ExternalInstance instance;
    instance.kind = kind;
    instance.launcherLabel = format.label;
    instance.instancePath = to_valid_utf8(folder.native());
    instance.gameDir = to_valid_utf8(facts->game_dir.native());
    instance.name = if_told(facts->name).value_or(to_valid_utf8(folder.filename().native()));
    instance.mcVersion = if_told(facts->game_version);
    instance.loader = if_told(to_lower_ascii(facts->loader));
    instance.loaderVersion = if_told(without_game_version(facts->loader_version, facts->game_version));
    // The instance may be reached by a link, but none leads out of it.
    if (facts->game_dir == folder || entry_type(facts->game_dir) == fs::file_type::directory) {
        note_contents(instance, facts->game_dir);
    }
    return instance;
}

} // namespace sharing
