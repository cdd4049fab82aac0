// Bytes on their way out of an archive: a stretch of its file, and the streams that unpack another stream.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <stop_token>
#include <string>

class ByteStream {
public:
    virtual ~ByteStream() = default;
    /// The next bytes, at least one; 0 at the end. Throws Error when the bytes are damaged or cut off.
    virtual std::size_t read(char* into, std::size_t size) = 0;
};

/// `size` bytes of an open file, which stays the caller's. Being stopped here ends every stream that reads
/// from it, also one that unpacks to nothing for long.
class FileStretch : public ByteStream {
public:
    FileStretch(int descriptor, std::uint64_t start, std::uint64_t size, std::stop_token stop = {})
        : descriptor_(descriptor), position_(start), left_(size), stop_(std::move(stop)) {}
    std::size_t read(char* into, std::size_t size) override;

private:
    int descriptor_;
    std::uint64_t position_, left_;
    std::stop_token stop_;
};

std::uint64_t file_length(int descriptor);
/// The whole stretch at once.
std::string read_stretch(int descriptor, std::uint64_t start, std::size_t size);

std::unique_ptr<ByteStream> unpack_deflate(std::unique_ptr<ByteStream> packed);
/// Deflate with the larger window that Windows uses for files of more than 2 GB.
std::unique_ptr<ByteStream> unpack_deflate64(std::unique_ptr<ByteStream> packed);
/// A .gz file; its checksums are compared.
std::unique_ptr<ByteStream> unpack_gzip(std::unique_ptr<ByteStream> packed);

/// Packs what is left of a stream into an open file, as a .gz file.
void pack_gzip(ByteStream& from, int into);
