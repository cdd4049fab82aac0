// The services that hand out the game, with one small version of it. A test changes the version's record as
// it needs and then publishes it.
//
//     PretendedMinecraft minecraft(internet);
//     minecraft.add_library("org.example:sound:1.0", "a jar");
//     minecraft.record["javaVersion"]["majorVersion"] = 17u;
//     minecraft.publish();
#pragma once

#include "core/json/records.h"
#include "stand_ins/pretended_internet.h"

#include <string>
#include <string_view>
#include <vector>

class PretendedMinecraft {
public:
    explicit PretendedMinecraft(PretendedInternet& internet, std::string version = "1.20.4");

    static constexpr std::string_view manifest_host = "piston-meta.mojang.com";
    static constexpr std::string_view library_host = "libraries.minecraft.net";
    static constexpr std::string_view asset_host = "resources.download.minecraft.net";
    static constexpr std::string_view file_host = "piston-data.mojang.com";

    /// Serves a file; gives what records say of it: "url", "sha1" and "size".
    json::Object serve(std::string_view host, const std::string& path, std::string content);

    /// Adds to the record's libraries, and gives the entry there.
    json::Value& add_library(const std::string& name, std::string content);
    /// Gives the asset's hash.
    std::string add_asset(const std::string& name, std::string content);

    /// Serves the record and the list of versions as they are now.
    void publish();

    const std::string version;
    json::Value record;

private:
    PretendedInternet& internet_;
    json::Value assets_; // their index
};

/// A tar archive packed with gzip, as Java runtimes come.
struct PackedFile {
    std::string name;
    std::string content;
    bool executable = false;
    std::string link_target = {}; // makes it a link
};
std::string pack_tar_gz(const std::vector<PackedFile>& files);

/// A shell script that says it is this Java, such as "17.0.2". For all else it runs this machine's own,
/// whichever that is, with these options.
std::string java_program(const std::string& version, const std::string& options = "");

/// Serves a runtime with this program, as "https://files.example.net/jre-21.tar.gz".
/// Gives the archive.
std::string publish_java(PretendedInternet& internet, std::uint32_t major);
