#include "platform/key_protection.h"

#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "core/files/folders.h"

#include <fcntl.h>
#include <sys/file.h>

namespace {

constexpr std::size_t secret_size = 32;
constexpr std::size_t nonce_size = 12;

} // namespace

// A file beside the launcher's folder and not in it,
// even for a user who keeps settings and data in one place.
KeyProtection::KeyProtection(const UserFolders& folders) : secret_file_(folders.secret_file()) {}

std::string KeyProtection::protect(std::string_view key) const {
    const std::filesystem::path folder = secret_file_.parent_path();
    create_folders(folder);

    // Launchers with data folders of their own share the secret: only the first one makes it.
    const Descriptor locked = open_file(folder, O_RDONLY | O_DIRECTORY);
    while (flock(locked.number(), LOCK_EX) != 0) {
        if (errno != EINTR) throw SystemError(errno);
    }
    std::optional<std::string> secret = read_file_if_present(secret_file_);
    if (!secret || secret->size() != secret_size) {
        secret = random_bytes(secret_size);
        write_file_atomic(secret_file_, *secret, Access::owner_only);
    }
    const std::string nonce = random_bytes(nonce_size);
    return nonce + encrypt_aes_gcm(*secret, nonce, key);
}

std::string KeyProtection::unprotect(std::string_view wrapped) const {
    const std::optional<std::string> secret = read_file_if_present(secret_file_);
    if (secret && secret->size() == secret_size && wrapped.size() > nonce_size) {
        std::optional<std::string> key =
            decrypt_aes_gcm(*secret, wrapped.substr(0, nonce_size), wrapped.substr(nonce_size));
        if (key) return *key;
    }
    throw Error("Der Schlüssel gehört zu einem anderen Benutzer oder Rechner, oder " + secret_file_.native() +
                " fehlt oder wurde geändert.");
}
