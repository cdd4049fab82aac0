// What an ArchiveReader reads from: one kind of archive each.
#pragma once

#include "core/archive/archive.h"
#include "core/files/descriptor.h"

class ArchiveSource {
public:
    virtual ~ArchiveSource() = default;
    virtual std::optional<ArchiveEntry> next() = 0;
    virtual std::optional<ArchiveEntry> find(std::string_view name) = 0;
    virtual std::size_t read(char* into, std::size_t size) = 0;
    virtual std::unique_ptr<ArchiveSource> another() const = 0;
};

/// Nothing, with the file left alone, when it is no tar archive, plain or packed.
std::unique_ptr<ArchiveSource> open_if_tar(Descriptor& file, std::stop_token stop);
std::unique_ptr<ArchiveSource> open_zip(Descriptor file, std::stop_token stop);

/// The name as UTF-8. Names that are none come from programs of the DOS line and are code page 437.
std::string archive_name(std::string_view bytes);
