#pragma once

#include "platform/threads/lock.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace quirnmem {

class ITimeLimiter;
class RunHeap;

/// Decides which runs may take row memory while little is left.
///
/// Runs that need much memory stand in line. First come runs that cannot start over, then all others. Among equals, the
/// order is that of their requests. Short runs, and runs that others wait for, such as those of agents, are not in
/// line: they take what they need.
///
/// 1. While more than half of the memory is in use, a run in line takes more only if the free memory is at least twice
/// what the runs before it hold.
///
/// 2. If nothing is left for a run, the last one in line that can start over gives way: it ends, and its request runs
/// again when it is its turn. The request keeps its place.
///
/// So a run waits only for runs before it, and the first one gets all that it needs from the others, unless they cannot
/// start over. When it ends, another run is the first. If all runs in line wait for each other, those that find no
/// memory fail after some time.
///
/// Rule 1 is an estimate, so that hardly any run has to start over. It ignores runs that have not wanted more lately,
/// because they may need no more, or be waiting for their clients.
class Turns
{
public:
    /// The place of a run. Only this class changes it.
    struct Place
    {
        std::atomic<bool> isTaken{false};
        std::atomic<unsigned> lastWanted{0}; // msTick, when it last wanted more than it ever had
        std::atomic<size_t> mostHeld{0};     // pages
        std::atomic<unsigned> numWaiting{0}; // threads of the run that wait for memory
        uint64_t cameAt = 0;                 // in cycles
        bool mayStartOver = false;
        std::atomic<unsigned> mustEndSince{0}; // msTick, when it had to give way; 0: not yet
    };

    /// Returns whether it is the run's turn to take more memory. A request that has started over waits even for little.
    bool mayTake(RunHeap &run, const ITimeLimiter &limiter, bool hasStartedOver);
    /// Call this if so many pages are not left. Returns false if nobody will give any back soon.
    bool makeLastGiveWay(const RunHeap &wanting, size_t pages);
    /// Returns whether another run in line has memory, and does not wait for more. So it will probably end.
    bool isAnyAtWork(const RunHeap &wanting);
    void leave(RunHeap &run);

private:
    Mutex lock;
    std::vector<RunHeap *> line GUARDED_BY(lock);
};
Turns &turns();

} // namespace quirnmem
