// Loaded into a program before its libraries, this is a machine that runs out of memory now and then: one of N
// allocations by `new` fails, as long as the file $SCARCE_MEMORY begins with the number N and not with 0.

#include "tests/kit/scarcenew.h"

#include <cstdint>
#include <cstdlib>
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

namespace {

const volatile int *openRate()
{
    static const int none = 0;
    const char *path = getenv("SCARCE_MEMORY");
    const int file = path ? open(path, O_RDONLY | O_CLOEXEC) : -1;
    void *shared = file < 0 ? MAP_FAILED : mmap(nullptr, sizeof(int), PROT_READ, MAP_SHARED, file, 0);
    if (file >= 0)
        close(file);
    return shared == MAP_FAILED ? &none : static_cast<const int *>(shared);
}

} // namespace

static bool failsNow()
{
    static const volatile int *const rate = openRate();
    static thread_local uint64_t state = 0;
    const auto oneOf = unsigned(*rate);
    if (!oneOf)
        return false;
    if (!state)
        state = uint64_t(uintptr_t(&state));
    state = state * 6364136223846793005u + 1442695040888963407u;
    return (state >> 33) % oneOf == 0;
}
