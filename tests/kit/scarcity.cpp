/*
 * Lets a test choose which coming allocation or thread start fails. Each has a countdown that the
 * replaced functions consult on every call.
 */
#include "tests/kit/scarcity.h"

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
// The sanitizers bring their own versions of these functions, so nothing is replaced and nothing
// fails in such builds.
long failAllocation(long) { return 0; }
long failThreadStart(long) { return 0; }
#else

#include "tests/kit/scarcenew.h"

#include <atomic>
#include <cerrno>
#include <dlfcn.h>
#include <pthread.h>

namespace {

/// Counts down to the call that fails.
class Fuse
{
public:
    bool burns()
    {
        // After light(3), two calls pass and the third burns. If threads race, only the one that
        // takes the 1 fails; zero or less means off.
        return left.load(std::memory_order_relaxed) > 0 && left.fetch_sub(1, std::memory_order_relaxed) == 1;
    }
    // Returns what was left of the previous count; 0 cancels it.
    long light(long n) { return left.exchange(n, std::memory_order_relaxed); }

private:
    std::atomic<long> left{0};
};
// Initialised at compile time, because `new` can run before the constructors of this source.
constinit Fuse allocations, threadStarts;

} // namespace

long failAllocation(long n) { return allocations.light(n); }
long failThreadStart(long n) { return threadStarts.light(n); }

static bool failsNow() { return allocations.burns(); }

// Replaces the system's function, as `new` is replaced, for libraries, too.
extern "C" int pthread_create(pthread_t *thread, const pthread_attr_t *attributes, void *(*run)(void *), void *argument)
{
    // RTLD_NEXT finds the definition after this one; a plain call would come back here.
    static const auto systems = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    return threadStarts.burns() ? EAGAIN : systems(thread, attributes, run, argument);
}
#endif
