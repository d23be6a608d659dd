// Linked into a program in place of its heap, this is a machine that runs out of memory and threads now and then.

#include "tests/endtoend/scarcememory/scarcememory.h"
#include "tests/kit/scarcenew.h"

#include <cerrno>
#include <cstdint>
#include <dlfcn.h>
#include <fcntl.h>
#include <pthread.h>
#include <sys/mman.h>
#include <unistd.h>

static constinit ScarceMemory *scarceMemory = nullptr; // nothing fails before `main`

[[gnu::constructor]] static void openScarceMemory()
{
    const char *path = getenv("SCARCE_MEMORY");
    const int file = path ? open(path, O_RDWR | O_CLOEXEC) : -1;
    if (file < 0)
        return;
    void *mapped = mmap(nullptr, sizeof(ScarceMemory), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    close(file);
    if (mapped != MAP_FAILED)
        scarceMemory = static_cast<ScarceMemory *>(mapped);
}

/// Counts the failures, so that a test sees whether it has caused any.
static bool isUnlucky(std::atomic<unsigned> ScarceMemory::*rate, std::atomic<unsigned> ScarceMemory::*failed)
{
    static thread_local uint64_t state = 0;
    const unsigned oneOf = scarceMemory ? (scarceMemory->*rate).load(std::memory_order_relaxed) : 0;
    if (!oneOf)
        return false;
    if (!state)
        state = uint64_t(uintptr_t(&state));
    state = state * 6364136223846793005u + 1442695040888963407u;
    const bool fails = (state >> 33) % oneOf == 0;
    scarceMemory->*failed += fails;
    return fails;
}

static bool failsNow() { return isUnlucky(&ScarceMemory::allocations, &ScarceMemory::failedAllocations); }

// Replaces the system's function, as `new` is replaced, for libraries, too.
extern "C" int pthread_create(pthread_t *thread, const pthread_attr_t *attributes, void *(*run)(void *), void *argument)
{
    static const auto systems = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    return isUnlucky(&ScarceMemory::threads, &ScarceMemory::failedThreads) ? EAGAIN
                                                                           : systems(thread, attributes, run, argument);
}
