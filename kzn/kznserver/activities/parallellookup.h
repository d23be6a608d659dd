#pragma once

#include "kzn/kznserver/activities/keyedlookup.h"
#include "platform/threads/carry.h"

#include <atomic>
#include <mutex>
#include <vector>

/// Cores that keyed joins of this process use, so that a single large one gets those that no other needs.
class CoreShare
{
public:
    ~CoreShare() { giveBack(); }
    void takeOne(); // for a thread that runs anyway
    /// Up to `wanted` of those that are free. Answers how many.
    unsigned takeFree(unsigned wanted);
    void giveBack() { taken -= std::exchange(own, 0u); }
    bool isEmpty() const { return !own; }

private:
    static std::atomic<unsigned> taken;
    unsigned own = 0;
};

/// Left rows of a keyed join that are looked up side by side, by several threads with a KeyedLookup each. They keep
/// their order.
class ParallelLookup
{
public:
    struct Item
    {
        quirnmem::OwnedRow left; // null: here a group of the input ends
        quirnmem::RowArray matches;
        uint64_t candidates = 0;
    };
    static constexpr size_t maxItems = 4096;

    void add(quirnmem::OwnedRow left); // up to maxItems in all
    bool isEmpty() const { return !numItems; }
    /// Threads that are of use for what is there.
    unsigned countUsefulThreads() const;
    void clear();

    /// Looks rows up and hands each to `take`. Ends early when much was found, because all of that is in memory at
    /// once: the next call goes on. A failure is thrown when all rows before it were taken.
    template <class Take> void run(const std::vector<KeyedLookup *> &lookups, Take take)
    {
        const size_t first = next, end = lookUp(lookups);
        for (size_t i = first; i < end; ++i)
            take(items[i]);
        if (end == numItems)
            clear();
        failure.throwOn();
    }

private:
    size_t lookUp(const std::vector<KeyedLookup *> &lookups);
    void work(KeyedLookup &lookup);
    bool lookUpPiece(KeyedLookup &lookup, size_t first);

    std::vector<Item> items; // maxItems, once there were any
    size_t numItems = 0;
    std::atomic<size_t> next{0}; // that no thread has taken
    std::atomic<size_t> found{0};
    std::atomic<bool> hasFailed{false};
    std::mutex crit; // of what follows
    size_t failedAt = SIZE_MAX;
    Failure failure;
};
