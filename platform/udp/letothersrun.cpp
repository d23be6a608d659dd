#include "platform/udp/letothersrun.h"
#include "platform/core/clock.h"
#include <algorithm>
#include <atomic>
#include <sched.h>

namespace {

constexpr uint64_t longNs = 3000000; // threads that wait for each other return sooner, however many there are
constexpr int shortPerLong = 32, tooMany = 3 * shortPerLong;
constexpr uint64_t shortestPauseNs = 1000000000, longestPauseNs = 16 * shortestPauseNs;

std::atomic<int> longTurns{0};        // the number of long turns times shortPerLong; each short turn subtracts 1
std::atomic<uint64_t> lastLongEnd{0}; // the end of the last long turn that was counted
std::atomic<uint64_t> pausedUntil{0}, pauseNs{shortestPauseNs};

void noteLong(uint64_t began, uint64_t ended)
{
    uint64_t lastEnd = lastLongEnd;
    // Only one of several simultaneous long turns counts, because the whole machine may have been stopped.
    if (began < lastEnd || !lastLongEnd.compare_exchange_strong(lastEnd, ended))
        return;
    if (longTurns.fetch_add(shortPerLong) + shortPerLong < tooMany)
        return;
    longTurns = 0;
    const uint64_t last = pauseNs;
    const bool isSameTrouble = ended - pausedUntil < last;
    const uint64_t next = isSameTrouble ? std::min(2 * last, longestPauseNs) : shortestPauseNs;
    pauseNs = next;
    pausedUntil = ended + next;
}

} // namespace

void letOthersRun()
{
    const uint64_t before = nsTick();
    if (before < pausedUntil.load(std::memory_order_relaxed))
        return;
    sched_yield();
    const uint64_t now = nsTick();
    if (now - before >= longNs)
        noteLong(before, now);
    else if (longTurns.load(std::memory_order_relaxed) > 0)
        longTurns--;
}
