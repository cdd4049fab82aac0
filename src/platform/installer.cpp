#include "platform/installer.h"

#include "core/crypto/crypto.h"
#include "core/crypto/signature.h"
#include "core/error.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <vector>

namespace {

constexpr char process_name[] = "torvane-installer";

/// For the calls that give a new descriptor.
Descriptor made(long number) {
    if (number < 0) throw SystemError(errno);
    return Descriptor(static_cast<int>(number));
}

/// A pipe in a file's place must not keep the launcher waiting.
Descriptor open_without_waiting(const std::filesystem::path& file) {
    return open_file(file, O_RDONLY | O_NONBLOCK);
}

std::string read_signature(std::filesystem::path file) {
    file += CheckedInstaller::signature_ending;
    std::string signature(CheckedInstaller::longest_signature, '\0');
    with_prefix("Die Signatur des Updates konnte nicht gelesen werden: ", [&] {
        signature.resize(read_some(open_without_waiting(file).number(), signature.data(), signature.size()));
    });
    return signature;
}

/// Gives the SHA-256 digest of what it has copied.
std::string copy_and_seal(const Descriptor& source, const Descriptor& copy) {
    Digest digest(DigestKind::sha256);
    std::vector<char> piece(256 << 10);
    std::uint64_t size = 0;
    while (const std::size_t count = read_some(source.number(), piece.data(), piece.size())) {
        if ((size += count) > CheckedInstaller::largest_size) throw Error("Das Update ist zu groß.");
        digest.add({piece.data(), count});
        write_all(copy.number(), {piece.data(), count});
    }
    if (fcntl(copy.number(), F_ADD_SEALS, F_SEAL_WRITE | F_SEAL_GROW | F_SEAL_SHRINK | F_SEAL_SEAL) != 0)
        throw SystemError(errno);
    return digest.bytes();
}

bool is_program(const Descriptor& file) {
    char bytes[4] = {};
    const std::string_view beginning(bytes, sizeof bytes);
    return pread(file.number(), bytes, sizeof bytes, 0) > 0 &&
           (beginning == "\177ELF" || beginning.starts_with("#!"));
}

/// The life of the process that is left behind.
/// It is a copy of one with many threads, so it may only make system calls.
[[noreturn]] void wait_and_run(int installer, int launcher, int patience_milliseconds,
                               char* const* variables) {
    setsid();
    for (const int signal : {SIGPIPE, SIGTERM, SIGINT, SIGHUP}) std::signal(signal, SIG_DFL);

    constexpr int installer_place = 3, launcher_place = 4;
    // Out of the way first: either may stand in the other's place.
    installer = fcntl(installer, F_DUPFD, launcher_place + 1);
    launcher = fcntl(launcher, F_DUPFD, launcher_place + 1);
    const int nothing = open("/dev/null", O_RDWR);
    for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) dup2(nothing, stream);
    // It stays open in the installer: the interpreter of a script reads it there.
    if (dup2(installer, installer_place) < 0 || dup3(launcher, launcher_place, O_CLOEXEC) < 0) _exit(127);
    closefrom(launcher_place + 1);

    pollfd ended{launcher_place, POLLIN, 0};
    while (poll(&ended, 1, patience_milliseconds) < 0 && errno == EINTR) {
    }
    char* const arguments[] = {const_cast<char*>(process_name), nullptr};
    fexecve(installer_place, arguments, variables);
    _exit(127);
}

} // namespace

CheckedInstaller::CheckedInstaller(const std::filesystem::path& file, std::string_view publisher_key) {
    if (publisher_key.empty()) {
        throw Error(
            "Dieser Launcher kennt keinen Schlüssel seines Herausgebers und installiert deshalb keine "
            "Updates.");
    }
    const Descriptor source = open_without_waiting(file);
    const std::string signature = read_signature(file);
    copy_ = made(memfd_create(process_name, MFD_CLOEXEC | MFD_ALLOW_SEALING));
    if (!is_signed_by(from_base64(publisher_key).value_or(""), copy_and_seal(source, copy_), signature))
        throw Error("Das Update trägt keine gültige Signatur des Herausgebers und wird nicht gestartet.");
    // Once the launcher has ended, nobody would hear of it.
    if (!is_program(copy_)) throw Error("Das Update ist kein Programm für dieses System.");
}

void CheckedInstaller::hand_over(const Environment& environment, std::chrono::milliseconds patience) const {
    std::vector<std::string> texts;
    for (const auto& [name, value] : environment.variables) texts.push_back(name + "=" + value);
    std::vector<char*> variables;
    for (std::string& text : texts) variables.push_back(text.data());
    variables.push_back(nullptr);

    const Descriptor launcher = made(syscall(SYS_pidfd_open, getpid(), 0));
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) throw SystemError(errno);
    Descriptor ours(ends[0]), theirs(ends[1]);
    const pid_t child = fork();
    if (child < 0) throw SystemError(errno);
    if (child == 0)
        wait_and_run(copy_.number(), launcher.number(), static_cast<int>(patience.count()), variables.data());
    // The pipe ends when the new process lets go of what it has inherited, and has a session of its own.
    theirs.close();
    char nothing;
    read_some(ours.number(), &nothing, 1);
}
