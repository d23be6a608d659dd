/*
 * Keeps runs in a line and decides by it who may take row memory when the process runs short.
 * mayTake enters a run and refuses it while earlier ones need the free pages, makeLastGiveWay
 * marks runs from the end of the line, and leave removes a run. `lock` guards the line and its
 * order.
 */
#include "platform/rowmem/turns.h"
#include "platform/core/clock.h"
#include "platform/rowmem/heap.h"

#include <algorithm>
#include <tuple>

namespace quirnmem {

Turns &turns()
{
    static Turns &instance = *new Turns; // never deleted, because runs may end after the static objects of the process
    return instance;
}

// False sorts before true, so a run that may not start over precedes one that may, even if it came
// later.
static bool comesBefore(const RunHeap *run, const RunHeap *other)
{
    return std::tie(run->place.mayStartOver, run->place.cameAt) <
           std::tie(other->place.mayStartOver, other->place.cameAt);
}

bool Turns::mayTake(RunHeap &run, const ITimeLimiter &limiter, bool hasStartedOver)
{
    constexpr int latelyMs = 300;
    if (run.isShort() && !hasStartedOver)
        return true;
    Place &place = run.place;
    if (!place.isTaken.load(std::memory_order_relaxed)) {
        const uint64_t cameAt = limiter.cameAt();
        if (!cameAt)
            return true;
        LockScope block(lock);
        if (!place.isTaken) { // otherwise another thread of the run was faster
            place.cameAt = cameAt;
            place.mayStartOver = limiter.mayStartOver();
            // The search compares both fields set above, and puts the run behind its equals.
            line.insert(std::upper_bound(line.begin(), line.end(), &run, comesBefore), &run);
            place.isTaken = true;
        }
    }
    const unsigned now = msTick();
    const size_t held = run.numHeld();
    if (held >= place.mostHeld.load(std::memory_order_relaxed)) {
        place.mostHeld.store(held, std::memory_order_relaxed);
        place.lastWanted.store(now, std::memory_order_relaxed);
    }
    if (!pageSource().isShort())
        return true;
    size_t before = 0;
    LockScope block(lock);
    for (const RunHeap *other : line) {
        if (other == &run)
            break;
        const auto sinceMs = int(now - other->place.lastWanted.load(std::memory_order_relaxed)); // -1 if it is just now
        if (sinceMs <= latelyMs)
            before += other->numHeld();
    }
    // If earlier runs that lately wanted more hold 150 pages, 300 must be free. The first in line
    // has nobody before it, so it is never refused.
    if (pageSource().numFree() >= 2 * before)
        return true;
    // While it waits, a refused run still counts for those behind it.
    place.lastWanted.store(now, std::memory_order_relaxed);
    return false;
}

bool Turns::makeLastGiveWay(const RunHeap &wanting, size_t pages)
{
    constexpr unsigned soonMs = 500;
    LockScope block(lock);
    // At least 1, because 0 in mustEndSince means that the run was not asked yet.
    const unsigned now = std::max(msTick(), 1u); // not before a time that another thread has noted
    size_t coming = 0;
    for (size_t i = line.size(); i-- > 1 && line[i] != &wanting && coming < pages;) { // the first never gives way
        Place &place = line[i]->place;
        const size_t held = line[i]->numHeld();
        if (!held || !place.mayStartOver)
            continue;
        if (!place.mustEndSince)
            place.mustEndSince = now;
        // A run that was asked longer ago no longer counts, so the loop goes on to an earlier one.
        if (now - place.mustEndSince <= soonMs)
            coming += held;
    }
    return coming;
}

bool Turns::isAnyAtWork(const RunHeap &wanting)
{
    LockScope block(lock);
    return std::any_of(line.begin(), line.end(), [&](const RunHeap *run) {
        return run != &wanting && !run->isShort() && !run->place.numWaiting.load(std::memory_order_relaxed);
    });
}

void Turns::leave(RunHeap &run)
{
    if (!run.place.isTaken.load(std::memory_order_relaxed))
        return;
    LockScope block(lock);
    std::erase(line, &run);
    run.place.mustEndSince = 0;
    // An old peak would hide that the run wants memory when it enters again.
    run.place.mostHeld = 0;
    run.place.isTaken = false;
}

} // namespace quirnmem
