#include "tests/kit/scarcity.h"

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
long failAllocation(long) { return 0; }
long failThreadStart(long) { return 0; }
#else

#include <atomic>
#include <cerrno>
#include <cstddef>
#include <cstdlib>
#include <dlfcn.h>
#include <new>
#include <pthread.h>

namespace {

/// Counts down to the step that fails.
class Fuse
{
public:
    bool burns()
    {
        return left.load(std::memory_order_relaxed) > 0 && left.fetch_sub(1, std::memory_order_relaxed) == 1;
    }
    long light(long n) { return left.exchange(n, std::memory_order_relaxed); }

private:
    std::atomic<long> left{0};
};
constinit Fuse allocations, threadStarts;

void *allocate(size_t size, size_t alignment)
{
    const size_t whole = (size + alignment - 1) / alignment * alignment;
    void *found = allocations.burns()                     ? nullptr
                  : alignment > alignof(std::max_align_t) ? aligned_alloc(alignment, whole)
                                                          : malloc(size);
    if (!found)
        throw std::bad_alloc();
    return found;
}

} // namespace

long failAllocation(long n) { return allocations.light(n); }
long failThreadStart(long n) { return threadStarts.light(n); }

// These stand in for those of the system, for the libraries, too.

void *operator new(size_t size) { return allocate(size ? size : 1, 1); }
void *operator new[](size_t size) { return allocate(size ? size : 1, 1); }
void *operator new(size_t size, std::align_val_t alignment) { return allocate(size, size_t(alignment)); }
void operator delete(void *block) noexcept { free(block); }
void operator delete(void *block, size_t) noexcept { free(block); }
void operator delete[](void *block) noexcept { free(block); }
void operator delete[](void *block, size_t) noexcept { free(block); }
void operator delete(void *block, std::align_val_t) noexcept { free(block); }
void operator delete(void *block, size_t, std::align_val_t) noexcept { free(block); }

extern "C" int pthread_create(pthread_t *thread, const pthread_attr_t *attributes, void *(*run)(void *), void *argument)
{
    static const auto systems = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    return threadStarts.burns() ? EAGAIN : systems(thread, attributes, run, argument);
}
#endif
