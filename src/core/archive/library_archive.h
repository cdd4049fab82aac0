// libarchive over a ByteStream: it reads tar, and unpacks the rarer methods.
#pragma once

#include "core/archive/byte_stream.h"
#include "core/freed_by.h"

#include <archive.h>
#include <archive_entry.h>

#include <array>
#include <exception>
#include <memory>

class LibraryArchive {
public:
    explicit LibraryArchive(std::unique_ptr<ByteStream> bytes);

    /// To choose the format and filters, before the first entry.
    archive* handle() { return archive_.get(); }
    /// Nothing at the end. The entry stays valid until the next call.
    archive_entry* next();
    std::size_t read(char* into, std::size_t size);
    /// Reads what follows the last entry, so that a checksum at the very end is compared too.
    void read_to_end();

private:
    static la_ssize_t give_bytes(archive* archive, void* self, const void** bytes);
    /// Throws for what the library reports as a failure.
    void check(la_ssize_t result);

    std::unique_ptr<ByteStream> bytes_;
    std::exception_ptr failure_; // from bytes_: it can't pass through the library
    bool open_ = false;
    std::array<char, 64 * 1024> buffer_;
    std::unique_ptr<archive, FreedBy<archive_read_free>> archive_;
};

/// Unpacks by a filter of the library, such as ARCHIVE_FILTER_XZ.
std::unique_ptr<ByteStream> unpack_by_filter(std::unique_ptr<ByteStream> packed, int filter);
