// What libFuzzer calls. FUZZ_TARGET names the target.
#include "core/error.h"
#include "fuzz/targets.h"

#include <cstdlib>
#include <iostream>

namespace {

const fuzz::Target& chosen_target() {
    const char* const name = std::getenv("FUZZ_TARGET");
    for (const fuzz::Target& target : fuzz::targets()) {
        if (name != nullptr && target.name == name) return target;
    }
    std::cerr << "FUZZ_TARGET names no target\n";
    std::_Exit(2);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size) {
    // Static, so the environment is read at the first input only and the same target serves all
    // later ones.
    static const fuzz::Target& target = chosen_target();
    // Only refusals are passed over. Any other exception leaves this function, and libFuzzer
    // reports it as a crash.
    pass_over_errors([&] { target.read({bytes, size}); });
    return 0;
}
