/*
 * Turns the library records of a game version into files to download, and prepares those files for
 * the game. `collect_libraries` describes each library that suits this system, first for the
 * version and then for its parent, and drops parent files that the version brings itself. Two
 * files count as the same when `identity` agrees, which leaves the version number out. Once the
 * archives of natives are on the disk, `unpack_natives` takes the system libraries out of them.
 */
#include "versions/libraries.h"

#include "core/archive/archive.h"
#include "core/files/files.h"
#include "core/files/names.h"
#include "core/text/text.h"
#include "platform/system_values.h"

#include <algorithm>
#include <set>

namespace fs = std::filesystem;

namespace {

/// Group, artifact and classifier: the same for all versions of one file. An archive of natives has its
/// classifier beside the name.
std::string identity(std::string_view name, std::string_view classifier = {}) {
    std::vector<std::string_view> parts = split(name, ':');
    // Fills missing parts with empty ones, so that the classifier can be read from any name.
    // "org.example:lib:1.2" and "org.example:lib:1.3" both give "org.example:lib:", while
    // "org.example:lib:1.2:extra" gives "org.example:lib:extra".
    parts.resize(4);
    if (!classifier.empty()) parts[3] = classifier;
    return std::string(parts[0]).append(":").append(parts[1]).append(":").append(parts[3]);
}

GameFile file_of(const LibraryArtifact& artifact, const GameFolders& folders) {
    return {folders.library(artifact.path), artifact.url, expected_file(artifact)};
}

std::optional<GameFile> jar_of(const VersionLibrary& library, const GameFolders& folders) {
    const std::string repository = library.url.value_or("");
    const MavenPath maven = maven_path(library.name, repository);
    GameFile jar;
    // Records come in two forms: with a full description of the download, or with just a name and
    // a repository from which path and address are derived.
    if (library.downloads && library.downloads->artifact && !library.downloads->artifact->path.empty()) {
        jar = file_of(*library.downloads->artifact, folders);
        // A description without an address borrows the one that the name gives in the repository.
        if (jar.url.empty() && !repository.empty()) jar.url = maven.url;
    } else {
        // Nothing tells where such a jar would come from. A library that brings only natives ends
        // here, too.
        if (repository.empty() || maven.path.empty()) return {};
        jar = {folders.library(maven.path), maven.url, {}};
        jar.expected.size = library.size;
        jar.expected.sha1 = library.sha1.value_or("");
    }
    jar.in_repository = true;
    return jar;
}

/// The classifier of the library's natives for this system; empty when it has none.
std::string natives_classifier(const VersionLibrary& library) {
    auto natives = library.natives.find(std::string(this_system.name));
    if (natives == library.natives.end()) return {};
    // With "64" as the architecture, "natives-windows-${arch}" becomes "natives-windows-64".
    return replace_all(natives->second, "${arch}", this_system.natives_architecture);
}

GameLibrary describe(const VersionLibrary& library, const GameFolders& folders) {
    GameLibrary described{library.name, 0, jar_of(library, folders), {}, {}};
    if (!library.downloads) return described;
    if (library.downloads->artifact) described.size = library.downloads->artifact->size;
    const auto& classifiers = library.downloads->classifiers;
    if (auto natives = classifiers.find(natives_classifier(library)); natives != classifiers.end()) {
        described.natives = file_of(natives->second, folders);
        if (library.extract) described.stay_packed = library.extract->exclude;
    }
    return described;
}

} // namespace

