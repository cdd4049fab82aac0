/*
 * Creates a uniquely named folder and deletes it with its contents when the object goes.
 */
#include "stand_ins/temporary_folder.h"

#include <cstdlib>
#include <stdexcept>

TemporaryFolder::TemporaryFolder(const std::filesystem::path& parent) {
    std::string name = (parent / "torvane-test-XXXXXX").string();
    if (mkdtemp(name.data()) == nullptr) throw std::runtime_error("no temporary folder");
    path_ = name;
}

TemporaryFolder::~TemporaryFolder() {
    // With an error code `remove_all` doesn't throw file system errors out of the destructor.
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
}
