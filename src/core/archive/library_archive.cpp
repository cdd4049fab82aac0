#include "core/archive/library_archive.h"

#include "core/error.h"

#include <cerrno>
#include <clocale>
#include <new>

namespace {

/// The library turns names into the character set of the thread's locale. It finds UTF-8 there while this
/// lives, whatever the user has set.
class Utf8Names {
public:
    Utf8Names() {
        static const locale_t utf8 = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
        if (utf8 != nullptr) previous_ = uselocale(utf8);
    }
    Utf8Names(const Utf8Names&) = delete;
    ~Utf8Names() {
        if (previous_ != nullptr) uselocale(previous_);
    }

private:
    locale_t previous_ = nullptr;
};

class FilteredStream : public ByteStream {
public:
    FilteredStream(std::unique_ptr<ByteStream> packed, int filter) : archive_(std::move(packed)) {
        archive_read_support_format_raw(archive_.handle());
        archive_read_append_filter(archive_.handle(), filter);
    }

    std::size_t read(char* into, std::size_t size) override {
        if (!begun_) empty_ = archive_.next() == nullptr;
        begun_ = true;
        return empty_ ? 0 : archive_.read(into, size);
    }

private:
    LibraryArchive archive_;
    bool begun_ = false, empty_ = false;
};

} // namespace

LibraryArchive::LibraryArchive(std::unique_ptr<ByteStream> bytes)
    : bytes_(std::move(bytes)), archive_(archive_read_new()) {
    if (!archive_) throw std::bad_alloc();
}

archive_entry* LibraryArchive::next() {
    const Utf8Names names;
    if (!open_) check(archive_read_open(archive_.get(), this, nullptr, give_bytes, nullptr));
    open_ = true;
    archive_entry* entry = nullptr;
    // ARCHIVE_RETRY is an error too:
    // the library would pass over a damaged header, and its file would be lost.
    const int result = archive_read_next_header(archive_.get(), &entry);
    if (result == ARCHIVE_EOF) return nullptr;
    // A warning says that a detail such as an owner's name can't be told; the entry is whole.
    if (result != ARCHIVE_WARN) check(result);
    return entry;
}

std::size_t LibraryArchive::read(char* into, std::size_t size) {
    const la_ssize_t count = archive_read_data(archive_.get(), into, size);
    check(count);
    return static_cast<std::size_t>(count);
}

void LibraryArchive::read_to_end() {
    std::size_t count = 1;
    while (count > 0) count = bytes_->read(buffer_.data(), buffer_.size());
}

la_ssize_t LibraryArchive::give_bytes(archive* archive, void* self, const void** bytes) {
    auto& reader = *static_cast<LibraryArchive*>(self);
    try {
        *bytes = reader.buffer_.data();
        return static_cast<la_ssize_t>(reader.bytes_->read(reader.buffer_.data(), reader.buffer_.size()));
    } catch (const std::exception& error) {
        reader.failure_ = std::current_exception();
        archive_set_error(archive, EIO, "%s", error.what());
        return ARCHIVE_FATAL;
    }
}

void LibraryArchive::check(la_ssize_t result) {
    if (failure_) std::rethrow_exception(failure_);
    if (result >= 0) return;
    const char* const text = archive_error_string(archive_.get());
    throw Error(text != nullptr ? text : "Damaged archive");
}

std::unique_ptr<ByteStream> unpack_by_filter(std::unique_ptr<ByteStream> packed, int filter) {
    return std::make_unique<FilteredStream>(std::move(packed), filter);
}