std::vector<GameLibrary> collect_libraries(const VersionDetail& version, const VersionDetail* parent,
                                           const GameFolders& folders) {
    std::vector<GameLibrary> all;
    // What the version itself brings. Only libraries with a file enter, so a record without one
    // doesn't hide the parent's.
    std::set<std::string> own;
    for (const VersionLibrary* library : filter_libraries_for_system(version.libraries)) {
        GameLibrary described = describe(*library, folders);
        if (described.jar) own.insert(identity(library->name));
        if (described.natives) own.insert(identity(library->name, natives_classifier(*library)));
        all.push_back(std::move(described));
    }
    if (parent == nullptr) return all;
    for (const VersionLibrary* library : filter_libraries_for_system(parent->libraries)) {
        GameLibrary described = describe(*library, folders);
        const bool had_files = described.jar || described.natives;
        // Jar and natives are judged apart: the version may replace one while the parent still
        // supplies the other.
        if (own.contains(identity(library->name))) described.jar.reset();
        if (own.contains(identity(library->name, natives_classifier(*library)))) described.natives.reset();
        // Drops a library that has just lost its last file, but keeps one that had none to begin
        // with.
        if (!had_files || described.jar || described.natives) all.push_back(std::move(described));
    }
    return all;
}

// `library.natives` must be set, and its archive must already be at its path.
void unpack_natives(const GameLibrary& library, const fs::path& folder, FileCheck check,
                    std::stop_token stop) {
    constexpr std::uint64_t largest_file = 256 << 20;
    ArchiveReader archive(library.natives->path, stop);
    while (std::optional<ArchiveEntry> entry = archive.next()) {
        const bool stays_packed =
            std::any_of(library.stay_packed.begin(), library.stay_packed.end(),
                        [&](const std::string& start) { return entry->name.starts_with(start); });
        if (entry->kind != ArchiveEntry::Kind::file || stays_packed) continue;
        const std::optional<fs::path> path = path_inside(folder, entry->name);
        // One name that leads out of the folder ends the whole unpacking; files written before it
        // stay.
        if (!path) throw Error("Ungültiger Pfad im Archiv " + library.natives->path.filename().string());

        std::error_code missing;
        const std::uint64_t size = fs::file_size(*path, missing);
        // `missing` is also set when the size can't be read; the file is then written anew. With
        // another kind of check, the size isn't enough to keep it.
        if (!missing && check == FileCheck::size && size == entry->size) continue;
        // A running game has the old file open: it keeps that one when another takes the name.
        TemporaryFile file(*path);
        char piece[16 << 10];
        std::uint64_t written = 0;
        while (std::size_t count = archive.read(piece, sizeof piece)) {
            if (stop.stop_requested()) throw Stopped();
            // Counts the bytes that really come out, whatever size the entry announces. The limit
            // of 256 MiB holds for each file, not for the archive.
            if ((written += count) > largest_file) throw Error("Archiv überschreitet das Größenlimit");
            file.write({piece, count});
        }
        // Comes after the last byte, so that an error or a stop on the way leaves the old file
        // under its name.
        file.replace_target();
    }
}

// Keeps the order of the class path and the spelling that came first.
void add_classpath_entry(std::vector<std::string>& class_path, const std::string& path) {
    auto is_same = [&](const std::string& other) { return equal_ignoring_ascii_case(other, path); };
    if (std::none_of(class_path.begin(), class_path.end(), is_same)) class_path.push_back(path);
}

MavenPath maven_path(std::string_view name, std::string_view repository) {
    const std::vector<std::string_view> parts = split(name, ':');
    if (parts.size() < 3) return {};
    const std::string artifact(parts[1]), version(parts[2]);
    std::string path =
        replace_all(parts[0], ".", "/") + "/" + artifact + "/" + version + "/" + artifact + "-" + version;
    // "org.example:lib:1.2:extra" gives "org/example/lib/1.2/lib-1.2-extra.jar". Further parts are
    // ignored.
    if (parts.size() > 3) path.append("-").append(parts[3]);
    path += ".jar";
    while (repository.ends_with('/')) repository.remove_suffix(1);
    // The repository's closing slashes are gone by now, so exactly one joins the two. Without a
    // repository the address is no use, and `jar_of` takes it only when there is one.
    return {path, std::string(repository) + "/" + path};
}
