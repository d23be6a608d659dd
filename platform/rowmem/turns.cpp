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

static bool comesBefore(const RunHeap *run, const RunHeap *other)
{
    return std::tie(run->place.mayStartOver, run->place.cameAt) <
           std::tie(other->place.mayStartOver, other->place.cameAt);
}

bool Turns::mayTake(RunHeap &run, const ITimeLimiter &limiter)
{
    constexpr int latelyMs = 300;
    if (run.isShort())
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
            place.mustGiveWay = false;
            place.endsSince = 0;
            place.mostHeld = 0;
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
    if (pageSource().numFree() >= 2 * before)
        return true;
    place.lastWanted.store(now, std::memory_order_relaxed);
    return false;
}

bool Turns::makeLastGiveWay(const RunHeap &wanting)
{
    constexpr unsigned soonMs = 500;
    LockScope block(lock);
    const unsigned now = std::max(msTick(), 1u); // not before a time that another thread has noted
    if (std::any_of(line.begin(), line.end(),
                    [&](const RunHeap *run) { return run->place.endsSince && now - run->place.endsSince <= soonMs; }))
        return true;
    for (size_t i = line.size(); i-- > 1 && line[i] != &wanting;) { // the first never gives way
        Place &place = line[i]->place;
        // With less, it would have as much again at once.
        const bool isWorthwhile = line[i]->numHeld() > 2 * RunHeap::mostOfShortRuns();
        if (!place.mayStartOver || place.endsSince || !isWorthwhile)
            continue;
        place.endsSince = now;
        place.mustGiveWay = true;
        return true;
    }
    return false;
}

bool Turns::isAnyAtWork(const RunHeap &wanting)
{
    LockScope block(lock);
    return std::any_of(line.begin(), line.end(), [&](const RunHeap *run) {
        return run != &wanting && !run->isShort() && !run->place.numWaiting.load(std::memory_order_relaxed);
    });
}

void Turns::noteEnd(RunHeap &run)
{
    if (!run.place.isTaken.load(std::memory_order_relaxed))
        return;
    LockScope block(lock);
    run.place.endsSince = std::max(msTick(), 1u);
}

void Turns::leave(RunHeap &run)
{
    if (!run.place.isTaken.load(std::memory_order_relaxed))
        return;
    LockScope block(lock);
    std::erase(line, &run);
    run.place.isTaken = false;
}

} // namespace quirnmem
