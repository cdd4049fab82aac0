// The program that replaces the launcher by a newer one: checked against its publisher's key, and started
// once the launcher has ended.
#pragma once

#include "core/environment.h"
#include "core/files/descriptor.h"

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <string_view>

class CheckedInstaller {
public:
    static constexpr std::uint64_t largest_size = 512 << 20;
    static constexpr std::size_t longest_signature = 1024;
    /// Added to an installer's name, it gives that of its signature.
    static constexpr const char* signature_ending = ".sig";

    /// Takes a copy of the file that nobody can change any more, and checks the copy. `publisher_key` is the
    /// public key in base64. Throws the text for the user.
    CheckedInstaller(const std::filesystem::path& file, std::string_view publisher_key);

    /// Leaves a process behind that runs the copy, without arguments, when this process has ended or the
    /// patience is over. It holds none of our files and streams. Throws SystemError.
    void hand_over(const Environment& environment,
                   std::chrono::milliseconds patience = std::chrono::seconds(60)) const;

private:
    Descriptor copy_; // in memory, sealed
};
