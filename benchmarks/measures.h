// What is measured, and how two ways of doing the same are compared.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

/// How long the work takes.
double milliseconds(const std::function<void()>& work);

/// Runs both alternately, `rounds` times each, and prints their medians and the ratio.
/// What `before_each` does isn't measured.
void compare(const std::string& what, const std::string& beside, int rounds,
             const std::function<void()>& ours, const std::function<void()>& theirs,
             const std::function<void()>& before_each = {});

/// Throws with what the program says when it fails.
void run_program(std::vector<std::string> arguments, const std::filesystem::path& folder = {});

class PretendedInternet;
/// What curl's configuration in this file names, sixteen at a time.
void fetch_with_curl(const PretendedInternet& internet, const std::filesystem::path& list);

class Process;
/// The most that it has had in use so far: "20480 kB".
std::string peak_memory(Process& process);

void measure_program_start();
void measure_profiles();
void measure_sharing();
void measure_installed_mods();
void measure_modpacks();
void measure_large_modpack();
void measure_packs();
void measure_pack_archive();
void measure_records();
void measure_downloads();
void measure_first_installation();
void measure_game_start();
void measure_server_status();
void measure_heavy_player();
