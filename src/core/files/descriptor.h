// File descriptors: closed with their owner, never inherited by other programs, read and written without
// short counts or interruptions that a caller has to think of.
#pragma once

#include <poll.h>

#include <chrono>
#include <filesystem>
#include <optional>
#include <span>
#include <stop_token>
#include <string_view>
#include <utility>

class Descriptor {
public:
    Descriptor() = default;
    explicit Descriptor(int number) : number_(number) {}
    Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
    Descriptor& operator=(Descriptor&& other) noexcept {
        std::swap(number_, other.number_);
        return *this;
    }
    ~Descriptor() { close(); }

    /// -1 when there is none.
    int number() const { return number_; }
    /// 0, or the error number of a write that only now turns out to have failed.
    int close() noexcept;

private:
    int number_ = -1;
};

/// Opens a file with the flags of open(2). Throws SystemError.
Descriptor open_file(const std::filesystem::path& path, int flags, unsigned mode = 0666);

/// Reads what is there, at least one byte; 0 at the end. Throws SystemError.
std::size_t read_some(int descriptor, char* into, std::size_t size);
/// Throws SystemError.
void write_all(int descriptor, std::string_view bytes);

/// Waits until a read wouldn't block; false when the time was over first. Throws Stopped.
bool wait_readable(int descriptor, std::stop_token stop = {},
                   std::optional<std::chrono::milliseconds> limit = {});
/// The same for any of several; `revents` tells which.
bool wait_readable(std::span<pollfd> any, std::stop_token stop = {},
                   std::optional<std::chrono::milliseconds> limit = {});
